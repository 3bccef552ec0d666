#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Function;

/// Checks the body of a function unless that has been done or is being done, and finds the result
/// type when none is written.
void checkFunctionBody(CheckerState& state, Id<Function> function);

/// Checks that the main module has what the program begins with.
void checkEntrySignature(CheckerState& state);

}  // namespace rung
