#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The operations of parallel loops. None when the operation has no value.
Id<LirNode> lowerLoopOperation(CodegenState& state, const IrNode& node);

}  // namespace rung
