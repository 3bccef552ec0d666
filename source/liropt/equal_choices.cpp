/*
 * Finds a join whose phis repeat a choice that was already made higher up, uses the earlier phis
 * instead and sends control straight to the join. A walk down the dominator tree writes each phi
 * down as a list of words and looks it up among those of the blocks above. The walk only notes
 * what repeats. Nodes and edges change after it, because the tree and the positions belong to the
 * graph as it stood at the start.
 */
#include <algorithm>

#include "liropt/passes.h"

// A function that looks at the next letter, if there is one, leaves a choice where it is copied.
// Who looks at the same letter again gets what the first choice has given. So does who brings the
// same number into a range again.
namespace rung {
namespace {

constexpr size_t maximumWords = 48;
constexpr int maximumSteps = 16;

// Markers are negative, so none looks like the index of a value, which stands in the list bare.
// Each is followed by a fixed number of words before the next value begins, which keeps the list
// unambiguous.
enum Word : int64_t {
  ConstantWord = -1,
  OperationWord = -2,
  ReadWord = -3,
  ChoiceWord = -4,
  FailureWord = -5,
};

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
  // Set for loads that run between `start` and `end`. Equal words then prove equal values only if
  // memory has not changed in between.
  bool readsMemory = false;
};

bool canDescribe(const LirOptimizer& optimizer, Id<LirNode> node) {
  return nodeAt(optimizer, node).kind == LirOpKind::Load || isNumberable(optimizer, node);
}

bool describeValue(Description& description, Id<LirNode> value) {
  const LirOptimizer& optimizer = description.optimizer;
  // An earlier join may have been replaced during this same walk. Going through its replacement
  // lets a choice that depends on it match too.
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
  // A value that exists before the choice is told by its index alone. Later ones are spelled out:
  // with x as node 40, x + 1 becomes -2, kind, type, code, immediate, symbol, 40, -1, type, 1.
  if (description.tree.dominates(place, description.start)) {
    words.push_back(value.index);
    return true;
  }
  // Has to come before the refusal of operand lists below, since a text read has one.
  if (isTextRead(optimizer, value)) {
    words.push_back(ReadWord);
    description.readsText = true;
    std::span<const Id<LirNode>> operands = lirOperands(optimizer.module, node);
    return describeValue(description, operands[0]) && describeValue(description, operands[1]);
  }
  description.readsMemory |= node.kind == LirOpKind::Load;
  if (!canDescribe(optimizer, value) || node.operands.count > 0) return false;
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
  // The count runs over both ways together, and a block that two ways share counts twice. A loop
  // on the way uses up the steps, which ends the recursion.
  if (++description.steps > maximumSteps) return false;
  const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
  if (nodeAt(optimizer, nodes.back()).kind == LirOpKind::Unreachable) {
    description.words.push_back(FailureWord);
    return true;
  }
  bool onlyComputes = std::all_of(nodes.begin(), nodes.end() - 1, [&](Id<LirNode> node) {
    return canDescribe(optimizer, node) || isTextRead(optimizer, node);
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
  Id<LirNode> choice = terminatorOf(optimizer, optimizer.graph.blocks[size_t(description.start)],
                                    LirOpKind::ConditionalBranch);
  // A loop header also takes values from its own previous round, which no way from `start`
  // describes.
  if (!choice || optimizer.graph.predecessors[size_t(description.end)].size() < 2 ||
      isLoopHeader(optimizer, description.tree, description.end)) {
    return false;
  }
  const LirNode& branch = nodeAt(optimizer, choice);
  return describeValue(description, branch.a) &&
         describeWay(description, description.start, branch.target) &&
         describeWay(description, description.start, branch.falseTarget);
}

/// Whether the phi has a number that is computed on one of the ways, and no mere truth.
bool isComputedNumber(const LirOptimizer& optimizer, Id<LirNode> phi) {
  const LirNode& node = nodeAt(optimizer, phi);
  return node.type == LirValueType::Int64 &&
         std::ranges::any_of(lirOperands(optimizer.module, node), [&](Id<LirNode> value) {
           return !isConstant(nodeAt(optimizer, resolveValue(optimizer, value)).kind);
         });
}

uint64_t hashOf(const std::vector<int64_t>& words) {
  uint64_t hash = 0;
  for (int64_t word : words) hash = hashKeys(hash, word);
  return hash;
}

struct KnownPhi {
  Id<LirNode> phi{};
  int block = 0;
  std::vector<int64_t> words{};
};

/// Whether nothing writes to memory on the only way from the start of one block to the end of
/// another.
bool isQuietBetween(const LirOptimizer& optimizer, int from, int to) {
  // Goes backwards through single predecessors, for where there are two, the other way in could
  // write unseen. Both end blocks are searched whole. A way that is too long counts as not quiet.
  for (int step = 0; step < maximumSteps; step++) {
    bool writes = std::ranges::any_of(nodesAt(optimizer, to),
                                      [&](Id<LirNode> node) { return isWriter(optimizer, node); });
    if (writes) return false;
    if (to == from) return true;
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(to)];
    if (before.size() != 1) return false;
    to = before[0];
  }
  return false;
}

}  // namespace

bool mergeEqualChoices(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  DominatorTree tree = computeDominators(optimizer);
  int32_t firstMark = markPlaces(optimizer);
  Map<uint64_t, std::vector<KnownPhi>> table;
  std::vector<std::pair<int, int>> passed;  // where a repeated choice starts and ends
  // Dominators are entered first, so a phi found in the table has its value on every way to this
  // block and may stand in for the one here.
  auto enter = [&](int block) {
    std::vector<uint64_t> added;
    int start = tree.immediate[size_t(block)];
    std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, graph.blocks[size_t(block)]);
    ValueMap same;
    for (Id<LirNode> phi : phis) {
      Description description{.optimizer = optimizer,
                              .tree = tree,
                              .firstMark = firstMark,
                              .start = start,
                              .end = block,
                              .phi = phi};
      if (!describePhi(description) ||
          !(description.readsText || description.readsMemory || isComputedNumber(optimizer, phi))) {
        break;
      }
      uint64_t key = hashOf(description.words);
      std::vector<KnownPhi>& known = table[key];
      auto isSame = [&](const KnownPhi& other) { return other.words == description.words; };
      // Searched from the back: after a write, a load may have been described anew, and the newest
      // entry has the shortest stretch that must be quiet.
      auto last = std::find_if(known.rbegin(), known.rend(), isSame);
      if (last != known.rend() &&
          (!description.readsMemory || isQuietBetween(optimizer, last->block, start))) {
        same.add(phi, last->phi);
      } else {
        known.push_back({phi, block, std::move(description.words)});
        added.push_back(key);
      }
    }
    // Under the same conditions the first choice has not failed, so the second one cannot.
    if (same.size() > 0 && same.size() == int64_t(phis.size())) {
      // A phi in the table is never replaced itself, since entering it leaves `same` short of the
      // number of phis in its block.
      for (const auto& [phi, first] : same) optimizer.replacement[phi] = first;
      passed.emplace_back(start, block);
    }
    return added;
  };
  // Blocks further down have already taken their entries out, so those of this block are the last
  // under their keys.
  walkDominators(tree, enter, [&table](const std::vector<uint64_t>& added) {
    for (uint64_t key : added) table[key].pop_back();
  });
  if (passed.empty()) return false;
  removeReplacedNodes(optimizer);
  for (auto [start, end] : passed) {
    // Both targets forget `start`, even if one of them is the join itself. The new edge to the
    // join needs no phi entries, as all phis there were replaced.
    for (int target : graph.successors[size_t(start)]) {
      dropPhiIncoming(optimizer, graph.blocks[size_t(target)], graph.blocks[size_t(start)]);
    }
    nodesAt(optimizer, start).back() = newBranch(optimizer, graph.blocks[size_t(end)]);
  }
  growNodeTables(optimizer);
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

}  // namespace rung
