/*
 * Finds loops in the block graph of the current function and runs changes on them. Blocks go by
 * their positions in `optimizer.graph`, so dominator trees, loops and nests computed here hold
 * only until that graph is built again; block ids outlive it. A typical path is graph, dominator
 * tree, loops, then questions about one loop such as its ways in or its counter. `changeLoops` and
 * `changeInnermostLoops` repeat this path after each change. Node sets are kept as numbers in
 * `optimizer.mark`, told apart by `lastMark`.
 */
#include "liropt/dominators.h"

#include <algorithm>

#include "liropt/editing.h"

namespace rung {

// A cycle cannot consist only of edges to later positions, so false rules out loops without a
// dominator tree. An edge from block 3 to itself counts too. True proves no loop yet: it depends
// on the block order alone.
bool hasReturningEdge(const BlockGraph& graph) {
  for (int block = 0; block < graph.size(); block++) {
    for (int successor : graph.successors[size_t(block)]) {
      if (successor <= block) return true;
    }
  }
  return false;
}

DominatorTree computeDominators(const LirOptimizer& optimizer) {
  return computeDominators(optimizer.graph.successors, optimizer.graph.predecessors);
}

bool isLoopHeader(const LirOptimizer& optimizer, const DominatorTree& tree, int block) {
  return std::ranges::any_of(optimizer.graph.predecessors[size_t(block)],
                             [&](int before) { return tree.dominates(block, before); });
}

std::vector<NaturalLoop> findLoops(const LirOptimizer& optimizer, const DominatorTree& tree) {
  return findLoops(tree, optimizer.graph.successors, optimizer.graph.predecessors);
}

bool changeLoops(LirOptimizer& optimizer, int maximumChanges,
                 const std::function<bool()>& changeLoop) {
  // Each change reads the whole function.
  constexpr size_t maximumBlocks = 1 << 16;
  // Large functions get fewer rounds: with 1023 blocks, 65536 / 1024 allows 64, even if the caller
  // permits 100. The added 1 avoids a division by zero, and one round is allowed at any size.
  // `maximumChanges` must be at least 1, or the bounds of the clamp would cross.
  maximumChanges = int(std::clamp(maximumBlocks / (currentBlocks(optimizer).size() + 1), size_t(1),
                                  size_t(maximumChanges)));
  for (int count = 0; count < maximumChanges; count++) {
    buildBlockGraph(optimizer);
    // The count stands for the rounds that changed something before this one, so stopping in the
    // first round returns false.
    if (!hasReturningEdge(optimizer.graph) || !changeLoop()) return count > 0;
  }
  // The limit ended the rounds. The graph was last built before the last change, so callers should
  // not count on it here.
  return true;
}

std::vector<uint8_t> findLoopBlocks(const LirOptimizer& optimizer) {
  std::vector<uint8_t> inLoop(optimizer.graph.blocks.size());
  if (!hasReturningEdge(optimizer.graph)) return inLoop;
  for (const NaturalLoop& loop : findLoops(optimizer, computeDominators(optimizer))) {
    for (int block : loop.blocks) inLoop[size_t(block)] = 1;
  }
  return inLoop;
}

bool isInLoop(const NaturalLoop& loop, int block) {
  return std::find(loop.blocks.begin(), loop.blocks.end(), block) != loop.blocks.end();
}

std::vector<uint8_t> markBlocks(const LirOptimizer& optimizer, const NaturalLoop& loop) {
  std::vector<uint8_t> contains(optimizer.graph.blocks.size());
  for (int block : loop.blocks) contains[size_t(block)] = 1;
  return contains;
}

// Ids stay valid when blocks are added or the graph is rebuilt, which positions do not.
std::vector<Id<LirBlock>> blocksOf(const LirOptimizer& optimizer, const NaturalLoop& loop) {
  std::vector<Id<LirBlock>> blocks;
  for (int block : loop.blocks) blocks.push_back(optimizer.graph.blocks[size_t(block)]);
  return blocks;
}

// Raising `lastMark` empties the previous set without touching its nodes. The set can be asked for
// only until something else takes a new mark.
void markNodes(LirOptimizer& optimizer, const NaturalLoop& loop) {
  optimizer.lastMark++;
  for (int block : loop.blocks) {
    for (Id<LirNode> node : nodesAt(optimizer, block)) optimizer.mark[node] = optimizer.lastMark;
  }
}

// Predecessors that the block dominates are ways back and are skipped. The result is also -1 when
// no other predecessor is left.
int findBlockBefore(const LirOptimizer& optimizer, const DominatorTree& tree, int block) {
  int entry = -1;
  for (int before : optimizer.graph.predecessors[size_t(block)]) {
    if (tree.dominates(block, before)) continue;
    if (entry >= 0) return -1;
    entry = before;
  }
  return entry;
}

std::optional<LoopWays> findLoopWays(const LirOptimizer& optimizer, const NaturalLoop& loop) {
  const std::vector<int>& before = optimizer.graph.predecessors[size_t(loop.header)];
  if (before.size() != 2) return {};
  bool isFirstLatch = isInLoop(loop, before[0]);
  // Equal answers mean that both come from inside or both from outside, so there is no pair of
  // entry and latch.
  if (isFirstLatch == isInLoop(loop, before[1])) return {};
  return isFirstLatch ? LoopWays{before[1], before[0]} : LoopWays{before[0], before[1]};
}

// Matches a counter phi, `next = counter + 1` and a latch that returns to the header while `next <
// limit`. With start 0 and limit 10, the counter takes 0 to 9. The test stands at the end of a
// round, so the first round runs even if the start is not below the limit.
std::optional<LoopRange> findLoopRange(const LirOptimizer& optimizer, const NaturalLoop& loop,
                                       const LoopWays& ways) {
  const BlockGraph& graph = optimizer.graph;
  // Hides the function of the same name: this one asks about nodes and relies on `markNodes`
  // having marked this loop last.
  auto isInLoop = [&](Id<LirNode> value) { return optimizer.mark[value] == optimizer.lastMark; };
  Id<LirBlock> latch = graph.blocks[size_t(ways.latch)];
  Id<LirNode> branch = terminatorOf(optimizer, latch, LirOpKind::ConditionalBranch);
  // The header must be the target for a true condition. With the targets swapped, the loop would
  // go on while the test fails.
  if (!branch || nodeAt(optimizer, branch).target != graph.blocks[size_t(loop.header)]) return {};
  const LirNode& test = nodeAt(optimizer, nodeAt(optimizer, branch).a);
  if (test.kind != LirOpKind::IntCompare || isInLoop(test.b) ||
      (compareCode(test) != LirCompareCode::SignedLess &&
       compareCode(test) != LirCompareCode::UnsignedLess)) {
    return {};
  }
  const LirNode& next = nodeAt(optimizer, test.a);
  if (next.kind != LirOpKind::Add || !isConstant(optimizer, next.b, 1)) return {};
  const LirNode& counter = nodeAt(optimizer, next.a);
  // The value that the phi receives from the latch must be the very sum that was tested; otherwise
  // the test says nothing about the next round.
  if (counter.kind != LirOpKind::Phi || !isInLoop(next.a) ||
      lirPhiValueFor(optimizer.module, counter, latch) != test.a) {
    return {};
  }
  Id<LirNode> start = lirPhiValueFor(optimizer.module, counter, graph.blocks[size_t(ways.entry)]);
  return start ? std::optional(LoopRange{start, test.b}) : std::nullopt;
}

// Puts a new block before each header that has several predecessors outside its loop. A header phi
// with x from A, y from B and z from the latch is split: the new block gets a phi of x and y, and
// the header keeps that phi and z. The old graph can be read throughout, since handling one header
// leaves the edges into the others as they were.
bool joinLoopEntries(LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  if (!hasReturningEdge(graph)) return false;
  DominatorTree tree = computeDominators(optimizer);
  std::vector<Id<LirBlock>> joined(graph.blocks.size());  // new blocks by the header behind them
  bool changed = false;
  for (const NaturalLoop& loop : findLoops(optimizer, tree)) {
    std::vector<Id<LirBlock>> entries;
    for (int before : graph.predecessors[size_t(loop.header)]) {
      if (!tree.dominates(loop.header, before)) entries.push_back(graph.blocks[size_t(before)]);
    }
    if (entries.size() < 2) continue;
    Id<LirBlock> header = graph.blocks[size_t(loop.header)];
    std::vector<Id<LirNode>> nodes;
    Id<LirBlock> entry = newBlock(optimizer, {});
    for (Id<LirNode> phi : std::vector(nodesOf(optimizer, header))) {
      if (nodeAt(optimizer, phi).kind != LirOpKind::Phi) break;
      nodes.push_back(lirAppendNode(optimizer.module, LirOpKind::Phi, nodeAt(optimizer, phi).type));
      for (Id<LirBlock> source : entries) {
        // The value has to be read before its entry is removed from the old phi.
        addPhiIncoming(optimizer, nodes.back(), source,
                       lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source));
        removePhiIncoming(optimizer, phi, source);
      }
      addPhiIncoming(optimizer, phi, entry, nodes.back());
    }
    for (Id<LirBlock> source : entries) {
      replaceTarget(optimizer, blockTerminator(optimizer, source), header, entry);
    }
    nodes.push_back(newBranch(optimizer, header));
    nodesOf(optimizer, entry) = std::move(nodes);
    joined[size_t(loop.header)] = entry;
    changed = true;
  }
  if (!changed) return false;
  // Each new block goes right before its header, so the edge between them leads forward. The list
  // is taken from the old graph and must be complete before the graph is rebuilt.
  std::vector<Id<LirBlock>> blocks;
  for (size_t i = 0; i < joined.size(); i++) {
    if (joined[i]) blocks.push_back(joined[i]);
    blocks.push_back(graph.blocks[i]);
  }
  setBlocks(optimizer, std::move(blocks));
  buildBlockGraph(optimizer);
  return true;
}

