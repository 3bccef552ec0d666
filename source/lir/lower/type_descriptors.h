#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The address of the `TypeDescription` of the type, by which the library handles its values.
Id<LirNode> getTypeDescriptor(CodegenState& state, Id<Type> type);

}  // namespace rung
