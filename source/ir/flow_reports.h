#pragma once

#include "ir/flow_summaries.h"

namespace rung {

/// Holds the effects of functions against what their use promises, each finding an error:
/// parallel loops, calls on other threads, and what comes out of shared cells. Where a parallel
/// loop leaves its elements alone, also as `lasting` knows the functions, its operations are told so.
void reportFlowEffects(FlowState& state, const FlowState& lasting);

}  // namespace rung
