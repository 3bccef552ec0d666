#pragma once

#include "codegen/register_allocator.h"

namespace rung {

/// Puts the blocks of the function behind each other as they follow when the program runs: loops
/// stay together, and blocks that end the program come last. Blocks that are never reached go away.
/// Returns the shape for the new order.
FunctionShape layOutBlocks(LowIrModule& module, Id<LirFunction> function);

}  // namespace rung
