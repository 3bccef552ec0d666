#include <algorithm>

#include "liropt/passes.h"

// A search keeps the place of the best element so far, as in
//   if distance(items[i]) < distance(items[best]): best = i
// What it reads and computes there again in each round, the round that chose the place has known.
namespace rung {
namespace {

constexpr size_t maximumNodes = 64;  // at the start of a round
constexpr size_t maximumKept = 2;    // of one choice: each takes a register

/// A value that the loop keeps until it chooses another one.
struct KeptChoice {
  Id<LirNode> phi{};   // at the start of each round
  Id<LirNode> next{};  // the phi or select that chooses
  Id<LirNode> other{};
  Id<LirBlock> block{};  // in which it chooses
};

struct KeepState {
  LirOptimizer& optimizer;
  const NaturalLoop& loop;
  Id<LirBlock> header{};
  Id<LirBlock> entry{};
  Id<LirBlock> latch{};
  std::vector<Id<LirNode>> loads{};  // of the header, which read the same in each round

  bool isInLoop(Id<LirNode> value) const {
    return optimizer.mark[value] == optimizer.lastMark &&
           !isConstant(nodeAt(optimizer, value).kind);
  }
};

/// Finds the loads that nothing in the loop changes. False when the header does more than compute.
bool findLoads(KeepState& state) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<Id<LirNode>> writers;
  for (int block : state.loop.blocks) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (isWriter(optimizer, id)) writers.push_back(id);
    }
  }
  const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, state.header);
  if (nodes.size() > maximumNodes) return false;
  for (Id<LirNode> id : nodes) {
    const LirNode& node = nodeAt(optimizer, id);
    if (isCall(node.kind) || std::ranges::find(writers, id) != writers.end()) return false;
    if (node.kind != LirOpKind::Load) continue;
    MemoryAccess access = accessOf(optimizer, node);
    if (std::ranges::none_of(
            writers, [&](Id<LirNode> writer) { return mayChange(optimizer, writer, access); })) {
      state.loads.push_back(id);
    }
  }
  return !state.loads.empty();
}

/// Without a phi when the loop does not choose between the last value and one other.
KeptChoice readChoice(const KeepState& state, Id<LirNode> phi) {
  const LirOptimizer& optimizer = state.optimizer;
  KeptChoice choice{phi, lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), state.latch)};
  if (!state.isInLoop(choice.next) || choice.next == phi) return {};
  const LirNode& next = nodeAt(optimizer, choice.next);
  std::vector<Id<LirNode>> values;
  if (next.kind == LirOpKind::Select) {
    values = {next.b, next.c};
  } else if (next.kind == LirOpKind::Phi) {
    std::span<const Id<LirNode>> operands = lirOperands(optimizer.module, next);
    values.assign(operands.begin(), operands.end());
  }
  bool isKept = false;
  for (Id<LirNode> value : values) {
    isKept |= value == phi;
    if (value == phi) continue;
    if (choice.other && value != choice.other) return {};
    choice.other = value;
  }
  if (!isKept || !choice.other) return {};
  for (int position : state.loop.blocks) {
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, position);
    if (std::ranges::find(nodes, choice.next) == nodes.end()) continue;
    choice.block = optimizer.graph.blocks[size_t(position)];
  }
  return choice;
}

/// Whether the node does with the other values what `id` does with those that they stand for.
bool isCounterpart(const KeepState& state, Id<LirNode> id, Id<LirNode> other,
                   const ValueMap& others) {
  const LirNode& node = nodeAt(state.optimizer, id);
  const LirNode& match = nodeAt(state.optimizer, other);
  if (match.kind != node.kind || match.type != node.type || match.code != node.code ||
      match.immediate != node.immediate) {
    return false;
  }
  Id<LirNode> a = mapped(others, node.a);
  Id<LirNode> b = mapped(others, node.b);
  return mapped(others, node.c) == match.c &&
         ((a == match.a && b == match.b) ||
          (isCommutative(node.kind) && a == match.b && b == match.a));
}

/// What the header computes from the kept value alone, each with what it computes in the same way
/// from the other one.
ValueMap findCounterparts(const KeepState& state, const KeptChoice& choice) {
  const LirOptimizer& optimizer = state.optimizer;
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[state.header].nodes;
  auto isSteadyLoad = [&state](Id<LirNode> id) {
    return std::ranges::find(state.loads, id) != state.loads.end();
  };
  ValueMap others;
  others.add(choice.phi, choice.other);
  for (Id<LirNode> id : nodes) {
    const LirNode& node = nodeAt(optimizer, id);
    bool isLoad = isSteadyLoad(id);
    if (node.kind == LirOpKind::Phi || (!isLoad && !isNumberable(optimizer, id))) continue;
    bool dependsOnChoice = false;
    bool dependsOnRound = false;
    for (Id<LirNode> operand : lirUsedValues(optimizer.module, node)) {
      bool isKnown = others.contains(operand);
      dependsOnChoice |= isKnown;
      dependsOnRound |= !isKnown && state.isInLoop(operand);
    }
    if (!dependsOnChoice || dependsOnRound) continue;
    auto found = std::ranges::find_if(nodes, [&](Id<LirNode> other) {
      return other != id && isSteadyLoad(other) == isLoad &&
             isCounterpart(state, id, other, others);
    });
    if (found != nodes.end()) others.add(id, *found);
  }
  return others;
}

