#pragma once

#include <cstdint>
#include <vector>

#include "lir/low_ir_module.h"

namespace rung {

/// For each block the blocks behind or before it, by their positions.
using BlockEdges = std::vector<std::vector<int>>;

/// The successors of each block of the function, each named once.
BlockEdges blockSuccessors(const LowIrModule& module, Id<LirFunction> function);
BlockEdges reversedEdges(const BlockEdges& edges);
/// The blocks that can be reached from the first one, each before those behind it, but for loops.
std::vector<int> reversePostOrder(const BlockEdges& successors);
/// The groups of two and more blocks that can all reach each other, among those that can be reached
/// from the first one.
std::vector<std::vector<int>> findCircles(const BlockEdges& successors);

/// Which blocks every path to a block passes. Block 0 is the entry.
struct DominatorTree {
  std::vector<int> order;      // reverse post-order of the blocks that can be reached
  std::vector<int> immediate;  // the nearest dominator; -1 when the block cannot be reached
  // The blocks that a block dominates have the numbers behind its own.
  std::vector<int> number{};
  std::vector<int> dominatedCount{};  // with the block itself

  /// Whether every path to b leads through a.
  bool dominates(int a, int b) const;
  /// The blocks whose nearest dominator is this one, for each block, in the order of `order`.
  BlockEdges children() const;
};

DominatorTree computeDominators(const BlockEdges& successors, const BlockEdges& predecessors);

/// Enters each block that can be reached behind its nearest dominator. `leave` gets what `enter`
/// gave for a block when all that it dominates are done.
template <typename Enter, typename Leave>
void walkDominators(const DominatorTree& tree, Enter enter, Leave leave) {
  struct Visit {
    int block = 0;
    size_t nextChild = 0;
    decltype(enter(0)) entered{};
  };
  BlockEdges children = tree.children();
  std::vector<Visit> stack;
  stack.push_back({0, 0, enter(0)});
  while (!stack.empty()) {
    Visit& visit = stack.back();
    const std::vector<int>& dominated = children[size_t(visit.block)];
    if (visit.nextChild < dominated.size()) {
      int block = dominated[visit.nextChild++];
      stack.push_back({block, 0, enter(block)});
    } else {
      leave(visit.entered);
      stack.pop_back();
    }
  }
}

/// The blocks of a loop: its header, and all from which control comes back to it.
struct NaturalLoop {
  int header = 0;
  std::vector<int> blocks;  // in reverse post-order; the header is the first
};

/// One loop for each header, in the order in which the headers are found.
std::vector<NaturalLoop> findLoops(const DominatorTree& tree, const BlockEdges& successors,
                                   const BlockEdges& predecessors);

}  // namespace rung
