#pragma once

#include <vector>

#include "link/codegen_unit.h"

namespace rung {

/// The function of an optimised program that unpacks its data, and those that only it needs. None
/// when the program has no such code.
std::vector<Id<LirFunction>> unpackingFunctions(const LowIrModule& lir);

/// The data that an optimised program carries packed, in the order of `globals`. None when packing
/// would not pay, or when the program has no code that unpacks.
std::vector<Id<LirGlobal>> selectPackedGlobals(const CodegenUnit& unit,
                                               const std::vector<Id<LirGlobal>>& globals);

/// Packs these globals and the location table. The program finds all of it in its zero-initialised
/// memory once it has unpacked it. All other data must have its place.
void packDataImage(CodegenUnit& unit, const std::vector<Id<LirGlobal>>& packed,
                   Id<LirFunction> entry);

}  // namespace rung
