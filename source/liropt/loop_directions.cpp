#include <algorithm>
#include <functional>
#include <utility>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

// A range whose step is a variable may go up or down, and asks twice in each round which way it
// goes. With a loop for each way, the one that goes up is as plain as any other. So it is with the
// letters of a text, which may all take one byte, and with loops inside, which may have no rounds:
// when they have some, what they need to know of their lists can be read before the outer loop.
namespace rung {
namespace {

constexpr size_t maximumBlocks = 24;
constexpr size_t maximumNodes = 160;
constexpr int maximumLoops = 8;  // in a function

/// A condition that has the same outcome in each round of a loop.
struct SteadyChoice {
  Id<LirNode> condition{};
  bool isMostlyTrue = true;
};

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

/// Whether the condition is that a text has as many letters as bytes.
bool isPlainTextTest(const LirOptimizer& optimizer, Id<LirNode> condition) {
  const LirNode& test = nodeAt(optimizer, condition);
  if (test.kind != LirOpKind::IntCompare || compareCode(test) != LirCompareCode::Equal)
    return false;
  auto readsHeader = [&](Id<LirNode> value, Id<LirNode> text, int64_t offset) {
    const LirNode& load = nodeAt(optimizer, value);
    if (load.kind != LirOpKind::Load || !isMarked(load)) return false;
    SplitAddress address = splitAddress(optimizer, load.a);
    return address.offset == offset && (!text || address.base == text);
  };
  if (!readsHeader(test.a, {}, TextObject::count) && !readsHeader(test.a, {}, TextObject::size)) {
    return false;
  }
  SplitAddress first = splitAddress(optimizer, nodeAt(optimizer, test.a).a);
  bool isCount = first.offset == TextObject::count;
  return readsHeader(test.b, first.base, isCount ? TextObject::size : TextObject::count);
}

/// Whether the loop is small and does nothing but compute.
bool onlyComputes(const LirOptimizer& optimizer, const NaturalLoop& loop) {
  size_t nodes = 0;
  for (int block : loop.blocks) {
    nodes += nodesAt(optimizer, block).size();
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (isCall(nodeAt(optimizer, id).kind)) return false;
    }
  }
  return nodes <= maximumNodes;
}

/// The condition "all letters take one byte" that the loop asks for; none for other loops.
Id<LirNode> findPlainTextTest(const LirOptimizer& optimizer, const NaturalLoop& loop,
                              int32_t firstMark) {
  for (int block : loop.blocks) {
    Id<LirNode> choice = terminatorOf(optimizer, optimizer.graph.blocks[size_t(block)],
                                      LirOpKind::ConditionalBranch);
    if (!choice) continue;
    Id<LirNode> condition = nodeAt(optimizer, choice).a;
    if (isPlainTextTest(optimizer, condition) &&
        !isInLoop(loop, optimizer.mark[condition] - firstMark)) {
      return condition;
    }
  }
  return {};
}

/// Whether the block leads into a loop inside, and reads what other rounds of this one find
/// unchanged.
bool preparesInnerLoop(const LirOptimizer& optimizer, const NaturalLoop& loop, int block,
                       const std::vector<uint8_t>& isHeader, int32_t firstMark) {
  const std::vector<int>& next = optimizer.graph.successors[size_t(block)];
  return next.size() == 1 && isHeader[size_t(next[0])] != 0 && next[0] != loop.header &&
         isInLoop(loop, next[0]) &&
         std::ranges::any_of(nodesAt(optimizer, block), [&](Id<LirNode> id) {
           const LirNode& node = nodeAt(optimizer, id);
           return node.kind == LirOpKind::Load && isMarked(node) &&
                  !isInLoop(loop, optimizer.mark[node.a] - firstMark);
         });
}

/// The condition under which a loop inside has rounds; none when it changes, or tells nothing.
SteadyChoice findInnerTest(const LirOptimizer& optimizer, const NaturalLoop& loop,
                           const std::vector<uint8_t>& isHeader, int32_t firstMark) {
  const BlockGraph& graph = optimizer.graph;
  for (int block : loop.blocks) {
    Id<LirNode> choice =
        terminatorOf(optimizer, graph.blocks[size_t(block)], LirOpKind::ConditionalBranch);
    if (!choice) continue;
    const LirNode& branch = nodeAt(optimizer, choice);
    if (nodeAt(optimizer, branch.a).kind != LirOpKind::IntCompare ||
        isInLoop(loop, optimizer.mark[branch.a] - firstMark)) {
      continue;
    }
    for (Id<LirBlock> way : {branch.target, branch.falseTarget}) {
      if (preparesInnerLoop(optimizer, loop, optimizer.blockPosition[way], isHeader, firstMark)) {
        return {branch.a, way == branch.target};
      }
    }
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

void splitLoop(LirOptimizer& optimizer, const NaturalLoop& loop, int entry,
               const SteadyChoice& choice) {
  Id<LirNode> condition = choice.condition;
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
  for (Id<LirBlock> block : choice.isMostlyTrue ? down : up) {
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
    std::vector<NaturalLoop> loops = findLoops(optimizer, tree);
    std::vector<uint8_t> isHeader(optimizer.graph.blocks.size());
    for (const NaturalLoop& loop : loops) isHeader[size_t(loop.header)] = 1;
    // What does not change in a loop does not change in those inside either.
    std::ranges::sort(loops, std::greater<>(), [](const NaturalLoop& loop) {
      return std::pair(loop.blocks.size(), loop.header);
    });
    for (const NaturalLoop& loop : loops) {
      if (loop.blocks.size() > maximumBlocks) continue;
      SteadyChoice choice{findDirection(optimizer, loop, firstMark)};
      if (!choice.condition && onlyComputes(optimizer, loop)) {
        choice.condition = findPlainTextTest(optimizer, loop, firstMark);
        if (!choice.condition) choice = findInnerTest(optimizer, loop, isHeader, firstMark);
      }
      if (!choice.condition) continue;
      splitLoop(optimizer, loop, findBlockBefore(optimizer, tree, loop.header), choice);
      return true;
    }
    return false;
  });
}

}  // namespace rung
