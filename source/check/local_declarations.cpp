/*
 * Turns an assignment to a new name into a local, and a declaration that is named as a type into
 * that type. Both work on the checker state and record or report what they find there.
 */
#include "check/local_declarations.h"

#include "check/checker_services.h"
#include "check/declaration_checks.h"
#include "check/expressions.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "check/type_expressions.h"
#include "check/type_names.h"
#include "check/visibility.h"

namespace rung {

// The value is checked before declareLocal runs, so in x = x + 1 the right side cannot mean the
// new x.
void declareLocalByAssignment(CheckerState& state, Id<SyntaxNode> statement) {
  Id<SyntaxNode> target = nodeOf(state, statement).childA;
  Id<SyntaxNode> value = nodeOf(state, statement).childB;
  Id<Type> type;
  bool withoutValue = false;
  // A name from the module may denote a type instead of a value. The local then gets that type but
  // no value, and is marked as needing initialisation.
  if (isModuleEntityExpr(state, value)) {
    TypeExprResult result = resolveTypeExpr(state, value, TypeMode::Local);
    type = result.type;
    withoutValue = result.denotesType;
  } else {
    type = checkExpression(state, value);
  }
  type = requireStorableType(state, value, type);
  if (withoutValue) setNodeFact(factsOf(state, statement), NodeFact::WithoutValue);

  const SyntaxNode& name = nodeOf(state, target);
  Id<Local> local = declareLocal(state, name.text, name.location, type);
  state.context.locals[local].needsInitialisation = withoutValue;
  factsOf(state, statement).local = local;
  factsOf(state, target).local = local;
  setNodeResolution(state, target, NodeResolution::Local);
  setNodeType(state, target, type);
}

// An empty id means that the declaration stands for no type; nothing is reported then. A use
// before the declaration is reported, yet the type is still returned, so the caller can carry on
// with it.
Id<Type> namedDeclarationType(CheckerState& state, Id<Declaration> declaration,
                              SourceLocation location) {
  CompilationContext& context = state.context;
  bool isEnumeration = context.declarations[declaration].kind == DeclarationKind::Enumeration;
  Id<Type> type = isEnumeration ? i32Type : declarationValueType(context, declaration);
  if (!type) return {};
  if (!isDeclarationVisible(state, declaration)) {
    std::string name = qualifiedName(context, declaration);
    Id<Diagnostic> error =
        reportCheckError(state, location,
                         joinTexts(name, " cannot be used in ",
                                   qualifiedName(context, state.position.lookupDeclaration),
                                   ", which is declared before it"));
    addCheckNote(state, error, joinTexts("move ", name, " up"));
  }
  checkDeclaration(state, declaration);
  return type;
}

}  // namespace rung
