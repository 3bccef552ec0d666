#include <algorithm>

#include "liropt/passes.h"

// A counter and its next value need two registers, and a move between them, where a round goes on
// with both. When the next value is computed once more at the end of the round, one is enough.
namespace rung {
namespace {

/// A node of the function, or none.
struct Place {
  int block = -1;
  int node = 0;  // in the block
};

struct ValuePlaces {
  Place made{};                // only of what may be a next value
  std::vector<Place> users{};  // the last one in each block
};

struct CounterState {
  LirOptimizer& optimizer;
  DominatorTree tree;
  std::vector<NaturalLoop> loops{};
  LoopNest nest{};
  Map<Id<LirNode>, ValuePlaces> places{};  // of phis and what may be a next value
};

/// Where a round ends.
struct RoundEnd {
  int back = 0;   // the block from which control returns to the header
  int latch = 0;  // the last one that does anything
};

bool isNextCounter(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& sum = nodeAt(optimizer, value);
  return sum.kind == LirOpKind::Add && nodeAt(optimizer, sum.a).kind == LirOpKind::Phi &&
         isIntConstant(optimizer, sum.b);
}

void findPlaces(CounterState& state) {
  LirOptimizer& optimizer = state.optimizer;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    for (int i = 0; i < int(nodes.size()); i++) {
      Id<LirNode> node = nodes[size_t(i)];
      if (isNextCounter(optimizer, node)) state.places[node].made = {block, i};
      for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, node))) {
        bool isCounter = nodeAt(optimizer, value).kind == LirOpKind::Phi;
        if (!isCounter && !isNextCounter(optimizer, value)) continue;
        std::vector<Place>& users = state.places[value].users;
        if (users.empty() || users.back().block != block) users.emplace_back();
        users.back() = {block, i};
      }
    }
  }
}

/// Whether control has come through the block wherever this one takes the value.
bool takesBehind(const CounterState& state, int block, Place user, Id<LirNode> value) {
  const LirOptimizer& optimizer = state.optimizer;
  const LowIrModule& module = optimizer.module;
  for (Id<LirNode> phi : lirBlockPhis(module, optimizer.graph.blocks[size_t(user.block)])) {
    std::span<const Id<LirNode>> values = lirOperands(module, nodeAt(optimizer, phi));
    std::span<const Id<LirBlock>> sources = lirBlocks(module, nodeAt(optimizer, phi));
    for (size_t i = 0; i < values.size(); i++) {
      if (values[i] == value && !state.tree.dominates(block, optimizer.blockPosition[sources[i]])) {
        return false;
      }
    }
  }
  Id<LirNode> last = nodesAt(optimizer, user.block)[size_t(user.node)];
  return nodeAt(optimizer, last).kind == LirOpKind::Phi || state.tree.dominates(block, user.block);
}

/// Whether the round uses the counter behind its next value, which is needed behind the loop only
/// where the round came to its end.
bool needsBoth(const CounterState& state, int loop, RoundEnd end, Id<LirNode> counter,
               Id<LirNode> next) {
  const ValuePlaces* nextPlaces = state.places.find(next);
  if (nextPlaces == nullptr || nextPlaces->made.block < 0) return false;
  Place made = nextPlaces->made;
  auto isInRound = [&](Place user) { return state.nest.isInLoop(user.block, loop); };
  auto isBehind = [&](Place user) {
    return user.block == made.block ? user.node > made.node
                                    : state.tree.dominates(made.block, user.block);
  };
  const std::vector<Place>& users = state.places.find(counter)->users;
  return std::ranges::any_of(users,
                             [&](Place user) { return isInRound(user) && isBehind(user); }) &&
         std::ranges::all_of(nextPlaces->users, [&](Place user) {
           return isInRound(user) || takesBehind(state, end.latch, user, next);
         });
}

/// Computes the next value again before the test at the end of the round.
void separateNext(const CounterState& state, int loop, RoundEnd end, Id<LirNode> counter,
                  Id<LirNode> next) {
  LirOptimizer& optimizer = state.optimizer;
  Id<LirNode> again = copyNode(optimizer, next);
  Id<LirBlock> back = optimizer.graph.blocks[size_t(end.back)];
  std::span<const Id<LirBlock>> sources = lirBlocks(optimizer.module, nodeAt(optimizer, counter));
  auto index = size_t(std::find(sources.begin(), sources.end(), back) - sources.begin());
  lirOperands(optimizer.module, nodeAt(optimizer, counter))[index] = again;

  std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, end.latch);
  bool isTested = nodes.size() > 1 && nodeAt(optimizer, nodes.back()).a == nodes.end()[-2] &&
                  nodeAt(optimizer, nodes.end()[-2]).kind != LirOpKind::Phi;
  auto place = nodes.end() - 1 - isTested;
  ValueMap values;
  values.add(next, again);
  std::for_each(place, nodes.end(),
                [&](Id<LirNode> node) { mapOperands(optimizer, node, values); });
  for (Place user : state.places.find(next)->users) {
    if (state.nest.isInLoop(user.block, loop)) continue;
    for (Id<LirNode> node : nodesAt(optimizer, user.block)) mapOperands(optimizer, node, values);
  }
  nodes.insert(place, again);
  growNodeTables(optimizer);
}

}  // namespace

bool separateNextCounters(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  if (!hasReturningEdge(graph)) return false;
  CounterState state{optimizer, computeDominators(optimizer)};
  state.loops = findLoops(optimizer, state.tree);
  state.nest = findLoopNest(optimizer, state.loops);
  findPlaces(state);
  bool changed = false;
  for (size_t i = 0; i < state.loops.size(); i++) {
    const NaturalLoop& loop = state.loops[i];
    for (int back : graph.predecessors[size_t(loop.header)]) {
      if (!state.tree.dominates(loop.header, back)) continue;
      const std::vector<int>& before = graph.predecessors[size_t(back)];
      bool isEmpty = nodesAt(optimizer, back).size() == 1 && before.size() == 1;
      RoundEnd end{back, isEmpty ? before[0] : back};
      Id<LirBlock> source = graph.blocks[size_t(back)];
      // The block of the phis itself may get a node.
      std::span<const Id<LirNode>> phis =
          lirBlockPhis(optimizer.module, graph.blocks[size_t(loop.header)]);
      for (Id<LirNode> phi : std::vector(phis.begin(), phis.end())) {
        Id<LirNode> next = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source);
        if (!isNextCounter(optimizer, next) || nodeAt(optimizer, next).a != phi ||
            !needsBoth(state, int(i), end, phi, next)) {
          continue;
        }
        separateNext(state, int(i), end, phi, next);
        changed = true;
      }
    }
  }
  return changed;
}

}  // namespace rung
