#pragma once

#include "lir/lower/codegen_state.h"

// Loops over numbers, characters, truth values or handles that lie one behind the other: `count` of
// them from the address `first` on.
namespace rung {

/// Whether one of them equals the value.
Id<LirNode> scalarsContain(CodegenState& state, Id<Type> type, Id<LirNode> first, Id<LirNode> count,
                           Id<LirNode> value);
/// The smallest or largest one, the first of equal ones. There has to be one.
Id<LirNode> extremeScalar(CodegenState& state, Id<Type> type, Id<LirNode> first, Id<LirNode> count,
                          bool isMaximum);

}  // namespace rung
