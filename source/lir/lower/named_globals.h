#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The low-level function of a mid-level one, which is queued for lowering unless another unit has
/// its body.
Id<LirFunction> declareLirFunction(CodegenState& state, Id<IrFunction> function);
bool isDefinedElsewhere(const CodegenState& state, Id<IrFunction> function);
/// Lowers declared functions until none is left.
void lowerQueuedFunctions(CodegenState& state);

/// Calls a mid-level function with arguments by value class. The value of the call; for a result in
/// memory its address, which is `resultSlot` or a new stack slot.
Id<LirNode> callIrFunction(CodegenState& state, Id<IrFunction> function, LirValues arguments,
                           Id<LirNode> resultSlot = {}, SourceLocation location = {});

/// Writable data of `size` zero bytes.
Id<LirSymbol> getNamedGlobal(CodegenState& state, Text name, int64_t size);
/// Empty data in whose place the linker puts the location table.
Id<LirSymbol> markerGlobal(CodegenState& state);
/// The address of the text with a zero byte behind it.
Id<LirNode> cStringGlobal(CodegenState& state, std::string_view text);
/// The table of the names of the source files.
Id<LirSymbol> fileNameTable(CodegenState& state);
/// The address of this thread's `RuntimeBlock`.
Id<LirNode> runtimeBlockAddress(CodegenState& state);

}  // namespace rung
