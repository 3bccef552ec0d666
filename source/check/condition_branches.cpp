/*
 * Checks a condition together with the block it guards. A branch without a name takes a bool
 * expression and an ordinary block. A branch with a name takes a value that may be missing and
 * declares the name, with the type the value has when it is there, in a scope around the block's
 * statements.
 */
#include "check/condition_branches.h"

#include "check/blocks.h"
#include "check/checker_services.h"
#include "check/expressions.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "check/statements.h"

namespace rung {
namespace {

/// What a name is bound to while the value is there.
Id<Type> presentType(CheckerState& state, Id<SyntaxNode> condition) {
  Id<Type> type = checkValue(state, condition);
  if (isInvalid(state, type)) return invalidType;
  const Type& row = rowOf(state, type);
  if (row.kind == TypeKind::Nullable || row.kind == TypeKind::Weak) return row.first;
  Id<Diagnostic> error = reportCheckError(
      state, nodeOf(state, condition).location,
      joinTexts("':=' needs a value that may be missing, not ", typeName(state.context, type)));
  addCheckNote(state, error,
               row.kind == TypeKind::Outcome
                   ? "write value() behind it, which gives null after a failure"
                   : "such values have a type null(T) or @Name; others are given to a variable "
                     "in the line above, name = value");
  return invalidType;
}

}  // namespace

void checkConditionBranch(CheckerState& state, Id<SyntaxNode> branch) {
  const SyntaxNode& row = nodeOf(state, branch);
  if (row.text.empty()) {
    checkExpressionAs(state, row.childA, boolType, "the condition");
    checkBlock(state, row.childB);
    return;
  }
  Id<Type> type = presentType(state, row.childA);
  pushScope(state, row.childB);
  // The condition was checked before the scope was opened, so it cannot see the name it binds.
  // After an error the name is still declared, with invalidType, so that the block can be checked.
  factsOf(state, branch).local = declareLocal(state, row.text, row.secondLocation, type);
  for (Id<SyntaxNode> statement : childList(state.context.tree, row.childB))
    checkStatement(state, statement);
  popScope(state);
}

}  // namespace rung
