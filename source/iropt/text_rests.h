#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Texts that only lose letters in front, `text = text.slice(1, length(text))`, stay whole: the
/// function counts where the rest begins. Functions that are called with such a rest get a second
/// form, which takes the text and the place.
void countIntoTexts(ReferenceState& state);

}  // namespace rung
