#pragma once

#include "ir/analysis_state.h"

namespace rung {

/// Makes sure that what an address points into lives as long as the call that gets it: keeps the
/// object that owns the place alive across the call, and reports calls that may change the
/// container whose element they work on. `state` is new.
void checkIr(AnalysisState& state);

}  // namespace rung
