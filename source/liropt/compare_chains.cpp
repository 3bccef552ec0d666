/*
 * Turns runs of blocks that compare one value with different constants into a switch with a table
 * of targets. The pass builds the block graph, goes through the blocks in its order, follows the
 * chain that begins at a matching test and asks for a table. If there is one, the first block gets
 * the switch and takes over the nodes of the others, which are marked as consumed and dropped
 * after the walk. Both arrays of marks are indexed by position in that graph, so it is rebuilt
 * only when the walk is over.
 */
#include <algorithm>
#include <optional>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t shortestChain = 5;
constexpr uint64_t maximumEntries = 4096;

/// A block that goes to `target` when the value is a constant.
struct CaseTest {
  Id<LirNode> value{};
  int64_t constant = 0;
  Id<LirBlock> block{};
  Id<LirBlock> target{};
  Id<LirBlock> otherwise{};
};

/// Blocks behind the first one of a chain may hold nothing but the test and constants.
std::optional<CaseTest> matchCaseTest(const LirOptimizer& optimizer, Id<LirBlock> block,
                                      bool isFirst) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  Id<LirNode> choice = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!choice || nodes.size() < 2) return {};
  const LirNode& branch = nodeAt(optimizer, choice);
  const LirNode& compare = nodeAt(optimizer, branch.a);
  if (nodes[nodes.size() - 2] != branch.a || compare.kind != LirOpKind::IntCompare ||
      compareCode(compare) != LirCompareCode::Equal) {
    return {};
  }
  bool isRight = isIntConstant(optimizer, compare.b);
  // Exactly one side must be constant: the other one is the value to switch on.
  if (isRight == isIntConstant(optimizer, compare.a)) return {};
  if (!isFirst && !std::all_of(nodes.begin(), nodes.end() - 2, [&optimizer](Id<LirNode> node) {
        return isIntConstant(optimizer, node);
      })) {
    return {};
  }
  return CaseTest{isRight ? compare.a : compare.b,
                  signedConstant(optimizer, isRight ? compare.b : compare.a), block, branch.target,
                  branch.falseTarget};
}

// Goes along the ways for "not equal". A block joins only if it has a single predecessor, because
// it will be removed and another way into it would lose its goal. A repeated constant ends the
// chain, and the block that tests it becomes the way out.
std::vector<CaseTest> followChain(const LirOptimizer& optimizer, const CaseTest& first,
                                  const std::vector<uint8_t>& consumed) {
  std::vector<CaseTest> chain{first};
  Set<int64_t> known;
  known.add(first.constant);
  while (true) {
    Id<LirBlock> next = chain.back().otherwise;
    auto position = size_t(optimizer.blockPosition[next]);
    if (consumed[position] || next == first.block ||
        optimizer.graph.predecessors[position].size() != 1) {
      return chain;
    }
    std::optional<CaseTest> test = matchCaseTest(optimizer, next, false);
    if (!test || test->value != first.value || !known.add(test->constant)) return chain;
    chain.push_back(*test);
  }
}

/// Marks the tests behind which constants follow that are too far apart for a table: no chain needs
/// to begin there.
void markWideChains(const LirOptimizer& optimizer, const std::vector<CaseTest>& chain,
                    std::vector<uint8_t>& isWide) {
  // Goes from the end to the front, so low and high span test i and those behind it. With 0, 5000
  // and 5001 the last two stay unmarked, while 0 spans 5001 and is marked.
  int64_t low = chain.back().constant;
  int64_t high = low;
  for (size_t i = chain.size(); i-- > 0;) {
    low = std::min(low, chain[i].constant);
    high = std::max(high, chain[i].constant);
    if (uint64_t(high) - uint64_t(low) < maximumEntries) continue;
    isWide[size_t(optimizer.blockPosition[chain[i].block])] = 1;
  }
}