LoopNest findLoopNest(const LirOptimizer& optimizer, const std::vector<NaturalLoop>& loops) {
  std::vector<std::pair<size_t, int>> bySize;
  for (size_t i = 0; i < loops.size(); i++) bySize.emplace_back(loops[i].blocks.size(), int(i));
  // Largest first, so that a loop comes after those around it. If loop 1 has blocks 1 to 4 and
  // loop 0 has 2 and 3, loop 1 first claims all four. Loop 0 then finds 1 at its header, takes it
  // as parent and overwrites blocks 2 and 3.
  std::sort(bySize.rbegin(), bySize.rend());
  LoopNest nest;
  nest.innermost.assign(optimizer.graph.blocks.size(), -1);
  nest.parent.assign(loops.size(), -1);
  nest.hasInner.assign(loops.size(), 0);
  for (auto [size, loop] : bySize) {
    int around = nest.innermost[size_t(loops[size_t(loop)].header)];
    nest.parent[size_t(loop)] = around;
    if (around >= 0) nest.hasInner[size_t(around)] = 1;
    for (int block : loops[size_t(loop)].blocks) nest.innermost[size_t(block)] = loop;
  }
  return nest;
}

bool changeInnermostLoops(LirOptimizer& optimizer, int maximumChanges,
                          const std::function<bool(const FunctionLoops&, int loop)>& changeLoop) {
  // Ids rather than positions, because the set lasts over several rounds and the graph is rebuilt
  // in between.
  Set<Id<LirBlock>> seen;  // headers
  return changeLoops(optimizer, maximumChanges, [&] {
    joinLoopEntries(optimizer);
    FunctionLoops all{.tree = computeDominators(optimizer)};
    all.loops = findLoops(optimizer, all.tree);
    all.nest = findLoopNest(optimizer, all.loops);
    for (size_t i = 0; i < all.loops.size(); i++) {
      Id<LirBlock> header = optimizer.graph.blocks[size_t(all.loops[i].header)];
      bool isRare = nodeAt(optimizer, blockTerminator(optimizer, header)).isSlowPath;
      // `seen` is asked last, so a loop skipped for its inner loops is not recorded and can still
      // be shown once they are gone.
      if (all.nest.hasInner[i] || isRare || !seen.add(header)) continue;
      // `all` describes the function before the change, so the remaining loops must not be visited
      // with it.
      if (changeLoop(all, int(i))) return true;
    }
    return false;
  });
}

