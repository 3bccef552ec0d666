#include <algorithm>
#include <numeric>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumLoops = 32;             // in a function: each of them reads it once
constexpr int maximumChoice = 16;            // blocks between a branch and where its ways meet
constexpr size_t maximumSkippedBlocks = 16;  // of a loop inside that in which a test stands

/// A test in a loop that has the same answer in each round, and ends the program when it fails.
struct SteadyTest {
  Id<LirNode> condition{};
  Id<LirBlock> failure{};
  bool failsWhenTrue = false;
};

struct BlockOrder {
  std::vector<int> rank;  // only edges that go round lead back
  /// Where control surely comes to from each block: behind the loop for the header of a loop that
  /// ends and changes nothing, else the block itself.
  std::vector<int> places;
};

bool changesSomething(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (isTerminator(node.kind)) return false;
  return node.kind == LirOpKind::Store || isCall(node.kind) || mayWriteMemory(optimizer, id);
}

bool changesSomething(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return std::any_of(nodes.begin(), nodes.end(),
                     [&](Id<LirNode> node) { return changesSomething(optimizer, node); });
}

/// The only block behind a loop that surely ends and changes nothing; -1 for other loops. What ends
/// the program does not count.
int findBlockBehind(LirOptimizer& optimizer, const NaturalLoop& loop) {
  const BlockGraph& graph = optimizer.graph;
  if (loop.blocks.size() > maximumSkippedBlocks) return -1;
  markNodes(optimizer, loop);
  int behind = -1;
  for (int position : loop.blocks) {
    Id<LirBlock> block = graph.blocks[size_t(position)];
    if (changesSomething(optimizer, block)) return -1;
    for (int next : graph.successors[size_t(position)]) {
      if (isInLoop(loop, next) || isPlainFailure(optimizer, graph.blocks[size_t(next)])) continue;
      if (behind >= 0 && behind != next) return -1;
      behind = next;
    }
  }
  std::optional<LoopWays> ways = findLoopWays(optimizer, loop);
  return ways && findLoopRange(optimizer, loop, *ways) ? behind : -1;
}

/// See `BlockOrder`.
std::vector<int> findNextPlaces(LirOptimizer& optimizer, const std::vector<NaturalLoop>& loops) {
  std::vector<int> places(optimizer.graph.blocks.size());
  std::iota(places.begin(), places.end(), 0);
  LoopNest nest = findLoopNest(optimizer, loops);
  for (size_t i = 0; i < loops.size(); i++) {
    if (nest.hasInner[i] || nest.parent[i] < 0) continue;
    int behind = findBlockBehind(optimizer, loops[i]);
    if (behind >= 0) places[size_t(loops[i].header)] = behind;
  }
  return places;
}

/// The block where all ways behind a branch meet that do not end in a plain failure; -1 when they
/// change something before, go round or leave the loop.
template <typename IsInLoop>
int meetingPoint(const LirOptimizer& optimizer, const BlockOrder& order, int branch,
                 IsInLoop isInLoop) {
  const BlockGraph& graph = optimizer.graph;
  const std::vector<int>& rank = order.rank;
  std::vector<int> open;
  auto follow = [&](int block) {
    for (int successor : graph.successors[size_t(block)]) {
      int next = order.places[size_t(successor)];
      Id<LirBlock> target = graph.blocks[size_t(next)];
      if (isPlainFailure(optimizer, target)) continue;
      if (rank[size_t(next)] <= rank[size_t(block)] || !isInLoop(target)) return false;
      if (std::find(open.begin(), open.end(), next) == open.end()) open.push_back(next);
    }
    return true;
  };
  if (!follow(branch)) return -1;
  for (int i = 0; i < maximumChoice && open.size() > 1; i++) {
    auto first = std::min_element(open.begin(), open.end(), [&rank](int a, int b) {
      return rank[size_t(a)] < rank[size_t(b)];
    });
    int block = *first;
    open.erase(first);
    if (changesSomething(optimizer, graph.blocks[size_t(block)]) || !follow(block)) return -1;
  }
  return open.size() == 1 ? open[0] : -1;
}