/// The last of these values, if they come from memory: the others are there for them.
std::vector<Id<LirNode>> findResults(const KeepState& state, const ValueMap& others) {
  Set<Id<LirNode>> read;
  Set<Id<LirNode>> used;
  std::vector<Id<LirNode>> found;
  for (const auto& [id, other] : others) {
    const LirNode& node = nodeAt(state.optimizer, id);
    if (node.kind == LirOpKind::Phi) continue;
    bool isRead = node.kind == LirOpKind::Load;
    for (Id<LirNode> operand : lirUsedValues(state.optimizer.module, node)) {
      isRead |= read.contains(operand);
      used.add(operand);
    }
    if (isRead) read.add(id);
  }
  for (const auto& [id, other] : others) {
    if (read.contains(id) && !used.contains(id)) found.push_back(id);
  }
  return found;
}

/// Computes the value before the loop, for the first round.
Id<LirNode> computeBefore(KeepState& state, const KeptChoice& choice, const ValueMap& others,
                          Id<LirNode> value) {
  LirOptimizer& optimizer = state.optimizer;
  ValueMap early;
  early.add(choice.phi,
            lirPhiValueFor(optimizer.module, nodeAt(optimizer, choice.phi), state.entry));
  std::vector<Id<LirNode>> nodes;
  auto copy = [&](Id<LirNode> id) {
    nodes.push_back(copyNode(optimizer, id));
    mapOperands(optimizer, nodes.back(), early);
    early.add(id, nodes.back());
  };
  for (const auto& [id, other] : others) {
    if (id == choice.phi) continue;
    std::vector<Id<LirNode>> constants;  // which may stand in the loop
    for (Id<LirNode> operand : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
      bool isKnown = early.contains(operand);
      if (!isKnown && isConstant(nodeAt(optimizer, operand).kind)) constants.push_back(operand);
    }
    for (Id<LirNode> constant : constants) {
      if (!early.contains(constant)) copy(constant);
    }
    copy(id);
    if (id == value) break;
  }
  insertBeforeTerminator(optimizer, state.entry, nodes);
  return nodes.back();
}

/// Chooses between the two values as the loop chooses between the places that they come from.
Id<LirNode> chooseAlike(KeepState& state, const KeptChoice& choice, Id<LirNode> kept,
                        Id<LirNode> other) {
  LirOptimizer& optimizer = state.optimizer;
  Id<LirNode> next = copyNode(optimizer, choice.next);
  nodeAt(optimizer, next).type = nodeAt(optimizer, other).type;
  ValueMap values;
  values.add(choice.phi, kept);
  values.add(choice.other, other);
  mapOperands(optimizer, next, values);
  nodeAt(optimizer, next).a = nodeAt(optimizer, choice.next).a;  // the condition of a select
  if (nodeAt(optimizer, next).kind == LirOpKind::Phi) {
    insertPhi(optimizer, choice.block, next);
  } else {
    insertBeforeTerminator(optimizer, choice.block, std::vector{next});
  }
  return next;
}

/// Lets the loop keep the value together with the place.
void keepValue(KeepState& state, const KeptChoice& choice, const ValueMap& others,
               Id<LirNode> value) {
  LirOptimizer& optimizer = state.optimizer;
  Id<LirNode> phi = lirAppendNode(optimizer.module, LirOpKind::Phi, nodeAt(optimizer, value).type);
  Id<LirNode> first = computeBefore(state, choice, others, value);
  Id<LirNode> next = chooseAlike(state, choice, phi, *others.find(value));
  setPhiIncoming(optimizer, phi, {state.entry, state.latch}, {first, next});
  insertPhi(optimizer, state.header, phi);
  growNodeTables(optimizer);
  optimizer.replacement[value] = phi;
}

bool keepChoices(KeepState& state) {
  LirOptimizer& optimizer = state.optimizer;
  bool changed = false;
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, state.header);
  for (Id<LirNode> phi : std::vector(phis.begin(), phis.end())) {
    KeptChoice choice = readChoice(state, phi);
    if (!choice.phi) continue;
    ValueMap others = findCounterparts(state, choice);
    std::vector<Id<LirNode>> results = findResults(state, others);
    if (results.empty() || results.size() > maximumKept) continue;
    if (!terminatorOf(optimizer, state.entry, LirOpKind::Branch)) {
      state.entry = splitEdge(optimizer, state.entry, state.header);
      addBlocks(optimizer, {state.entry});
    }
    for (Id<LirNode> result : results) keepValue(state, choice, others, result);
    changed = true;
  }
  return changed;
}

}  // namespace

bool keepWhatChoicesRead(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  std::vector<NaturalLoop> loops = findLoops(optimizer, computeDominators(optimizer));
  LoopNest nest = findLoopNest(optimizer, loops);
  bool changed = false;
  for (size_t i = 0; i < loops.size(); i++) {
    std::optional<LoopWays> ways = findLoopWays(optimizer, loops[i]);
    if (nest.hasInner[i] || !ways) continue;
    auto blockAt = [&](int position) { return optimizer.graph.blocks[size_t(position)]; };
    KeepState state{optimizer, loops[i], blockAt(loops[i].header), blockAt(ways->entry),
                    blockAt(ways->latch)};
    if (terminatorOf(optimizer, state.entry, LirOpKind::Switch)) continue;
    markNodes(optimizer, loops[i]);
    if (findLoads(state)) changed |= keepChoices(state);
  }
  return changed;
}

}  // namespace rung
