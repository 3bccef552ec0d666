#include "check/visibility.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/names.h"
#include "model/declaration_queries.h"

namespace rung {

bool isDeclarationVisible(const CheckerState& state, Id<Declaration> declaration) {
  const CompilationContext& context = state.context;
  const CheckerPosition& position = state.position;
  if (isDeclarationAvailableAt(context, declaration, position.lookupDeclaration)) return true;
  if (position.extensionPosition < 0) return false;
  Id<Module> module = context.declarations[declaration].module;
  if (module != position.module) return moduleImportsModule(context, position.module, module);
  return declarationOrderLocation(context, declaration) < position.extensionPosition;
}

Id<Module> classifyNameAndMarkUsed(CheckerState& state, Text name) {
  Id<Module> module = state.position.module;
  if (!module || nameScopeCategory(state, module, name) == NameScope::None) return {};
  markNameUsedInFile(state, name);
  return module;
}

}  // namespace rung
