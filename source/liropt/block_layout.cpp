/*
 * Decides the order in which the blocks of a function stand, and puts blocks of their own on edges
 * that lead from a choice into phis. The layout walks greedily from the entry: a placed block
 * names the neighbour it wants behind it, and where that one is taken already, the walk resumes at
 * the first block without a place. Both passes work with positions in the block graph, so they
 * rebuild it first, and they hand their result to `setBlocks`.
 */
#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

/// Whether control should not fall through to the block when there is a choice.
bool isPoorNeighbour(const LirOptimizer& optimizer, const std::vector<uint8_t>& placed, int block) {
  Id<LirBlock> id = optimizer.graph.blocks[size_t(block)];
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[id].nodes;
  // A lone jump to a block that has its place already must stay a jump wherever it stands, so
  // falling into it gains nothing.
  if (nodes.size() != 1 || !terminatorOf(optimizer, id, LirOpKind::Branch)) return false;
  int target = optimizer.blockPosition[nodeAt(optimizer, nodes[0]).target];
  return placed[size_t(target)] != 0;
}

/// The block that should follow; -1 when it makes no difference.
int chooseNeighbour(const LirOptimizer& optimizer, const std::vector<uint8_t>& placed,
                    const std::vector<uint8_t>& doomed, int block) {
  Id<LirNode> last = blockTerminator(optimizer, optimizer.graph.blocks[size_t(block)]);
  if (!last) return -1;
  const LirNode& node = nodeAt(optimizer, last);
  if (node.kind == LirOpKind::Branch) return optimizer.blockPosition[node.target];
  if (node.kind != LirOpKind::ConditionalBranch) return -1;
  int whenTrue = optimizer.blockPosition[node.target];
  int whenFalse = optimizer.blockPosition[node.falseTarget];
  bool prefersFalse = placed[size_t(whenTrue)] ||
                      (doomed[size_t(whenTrue)] && !doomed[size_t(whenFalse)]) ||
                      isPoorNeighbour(optimizer, placed, whenTrue);
  // When both sides are placed, this returns a placed block; `layoutBlocks` checks for that and
  // scans on.
  return prefersFalse && !placed[size_t(whenFalse)] ? whenFalse : whenTrue;
}

}  // namespace

void splitEdgesIntoPhiBlocks(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  LowIrModule& module = optimizer.module;
  std::vector<Id<LirBlock>> blocks;
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    blocks.push_back(block);
    Id<LirNode> last = blockTerminator(optimizer, block);
    if (!last) continue;
    LirNode& node = nodeAt(optimizer, last);
    if (node.kind != LirOpKind::ConditionalBranch && node.kind != LirOpKind::Switch) continue;
    // One new block serves all edges to the same target.
    std::vector<Id<LirBlock>> targets;
    for (Id<LirBlock> target : lirSuccessors(module, node)) {
      bool isNew = std::find(targets.begin(), targets.end(), target) == targets.end();
      if (isNew && startsWithPhis(optimizer, target)) targets.push_back(target);
    }
    // The targets were collected first, because splitting an edge changes the terminator that the
    // loop above reads.
    for (Id<LirBlock> target : targets) blocks.push_back(splitEdge(optimizer, block, target));
  }
  setBlocks(optimizer, std::move(blocks));
}

void layoutBlocks(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  std::vector<uint8_t> doomed = findDoomedBlocks(optimizer);
  std::vector<uint8_t> placed(graph.blocks.size());
  std::vector<int> order;
  // Only moves forward, since no block loses its place again; all scans together pass over the
  // blocks once.
  size_t scan = 0;
  for (int next = 0; next >= 0;) {
    placed[size_t(next)] = 1;
    order.push_back(next);
    next = chooseNeighbour(optimizer, placed, doomed, next);
    if (next >= 0 && !placed[size_t(next)]) continue;
    while (scan < placed.size() && placed[scan]) scan++;
    next = scan < placed.size() ? int(scan) : -1;
  }
  // What ends in a failure stands behind everything else.
  std::vector<Id<LirBlock>> blocks;
  // With the walk 0, 2, 1, 3 and block 2 doomed, the result is 0, 1, 3, 2. When the entry itself
  // is doomed, nothing moves, which keeps it in front.
  std::vector<Id<LirBlock>> last;
  for (int block : order) {
    (doomed[size_t(block)] && !doomed[0] ? last : blocks).push_back(graph.blocks[size_t(block)]);
  }
  blocks.insert(blocks.end(), last.begin(), last.end());
  setBlocks(optimizer, std::move(blocks));
}

}  // namespace rung
