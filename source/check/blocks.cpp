/*
 * Checks the statements of a block between a push and a pop of its scope, and tells how control
 * may leave a block. Both block checks hand the statements to checkStatement in source order; one
 * also warns about code behind a terminating statement. The two predicates read the tree and
 * report nothing. Case patterns are checked here too, against the type of the matched subject.
 */
#include "check/blocks.h"

#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "check/statements.h"
#include "check/type_names.h"

namespace rung {

void checkBlock(CheckerState& state, Id<SyntaxNode> block) {
  pushScope(state, block);
  for (Id<SyntaxNode> statement : childList(state.context.tree, block))
    checkStatement(state, statement);
  popScope(state);
}

void checkBlockWithReachability(CheckerState& state, Id<SyntaxNode> block) {
  setCurrentFileFromNode(state, block);
  pushScope(state, block);
  std::span<const Id<SyntaxNode>> statements = childList(state.context.tree, block);
  for (size_t i = 0; i < statements.size(); i++) {
    checkStatement(state, statements[i]);
    // The test of i comes first, so the last statement gives no warning and i + 1 stays inside the
    // list. For a return followed by two assignments, the one warning lands on the first
    // assignment.
    if (i + 1 < statements.size() && isTerminatingStatement(state, statements[i]))
      reportCheckWarning(state, nodeOf(state, statements[i + 1]).location,
                         "this code is never reached");
  }
  popScope(state);
}

bool blockHasTerminatingStatement(const CheckerState& state, Id<SyntaxNode> block) {
  for (Id<SyntaxNode> statement : childList(state.context.tree, block))
    if (isTerminatingStatement(state, statement)) return true;
  return false;
}

bool blockContainsLoopExit(const CheckerState& state, Id<SyntaxNode> block) {
  for (Id<SyntaxNode> statement : childList(state.context.tree, block)) {
    const SyntaxNode& row = nodeOf(state, statement);
    if (row.kind == NodeKind::BreakStmt) return true;
    // A loop inside the block is not searched, since a "break" in it leaves that inner loop.
    if (row.kind != NodeKind::IfStmt && row.kind != NodeKind::MatchStmt) continue;
    for (Id<SyntaxNode> branch : childList(state.context.tree, statement))
      if (blockContainsLoopExit(state, nodeOf(state, branch).childB)) return true;
    if (row.kind == NodeKind::IfStmt && row.childC && blockContainsLoopExit(state, row.childC))
      return true;
  }
  return false;
}

void checkCasePattern(CheckerState& state, Id<SyntaxNode> pattern, Id<Type> subject) {
  const SyntaxNode& row = nodeOf(state, pattern);
  if (row.kind == NodeKind::RangeExpr) {
    if (!isInvalid(state, subject) && !isIntegerType(state.context, subject))
      reportCheckError(
          state, row.location,
          joinTexts("a range needs a whole number, not ", typeName(state.context, subject)));
    // Both ends are patterns of their own and are checked even after the error above.
    checkCasePattern(state, row.childA, subject);
    checkCasePattern(state, row.childB, subject);
    setNodeType(state, pattern, subject);
    return;
  }
  if (isInvalid(state, subject) && isTypeExpr(state, pattern)) return;  // that is said already
  Id<Type> type = checkExpression(state, pattern, subject);
  // Two different whole-number types are refused before the assignability test, so a u8 pattern
  // for an int subject gets the advice to convert the subject.
  if (type != subject && isIntegerType(state.context, type) &&
      isIntegerType(state.context, subject)) {
    std::string name = typeName(state.context, type);
    Id<Diagnostic> error = reportCheckError(
        state, row.location,
        joinTexts("the pattern must be ", typeName(state.context, subject), ", not ", name));
    addCheckNote(state, error,
                 joinTexts("patterns do not convert; write 'match ", name, "(...):'"));
    return;
  }
  if (!requireAssignable(state, pattern, subject, "the pattern") || isInvalid(state, type) ||
      isInvalid(state, subject)) {
    return;
  }
  // Reached only when the type fits, so a pattern with a wrong type gets no second error here.
  if (!foldConstant(state.context, pattern)) {
    reportCheckError(state, row.location, "the pattern must be a constant");
  }
}

}  // namespace rung
