#pragma once

#include "ir/analysis_state.h"

namespace rung {

/// The functions of the program that nobody calls but its `Call` nodes.
SideColumn<IrFunction, bool> findFunctionsWithKnownCalls(const AnalysisState& state);

}  // namespace rung
