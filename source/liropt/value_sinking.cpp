#include <algorithm>
#include <optional>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumPath = 16;  // blocks between a load and its users

/// Who needs a value.
struct Users {
  int block = -1;  // the only one with users, or from which a phi gets it; -1: none or several
  int count = 0;   // of nodes, each as often as it uses the value
};

struct SinkState {
  LirOptimizer& optimizer;
  const DominatorTree& tree;
  LoopNest nest;
  Map<Id<LirNode>, Users> usersOf{};  // of what can move
};

/// Loads, and what takes the machine as long.
bool isWorthMoving(const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Load:
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide: return true;
    default: return false;
  }
}

void findUsers(SinkState& state) {
  LirOptimizer& optimizer = state.optimizer;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      std::span<const Id<LirBlock>> from = lirBlocks(optimizer.module, node);
      size_t i = 0;
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        int place = node.kind == LirOpKind::Phi ? optimizer.blockPosition[from[i++]] : block;
        if (!isWorthMoving(nodeAt(optimizer, value))) continue;
        state.usersOf.add(value, {});
        Users& users = state.usersOf[value];
        bool isOnly = users.count == 0 || users.block == place;
        users = {isOnly ? place : -1, users.count + 1};
      }
    }
  }
}

/// The node has moved from one block to another. What only it needed may follow.
void moveUses(SinkState& state, Id<LirNode> id, int from, int to) {
  const LirOptimizer& optimizer = state.optimizer;
  auto values = lirUsedValues(optimizer.module, nodeAt(optimizer, id));
  for (Id<LirNode> value : values) {
    Users* users = state.usersOf.find(value);
    if (users == nullptr || users->block != from) continue;
    int count = 0;
    for (Id<LirNode> other : values) count += other == value;
    users->block = users->count == count ? to : -1;
  }
}

/// The blocks on the ways from one to another that it dominates, without the two. Nothing when
/// there are too many, or when control can come back to the second one past the first.
std::optional<std::vector<int>> blocksBetween(const SinkState& state, int from, int to) {
  std::vector<int> path;
  std::vector<int> work{to};
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    for (int before : state.optimizer.graph.predecessors[size_t(block)]) {
      if (before == to) return {};
      if (before == from || std::find(path.begin(), path.end(), before) != path.end()) continue;
      if (path.size() == maximumPath) return {};
      path.push_back(before);
      work.push_back(before);
    }
  }
  return path;
}

/// Whether control may go from the block to somewhere else than to its user.
bool mayPass(const SinkState& state, int from, int to, const std::vector<int>& path) {
  auto leaves = [&](int block) {
    const std::vector<int>& next = state.optimizer.graph.successors[size_t(block)];
    return std::any_of(next.begin(), next.end(), [&](int successor) {
      return successor != to && std::find(path.begin(), path.end(), successor) == path.end();
    });
  };
  return leaves(from) || std::any_of(path.begin(), path.end(), leaves);
}

/// The block to which the node at this place can move; -1 when it stays.
int targetOf(const SinkState& state, int block, size_t place) {
  const LirOptimizer& optimizer = state.optimizer;
  const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
  int user = state.usersOf.valueOr(nodes[place], {}).block;
  if (user < 0 || user == block || !state.tree.dominates(block, user) ||
      state.nest.innermost[size_t(user)] != state.nest.innermost[size_t(block)]) {
    return -1;
  }
  std::optional<std::vector<int>> path = blocksBetween(state, block, user);
  if (!path || !mayPass(state, block, user, *path)) return -1;
  if (nodeAt(optimizer, nodes[place]).kind != LirOpKind::Load) return user;
  MemoryAccess load = accessOf(optimizer, nodeAt(optimizer, nodes[place]));
  auto isChangedBy = [&](Id<LirNode> id) { return changes(optimizer, id, load); };
  if (std::any_of(nodes.begin() + ptrdiff_t(place), nodes.end(), isChangedBy)) return -1;
  for (int between : *path) {
    const std::vector<Id<LirNode>>& others = nodesAt(optimizer, between);
    if (std::any_of(others.begin(), others.end(), isChangedBy)) return -1;
  }
  return user;
}

}  // namespace

bool sinkValues(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  DominatorTree tree = computeDominators(optimizer);
  SinkState state{optimizer, tree, findLoopNest(optimizer, findLoops(optimizer, tree))};
  findUsers(state);
  findPrivateSlots(optimizer);
  bool changed = false;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    if (state.nest.innermost[size_t(block)] < 0 ||
        optimizer.graph.successors[size_t(block)].size() < 2) {
      continue;
    }
    std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    for (size_t place = nodes.size(); place-- > 0;) {
      Id<LirNode> moved = nodes[place];
      int target = isWorthMoving(nodeAt(optimizer, moved)) ? targetOf(state, block, place) : -1;
      if (target < 0) continue;
      nodes.erase(nodes.begin() + ptrdiff_t(place));
      Id<LirBlock> user = optimizer.graph.blocks[size_t(target)];
      std::vector<Id<LirNode>>& others = nodesOf(optimizer, user);
      auto phis = ptrdiff_t(lirBlockPhis(optimizer.module, user).size());
      others.insert(others.begin() + phis, moved);
      moveUses(state, moved, block, target);
      changed = true;
    }
  }
  return changed;
}

}  // namespace rung
