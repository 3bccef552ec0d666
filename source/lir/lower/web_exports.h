#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// What the loader script of the web target calls.
void generateWebExports(CodegenState& state);

}  // namespace rung