// Works backwards from the blocks that end in `Unreachable`. A predecessor joins once all its
// successors are marked; if one is still missing, it is looked at again when that one is taken
// from the list. Blocks on a cycle stay unmarked, since each waits for the next.
std::vector<uint8_t> findDoomedBlocks(const LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<uint8_t> doomed(graph.blocks.size());
  std::vector<int> work;
  for (int block = 0; block < graph.size(); block++) {
    if (!terminatorOf(optimizer, graph.blocks[size_t(block)], LirOpKind::Unreachable)) continue;
    doomed[size_t(block)] = 1;
    work.push_back(block);
  }
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    for (int predecessor : graph.predecessors[size_t(block)]) {
      const std::vector<int>& successors = graph.successors[size_t(predecessor)];
      if (doomed[size_t(predecessor)] ||
          !std::all_of(successors.begin(), successors.end(),
                       [&doomed](int successor) { return doomed[size_t(successor)] != 0; })) {
        continue;
      }
      doomed[size_t(predecessor)] = 1;
      work.push_back(predecessor);
    }
  }
  return doomed;
}

// Reserves one mark for each block. With `lastMark` at 10 and three blocks, it returns 11 and the
// nodes get 11 to 13, so a mark of 12 means position 1. Marks below the returned number belong to
// nodes that stand in none of these blocks.
int32_t markPlaces(LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  int32_t firstMark = optimizer.lastMark + 1;
  optimizer.lastMark += graph.size();
  for (int block = 0; block < graph.size(); block++) {
    for (Id<LirNode> node : nodesAt(optimizer, block)) {
      optimizer.mark[node] = firstMark + block;
    }
  }
  return firstMark;
}

}  // namespace rung
