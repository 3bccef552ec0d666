#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// `map.remove(key); map[key] = value` makes an entry the last one. It can go there as it is.
void renewEntries(ReferenceState& state);

}  // namespace rung
