#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Lets the elements of a list keep their references while a loop moves them by one place each, as
/// when a value is put where it belongs among sorted ones. Removed nodes are only marked.
void moveShiftedElements(ReferenceState& state);

}  // namespace rung
