#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// Lets loops over maps count positions instead of the numbers of entries, where no entry moves
/// meanwhile.
void walkMapsByPosition(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
