/*
 * Leads control straight to the outcome of a branch when the block it comes from already brings
 * the constant that decides it. A round lists the blocks that hold such a choice, computes the
 * dominator tree and the uses of their phis once, and then changes the blocks one after the other.
 * For a block, separateValues must succeed before bypass runs, because values needed behind the
 * choice then arrive from several blocks. Within a round the block graph is kept up to date by
 * hand, while the tree and the uses stay as at its start; `changed` and `passed` mark where these
 * no longer hold.
 */
#include <algorithm>
#include <optional>

#include "liropt/passes.h"

namespace rung {
namespace {

/// A block of phis that ends with a branch on one of them, or on whether it equals a number.
struct PhiChoice {
  Id<LirBlock> block{};
  Id<LirNode> phi{};
  Id<LirNode> compare{};  // none when the branch is on the phi itself
  int64_t number = 0;     // what the phi is compared with
  Id<LirBlock> whenEqual{};
  Id<LirBlock> otherwise{};
};

/// A node that uses a phi outside its block.
struct OuterUse {
  Id<LirNode> phi{};
  Id<LirNode> user{};
  Id<LirBlock> place{};  // where the value is needed: for a phi, the block that it comes from
};

struct BypassState {
  LirOptimizer& optimizer;
  DominatorTree tree;
  Map<Id<LirNode>, std::vector<OuterUse>> uses;  // of the phis of all choices
  Set<Id<LirNode>> changed;                      // values with uses that `uses` does not know
  Set<Id<LirBlock>> passed;                      // blocks that some control no longer enters
};

int positionOf(const LirOptimizer& optimizer, Id<LirBlock> block) {
  return optimizer.blockPosition[block];
}

std::optional<PhiChoice> findPhiChoice(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, block);
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  // Phis, at most one compare and the branch: nothing else may stand here, since control that goes
  // past the block would miss it.
  if (!last || phis.empty() || nodes.size() > phis.size() + 2) return {};
  const LirNode& branch = nodeAt(optimizer, last);
  // A branch on the phi itself takes falseTarget for 0, so 0 is the number and falseTarget the way
  // when equal. The same order fits a NotEqual compare.
  PhiChoice choice{block, branch.a, {}, 0, branch.falseTarget, branch.target};
  if (nodes.size() == phis.size() + 2) {
    choice.compare = nodes[phis.size()];
    const LirNode& compare = nodeAt(optimizer, choice.compare);
    if (branch.a != choice.compare || compare.kind != LirOpKind::IntCompare ||
        !isIntegerEquality(compareCode(compare)) || !isIntConstant(optimizer, compare.b)) {
      return {};
    }
    choice.phi = compare.a;
    choice.number = signedConstant(optimizer, compare.b);
    // For `phi == 3` the branch takes its target on 3, so the ways trade places and whenEqual
    // becomes the target.
    if (compareCode(compare) == LirCompareCode::Equal)
      std::swap(choice.whenEqual, choice.otherwise);
  }
  if (std::find(phis.begin(), phis.end(), choice.phi) == phis.end()) return {};
  return choice;
}

/// Where the choice leads when control comes from `predecessor`; none when that is not known.
Id<LirBlock> knownWay(const LirOptimizer& optimizer, const PhiChoice& choice,
                      Id<LirBlock> predecessor) {
  // With `phi == 3`, a predecessor that brings 3 leads to whenEqual and one that brings 4 to
  // otherwise. One that brings a computed value gives none.
  Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, choice.phi), predecessor);
  if (!isIntConstant(optimizer, value)) return {};
  bool isEqual = signedConstant(optimizer, value) == choice.number;
  return isEqual ? choice.whenEqual : choice.otherwise;
}

/// The blocks from which control can go straight to where the choice leads.
std::vector<Id<LirBlock>> findBypasses(const LirOptimizer& optimizer, const PhiChoice& choice) {
  std::vector<Id<LirBlock>> found;
  for (int before : optimizer.graph.predecessors[size_t(positionOf(optimizer, choice.block))]) {
    Id<LirBlock> predecessor = optimizer.graph.blocks[size_t(before)];
    Id<LirBlock> way = knownWay(optimizer, choice, predecessor);
    if (!way || way == choice.block) continue;
    const LirNode& end = nodeAt(optimizer, blockTerminator(optimizer, predecessor));
    // A predecessor that already has an edge to the way is left out: a phi there is asked for its
    // value by block, and the two edges could need different ones.
    if (end.kind != LirOpKind::Switch && end.target != way && end.falseTarget != way) {
      found.push_back(predecessor);
    }
  }
  return found;
}

