#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The low-level function of a mid-level one, which is queued for lowering unless another unit has
/// its body.
Id<LirFunction> declareLirFunction(CodegenState& state, Id<IrFunction> function);
/// Lowers declared functions until none is left.
void lowerQueuedFunctions(CodegenState& state);

/// A function whose result travels in memory that the caller provides.
bool returnsViaHiddenPointer(CodegenState& state, Id<IrFunction> function);
/// A function of a record without members: its receiver is not passed.
bool hasEmptyStructReceiver(const CodegenState& state, Id<IrFunction> function);

/// Calls a mid-level function with arguments by value class. The value of the call; for a result in
/// memory its address, which is `resultSlot` or a new stack slot.
Id<LirNode> callIrFunction(CodegenState& state, Id<IrFunction> function, LirValues arguments,
                           Id<LirNode> resultSlot = {}, SourceLocation location = {});

}  // namespace rung
