#pragma once

#include <vector>

#include "liropt/editing.h"

namespace rung {

/// Some blocks of the current function once more. The copies lead to each other where the blocks
/// lead to each other.
struct BlockCopies {
  std::vector<Id<LirBlock>> originals;
  ValueMap values;
  Map<Id<LirBlock>, Id<LirBlock>> blocks;
};

/// The copies become part of the function with `mergeBehindCopies`.
BlockCopies copyBlocks(LirOptimizer& optimizer, std::vector<Id<LirBlock>> originals);

/// Lets all that stands behind the blocks take the values of whichever copy ran. No edge may lead
/// out of a copy where none leads out of its original. Leaves an up-to-date block graph.
void mergeBehindCopies(LirOptimizer& optimizer, const BlockCopies& copies);

}  // namespace rung
