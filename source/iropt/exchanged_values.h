#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Lets a value that is copied out of a place or variable take the reference with it when that gets
/// another value right after, as when two elements are exchanged. Removed nodes are only
/// marked.
void moveExchangedValues(ReferenceState& state);

}  // namespace rung
