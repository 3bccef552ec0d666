/*
 * Declares the step that lowers one built-in operation node during code generation.
 */
#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

void lowerBuiltinOperation(CodegenState& state, const IrNode& node);

}  // namespace rung
