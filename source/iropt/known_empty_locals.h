#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Marks releases of locals that hold nothing, and default values for locals that are empty
/// already, as removed.
void removeReleasesOfNothing(ReferenceState& state);

}  // namespace rung
