#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Reads the bytes of texts where they stand, when a list of them would only be read:
/// `for byte in text.bytes()`. The function holds the text meanwhile, so that it stays as it is.
void readBytesInPlace(ReferenceState& state);

}  // namespace rung
