#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// `map.remove(key); map[key] = value` makes an entry the last one. It can go there as it is.
void renewEntries(ReferenceState& state);
/// `list.remove_at(i); list.insert(k, x)` moves what stands between the two places, once.
void moveElements(ReferenceState& state);

}  // namespace rung
