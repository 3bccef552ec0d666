#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// `map.keys()` and `map.values()` make lists. Where these are only read while the map stays as it
/// is, the function looks into the map instead. True when the function has changed: what is known
/// about it has to be found anew.
bool readMapsInPlace(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
