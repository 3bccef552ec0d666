#include <algorithm>

#include "liropt/passes.h"

// Long computations such as the product of two matrices read the same numbers again and again. When
// there are more of them than registers, it takes less to read them from where they lie than to keep
// copies on the stack.
namespace rung {
namespace {

constexpr int maximumKept = 12;  // floats that find registers together
constexpr size_t farAway = 12;   // nodes between two users
constexpr size_t fewestNodes = 50;

/// Of a block, by the order of its nodes.
struct CrowdedBlock {
  LirOptimizer& optimizer;
  const std::vector<Id<LirNode>>& nodes;
  Map<Id<LirNode>, std::vector<size_t>> users{};  // of floats that the block computes or reads
};

void findUsers(CrowdedBlock& block) {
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
bool isCrowded(const CrowdedBlock& block) {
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
std::vector<int> countWrites(const CrowdedBlock& block, Id<LirNode> result) {
  std::vector<int> writes;
  int count = 0;
  for (Id<LirNode> id : block.nodes) {
    writes.push_back(count);
    const LirNode& node = nodeAt(block.optimizer, id);
    bool isResult = result && node.kind == LirOpKind::Store &&
                    addressRoot(block.optimizer, node.b) == result;
    count += isWriter(block.optimizer, id) && !isResult;
  }
  return writes;
}

/// Lets users far from the last one read the number again.
void reload(LirOptimizer& optimizer, Id<LirBlock> id, Id<LirNode> result) {
  const std::vector<Id<LirNode>> before = nodesOf(optimizer, id);
  CrowdedBlock block{optimizer, before};
  findUsers(block);
  if (!isCrowded(block)) return;
  std::vector<int> writes = countWrites(block, result);
  std::vector<std::vector<Id<LirNode>>> added(before.size());  // in front of each node
  for (size_t i = 0; i < before.size(); i++) {
    const LirNode& node = nodeAt(optimizer, before[i]);
    if (node.kind != LirOpKind::Load || node.type == LirValueType::FloatPair) continue;
    const std::vector<size_t>* users = block.users.find(before[i]);
    if (users == nullptr || users->size() < 2) continue;
    Id<LirNode> load = before[i];
    size_t last = i;
    for (size_t user : *users) {
      if (writes[user] != writes[i]) break;
      if (last != i && user - last > farAway) {
        load = copyNode(optimizer, before[i]);
        added[user].push_back(load);
      }
      last = user;
      lirReplaceUsedValues(optimizer.module, before[user], [&](Id<LirNode> value) {
        return value == before[i] ? load : value;
      });
    }
  }
  std::vector<Id<LirNode>> nodes;
  for (size_t i = 0; i < before.size(); i++) {
    nodes.insert(nodes.end(), added[i].begin(), added[i].end());
    nodes.push_back(before[i]);
  }
  nodesOf(optimizer, id) = std::move(nodes);
}

}  // namespace

bool reloadInCrowdedBlocks(LirOptimizer& optimizer) {
  if (!optimizer.options.pairFloats) return false;  // others have more registers
  Id<LirNode> result = findPrivateResult(optimizer);
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    if (nodesOf(optimizer, block).size() >= fewestNodes) reload(optimizer, block, result);
  }
  growNodeTables(optimizer);
  return false;
}

}  // namespace rung
