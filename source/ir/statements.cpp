/*
 * Lowers statements of the syntax tree into blocks of nodes. Code goes into the block that
 * state.block names, so each branching construct makes its blocks ahead, moves state.block from
 * one to the next and leaves it where the following statement continues. lowerBlock and
 * lowerStatement call each other for nested code: the first keeps a scope frame for the variables,
 * the second releases the temporaries that a statement made. Break, continue and return read the
 * stack of frames to release what they jump out of.
 */
#include "ir/statements.h"

#include "ir/assignments.h"
#include "ir/conditions.h"
#include "ir/emit.h"
#include "ir/events.h"
#include "ir/expressions.h"
#include "ir/frames.h"
#include "ir/loops.h"
#include "model/type_queries.h"

namespace rung {
namespace {

void lowerIf(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  std::span<const Id<SyntaxNode>> branches = childList(state.context.tree, node);
  int32_t join = newBlock(state);
  for (Id<SyntaxNode> branch : branches) {
    int32_t body = newBlock(state);
    // Without an else, the last failed condition leads straight to the join. With two conditions
    // and no else, the first fails into a new block that holds the second test, and the second
    // fails into the join, so the loop ends with state.block already there.
    bool isLast = branch == branches.back() && !syntax.childC;
    int32_t next = isLast ? join : newBlock(state);
    lowerIfCondition(state, branch, body, next);
    state.block = body;
    lowerBlock(state, syntaxOf(state, branch).childB, location);
    emitJump(state, join, location);
    state.block = next;
  }
  if (!syntax.childC) return;
  lowerBlock(state, syntax.childC, location);
  emitJump(state, join, location);
  state.block = join;
}

void lowerJumpOut(LoweringState& state, const SyntaxNode& syntax) {
  // The search goes from the top of the stack down to the innermost loop. There must be one, as
  // nothing else ends it.
  size_t loop = state.frames.size() - 1;
  while (state.frames.at(loop).kind != IrFrameKind::Loop) loop--;
  // The frames inside the loop are released, not the loop's own. They stay on the stack, since the
  // blocks around this statement still leave them one by one.
  releaseFramesFrom(state, loop + 1, syntax.location);
  const IrFrame& frame = state.frames[loop];
  emitJump(state, syntax.kind == NodeKind::BreakStmt ? frame.breakBlock : frame.continueBlock,
           syntax.location);
}

/// Returns the value of the node, if there is one. So many choices led to it.
void lowerReturn(LoweringState& state, Id<SyntaxNode> node, SourceLocation location,
                 int choices = 0) {
  // The count is the depth of nesting. Conditionals on both sides all the way down make up to 2^8
  // = 256 returns, a mere chain of else parts 9. What is nested deeper is lowered as an ordinary
  // expression.
  constexpr int maximumChoices = 8;  // each way releases all that the function holds
  Id<Type> type{};
  if (state.sourceFunction) type = state.context.functions[state.sourceFunction].resultType;
  // Callers that append the text let the function do it, which then needs to know how it is made.
  if (node && type == stringType && choices < maximumChoices &&
      syntaxOf(state, node).kind == NodeKind::ConditionalExpr) {
    const SyntaxNode& choice = syntaxOf(state, node);
    int32_t thenBlock = newBlock(state);
    int32_t elseBlock = newBlock(state);
    lowerCondition(state, choice.childC, thenBlock, elseBlock);
    state.block = thenBlock;
    lowerReturn(state, choice.childA, location, choices + 1);
    state.block = elseBlock;
    return lowerReturn(state, choice.childB, location, choices + 1);
  }
  Id<IrLocal> value{};
  if (node && !hasNoValue(type)) {
    // The value is made as an owned reference before anything is released, for it may come from
    // the locals and temporaries that go next.
    value = lowerExpressionAsOwned(state, node, type);
  } else if (node) {
    // Where the function has no result, the expression still runs for its effects.
    releaseIfTemporary(state, lowerExpressionValue(state, node), location);
  }
  releaseTemporariesTo(state, 0, location);
  releaseFramesFrom(state, 0, location);
  releaseFunctionOwnedLocals(state, location);
  if (value) {
    emitReturn(state, {value}, location);
  } else {
    emitReturn(state, {}, location);
  }
}

/// Jumps to `body` when the subject matches, else goes on in a new block.
void lowerPattern(LoweringState& state, Id<SyntaxNode> pattern, Id<IrLocal> subject, Id<Type> type,
                  int32_t body) {
  const SyntaxNode& syntax = syntaxOf(state, pattern);
  int32_t next = newBlock(state);
  Id<IrLocal> matches;
  if (syntax.kind == NodeKind::RangeExpr) {
    IrValue low = lowerExpressionAs(state, syntax.childA, type);
    IrValue high = lowerExpressionAs(state, syntax.childB, type);
    // Both ends belong to the range: for 3 to 7 the subject 7 passes, as 7 >= 3 and 7 <= 7, while
    // 8 fails the second test.
    Id<IrLocal> isAbove =
        emitCompare(state, IrOperator::GreaterOrEqual, subject, low.local, syntax.location);
    Id<IrLocal> isBelow =
        emitCompare(state, IrOperator::LessOrEqual, subject, high.local, syntax.location);
    matches = emitBinary(state, IrOperator::And, boolType, isAbove, isBelow, syntax.location);
  } else {
    IrValue value = lowerExpressionAs(state, pattern, type);
    matches = emitCompare(state, IrOperator::Equal, subject, value.local, syntax.location);
    // Released before the branch, so that one release serves both ways out.
    releaseIfTemporary(state, value, syntax.location);
  }
  emitBranch(state, matches, body, next, syntax.location);
  state.block = next;
}

void lowerMatch(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  SourceLocation location = syntax.location;
  Id<Type> type = infoOf(state, node).otherType;
  // The subject is computed once and held in a frame until leaveFrame below, so a return inside a
  // branch releases it too.
  Id<IrLocal> subject = holdLoopValue(state, syntax.childA);
  int32_t exit = newBlock(state);
  bool hasDefault = false;
  for (Id<SyntaxNode> branch : childList(state.context.tree, node)) {
    int32_t body = newBlock(state);
    hasDefault = hasNodeFlag(syntaxOf(state, branch), NodeFlag::CatchAll);
    if (hasDefault) {
      emitJump(state, body, location);
    } else {
      for (Id<SyntaxNode> pattern : childList(state.context.tree, branch)) {
        lowerPattern(state, pattern, subject, type, body);
      }
    }
    // Each failed pattern went on in a new block, so after the patterns this is the block where
    // all of them have failed. It is saved because lowering the body moves state.block.
    int32_t next = state.block;
    state.block = body;
    lowerBlock(state, syntaxOf(state, branch).childB, syntaxOf(state, branch).location);
    emitJump(state, exit, location);
    state.block = next;
    if (hasDefault) break;
  }
  if (!hasDefault) emitJump(state, exit, location);
  state.block = exit;
  leaveFrame(state, location);
}

}  // namespace

void lowerBlock(LoweringState& state, Id<SyntaxNode> block, SourceLocation location) {
  check(state.statementTemporaries.empty() && state.pinned.empty(),
        "what a statement keeps is released before its blocks begin");
  // Pushed before the first statement, so that a jump out from within finds the variables to
  // release.
  pushFrame(state, {.kind = IrFrameKind::Scope, .scope = block});
  for (Id<SyntaxNode> statement : childList(state.context.tree, block)) {
    lowerStatement(state, statement);
  }
  leaveFrame(state, location);
}

void lowerStatement(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  int32_t mark = statementMark(state);
  switch (syntax.kind) {
    case NodeKind::ExpressionStmt:
      releaseIfTemporary(state, lowerExpressionValue(state, syntax.childA), syntax.location);
      break;
    case NodeKind::AssignStmt: lowerAssignment(state, node); break;
    case NodeKind::AugmentedAssignStmt: lowerAugmentedAssignment(state, node); break;
    case NodeKind::MultipleAssignStmt: lowerMultipleAssignment(state, node); break;
    case NodeKind::IfStmt: lowerIf(state, node); break;
    case NodeKind::WhileStmt: lowerWhile(state, node); break;
    case NodeKind::ForStmt: lowerFor(state, node); break;
    case NodeKind::BreakStmt:
    case NodeKind::ContinueStmt: lowerJumpOut(state, syntax); break;
    case NodeKind::ReturnStmt: lowerReturn(state, syntax.childA, syntax.location); break;
    case NodeKind::StartCallStmt: lowerStartCall(state, node); break;
    case NodeKind::StartBlockStmt: lowerStartBlock(state, node); break;
    case NodeKind::PauseStmt:
      // Only the yield stands between giving up the task object and taking it back, so the next
      // statement runs with it held again.
      releaseTaskObject(state, syntax.location);
      emitOperation(state, BuiltinOperation::TaskYield, {}, {}, syntax.location);
      retakeTaskObject(state, syntax.location);
      break;
    case NodeKind::EmitStmt: lowerEmit(state, node); break;
    case NodeKind::OnStmt: lowerOn(state, node); break;
    case NodeKind::OffStmt: lowerOff(state, node); break;
    case NodeKind::MatchStmt: lowerMatch(state, node); break;
    default: break;
  }
  releaseTemporariesTo(state, mark, syntax.location);
}

}  // namespace rung