void collectUses(BypassState& state) {
  LirOptimizer& optimizer = state.optimizer;
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Phi) {
        std::span<const Id<LirNode>> values = lirOperands(optimizer.module, node);
        for (size_t i = 0; i < values.size(); i++) {
          // Looks the value up without adding it, so that just the phis and compares for which
          // bypassOnce has made a list are recorded.
          if (auto* uses = state.uses.find(values[i]))
            uses->push_back({values[i], id, lirBlocks(optimizer.module, node)[i]});
        }
        continue;
      }
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        if (auto* uses = state.uses.find(value)) uses->push_back({value, id, block});
      }
    }
  }
}

/// The way behind the choice on which alone the value is needed; none when there is no such way.
Id<LirBlock> wayTo(const BypassState& state, const PhiChoice& choice, Id<LirBlock> place) {
  const LirOptimizer& optimizer = state.optimizer;
  for (Id<LirBlock> way : {choice.whenEqual, choice.otherwise}) {
    int position = positionOf(optimizer, way);
    // The way follows the choice, so its single predecessor is the choice block and a phi at its
    // start can catch the value. The predecessors are current but the tree is from the start of
    // the round, so a way that was itself passed no longer counts as dominating.
    if (optimizer.graph.predecessors[size_t(position)].size() == 1 && !state.passed.contains(way) &&
        state.tree.dominates(position, positionOf(optimizer, place))) {
      return way;
    }
  }
  return {};
}

void replaceUse(LirOptimizer& optimizer, const OuterUse& use, Id<LirNode> value) {
  LirNode& user = nodeAt(optimizer, use.user);
  if (user.kind != LirOpKind::Phi) {
    lirReplaceUsedValues(optimizer.module, use.user, [&use, value](Id<LirNode> used) {
      return used == use.phi ? value : used;
    });
    return;
  }
  std::span<const Id<LirBlock>> blocks = lirBlocks(optimizer.module, user);
  for (size_t i = 0; i < blocks.size(); i++) {
    if (blocks[i] == use.place) lirOperands(optimizer.module, user)[i] = value;
  }
}

/// Gives the ways behind the choice phis of their own for the values that are needed there, since
/// control will come from other blocks, too. False when a value is needed behind both.
bool separateValues(BypassState& state, const PhiChoice& choice) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<std::pair<OuterUse, Id<LirBlock>>> outer;
  // Apart from the branch nothing may use the compare, as control that goes past the block does
  // not compute it.
  if (choice.compare && state.uses.find(choice.compare)->size() > 1) return false;
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, choice.block)) {
    const std::vector<OuterUse>* uses = state.uses.find(phi);
    // An earlier bypass of this round may have given the phi a use that the list lacks.
    if (uses == nullptr || state.changed.contains(phi)) return false;
    for (const OuterUse& use : *uses) {
      // A phi of a way that takes the value from this block counts as a use here, too; bypass
      // gives it the right value for the new edge.
      if (use.place == choice.block) continue;
      Id<LirBlock> way = wayTo(state, choice, use.place);
      if (!way) return false;
      outer.emplace_back(use, way);
    }
  }
  // Nothing has been written until here, so a return of false leaves the module as it was. One new
  // phi serves all uses of the same value behind the same way.
  Map<std::pair<Id<LirNode>, Id<LirBlock>>, Id<LirNode>> added;
  for (const auto& [use, way] : outer) {
    Id<LirNode>& phi = added[{use.phi, way}];
    if (!phi) {
      LirValueType type = nodeAt(optimizer, use.phi).type;
      // It starts with the old edge alone; bypass adds an entry for each source that leads to this
      // way.
      phi = lirAppendPhi(optimizer.module, type, {choice.block}, {use.phi});
      std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, way);
      nodes.insert(nodes.begin(), phi);
    }
    replaceUse(optimizer, use, phi);
  }
  growNodeTables(optimizer);
  return true;
}

