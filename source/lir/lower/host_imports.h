#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Of a function of the web host.
void lowerHostImportCall(CodegenState& state, const IrNode& node);

}  // namespace rung
