#pragma once

#include "lir/runtime_functions.h"
#include "liropt/editing.h"

// The passes that look at all functions of the module.
namespace rung {

/// Functions of the library that end the program.
inline constexpr RuntimeFunction endingFunctions[] = {
    RuntimeFunction::Fail,
    RuntimeFunction::FailIndex,
    RuntimeFunction::StringFailIndex,
    RuntimeFunction::FailDivision,
    RuntimeFunction::FailLibrary,
    RuntimeFunction::FailLibraryFunction,
    RuntimeFunction::FailStack,
    RuntimeFunction::FailCompact,
    RuntimeFunction::Exit,
};

/// Takes the bodies of functions that nothing refers to now or later.
void removeUnreachableFunctions(LirOptimizer& optimizer);
/// Of the built-in library; none when the program has no use for it.
Id<LirFunction> findLibraryFunction(const LowIrModule& module, RuntimeFunction function);
/// Empties functions of the library that do nothing because the program lacks what they wait for.
void emptyIdleFunctions(LirOptimizer& optimizer);
/// Calls functions directly where the dispatch tables of an interface lead to at most two.
void makeDispatchedCallsDirect(LirOptimizer& optimizer);
/// Fills `callSites` and `addressTaken`.
void countCallSites(LirOptimizer& optimizer);
/// Fills `least` of the parameters, whose functions have been looked at before.
void findRecursionStarts(LirOptimizer& optimizer);
/// Fills `isRare` of the functions, whose calls have been counted.
void markRareFunctions(LirOptimizer& optimizer);
/// Fills `parameters`, `role` and `countedType`. Gets all functions, callees first.
void findParameterFacts(LirOptimizer& optimizer, std::span<const Id<LirFunction>> bottomUp);
/// Takes the parameters away that functions have no use for. Facts about parameters do not hold any
/// more then.
void removeUnusedParameters(LirOptimizer& optimizer);
/// Lets one function stand for all that do the same in the same way.
void mergeEqualFunctions(LirOptimizer& optimizer);
/// Fills `isOpaque`.
void markOpaqueCallers(LirOptimizer& optimizer);
/// Fills `isInCircle`.
void markCircles(LirOptimizer& optimizer);
/// Finds the functions that are called from loops or in circles, or from such functions.
SideColumn<LirFunction, bool> findFrequentFunctions(LirOptimizer& optimizer);
/// Lets functions work on the records of their callers instead of copies where nobody else can
/// touch these meanwhile. Facts about parameters do not hold any more then.
void shareRecordsWithCallers(LirOptimizer& optimizer);
/// Gives functions that hand texts on to themselves, such as matchers of patterns, a copy for plain
/// texts: those whose letters take one byte each.
void separatePlainTexts(LirOptimizer& optimizer);
/// Spares new objects the zeros where the program writes all their fields at once.
void leaveNewObjectsUnfilled(LirOptimizer& optimizer);

/// Functions that generated code of the back ends calls, and that must stay as they are.
bool isSpecialFunction(const LowIrModule& module, Id<LirFunction> function);
/// Functions that are needed even when nothing in the module refers to them.
bool isRoot(const LowIrModule& module, Id<LirFunction> function);

}  // namespace rung
