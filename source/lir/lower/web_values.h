#pragma once

#include "lir/lower/codegen_state.h"

// Values as the web host has them.
namespace rung {

/// The form in which the web host takes a value.
Id<LirNode> hostArgumentValue(CodegenState& state, Id<LirNode> value, Id<Type> type);
/// What the web host passes, as a value of the type.
Id<LirNode> fromHostValue(CodegenState& state, Id<LirNode> value, Id<Type> type);
/// The type in which the web host gives a value.
LirValueType hostResultLirType(const CodegenState& state, Id<Type> type);

}  // namespace rung
