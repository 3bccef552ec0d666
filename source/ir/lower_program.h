#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// Fills the program from the checked context: tables of records and interfaces, then every
/// function with its body. The order of the work is the order of the functions in listings, symbols
/// and generated code. Reports nothing.
void lowerProgram(LoweringState& state);

/// Enters the record of a declaration, unless its type has a row.
void addRecordRow(LoweringState& state, Id<Declaration> declaration);

}  // namespace rung
