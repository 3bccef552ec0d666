/*
 * Lowers a two-operand operator node and stores its result.
 */
#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

void lowerBinaryOperator(CodegenState& state, const IrNode& node);

}  // namespace rung