/// Where each number from the smallest constant on leads; empty when a table does not pay or a
/// target has phis that could not tell its ways apart.
std::vector<Id<LirBlock>> buildTable(const LirOptimizer& optimizer,
                                     const std::vector<CaseTest>& chain, int64_t smallest) {
  int64_t largest = smallest;
  for (const CaseTest& test : chain) largest = std::max(largest, test.constant);
  uint64_t distance = uint64_t(largest) - uint64_t(smallest);
  // Five tests from 10 to 29 have the distance 19, which is below 5 * 4, and get 20 entries; from
  // 10 to 30 they get no table.
  if (chain.size() < shortestChain || distance >= std::min(chain.size() * 4, maximumEntries)) {
    return {};
  }
  Id<LirBlock> otherwise = chain.back().otherwise;
  std::vector<Id<LirBlock>> table(size_t(distance) + 1, otherwise);
  std::for_each(chain.rbegin(), chain.rend(), [&](const CaseTest& test) {
    table[size_t(uint64_t(test.constant) - uint64_t(smallest))] = test.target;
  });
  Set<Id<LirBlock>> seen;
  for (Id<LirBlock> target : table) {
    // Gaps in the table hold the way out, so one gap is enough to count it as repeated.
    bool isRepeated = target == otherwise || !seen.add(target);
    if (isRepeated && startsWithPhis(optimizer, target)) return {};
  }
  return table;
}

void replaceChain(LirOptimizer& optimizer, const std::vector<CaseTest>& chain, int64_t smallest,
                  const std::vector<Id<LirBlock>>& table) {
  Id<LirBlock> head = chain[0].block;
  for (const CaseTest& test : chain) {
    replacePhiBlocks(optimizer, test.target, test.block, head);
  }
  replacePhiBlocks(optimizer, chain.back().otherwise, chain.back().block, head);
  std::vector<Id<LirNode>> moved;
  // Constants and compares move to the head, which comes before their old blocks, as other nodes
  // may still read them. What nobody reads goes with removeDeadNodes.
  for (size_t i = 1; i < chain.size(); i++) {
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, chain[i].block);
    moved.insert(moved.end(), nodes.begin(), nodes.end() - 1);
  }
  insertBeforeTerminator(optimizer, head, moved);
  Id<LirNode> end = blockTerminator(optimizer, head);
  LirNode node{.kind = LirOpKind::Switch, .a = chain[0].value, .immediate = smallest};
  // Entry i of the table belongs to smallest + i; this is the way for numbers that no test names.
  node.target = chain.back().otherwise;
  nodeAt(optimizer, end) = node;
  lirSetBlocks(optimizer.module, end, table);
}

}  // namespace

bool convertCompareChainsToSwitch(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  std::vector<uint8_t> consumed(optimizer.graph.blocks.size());
  std::vector<uint8_t> isWide(optimizer.graph.blocks.size());
  bool changed = false;
  for (size_t position = 0; position < consumed.size(); position++) {
    if (consumed[position] || isWide[position]) continue;
    std::optional<CaseTest> first =
        matchCaseTest(optimizer, optimizer.graph.blocks[position], true);
    if (!first) continue;
    std::vector<CaseTest> chain = followChain(optimizer, *first, consumed);
    markWideChains(optimizer, chain, isWide);
    // The mark may have been set just now, by the chain that begins here.
    if (isWide[position]) continue;
    int64_t smallest = first->constant;
    for (const CaseTest& test : chain) smallest = std::min(smallest, test.constant);
    std::vector<Id<LirBlock>> table = buildTable(optimizer, chain, smallest);
    if (table.empty()) continue;
    replaceChain(optimizer, chain, smallest, table);
    for (size_t i = 1; i < chain.size(); i++) {
      consumed[size_t(optimizer.blockPosition[chain[i].block])] = 1;
    }
    changed = true;
  }
  if (!changed) return false;
  std::vector<Id<LirBlock>> kept;
  for (size_t position = 0; position < consumed.size(); position++) {
    if (!consumed[position]) kept.push_back(optimizer.graph.blocks[position]);
  }
  setBlocks(optimizer, std::move(kept));
  buildBlockGraph(optimizer);
  removeDeadNodes(optimizer);
  return true;
}

}  // namespace rung
