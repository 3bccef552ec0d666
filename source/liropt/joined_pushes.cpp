#include <optional>

#include "liropt/appending_loops.h"

// All ways through a choice may push to the same list, as in
//   if isAlive: row.push(1)
//   else: row.push(0)
// One push behind them is shorter, and lets a loop ask once for all the room that it needs.
namespace rung {
namespace {

/// The push with which the block leads on; none when it ends otherwise.
Id<LirNode> lastPush(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  if (!terminatorOf(optimizer, block, LirOpKind::Branch) || nodes.size() < 2) return {};
  Id<LirNode> call = nodes.end()[-2];
  bool isPush = pushedBytes(optimizer, call) > 0 && !hasValue(nodeAt(optimizer, call));
  return isPush ? call : Id<LirNode>{};
}

/// `tree`: computed when it is first needed. The edges stay.
bool joinPushes(LirOptimizer& optimizer, int position, std::optional<DominatorTree>& tree) {
  LowIrModule& module = optimizer.module;
  const BlockGraph& graph = optimizer.graph;
  std::vector<Id<LirBlock>> sources;
  std::vector<Id<LirNode>> values;
  Id<LirNode> push;
  for (int source : graph.predecessors[size_t(position)]) {
    Id<LirNode> call = lastPush(optimizer, graph.blocks[size_t(source)]);
    if (!call) return false;
    auto operand = [&](Id<LirNode> node, int64_t index) {
      return resolveValue(optimizer, lirOperand(module, nodeAt(optimizer, node), index));
    };
    if (push && (nodeAt(optimizer, call).symbol != nodeAt(optimizer, push).symbol ||
                 operand(call, 0) != operand(push, 0))) {
      return false;
    }
    push = call;
    sources.push_back(graph.blocks[size_t(source)]);
    values.push_back(operand(call, 1));
  }
  if (sources.size() < 2) return false;
  if (!tree) tree = computeDominators(optimizer);
  if (isLoopHeader(optimizer, *tree, position)) return false;
  for (Id<LirBlock> source : sources) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, source);
    nodes.erase(nodes.end() - 2);
  }
  Id<LirBlock> join = graph.blocks[size_t(position)];
  Id<LirNode> value = lirAppendNode(module, LirOpKind::Phi, nodeAt(optimizer, values[0]).type);
  setPhiIncoming(optimizer, value, sources, values);
  lirOperands(module, nodeAt(optimizer, push))[1] = value;
  insertPhi(optimizer, join, value);
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, join);
  nodes.insert(nodes.begin() + ptrdiff_t(lirBlockPhis(module, join).size()), push);
  growNodeTables(optimizer);
  return true;
}

}  // namespace

bool joinPushesOfArms(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  std::optional<DominatorTree> tree;
  bool changed = false;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    changed |= joinPushes(optimizer, block, tree);
  }
  return changed;
}

}  // namespace rung
