#pragma once

#include "lir/lower/codegen_state.h"

// Calls of functions with a name, and of function values.
namespace rung {

void lowerCall(CodegenState& state, const IrNode& node);
/// Of a function of a foreign block.
void lowerForeignFunctionCall(CodegenState& state, const IrNode& node);
void lowerCallValue(CodegenState& state, const IrNode& node);

}  // namespace rung
