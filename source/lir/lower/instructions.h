#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Appends the code of one mid-level node to the current block; may leave another one current.
void lowerIrInstruction(CodegenState& state, Id<IrNode> node);

}  // namespace rung
