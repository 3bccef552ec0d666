/*
 * Decides by order and imports whether the code being checked may name a declaration.
 */
#include "check/visibility.h"

#include "check/checker_state.h"
#include "model/declaration_queries.h"

namespace rung {

bool isDeclarationVisible(const CheckerState& state, Id<Declaration> declaration) {
  const CompilationContext& context = state.context;
  const CheckerPosition& position = state.position;
  if (isDeclarationAvailableAt(context, declaration, position.lookupDeclaration)) return true;
  // A negative position means none is set. Otherwise another module must be imported, and a
  // declaration in the same module must come before that position.
  if (position.extensionPosition < 0) return false;
  Id<Module> module = context.declarations[declaration].module;
  if (module != position.module) return moduleImportsModule(context, position.module, module);
  return declarationOrderLocation(context, declaration) < position.extensionPosition;
}

}  // namespace rung
