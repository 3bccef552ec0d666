#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The first function whose variables take more memory than any stack has; none when all fit.
Id<IrFunction> findOversizedFrame(CodegenState& state);

/// Writes the body of a function that was declared.
void lowerFunctionToLir(CodegenState& state, Id<IrFunction> function);

}  // namespace rung
