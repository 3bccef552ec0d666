#pragma once

#include "ir/lowering_state.h"

namespace rung {

// Open constructs, innermost last. Whoever pushes a frame takes it off again.

void pushFrame(LoweringState& state, const IrFrame& frame);
void popFrame(LoweringState& state);
/// Releases what the innermost frame holds, unless the block has ended, and takes it off.
void leaveFrame(LoweringState& state, SourceLocation location);
/// What leaving the frames from `first` on has to release. They stay open.
void releaseFramesFrom(LoweringState& state, size_t first, SourceLocation location);
void releaseFunctionOwnedLocals(LoweringState& state, SourceLocation location);
/// Retains a parameter or captured value until the function returns.
Id<IrNode> ownLocal(LoweringState& state, Id<IrLocal> local, SourceLocation location);

// Waiting. A task that belongs to an object must not keep it alive while it waits, and has to end
// when the object is gone: everything that is open is released and the function returns.

void emitExitCheck(LoweringState& state, SourceLocation location);
/// Before and after something that may let other tasks run.
void releaseTaskObject(LoweringState& state, SourceLocation location);
void retakeTaskObject(LoweringState& state, SourceLocation location);

}  // namespace rung
