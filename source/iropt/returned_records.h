#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// `item = map[key]; item.count += 1; map[key] = item`: finds the nodes that put a record back
/// where it came from, with the same references in it, and marks them as
/// `NodeMarks::returnsRecord`.
void findReturnedRecords(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
