/*
 * Keeps the stack of open constructs and emits the releases that are due when control leaves them.
 * Ending a construct releases and pops its frame, while a jump out of it emits the same releases
 * and leaves the stack alone, because the code behind the jump is still inside. The exit check of
 * tasks joins all of this into a way out of the whole function.
 */
#include "ir/frames.h"

#include "ir/emit.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

void releaseScopeVariables(LoweringState& state, Id<SyntaxNode> scope, SourceLocation location) {
  std::span<const Id<Local>> variables = localsOfBlock(state.context, scope);
  // The last variable goes first. One that has no local yet, or a local that is not counted, holds
  // nothing to release.
  for (size_t i = variables.size(); i-- > 0;) {
    Id<IrLocal> local = state.context.locals[variables[i]].irLocal;
    if (!local || !isCounted(state, local)) continue;
    emitReleaseIfRefCounted(state, local, location);
    // The scope may be left from another place before the variable has its next value.
    emitNode(state, IrNodeKind::Default, local, {}, location);
  }
}

void releaseFrameHoldings(LoweringState& state, const IrFrame& frame, SourceLocation location) {
  switch (frame.kind) {
    case IrFrameKind::Scope: return releaseScopeVariables(state, frame.scope, location);
    case IrFrameKind::HeldValue: return emitReleaseIfRefCounted(state, frame.held, location);
    case IrFrameKind::Loop: return;
  }
}

}  // namespace

void pushFrame(LoweringState& state, const IrFrame& frame) { state.frames.push_back(frame); }

void popFrame(LoweringState& state) { state.frames.pop_back(); }

void leaveFrame(LoweringState& state, SourceLocation location) {
  IrFrame frame = state.frames.back();
  // Nothing can run behind the end of a block, but the frame is popped all the same to keep the
  // stack balanced.
  if (!isBlockTerminated(state)) releaseFrameHoldings(state, frame, location);
  popFrame(state);
}

void releaseFramesFrom(LoweringState& state, size_t first, SourceLocation location) {
  for (size_t i = state.frames.size(); i-- > first;) {
    releaseFrameHoldings(state, state.frames[i], location);
  }
}

void releaseFunctionOwnedLocals(LoweringState& state, SourceLocation location) {
  for (Id<IrLocal> local : state.ownedLocals) emitReleaseIfRefCounted(state, local, location);
}

Id<IrNode> ownLocal(LoweringState& state, Id<IrLocal> local, SourceLocation location) {
  state.ownedLocals.push_back(local);
  return emitNode(state, IrNodeKind::Retain, {}, {local}, location);
}

// Only the exit block releases. The lists in the state stay as they are, since the code in the
// next block still holds everything.
void emitExitCheck(LoweringState& state, SourceLocation location) {
  Id<IrLocal> isExiting =
      emitOperation(state, BuiltinOperation::TaskExiting, boolType, {}, location);
  int32_t exitBlock = newBlock(state);
  int32_t next = newBlock(state);
  emitBranch(state, isExiting, exitBlock, next, location);
  state.block = exitBlock;
  // Marked before the releases, so that the destroy helper finds the mark and skips `destroy`.
  if (state.unfinishedObject) {
    emitOperation(state, BuiltinOperation::InitCutShort, {}, {state.unfinishedObject}, location);
  }
  for (size_t i = state.pinned.size(); i-- > 0;) {
    emitReleaseIfRefCounted(state, state.pinned[i], location);
  }
  for (Id<IrLocal> local : state.statementTemporaries) {
    emitReleaseIfRefCounted(state, local, location);
  }
  releaseFramesFrom(state, 0, location);
  for (Id<IrLocal> local : state.ownedLocals) {
    // The task has no reference to its object at this point: it was given up before the wait or
    // not yet taken.
    if (local != state.taskObject) emitReleaseIfRefCounted(state, local, location);
  }
  Id<Type> type = state.program.functions[state.function].resultType;
  if (hasNoValue(type)) {
    emitReturn(state, {}, location);
  } else {
    emitReturn(state, {emitDefault(state, type, {}, location)}, location);
  }
  state.block = next;
}

void releaseTaskObject(LoweringState& state, SourceLocation location) {
  if (!state.taskObject) return;
  emitReleaseIfRefCounted(state, state.taskObject, location);
  emitExitCheck(state, location);
}

void retakeTaskObject(LoweringState& state, SourceLocation location) {
  // The check comes before the retain, as its exit path does not release the task's object.
  if (!isCoreModule(state.context, state.program.functions[state.function].module)) {
    emitExitCheck(state, location);
  }
  if (state.taskObject) emitRetainIfRefCounted(state, state.taskObject, location);
}

}  // namespace rung
