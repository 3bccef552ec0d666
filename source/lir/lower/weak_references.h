#pragma once

#include "lir/lower/codegen_state.h"

// Weak references, and pools, whose objects are found through them.
namespace rung {

Id<LirNode> lowerWeakFromReference(CodegenState& state, const IrNode& node);
/// The object while its generation is that of the weak reference and its count is above 0.
void lowerWeakToReference(CodegenState& state, const IrNode& node);
Id<LirNode> lowerPoolNew(CodegenState& state, const IrNode& node);

}  // namespace rung
