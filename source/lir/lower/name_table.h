#pragma once

#include "lir/lower/codegen_state.h"

// How units that are built apart recognise what they share.
namespace rung {

/// A hash over the records that the library and the program share.
uint64_t layoutHash(CodegenState& state);
/// Remembers the layout of something that the library and the program share.
void rememberLayoutHash(CodegenState& state, Text name, uint64_t hash);
uint64_t recordLayoutHash(CodegenState& state, Id<Type> type);
/// Holds units of separate builds to the same functions in the same order.
uint64_t interfaceHash(const CodegenState& state, const IrInterface& interface);

/// Fills the table by which units that are loaded later find the data of this program:
///
///     0             count N
///     8             0
///     16 + 24 i     entry i: offset of its name, length of the name, value or address
///     16 + 24 N     the names, without separators
void writeNameTable(CodegenState& state);

}  // namespace rung
