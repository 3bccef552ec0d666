#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// Lists that only hold elements of what lives longer, and does not change as long as they live, do
/// not count them. That holds for lists of a function and for those that all its callers only read.
void lendElementsToLists(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
