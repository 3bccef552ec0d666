#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Appends parts of texts without making texts of them first: `text += name.slice(0, 1)`.
void appendSlices(ReferenceState& state);

}  // namespace rung
