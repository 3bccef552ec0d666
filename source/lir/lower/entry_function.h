#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Declares the initialiser and writes what runs before and after the program: the entry function,
/// or the exported functions of a library build.
void generateEntryFunction(CodegenState& state);

/// Tells the library where functions return whose stack has grown. Runs once, at the start.
void storeGrowthRoutines(CodegenState& state);

}  // namespace rung
