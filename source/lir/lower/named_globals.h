#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Writable data of `size` zero bytes.
Id<LirSymbol> getNamedGlobal(CodegenState& state, Text name, int64_t size);
/// Empty data in whose place the linker puts the location table.
Id<LirSymbol> markerGlobal(CodegenState& state);
/// Data for the name table: 16 zero bytes until `writeNameTable` fills it.
Id<LirSymbol> sharedZeroConstant(CodegenState& state);
/// The table of the names of the source files.
Id<LirSymbol> fileNameTable(CodegenState& state);
/// The address of this thread's `RuntimeBlock`.
Id<LirNode> runtimeBlockAddress(CodegenState& state);

/// The address of the text with a zero byte behind it.
Id<LirNode> cStringGlobal(CodegenState& state, std::string_view text);
/// The string object of a constant.
Id<LirNode> stringLiteralConstant(CodegenState& state, Id<IrString> string);

}  // namespace rung
