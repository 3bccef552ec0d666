#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// Gives the large stack slots of the current function, whose body is complete, memory of the heap
/// instead, from its entry to its returns: stacks are small, arrays may hold millions of elements.
void moveLargeSlotsToHeap(CodegenState& state);

}  // namespace rung
