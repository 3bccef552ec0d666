#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Between numbers, characters and truth values. Floats that do not fit become the nearest integer
/// that does; NaN becomes 0.
Id<LirNode> convertValue(CodegenState& state, Id<LirNode> value, Id<Type> from, Id<Type> to);

/// An integer in a wider type.
Id<LirNode> extendInteger(CodegenState& state, Id<LirNode> value, LirValueType to, bool isSigned);

}  // namespace rung
