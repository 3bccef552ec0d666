#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "lir/control_flow.h"
#include "liropt/lir_optimizer.h"

namespace rung {

// Blocks are named by their positions in the graph of the current function, which must be up to
// date.

/// Whether an edge leads to no later block. Otherwise there are no loops.
bool hasReturningEdge(const BlockGraph& graph);
DominatorTree computeDominators(const LirOptimizer& optimizer);
std::vector<NaturalLoop> findLoops(const LirOptimizer& optimizer, const DominatorTree& tree);

/// Calls `changeLoop` with an up-to-date graph until it finds no loop to change, but only so often.
/// Returns whether it changed any.
bool changeLoops(LirOptimizer& optimizer, int maximumChanges,
                 const std::function<bool()>& changeLoop);

/// Whether a way leads back to the block from what only it leads to.
bool isLoopHeader(const LirOptimizer& optimizer, const DominatorTree& tree, int block);
/// Marks the blocks that belong to a loop.
std::vector<uint8_t> findLoopBlocks(const LirOptimizer& optimizer);

/// Reads the list of its blocks.
bool isInLoop(const NaturalLoop& loop, int block);
/// Marks the blocks of one loop.
std::vector<uint8_t> markBlocks(const LirOptimizer& optimizer, const NaturalLoop& loop);
std::vector<Id<LirBlock>> blocksOf(const LirOptimizer& optimizer, const NaturalLoop& loop);
/// Gives all nodes of the loop a new mark, which is `lastMark`.
void markNodes(LirOptimizer& optimizer, const NaturalLoop& loop);

/// The only block from which control comes to this one, unless it has been here before; -1 when
/// there are several. For a header: from which it comes into the loop.
int findBlockBefore(const LirOptimizer& optimizer, const DominatorTree& tree, int block);

/// The blocks from which control comes to the header of a loop.
struct LoopWays {
  int entry = -1;  // from outside
  int latch = -1;  // from the end of a round
};
/// Nothing when there are several of a kind.
std::optional<LoopWays> findLoopWays(const LirOptimizer& optimizer, const NaturalLoop& loop);

/// The numbers through which a loop counts up by 1.
struct LoopRange {
  Id<LirNode> start{};
  Id<LirNode> limit{};  // known before the loop
};
/// Nothing when the loop does not end its rounds with such a step, and goes on only while it stays
/// below the limit. Its nodes must have the last mark.
std::optional<LoopRange> findLoopRange(const LirOptimizer& optimizer, const NaturalLoop& loop,
                                       const LoopWays& ways);

/// Lets control come into each loop from one block. Keeps the graph up to date.
bool joinLoopEntries(LirOptimizer& optimizer);

/// Which loops stand in which.
struct LoopNest {
  std::vector<int> innermost;     // the smallest loop around each block; -1: none
  std::vector<int> parent;        // the smallest loop around each loop; -1: none
  std::vector<uint8_t> hasInner;  // whether others stand in each loop

  bool isInLoop(int block, int loop) const {
    int around = innermost[size_t(block)];
    while (around >= 0 && around != loop) around = parent[size_t(around)];
    return around == loop;
  }
};

LoopNest findLoopNest(const LirOptimizer& optimizer, const std::vector<NaturalLoop>& loops);

/// The loops of the current function while none of them changes.
struct FunctionLoops {
  DominatorTree tree;
  std::vector<NaturalLoop> loops;
  LoopNest nest;
};

/// Calls `changeLoop` for each loop that has no inner one and is no slow path, by its position.
/// Like `changeLoops` otherwise: it starts over after each change, and shows no loop twice.
bool changeInnermostLoops(LirOptimizer& optimizer, int maximumChanges,
                          const std::function<bool(const FunctionLoops&, int loop)>& changeLoop);

/// Marks the blocks from which every path ends at a place that is never left.
std::vector<uint8_t> findDoomedBlocks(const LirOptimizer& optimizer);

/// Makes the mark of each node the position of its block plus the number that this returns.
int32_t markPlaces(LirOptimizer& optimizer);

}  // namespace rung
