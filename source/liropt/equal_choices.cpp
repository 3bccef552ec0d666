#include <algorithm>

#include "liropt/passes.h"

// A function that looks at the next letter of a text, if there is one, leaves a choice where it is
// copied. Who looks at the same letter again gets what the first choice has given.
namespace rung {
namespace {

constexpr size_t maximumWords = 48;
constexpr int maximumSteps = 16;

enum Word : int64_t { ConstantWord = -1, OperationWord = -2, ReadWord = -3, ChoiceWord = -4 };

/// Writes down how a phi gets its value from the nearest dominator of its block on. Phis with the
/// same description have the same value.
struct Description {
  const LirOptimizer& optimizer;
  const DominatorTree& tree;
  int32_t firstMark = 0;  // see `markPlaces`
  int start = 0;
  int end = 0;
  Id<LirNode> phi{};
  int steps = 0;
  std::vector<int64_t> words{};
  bool readsText = false;
};

bool describeValue(Description& description, Id<LirNode> value) {
  const LirOptimizer& optimizer = description.optimizer;
  value = resolveValue(optimizer, value);
  const LirNode& node = nodeAt(optimizer, value);
  std::vector<int64_t>& words = description.words;
  if (words.size() > maximumWords) return false;
  if (node.kind == LirOpKind::IntConstant) {
    words.insert(words.end(), {ConstantWord, int64_t(node.type), node.immediate});
    return true;
  }
  int place = optimizer.mark[value] - description.firstMark;
  if (place < 0) return false;  // new
  if (description.tree.dominates(place, description.start)) {
    words.push_back(value.index);
    return true;
  }
  if (isTextRead(optimizer, value)) {
    words.push_back(ReadWord);
    description.readsText = true;
    std::span<const Id<LirNode>> operands = lirOperands(optimizer.module, node);
    return describeValue(description, operands[0]) && describeValue(description, operands[1]);
  }
  if (!isNumberable(optimizer, value) || node.operands.count > 0) return false;
  words.insert(words.end(), {OperationWord, int64_t(node.kind), int64_t(node.type), node.code,
                             node.immediate, node.symbol.index});
  for (Id<LirNode> operand : lirUsedValues(optimizer.module, node)) {
    if (!describeValue(description, operand)) return false;
  }
  return true;
}

/// What happens when control goes from one block to another.
bool describeWay(Description& description, int from, Id<LirBlock> to) {
  const LirOptimizer& optimizer = description.optimizer;
  int block = optimizer.blockPosition[to];
  if (block == description.end) {
    return describeValue(description,
                         lirPhiValueFor(optimizer.module, nodeAt(optimizer, description.phi),
                                        optimizer.graph.blocks[size_t(from)]));
  }
  if (++description.steps > maximumSteps) return false;
  const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
  bool onlyComputes = std::all_of(nodes.begin(), nodes.end() - 1, [&](Id<LirNode> node) {
    return isNumberable(optimizer, node) || isTextRead(optimizer, node);
  });
  const LirNode& end = nodeAt(optimizer, nodes.back());
  if (!onlyComputes) return false;
  if (end.kind == LirOpKind::Branch) return describeWay(description, block, end.target);
  if (end.kind != LirOpKind::ConditionalBranch) return false;
  description.words.push_back(ChoiceWord);
  return describeValue(description, end.a) && describeWay(description, block, end.target) &&
         describeWay(description, block, end.falseTarget);
}

bool describePhi(Description& description) {
  const LirOptimizer& optimizer = description.optimizer;
  const std::vector<int>& before = optimizer.graph.predecessors[size_t(description.end)];
  bool isLoop = std::ranges::any_of(
      before, [&](int from) { return description.tree.dominates(description.end, from); });
  Id<LirNode> choice = terminatorOf(optimizer, optimizer.graph.blocks[size_t(description.start)],
                                    LirOpKind::ConditionalBranch);
  if (before.size() < 2 || isLoop || !choice) return false;
  const LirNode& branch = nodeAt(optimizer, choice);
  return describeValue(description, branch.a) &&
         describeWay(description, description.start, branch.target) &&
         describeWay(description, description.start, branch.falseTarget);
}

uint64_t hashOf(const std::vector<int64_t>& words) {
  uint64_t hash = 0;
  for (int64_t word : words) hash = hashKeys(hash, word);
  return hash;
}

struct KnownPhi {
  Id<LirNode> phi{};
  std::vector<int64_t> words{};
};

}  // namespace

bool mergeEqualChoices(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  DominatorTree tree = computeDominators(optimizer);
  int32_t firstMark = markPlaces(optimizer);
  Map<Id<LirNode>, int> readers;
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode>) {
    if (isTextRead(optimizer, value)) readers[value]++;
  });
  Map<uint64_t, std::vector<KnownPhi>> table;
  bool changed = false;
  auto enter = [&](int block) {
    std::vector<uint64_t> added;
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, optimizer.graph.blocks[size_t(block)])) {
      Description description{.optimizer = optimizer,
                              .tree = tree,
                              .firstMark = firstMark,
                              .start = tree.immediate[size_t(block)],
                              .end = block,
                              .phi = phi};
      if (!describePhi(description) || !description.readsText) continue;
      uint64_t key = hashOf(description.words);
      std::vector<KnownPhi>& known = table[key];
      auto same = std::ranges::find(known, description.words, &KnownPhi::words);
      if (same == known.end()) {
        known.push_back({phi, std::move(description.words)});
        added.push_back(key);
        continue;
      }
      optimizer.replacement[phi] = same->phi;
      changed = true;
      // Under the same conditions these were read before, so that they cannot fail. Those that a
      // branch tests stay: it may also choose between other values.
      for (Id<LirNode> read : lirOperands(optimizer.module, nodeAt(optimizer, phi))) {
        if (readers.valueOr(read, 0) == 1) optimizer.replacement[read] = same->phi;
      }
    }
    return added;
  };
  walkDominators(tree, enter, [&table](const std::vector<uint64_t>& added) {
    for (uint64_t key : added) table[key].pop_back();
  });
  if (changed) removeReplacedNodes(optimizer);
  return changed;
}

}  // namespace rung
