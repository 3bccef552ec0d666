#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumLoops = 32;   // in a function: each of them reads it once
constexpr int maximumChoice = 16;  // blocks between a branch and where its ways meet

/// A test in a loop that has the same answer in each round, and ends the program when it fails.
struct SteadyTest {
  Id<LirNode> condition{};
  Id<LirBlock> failure{};
  bool failsWhenTrue = false;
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

/// The block where all ways behind a branch meet that do not end in a plain failure; -1 when they
/// change something before, go round or leave the loop. `rank` orders the blocks so that only
/// edges which go round lead back.
template <typename IsInLoop>
int meetingPoint(const LirOptimizer& optimizer, const std::vector<int>& rank, int branch,
                 IsInLoop isInLoop) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<int> open;
  auto follow = [&](int block) {
    for (int next : graph.successors[size_t(block)]) {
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
                                  const std::vector<int>& rank) {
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
        int meeting = meetingPoint(optimizer, rank, optimizer.blockPosition[block], isInLoop);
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
    size_t entries = optimizer.graph.predecessors[size_t(optimizer.blockPosition[next])].size();
    if (next == header || !isInLoop(next) || entries != 1) break;
    block = next;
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
    std::vector<int> rank(optimizer.graph.blocks.size());
    for (size_t i = 0; i < tree.order.size(); i++) rank[size_t(tree.order[i])] = int(i);
    for (const NaturalLoop& loop : findLoops(optimizer, tree)) {
      Id<LirBlock> header = optimizer.graph.blocks[size_t(loop.header)];
      if (!seen.add(header)) continue;
      int entry = findBlockBefore(optimizer, tree, loop.header);
      if (entry < 0) continue;
      std::vector<SteadyTest> tests = takeTests(optimizer, loop, rank);
      if (tests.empty()) continue;
      placeTests(optimizer, optimizer.graph.blocks[size_t(entry)], header, tests);
      return true;
    }
    return false;
  });
}

}  // namespace rung
