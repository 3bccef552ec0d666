#include <algorithm>

#include "liropt/passes.h"

// A search for the best element chooses in each round, and the next one waits for that. In a long
// list better elements become rare: there the processor guesses right that none comes, and goes on.
// In a short list it would often guess wrong.
namespace rung {
namespace {

constexpr size_t maximumNodes = 20;  // a longer round has time to wait
constexpr int64_t longSearch = 256;  // rounds
constexpr int maximumLoops = 8;      // in a function

/// A loop of one block.
struct SearchLoop {
  Id<LirBlock> block{};
  LoopRange range{};
  std::vector<Id<LirNode>> selects{};  // with the same condition, which reads what one of them gave
};

/// Finds the selects of the search. False when there are others, or fewer than two: the best
/// element and its place.
bool findSelects(const LirOptimizer& optimizer, SearchLoop& loop) {
  const LowIrModule& module = optimizer.module;
  const std::vector<Id<LirNode>>& nodes = module.blocks[loop.block].nodes;
  if (nodes.size() > maximumNodes) return false;
  for (Id<LirNode> id : nodes) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Select) loop.selects.push_back(id);
  }
  if (loop.selects.size() < 2) return false;
  auto isSelect = [&loop](Id<LirNode> value) {
    return std::ranges::find(loop.selects, value) != loop.selects.end();
  };
  Id<LirNode> condition = nodeAt(optimizer, loop.selects[0]).a;
  const LirNode& compare = nodeAt(optimizer, condition);
  auto isLastChoice = [&](Id<LirNode> value) {
    const LirNode& phi = nodeAt(optimizer, value);
    return phi.kind == LirOpKind::Phi && optimizer.mark[value] == optimizer.lastMark &&
           isSelect(lirPhiValueFor(module, phi, loop.block));
  };
  if ((compare.kind != LirOpKind::IntCompare && compare.kind != LirOpKind::FloatCompare) ||
      (!isLastChoice(compare.a) && !isLastChoice(compare.b))) {
    return false;
  }
  // What stands between the selects must not need them: they move behind it.
  auto first = std::ranges::find(nodes, loop.selects.front());
  auto last = std::ranges::find(nodes, loop.selects.back());
  return std::all_of(first, last + 1, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    for (Id<LirNode> value : lirUsedValues(module, node)) {
      if (isSelect(value)) return false;
    }
    return !isSelect(id) || node.a == condition;
  });
}

/// Lets the block branch in place of its selects.
void branchInstead(LirOptimizer& optimizer, Id<LirBlock> block,
                   const std::vector<Id<LirNode>>& selects) {
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  auto behind = std::ranges::find(nodes, selects.back()) + 1;
  Id<LirBlock> join = newBlock(optimizer, {behind, nodes.end()});
  Id<LirBlock> better = newForwardingBlock(optimizer, join);
  nodes.erase(behind, nodes.end());
  std::erase_if(nodes, [&selects](Id<LirNode> id) {
    return std::ranges::find(selects, id) != selects.end();
  });
  nodes.push_back(newChoice(optimizer, nodeAt(optimizer, selects[0]).a, better, join));
  nodeAt(optimizer, nodes.back()).immediate = 1;
  replaceSuccessorPhiBlocks(optimizer, block, join);
  for (Id<LirNode> select : selects) {
    const LirNode node = nodeAt(optimizer, select);
    Id<LirNode> phi = lirAppendNode(optimizer.module, LirOpKind::Phi, node.type);
    setPhiIncoming(optimizer, phi, {better, block}, {node.b, node.c});
    insertPhi(optimizer, join, phi);
    growNodeTables(optimizer);
    optimizer.replacement[select] = phi;
  }
  addBlocks(optimizer, {better, join});
}

void splitLoop(LirOptimizer& optimizer, const SearchLoop& loop, Id<LirBlock> before) {
  BlockCopies copies = copyBlocks(optimizer, std::vector{loop.block});
  Id<LirBlock> copy = *copies.blocks.find(loop.block);
  Id<LirNode> rounds = lirAppendNode(optimizer.module, LirOpKind::Subtract, LirValueType::Int64,
                                     loop.range.limit, loop.range.start);
  Id<LirNode> isLong = newCompare(optimizer, LirCompareCode::SignedGreaterOrEqual, rounds,
                                  makeIntConstant(optimizer, LirValueType::Int64, longSearch));
  Id<LirBlock> choice =
      newBlock(optimizer, {rounds, isLong, newChoice(optimizer, isLong, copy, loop.block)});
  replaceTarget(optimizer, blockTerminator(optimizer, before), loop.block, choice);
  replacePhiBlocks(optimizer, loop.block, before, choice);
  replacePhiBlocks(optimizer, copy, before, choice);
  growNodeTables(optimizer);
  addBlocks(optimizer, {choice});
  mergeBehindCopies(optimizer, copies);
  std::vector<Id<LirNode>> selects;
  for (Id<LirNode> select : loop.selects) selects.push_back(*copies.values.find(select));
  branchInstead(optimizer, copy, selects);
  placeNewConstants(optimizer);
  applyReplacements(optimizer);
}

}  // namespace

bool separateLongSearches(LirOptimizer& optimizer) {
  Set<Id<LirBlock>> seen;
  return changeLoops(optimizer, maximumLoops, [&] {
    joinLoopEntries(optimizer);
    for (const NaturalLoop& natural : findLoops(optimizer, computeDominators(optimizer))) {
      SearchLoop loop{optimizer.graph.blocks[size_t(natural.header)]};
      std::optional<LoopWays> ways = findLoopWays(optimizer, natural);
      if (natural.blocks.size() != 1 || !ways || !seen.add(loop.block)) continue;
      markNodes(optimizer, natural);
      std::optional<LoopRange> range = findLoopRange(optimizer, natural, *ways);
      if (!range || nodeAt(optimizer, range->limit).type != LirValueType::Int64) continue;
      loop.range = *range;
      if (!findSelects(optimizer, loop)) continue;
      splitLoop(optimizer, loop, optimizer.graph.blocks[size_t(ways->entry)]);
      return true;
    }
    return false;
  });
}

}  // namespace rung
