#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Lets a value that is copied out of a place take the place's reference with it when the place
/// gets another value right after, as when two elements are exchanged. Removed nodes are only
/// marked.
void moveExchangedValues(ReferenceState& state);

}  // namespace rung
