#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The address of the `TypeDescription` of the type, by which the library handles its values.
Id<LirNode> getTypeDescriptor(CodegenState& state, Id<Type> type);
/// The same for lists that do not count their elements.
Id<LirNode> getLentDescriptor(CodegenState& state, Id<Type> type);

}  // namespace rung
