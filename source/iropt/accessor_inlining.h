#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Replaces calls of short functions that only fetch a value. The reference that they make for
/// their caller then stands beside its release, where later passes can leave out both.
void inlineAccessors(ReferenceState& state);

}  // namespace rung
