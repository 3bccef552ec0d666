#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Writes the body of a function that was declared.
void lowerFunctionToLir(CodegenState& state, Id<IrFunction> function);

}  // namespace rung
