/*
 * Declares the step that turns one mathematical builtin into LIR.
 */
#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

void lowerMathOperation(CodegenState& state, const IrNode& node);

}  // namespace rung
