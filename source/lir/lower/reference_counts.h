#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

enum class RefCountChange : uint8_t { Retain, Release };

// The value of the type at the address

void retainValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);
void releaseValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);
/// Puts a value that is only lent at the place of another one. References that both have are not
/// counted.
void replaceByLentValue(CodegenState& state, Id<Type> type, Id<LirNode> place, Id<LirNode> value);

/// (value): the function for the slot of the `TypeDescription`.
Id<LirFunction> getRefCountHelper(CodegenState& state, Id<Type> type, RefCountChange change);

}  // namespace rung
