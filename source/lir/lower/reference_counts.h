#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

enum class RefCountChange : uint8_t { Retain, Release };

// The value of the type at the address

void retainValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);
void releaseValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address);

/// (value): the function for the slot of the `TypeDescription`.
Id<LirFunction> getRefCountHelper(CodegenState& state, Id<Type> type, RefCountChange change);

}  // namespace rung
