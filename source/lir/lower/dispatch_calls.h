#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// A call of a function of an interface, through the dispatch table of the value.
void lowerDispatchCall(CodegenState& state, const IrNode& node);

}  // namespace rung