/// Takes the steady tests out of the loop that run in its first round before anything else happens.
std::vector<SteadyTest> takeTests(LirOptimizer& optimizer, const NaturalLoop& loop,
                                  const BlockOrder& order) {
  markNodes(optimizer, loop);
  auto isInLoop = [&](Id<LirBlock> block) {
    return optimizer.mark[nodesOf(optimizer, block).back()] == optimizer.lastMark;
  };
  std::vector<SteadyTest> tests;
  Id<LirBlock> header = optimizer.graph.blocks[size_t(loop.header)];
  for (Id<LirBlock> block = header;;) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    if (changesSomething(optimizer, block)) break;
    const LirNode end = nodeAt(optimizer, nodes.back());
    Id<LirBlock> next = end.target;
    if (end.kind == LirOpKind::ConditionalBranch) {
      SteadyTest test{end.a, end.target, isPlainFailure(optimizer, end.target)};
      next = test.failsWhenTrue ? end.falseTarget : end.target;
      if (!test.failsWhenTrue) test.failure = end.falseTarget;
      if (!isPlainFailure(optimizer, test.failure)) {
        int meeting = meetingPoint(optimizer, order, optimizer.blockPosition[block], isInLoop);
        if (meeting < 0) break;
        block = optimizer.graph.blocks[size_t(meeting)];
        continue;
      }
      if (!isInLoop(next)) break;
      if (optimizer.mark[end.a] != optimizer.lastMark) {
        nodes.back() = newBranch(optimizer, next);
        growNodeTables(optimizer);
        optimizer.mark[nodes.back()] = optimizer.lastMark;
        tests.push_back(test);
      }
    } else if (end.kind != LirOpKind::Branch) {
      break;
    }
    int position = optimizer.blockPosition[next];
    int place = order.places[size_t(position)];
    bool hasOneEntry = optimizer.graph.predecessors[size_t(position)].size() == 1;
    bool goesRound =
        order.rank[size_t(place)] <= order.rank[size_t(optimizer.blockPosition[block])];
    if (goesRound || !isInLoop(next) || (place == position && !hasOneEntry)) break;
    block = optimizer.graph.blocks[size_t(place)];
    if (!isInLoop(block)) break;
  }
  return tests;
}

/// Runs the tests on the way from `entry` into the loop.
void placeTests(LirOptimizer& optimizer, Id<LirBlock> entry, Id<LirBlock> header,
                const std::vector<SteadyTest>& tests) {
  Id<LirBlock> next = newForwardingBlock(optimizer, header);
  replacePhiBlocks(optimizer, header, entry, next);
  std::vector<Id<LirBlock>> added{next};
  for (size_t i = tests.size(); i-- > 0;) {
    const auto& [condition, failure, failsWhenTrue] = tests[i];
    next = newBlock(optimizer, {newChoice(optimizer, condition, failsWhenTrue ? failure : next,
                                          failsWhenTrue ? next : failure)});
    added.push_back(next);
  }
  replaceTarget(optimizer, blockTerminator(optimizer, entry), header, next);
  addBlocks(optimizer, added);
}

}  // namespace

bool hoistSteadyFailures(LirOptimizer& optimizer) {
  Set<Id<LirBlock>> seen;  // headers
  return changeLoops(optimizer, maximumLoops, [&] {
    DominatorTree tree = computeDominators(optimizer);
    std::vector<NaturalLoop> loops = findLoops(optimizer, tree);
    BlockOrder order{std::vector<int>(optimizer.graph.blocks.size()),
                     findNextPlaces(optimizer, loops)};
    for (size_t i = 0; i < tree.order.size(); i++) order.rank[size_t(tree.order[i])] = int(i);
    for (const NaturalLoop& loop : loops) {
      Id<LirBlock> header = optimizer.graph.blocks[size_t(loop.header)];
      if (!seen.add(header)) continue;
      int entry = findBlockBefore(optimizer, tree, loop.header);
      if (entry < 0) continue;
      std::vector<SteadyTest> tests = takeTests(optimizer, loop, order);
      if (tests.empty()) continue;
      placeTests(optimizer, optimizer.graph.blocks[size_t(entry)], header, tests);
      return true;
    }
    return false;
  });
}

}  // namespace rung
