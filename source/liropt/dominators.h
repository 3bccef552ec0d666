#pragma once

#include <vector>

#include "liropt/lir_optimizer.h"

namespace rung {

/// Blocks by their positions in the graph of the current function.
struct DominatorTree {
  std::vector<int> order;      // reverse post-order of the blocks that can be reached
  std::vector<int> immediate;  // the nearest dominator; -1 when the block cannot be reached

  /// Whether every path to b leads through a.
  bool dominates(int a, int b) const;
  /// The blocks whose nearest dominator is this one, for each block, in the order of `order`.
  std::vector<std::vector<int>> children() const;
};

/// Needs an up-to-date block graph.
DominatorTree computeDominators(const LirOptimizer& optimizer);

/// The blocks of a loop: its header, and all from which control comes back to it.
struct NaturalLoop {
  int header = 0;
  std::vector<uint8_t> contains;  // for each block of the graph
  int size = 0;
};

/// One loop for each header, in the order in which the headers are found.
std::vector<NaturalLoop> findLoops(const LirOptimizer& optimizer, const DominatorTree& tree);

/// Marks the blocks from which every path ends at a place that is never left.
std::vector<uint8_t> findDoomedBlocks(const LirOptimizer& optimizer);

}  // namespace rung