/// Leads control from `source` past the choice.
void bypass(BypassState& state, const PhiChoice& choice, Id<LirBlock> source) {
  LirOptimizer& optimizer = state.optimizer;
  LowIrModule& module = optimizer.module;
  Id<LirBlock> way = knownWay(optimizer, choice, source);
  std::span<const Id<LirNode>> own = lirBlockPhis(module, choice.block);
  for (Id<LirNode> phi : lirBlockPhis(module, way)) {
    Id<LirNode> value = lirPhiValueFor(module, nodeAt(optimizer, phi), choice.block);
    // A phi of the passed block has no value on the new edge, so what it would get from the source
    // takes its place. If p gets 3 from the source, a phi of the way that takes p now gets 3 from
    // there. This must be read before the entries of the source are removed below.
    if (std::find(own.begin(), own.end(), value) != own.end())
      value = lirPhiValueFor(module, nodeAt(optimizer, value), source);
    addPhiIncoming(optimizer, phi, source, value);
    state.changed.add(value);
  }
  for (Id<LirNode> phi : own) removePhiIncoming(optimizer, phi, source);
  replaceTarget(optimizer, blockTerminator(optimizer, source), choice.block, way);
  // Later choices of the round read predecessors from the graph, so it has to follow the change.
  // The blocks keep their positions.
  BlockGraph& graph = optimizer.graph;
  int from = positionOf(optimizer, source);
  int to = positionOf(optimizer, way);
  std::vector<int>& successors = graph.successors[size_t(from)];
  std::replace(successors.begin(), successors.end(), positionOf(optimizer, choice.block), to);
  std::erase(graph.predecessors[size_t(positionOf(optimizer, choice.block))], from);
  graph.predecessors[size_t(to)].push_back(from);
}

bool isLoopHeader(const LirOptimizer& optimizer, const DominatorTree& tree, Id<LirBlock> block) {
  int position = positionOf(optimizer, block);
  const std::vector<int>& before = optimizer.graph.predecessors[size_t(position)];
  return std::any_of(before.begin(), before.end(),
                     [&](int from) { return tree.dominates(position, from); });
}

bool bypassOnce(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  BypassState state{optimizer, {}, {}, {}, {}};
  std::vector<Id<LirBlock>> blocks;
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    std::optional<PhiChoice> choice = findPhiChoice(optimizer, block);
    if (!choice || findBypasses(optimizer, *choice).empty()) continue;
    blocks.push_back(block);
    // Asking for the phi creates its empty list, by which collectUses knows it.
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, block)) state.uses[phi];
    if (choice->compare) state.uses[choice->compare];
  }
  if (blocks.empty()) return false;
  state.tree = computeDominators(optimizer);
  collectUses(state);
  bool changed = false;
  for (Id<LirBlock> block : blocks) {
    // Read again, because an earlier bypass may have changed incoming values and targets. Headers
    // stay, since control led past one could enter its loop at a second place.
    std::optional<PhiChoice> choice = findPhiChoice(optimizer, block);
    if (!choice || isLoopHeader(optimizer, state.tree, block)) continue;
    std::vector<Id<LirBlock>> sources = findBypasses(optimizer, *choice);
    // A way that dominates this block would get one more edge back to it, and with that another
    // end of a loop.
    std::erase_if(sources, [&](Id<LirBlock> source) {
      Id<LirBlock> way = knownWay(optimizer, *choice, source);
      return state.tree.dominates(positionOf(optimizer, way), positionOf(optimizer, block));
    });
    if (sources.empty() || !separateValues(state, *choice)) continue;
    for (Id<LirBlock> source : sources) bypass(state, *choice, source);
    state.passed.add(block);
    changed = true;
  }
  // Removal waits until the last choice is done, since the loop above relies on the positions of
  // the blocks.
  if (changed) removeUnreachableBlocks(optimizer);
  return changed;
}

}  // namespace

bool bypassKnownBranches(LirOptimizer& optimizer) {
  // Each round starts with a new graph, tree and use lists, so a choice that was refused because
  // of outdated facts gets another chance in the next one.
  constexpr int maximumRounds = 4;
  int round = 0;
  while (round < maximumRounds && bypassOnce(optimizer)) round++;
  return round > 0;
}

}  // namespace rung
