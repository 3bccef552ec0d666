#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Finds the fields whose texts grow somewhere in the program.
void findGrowingFields(ReferenceState& state);
/// `text = ""` for a variable or field whose text grows: what it held is emptied where it is when
/// nobody else holds it. Removed nodes are only marked.
void renewTexts(ReferenceState& state);

}  // namespace rung
