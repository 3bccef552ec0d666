#include <algorithm>

#include "liropt/passes.h"

// A counter and its next value need two registers, and a move between them, where a round goes on
// with both. When the next value is computed once more at the end of the round, one is enough.
namespace rung {
namespace {

struct CounterState {
  LirOptimizer& optimizer;
  DominatorTree tree;
  int32_t firstMark = 0;  // the mark of a node is this and the position of its block
  Map<Id<LirNode>, std::vector<int>> users{};  // the blocks that use what may be a next value

  int positionOf(Id<LirNode> node) const { return optimizer.mark[node] - firstMark; }
};

/// Where a round ends.
struct RoundEnd {
  int back = 0;   // the block from which control returns to the header
  int latch = 0;  // the last one that does anything
};

bool uses(const LirOptimizer& optimizer, Id<LirNode> user, Id<LirNode> value) {
  for (Id<LirNode> used : lirUsedValues(optimizer.module, nodeAt(optimizer, user))) {
    if (used == value) return true;
  }
  return false;
}

bool isNextCounter(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& sum = nodeAt(optimizer, value);
  return sum.kind == LirOpKind::Add && nodeAt(optimizer, sum.a).kind == LirOpKind::Phi &&
         isIntConstant(optimizer, sum.b);
}

void findUsers(CounterState& state) {
  for (int block = 0; block < state.optimizer.graph.size(); block++) {
    for (Id<LirNode> node : nodesAt(state.optimizer, block)) {
      for (Id<LirNode> value :
           lirUsedValues(state.optimizer.module, nodeAt(state.optimizer, node))) {
        if (!isNextCounter(state.optimizer, value)) continue;
        state.users.add(value, {});
        std::vector<int>& blocks = state.users[value];
        if (blocks.empty() || blocks.back() != block) blocks.push_back(block);
      }
    }
  }
}

/// Whether the round uses the counter behind its next value, which nothing behind the loop needs.
bool needsBoth(const CounterState& state, const NaturalLoop& loop, Id<LirNode> counter,
               Id<LirNode> next) {
  int place = state.positionOf(next);
  bool isUsedBehind = false;
  std::vector<uint8_t> contains = markBlocks(state.optimizer, loop);
  for (int block : loop.blocks) {
    if (block == place || !state.tree.dominates(place, block)) continue;
    for (Id<LirNode> node : nodesAt(state.optimizer, block)) {
      isUsedBehind = isUsedBehind || uses(state.optimizer, node, counter);
    }
  }
  const std::vector<Id<LirNode>>& own = nodesAt(state.optimizer, place);
  isUsedBehind = isUsedBehind || std::any_of(std::find(own.begin(), own.end(), next) + 1, own.end(),
                                             [&](Id<LirNode> node) {
                                               return uses(state.optimizer, node, counter);
                                             });
  const std::vector<int>* users = state.users.find(next);
  return isUsedBehind && users != nullptr &&
         std::all_of(users->begin(), users->end(),
                     [&contains](int block) { return contains[size_t(block)] != 0; });
}

/// Computes the next value again before the test at the end of the round.
void separateNext(LirOptimizer& optimizer, RoundEnd end, Id<LirNode> counter, Id<LirNode> next) {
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
  nodes.insert(place, again);
  growNodeTables(optimizer);
}

}  // namespace

bool separateNextCounters(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  if (!hasReturningEdge(graph)) return false;
  CounterState state{optimizer, computeDominators(optimizer), markPlaces(optimizer)};
  findUsers(state);
  bool changed = false;
  for (const NaturalLoop& loop : findLoops(optimizer, state.tree)) {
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
            state.positionOf(next) < 0 || !needsBoth(state, loop, phi, next)) {
          continue;
        }
        separateNext(optimizer, end, phi, next);
        changed = true;
      }
    }
  }
  return changed;
}

}  // namespace rung
