#include <algorithm>

#include "liropt/passes.h"

// In a loop over a text, what only the search for a letter needs would keep a register from round
// to round: the text itself, and how many letters it has. The search reads both again.
namespace rung {
namespace {

constexpr int maximumBlocks = 64;  // on the ways from a load to a search

/// A block that does nothing but search, and perhaps the test whether there is something to find.
struct Search {
  int block = 0;
  int test = -1;            // ends in a branch to the search; -1: none
  Id<LirNode> condition{};  // of the branch, which nothing else uses
};

struct ReloadState {
  LirOptimizer& optimizer;
  const DominatorTree& tree;
  LoopNest nest;
  int32_t firstMark = 0;  // see `markPlaces`
  std::vector<Search> searches{};
  Set<Id<LirNode>> searchers{};                // the calls and the conditions
  Map<Id<LirNode>, std::vector<int>> users{};  // of loads: the blocks of all other users
};

void findSearches(ReloadState& state) {
  const LirOptimizer& optimizer = state.optimizer;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
    if (state.nest.innermost[size_t(block)] < 0 || nodes.size() != 2 ||
        !isCall(nodeAt(optimizer, nodes[0]).kind) || mayWriteMemory(optimizer, nodes[0]) ||
        nodeAt(optimizer, nodes[0]).operands.empty() || !nodeAt(optimizer, nodes[1]).isSlowPath) {
      continue;
    }
    Search search{.block = block};
    state.searchers.add(nodes[0]);
    if (before.size() == 1 && nodesAt(optimizer, before[0]).size() == 1) {
      const LirNode& branch = nodeAt(optimizer, nodesAt(optimizer, before[0])[0]);
      if (branch.kind == LirOpKind::ConditionalBranch &&
          nodeAt(optimizer, branch.a).kind == LirOpKind::IntCompare) {
        search.test = before[0];
        search.condition = branch.a;
      }
    }
    state.searches.push_back(search);
  }
}

/// Leaves only conditions that one branch uses.
void findUsers(ReloadState& state) {
  LirOptimizer& optimizer = state.optimizer;
  Map<Id<LirNode>, int> branches;
  for (const Search& search : state.searches) {
    if (search.condition) branches[search.condition] = 0;
  }
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode>) {
    if (int* count = branches.find(value)) ++*count;
  });
  for (Search& search : state.searches) {
    if (search.condition && branches[search.condition] != 1) search.condition = {};
    if (search.condition) state.searchers.add(search.condition);
  }
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode> user) {
    if (nodeAt(optimizer, value).kind == LirOpKind::Load && !state.searchers.contains(user)) {
      state.users[value].push_back(optimizer.mark[user] - state.firstMark);
    }
  });
}

/// Whether memory still holds the value whenever control comes from the load to the block.
bool staysInMemory(const ReloadState& state, Id<LirNode> load, int block) {
  const LirOptimizer& optimizer = state.optimizer;
  MemoryAccess access = accessOf(optimizer, nodeAt(optimizer, load));
  int from = optimizer.mark[load] - state.firstMark;
  auto isChangedBy = [&](Id<LirNode> id) { return changes(optimizer, id, access); };
  const std::vector<Id<LirNode>>& own = nodesAt(optimizer, from);
  if (std::any_of(std::ranges::find(own, load), own.end(), isChangedBy)) return false;
  std::vector<int> work{block};
  for (size_t i = 0; i < work.size(); i++) {
    for (int before : optimizer.graph.predecessors[size_t(work[i])]) {
      if (before == from || std::ranges::find(work, before) != work.end()) continue;
      if (work.size() == maximumBlocks) return false;
      work.push_back(before);
      if (std::ranges::any_of(nodesAt(optimizer, before), isChangedBy)) return false;
    }
  }
  return true;
}

/// Whether a loop keeps the value for its searches alone.
bool isKeptForSearches(const ReloadState& state, Id<LirNode> value, int block) {
  const LirOptimizer& optimizer = state.optimizer;
  if (nodeAt(optimizer, value).kind != LirOpKind::Load) return false;
  int loop = state.nest.innermost[size_t(block)];
  int place = optimizer.mark[value] - state.firstMark;
  if (place < 0 || state.nest.isInLoop(place, loop)) return false;
  const std::vector<int>* users = state.users.find(value);
  bool isUsed = users != nullptr && std::ranges::any_of(*users, [&](int user) {
                  return user < 0 || state.nest.isInLoop(user, loop);
                });
  return !isUsed && staysInMemory(state, value, block);
}

/// The values that are read again in a block.
struct Reloads {
  int block = 0;
  ValueMap values{};
  std::vector<Id<LirNode>> nodes{};
};

Id<LirNode> reload(ReloadState& state, Reloads& reloads, Id<LirNode> value) {
  LirOptimizer& optimizer = state.optimizer;
  if (const Id<LirNode>* known = reloads.values.find(value)) return *known;
  if (!isKeptForSearches(state, value, reloads.block)) return value;
  Id<LirNode> base = splitAddress(optimizer, nodeAt(optimizer, value).a).base;
  Id<LirNode> copy = copyLoad(optimizer, value, reload(state, reloads, base), reloads.nodes);
  reloads.values.add(value, copy);
  growNodeTables(optimizer);
  return copy;
}

bool reloadFor(ReloadState& state, const Search& search) {
  LirOptimizer& optimizer = state.optimizer;
  Reloads reloads{.block = search.condition ? search.test : search.block};
  Id<LirNode> call = nodesAt(optimizer, search.block)[0];
  reload(state, reloads, lirOperand(optimizer.module, nodeAt(optimizer, call), 0));
  // Without the text itself there would be nothing to gain.
  if (reloads.nodes.empty()) return false;
  if (search.condition) {
    const LirNode compare = nodeAt(optimizer, search.condition);
    reload(state, reloads, compare.a);
    reload(state, reloads, compare.b);
    Id<LirNode> condition = copyNode(optimizer, search.condition);
    mapOperands(optimizer, condition, reloads.values);
    reloads.nodes.push_back(condition);
    nodeAt(optimizer, nodesAt(optimizer, search.test).back()).a = condition;
  }
  mapOperands(optimizer, call, reloads.values);
  std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, reloads.block);
  nodes.insert(nodes.begin(), reloads.nodes.begin(), reloads.nodes.end());
  growNodeTables(optimizer);
  return true;
}

}  // namespace

bool reloadForSearches(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  DominatorTree tree = computeDominators(optimizer);
  ReloadState state{optimizer, tree, findLoopNest(optimizer, findLoops(optimizer, tree))};
  findSearches(state);
  if (state.searches.empty()) return false;
  findPrivateSlots(optimizer);
  state.firstMark = markPlaces(optimizer);
  findUsers(state);
  bool changed = false;
  for (const Search& search : state.searches) changed |= reloadFor(state, search);
  placeNewConstants(optimizer);
  if (changed) removeDeadNodes(optimizer);
  return changed;
}

}  // namespace rung
