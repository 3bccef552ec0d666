#pragma once

#include "ir/analysis_state.h"

// Numbers that are the same in every run of the program.
namespace rung {

/// The constant that a local of the current function always holds; none for all others.
Id<IrNode> numberIn(const AnalysisState& state, Id<IrLocal> local);
bool isSameNumber(const IrNode& a, const IrNode& b);

/// Puts constants in place of parameters that get the same number in each call.
void replaceSteadyArguments(AnalysisState& state);

}  // namespace rung
