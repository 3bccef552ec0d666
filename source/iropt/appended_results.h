#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Functions that make texts get a second form, which appends to a text of the caller what they
/// would return. Calls whose result is only appended to a text, or joined with others, use it. Runs
/// behind the passes over reference counts.
void appendResults(ReferenceState& state);

}  // namespace rung
