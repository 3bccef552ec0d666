#include <algorithm>

#include "liropt/passes.h"

// Long computations such as the product of two matrices read the same numbers again and again. When
// there are more of them than registers, it takes less to read them from where they lie than to
// keep copies on the stack.
namespace rung {
namespace {

constexpr int maximumKept = 12;  // floats that find registers together
constexpr size_t farAway = 12;   // nodes between two users
constexpr size_t fewestNodes = 50;

/// Of a block, by the order of its nodes.
struct LongBlock {
  LirOptimizer& optimizer;
  const std::vector<Id<LirNode>>& nodes;
  Map<Id<LirNode>, std::vector<size_t>> users{};  // of floats that the block computes or reads
};

void findUsers(LongBlock& block) {
  for (size_t i = 0; i < block.nodes.size(); i++) {
    const LirNode& node = nodeAt(block.optimizer, block.nodes[i]);
    for (Id<LirNode> value : lirUsedValues(block.optimizer.module, node)) {
      std::vector<size_t>* users = value ? block.users.find(value) : nullptr;
      if (users != nullptr && (users->empty() || users->back() != i)) users->push_back(i);
    }
    if (isFloat(node.type) && node.kind != LirOpKind::Store) block.users.add(block.nodes[i], {});
  }
}

/// Whether more numbers wait for their users at once than there are registers.
bool isCrowded(const LongBlock& block) {
  std::vector<int> changes(block.nodes.size() + 1);
  for (size_t i = 0; i < block.nodes.size(); i++) {
    const std::vector<size_t>* users = block.users.find(block.nodes[i]);
    if (users == nullptr || users->empty()) continue;
    changes[i]++;
    changes[users->back()]--;
  }
  int kept = 0;
  return std::ranges::any_of(changes, [&kept](int change) {
    kept += change;
    return kept > maximumKept;
  });
}

/// For each node how often memory may have changed before it, but for the result that nobody reads.
std::vector<int> countWrites(const LongBlock& block, Id<LirNode> result) {
  std::vector<int> writes;
  int count = 0;
  for (Id<LirNode> id : block.nodes) {
    writes.push_back(count);
    const LirNode& node = nodeAt(block.optimizer, id);
    bool isResult =
        result && node.kind == LirOpKind::Store && addressRoot(block.optimizer, node.b) == result;
    count += isWriter(block.optimizer, id) && !isResult;
  }
  return writes;
}

/// Lets users far from the last one read the number again that the block loads at this place.
/// `added` has what comes in front of each node.
void reload(const LongBlock& block, size_t place, const std::vector<int>& writes,
            std::vector<std::vector<Id<LirNode>>>& added) {
  Id<LirNode> original = block.nodes[place];
  const LirNode& node = nodeAt(block.optimizer, original);
  const std::vector<size_t>* users = block.users.find(original);
  if (node.kind != LirOpKind::Load || isGroup(node.type)) return;
  if (users == nullptr || users->size() < 2) return;
  Id<LirNode> load = original;
  size_t last = users->front();
  for (size_t user : *users) {
    if (writes[user] != writes[place]) break;
    if (user - last > farAway) {
      load = copyNode(block.optimizer, original);
      added[user].push_back(load);
    }
    last = user;
    lirReplaceUsedValues(block.optimizer.module, block.nodes[user],
                         [&](Id<LirNode> value) { return value == original ? load : value; });
  }
}

bool reloadIfCrowded(LirOptimizer& optimizer, Id<LirBlock> id, Id<LirNode> result) {
  const std::vector<Id<LirNode>> before = nodesOf(optimizer, id);
  LongBlock block{optimizer, before};
  findUsers(block);
  if (!isCrowded(block)) return false;
  std::vector<int> writes = countWrites(block, result);
  std::vector<std::vector<Id<LirNode>>> added(before.size());
  for (size_t i = 0; i < before.size(); i++) reload(block, i, writes, added);
  std::vector<Id<LirNode>> nodes;
  for (size_t i = 0; i < before.size(); i++) {
    nodes.insert(nodes.end(), added[i].begin(), added[i].end());
    nodes.push_back(before[i]);
  }
  nodesOf(optimizer, id) = std::move(nodes);
  return true;
}

}  // namespace

bool reloadInCrowdedBlocks(LirOptimizer& optimizer) {
  if (!optimizer.options.groupsValues) return false;  // others have more registers
  Id<LirNode> result = findPrivateResult(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    if (nodesOf(optimizer, block).size() < fewestNodes) continue;
    changed |= reloadIfCrowded(optimizer, block, result);
  }
  growNodeTables(optimizer);
  return changed;
}

}  // namespace rung
