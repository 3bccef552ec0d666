#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

void lowerBuiltinOperation(CodegenState& state, const IrNode& node);

/// Channels, tasks and checks: `ChannelNew` to `TaskYield`, `TaskExiting` to `TaskPoll`. The
/// value of the operation; none when it has none or has stored it itself.
Id<LirNode> lowerTaskOperation(CodegenState& state, const IrNode& node);

/// The function that a new task runs: it takes the arguments out of a block of memory, calls
/// `function`, releases the arguments and the result, and frees the block.
Id<LirFunction> getTaskTrampoline(CodegenState& state, Id<IrFunction> function,
                                  LirList<Id<Type>> argumentTypes, LirList<int64_t> offsets);

/// Argument i of a task, which stands at `place`, as its function takes it.
Id<LirNode> taskArgument(CodegenState& state, Id<IrFunction> function, size_t i, Id<Type> type,
                         Id<LirNode> place);

}  // namespace rung
