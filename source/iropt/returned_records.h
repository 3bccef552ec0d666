#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// `item = items[key]; item.count += 1; items[key] = item`: finds the nodes that put a record back
/// where it came from, with the same references in it, and marks them as
/// `NodeMarks::returnsRecord`.
void findReturnedRecords(ReferenceState& state, HolderFlow& flow);
/// Counts none of their references where records go back into lists.
void storeReturnedRecords(ReferenceState& state);

}  // namespace rung
