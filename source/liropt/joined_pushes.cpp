#include <optional>

#include "liropt/appending_loops.h"

// All ways through a choice may push to the same list, as in
//   if isAlive: row.push(1)
//   else: row.push(0)
// or append a letter to the same text. One push behind them is shorter, lets a loop ask once for
// all the room that it needs, and leaves a choice between two values that needs no jump.
namespace rung {
namespace {

/// A call at the end of a way that adds one value to something.
struct LastPush {
  Id<LirBlock> block{};
  Id<LirNode> call{};
  Id<LirFunction> function{};  // that does the same for any value
  Id<LirNode> target{};
  int letter = -1;  // when the call appends it as a text
};

/// The push with which the block leads on; without a call when it ends otherwise.
LastPush lastPush(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  if (!terminatorOf(optimizer, block, LirOpKind::Branch) || nodes.size() < 2) return {};
  Id<LirNode> call = nodes.end()[-2];
  const KnownFunctions& known = optimizer.known;
  int letter = known.stringAppendChar ? appendedLetter(optimizer, call) : -1;
  bool isPush = letter >= 0 || appendsCharacter(optimizer, call) ||
                (pushedBytes(optimizer, call) > 0 && !hasValue(nodeAt(optimizer, call)));
  if (!isPush) return {};
  return {block, call, letter >= 0 ? known.stringAppendChar : calleeFunction(optimizer, call),
          resolveValue(optimizer, argumentOf(optimizer, call, 0)), letter};
}

/// With which all ways to the block end; empty when they do not push to the same.
std::vector<LastPush> pushesBefore(const LirOptimizer& optimizer, int position) {
  std::vector<LastPush> pushes;
  for (int source : optimizer.graph.predecessors[size_t(position)]) {
    pushes.push_back(lastPush(optimizer, optimizer.graph.blocks[size_t(source)]));
    const LastPush& push = pushes.back();
    if (!push.call || push.function != pushes[0].function || push.target != pushes[0].target) {
      return {};
    }
  }
  return pushes;
}

/// `tree`: computed when it is first needed. The edges stay.
bool joinPushes(LirOptimizer& optimizer, int position, std::optional<DominatorTree>& tree) {
  std::vector<LastPush> pushes = pushesBefore(optimizer, position);
  if (pushes.size() < 2) return false;
  if (!tree) tree = computeDominators(optimizer);
  if (isLoopHeader(optimizer, *tree, position)) return false;
  std::vector<Id<LirBlock>> sources;
  std::vector<Id<LirNode>> values;
  for (const LastPush& push : pushes) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, push.block);
    nodes.erase(nodes.end() - 2);
    sources.push_back(push.block);
    values.push_back(push.letter < 0
                         ? resolveValue(optimizer, argumentOf(optimizer, push.call, 1))
                         : makeIntConstant(optimizer, LirValueType::Int32, push.letter));
  }
  LowIrModule& module = optimizer.module;
  Id<LirBlock> join = optimizer.graph.blocks[size_t(position)];
  Id<LirNode> value = lirAppendNode(module, LirOpKind::Phi, nodeAt(optimizer, values[0]).type);
  setPhiIncoming(optimizer, value, sources, values);
  Id<LirNode> push = pushes.back().call;
  nodeAt(optimizer, push).symbol = module.functions[pushes.back().function].symbol;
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
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
