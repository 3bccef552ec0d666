#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

void lowerBuiltinOperation(CodegenState& state, const IrNode& node);

/// Channels, tasks and checks: `ChannelNew` to `TaskYield`, `ExitCheck` to `SchedulerPoll`. The
/// value of the operation; none when it has none or has stored it itself.
Id<LirNode> lowerTaskOperation(CodegenState& state, const IrNode& node);

/// The function that a new task runs: it takes the arguments out of a block of memory, calls
/// `function`, releases the arguments and the result, and frees the block.
Id<LirFunction> getTaskTrampoline(CodegenState& state, Id<IrFunction> function,
                                  LirList<Id<Type>> argumentTypes, LirList<int64_t> offsets);

}  // namespace rung
