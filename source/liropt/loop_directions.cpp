#include <algorithm>

#include "liropt/passes.h"

// A range whose step is a variable may go up or down, and asks twice in each round which way it
// goes. With a loop for each way, the one that goes up is as plain as any other.
namespace rung {
namespace {

constexpr size_t maximumBlocks = 24;
constexpr int maximumLoops = 8;  // in a function

/// The condition "step > 0" that at least two branches of the loop ask for; none for other loops.
Id<LirNode> findDirection(const LirOptimizer& optimizer, const NaturalLoop& loop,
                          int32_t firstMark) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<Id<LirNode>> asked;
  for (int block : loop.blocks) {
    Id<LirNode> choice =
        terminatorOf(optimizer, graph.blocks[size_t(block)], LirOpKind::ConditionalBranch);
    if (!choice) continue;
    Id<LirNode> condition = nodeAt(optimizer, choice).a;
    const LirNode& compare = nodeAt(optimizer, condition);
    const std::vector<int>& next = graph.successors[size_t(block)];
    if (compare.kind != LirOpKind::IntCompare ||
        compareCode(compare) != LirCompareCode::SignedGreater ||
        !isConstant(optimizer, compare.b, 0) ||
        isInLoop(loop, optimizer.mark[condition] - firstMark) ||
        !std::all_of(next.begin(), next.end(), [&loop](int way) { return isInLoop(loop, way); })) {
      continue;
    }
    if (std::find(asked.begin(), asked.end(), condition) != asked.end()) return condition;
    asked.push_back(condition);
  }
  return {};
}

/// Leaves one way of all branches that ask for the condition.
void decideDirection(LirOptimizer& optimizer, const std::vector<Id<LirBlock>>& blocks,
                     Id<LirNode> condition, bool isUp) {
  for (Id<LirBlock> block : blocks) {
    Id<LirNode> choice = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
    if (!choice || nodeAt(optimizer, choice).a != condition) continue;
    const LirNode& branch = nodeAt(optimizer, choice);
    Id<LirBlock> left = isUp ? branch.falseTarget : branch.target;
    dropPhiIncoming(optimizer, left, block);
    nodesOf(optimizer, block).back() =
        newBranch(optimizer, isUp ? branch.target : branch.falseTarget);
  }
}

void splitLoop(LirOptimizer& optimizer, const NaturalLoop& loop, int entry, Id<LirNode> condition) {
  const BlockGraph& graph = optimizer.graph;
  Id<LirBlock> header = graph.blocks[size_t(loop.header)];
  Id<LirBlock> before = graph.blocks[size_t(entry)];
  std::vector<Id<LirBlock>> down = blocksOf(optimizer, loop);
  BlockCopies copies = copyBlocks(optimizer, down);
  std::vector<Id<LirBlock>> up;
  for (Id<LirBlock> block : down) up.push_back(*copies.blocks.find(block));

  Id<LirBlock> directions =
      newBlock(optimizer, {newChoice(optimizer, condition, *copies.blocks.find(header), header)});
  replaceTarget(optimizer, blockTerminator(optimizer, before), header, directions);
  replacePhiBlocks(optimizer, header, before, directions);
  replacePhiBlocks(optimizer, *copies.blocks.find(header), before, directions);
  growNodeTables(optimizer);

  addBlocks(optimizer, {directions});
  decideDirection(optimizer, up, condition, true);
  mergeBehindCopies(optimizer, copies);
  decideDirection(optimizer, down, condition, false);
  for (Id<LirBlock> block : down) {
    nodeAt(optimizer, nodesOf(optimizer, block).back()).isSlowPath = true;
  }
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
}

}  // namespace

bool separateDirections(LirOptimizer& optimizer) {
  return changeLoops(optimizer, maximumLoops, [&optimizer] {
    joinLoopEntries(optimizer);
    int32_t firstMark = markPlaces(optimizer);
    DominatorTree tree = computeDominators(optimizer);
    for (const NaturalLoop& loop : findLoops(optimizer, tree)) {
      if (loop.blocks.size() > maximumBlocks) continue;
      Id<LirNode> direction = findDirection(optimizer, loop, firstMark);
      if (!direction) continue;
      splitLoop(optimizer, loop, findBlockBefore(optimizer, tree, loop.header), direction);
      return true;
    }
    return false;
  });
}

}  // namespace rung
