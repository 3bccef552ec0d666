#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// Handlers of events retain what they captured and release it when they return. Where nothing that
/// a handler does can release a reference, both go.
void markReleaseFreeFunctions(LoweringState& state);

}  // namespace rung
