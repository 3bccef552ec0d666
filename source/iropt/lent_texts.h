#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// Finds the parameters that take texts or lists of bytes which their functions only read.
void findTextReaders(ReferenceState& state);

/// Lets the function look at parts of texts, and at their bytes, where they stand: `text.slice(1, 4)`
/// and `text.bytes()` make nothing new when what they give is only read, be it by other functions.
void lendTexts(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
