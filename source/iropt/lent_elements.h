#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// Lets arrays that only loops of the current function see, `for row in [above, here, below]`, hold
/// values that somebody else keeps without references of their own.
void lendElementsToArrays(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
