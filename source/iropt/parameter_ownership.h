#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// A function that keeps an argument makes a reference of its own, though its callers often release
/// theirs right after the call. Such parameters become owned: the caller hands its reference on.
void findOwnedParameters(ReferenceState& state);

}  // namespace rung
