#pragma once

#include "liropt/editing.h"

// The passes that look at all functions of the module.
namespace rung {

/// Takes the bodies of functions that nothing refers to.
void removeUnreachableFunctions(LirOptimizer& optimizer);
/// Fills `callSites` and `addressTaken`.
void countCallSites(LirOptimizer& optimizer);
/// Fills `isOpaque`.
void markOpaqueCallers(LirOptimizer& optimizer);
/// Fills `parameters`, `role` and `pairId`.
void analyzeParameters(LirOptimizer& optimizer);
/// Calls functions of dispatch tables directly where there is only one choice, or two.
void devirtualizeCalls(LirOptimizer& optimizer);
/// Lets functions that do the same share one body. Needs `isOpaque`.
void mergeIdenticalFunctions(LirOptimizer& optimizer);

/// Functions that generated code of the back ends calls, and that must stay as they are.
bool isSpecialFunction(const LowIrModule& module, Id<LirFunction> function);

}  // namespace rung
