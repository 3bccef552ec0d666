#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Web: marks the calls that may suspend, and adds the functions that save their state.
void markWaitingCalls(CodegenState& state);

}  // namespace rung
