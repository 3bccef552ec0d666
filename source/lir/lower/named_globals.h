#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// New read-only data, which `namedSymbols` has from now on.
Id<LirGlobal> newNamedData(CodegenState& state, Text name, Bytes bytes);
/// New read-only data: the text with a zero byte behind it.
Id<LirSymbol> newTextData(CodegenState& state, Text name, std::string_view text);

/// Writable data of `size` zero bytes.
Id<LirSymbol> getNamedGlobal(CodegenState& state, Text name, int64_t size);
/// The same, but read-only.
Id<LirSymbol> getNamedData(CodegenState& state, Text name, int64_t size);
/// Empty: the linker puts the table in its place.
Id<LirSymbol> locationTableGlobal(CodegenState& state);
/// 16 zero bytes until `writeNameTable` fills it.
Id<LirSymbol> nameTableGlobal(CodegenState& state);
/// The table of the names of the source files.
Id<LirSymbol> fileNameTable(CodegenState& state);
/// The address of this thread's `ThreadBlock`.
Id<LirNode> threadBlockAddress(CodegenState& state);

/// The address of the text with a zero byte behind it.
Id<LirNode> cStringGlobal(CodegenState& state, std::string_view text);
/// The string object of a constant.
Id<LirNode> stringLiteralConstant(CodegenState& state, Id<IrString> string);

}  // namespace rung
