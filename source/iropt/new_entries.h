#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// `if key in map: ... else: ...; map[key] = value`: makes the entry without a second search where
/// the map has no such key on all ways there.
void addNewEntries(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
