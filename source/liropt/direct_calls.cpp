/*
 * Replaces calls through dispatch tables by direct ones when the tables of the interface lead to
 * one or two functions. With one, the call is changed in place. With two, its block is split: a
 * compare of the table's address picks one of two blocks with a direct call each, and a phi behind
 * them joins the results. `DispatchState` keeps the targets found for the whole module, while
 * `makeCallsDirect` rebuilds the blocks of one function at a time.
 */
#include <algorithm>

#include "lir/runtime_layout.h"
#include "liropt/module_passes.h"
#include "liropt/passes.h"

namespace rung {
namespace {

/// Where a call through a dispatch table can lead.
struct DispatchTargets {
  // Has the same indices as `tables`, and two entries at most, since `findTargets` returns none
  // when it meets a third function.
  std::vector<Id<LirSymbol>> functions;  // in the order in which the tables name them
  std::vector<Id<LirSymbol>> tables;     // that alone leads to the function; none: several do
};

/// Without functions when a table does not say where it leads.
DispatchTargets findTargets(const LowIrModule& module, const LirDispatch& dispatch) {
  // Relies on `dispatchTables` to name every table of the interface: one left out could lead to a
  // function that the direct calls don't cover.
  DispatchTargets targets;
  const std::vector<Id<LirGlobal>>* tables = module.dispatchTables.find(dispatch.interface);
  if (tables == nullptr) return {};
  int64_t offset = DispatchTableLayout::function(dispatch.slot);
  for (Id<LirGlobal> table : *tables) {
    const std::vector<LirRelocation>& relocations = module.globals[table].relocations;
    auto entry = std::find_if(relocations.begin(), relocations.end(), [offset](const auto& row) {
      return row.offset == offset && row.addend == 0;
    });
    if (entry == relocations.end() || !entry->target) return {};
    auto known = std::find(targets.functions.begin(), targets.functions.end(), entry->target);
    // A second table for the same function clears the entry, since one address no longer tells the
    // function. When T1 leads to F, and T2 and T3 lead to G, the functions are F and G and the
    // tables T1 and none.
    if (known != targets.functions.end()) {
      targets.tables[size_t(known - targets.functions.begin())] = {};
      continue;
    }
    if (targets.functions.size() == 2) return {};
    targets.functions.push_back(entry->target);
    targets.tables.push_back(module.globals[table].symbol);
  }
  return targets;
}

// The call keeps its id, so its users need no change. Without `a` it no longer uses the loaded
// address.
void makeDirectCall(LirOptimizer& optimizer, Id<LirNode> call, Id<LirSymbol> function) {
  LirNode& node = nodeAt(optimizer, call);
  node.kind = LirOpKind::Call;
  node.a = {};
  node.symbol = function;
}

/// The address of the dispatch table that the call reads; none when it gets its callee otherwise.
Id<LirNode> dispatchTableOf(const LirOptimizer& optimizer, Id<LirNode> call) {
  // Knows one form, a load at an offset from the table. For others there is no address that a
  // choice could compare.
  const LirNode& callee = nodeAt(optimizer, nodeAt(optimizer, call).a);
  if (callee.kind != LirOpKind::Load) return {};
  const LirNode& address = nodeAt(optimizer, callee.a);
  return address.kind == LirOpKind::Offset ? address.a : Id<LirNode>{};
}

/// Ends the nodes of a block with a choice between two direct calls, each in a block of its own.
/// Returns the block behind them.
Id<LirBlock> chooseCall(LirOptimizer& optimizer, std::vector<Id<LirNode>>& nodes, Id<LirNode> call,
                        const DispatchTargets& targets, std::vector<Id<LirBlock>>& blocks) {
  LowIrModule& module = optimizer.module;
  // When T1 and T2 lead to F and T3 to G, this is 1: a table equal to T3 calls G, and otherwise F
  // is called. The caller has checked that at least one function has a table of its own.
  size_t single = targets.tables[0] ? 0 : 1;  // the function that one table leads to
  Id<LirBlock> rest = newBlock(optimizer, {});
  Id<LirNode> copies[2];
  for (size_t i = 0; i < 2; i++) {
    // Copies are made direct and not the call itself, because `dispatchTableOf` still needs its
    // `a` below.
    copies[i] = copyNode(optimizer, call);
    makeDirectCall(optimizer, copies[i], targets.functions[i == 0 ? single : 1 - single]);
    blocks.push_back(newBlock(optimizer, {copies[i], newBranch(optimizer, rest)}));
  }
  Id<LirNode> table = lirAppendNode(module, LirOpKind::SymbolAddress, LirValueType::Pointer);
  nodeAt(optimizer, table).symbol = targets.tables[single];
  Id<LirNode> isTable =
      newCompare(optimizer, LirCompareCode::Equal, dispatchTableOf(optimizer, call), table);
  // The block added first calls the function of `single`, so equality leads there.
  Id<LirNode> choice = newChoice(optimizer, isTable, blocks[blocks.size() - 2], blocks.back());
  nodes.insert(nodes.end(), {table, isTable, choice});
  // Has to come after the choice is made and before the phi, as both find the two call blocks by
  // counting from the end.
  blocks.push_back(rest);

  growNodeTables(optimizer);
  if (LirValueType type = nodeAt(optimizer, call).type; type != LirValueType::None) {
    // Blocks and values go in the same order, each copy with the block that holds it.
    Id<LirNode> phi =
        lirAppendPhi(module, type, {blocks[blocks.size() - 3], blocks[blocks.size() - 2]},
                     {copies[0], copies[1]});
    nodesOf(optimizer, rest).push_back(phi);
    growNodeTables(optimizer);
    optimizer.replacement[call] = phi;
  }
  return rest;
}

// Lives across functions, so the tables are searched once for an interface and slot, even when the
// answer is that there are no targets.
struct DispatchState {
  LirOptimizer& optimizer;
  Map<std::pair<int32_t, int32_t>, DispatchTargets> targets{};  // by interface and slot

  const DispatchTargets* find(Id<LirNode> call) {
    if (nodeAt(optimizer, call).kind != LirOpKind::CallIndirect) return nullptr;
    const LirDispatch* dispatch = optimizer.module.dispatches.find(call);
    if (dispatch == nullptr) return nullptr;
    std::pair<int32_t, int32_t> key{dispatch->interface, dispatch->slot};
    if (!targets.contains(key)) targets.add(key, findTargets(optimizer.module, *dispatch));
    return targets.find(key);
  }
};

/// Calls that a choice replaced remain as operands until `applyReplacements`.
void makeCallsDirect(DispatchState& state, Id<LirFunction> function) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<Id<LirBlock>> blocks;
  for (Id<LirBlock> first : optimizer.module.functions[function].blocks) {
    blocks.push_back(first);
    Id<LirBlock> place = first;
    std::vector<Id<LirNode>> nodes;  // of `place`
    // The nodes are taken out of the block first and then dealt out again to it and to the blocks
    // split off from it.
    for (Id<LirNode> id : std::exchange(nodesOf(optimizer, first), {})) {
      const DispatchTargets* targets = state.find(id);
      size_t count = targets == nullptr ? 0 : targets->functions.size();
      if (count == 1) makeDirectCall(optimizer, id, targets->functions[0]);
      // A call with a single target is direct by now and is kept like any other node. Its `a` is
      // gone, so the count must be checked before `dispatchTableOf` looks at it.
      if (count != 2 || !(targets->tables[0] || targets->tables[1]) ||
          !dispatchTableOf(optimizer, id)) {
        nodes.push_back(id);
        continue;
      }
      Id<LirBlock> rest = chooseCall(optimizer, nodes, id, *targets, blocks);
      // Closes `place` with what came before the call and goes on with the nodes of `rest`, which
      // may hold a phi already. A second such call then splits `rest` in turn.
      nodesOf(optimizer, place) = std::exchange(nodes, std::move(nodesOf(optimizer, rest)));
      place = rest;
    }
    nodesOf(optimizer, place) = std::move(nodes);
    // The old terminator now ends `place`, so phis of the successors must name that block as the
    // one they are reached from.
    if (place != first) replaceSuccessorPhiBlocks(optimizer, first, place);
  }
  // More blocks mean that a choice was made. It must be asked before `setBlocks` brings in the new
  // list. Calls changed in place kept their ids and leave nothing to replace.
  bool changed = blocks.size() > optimizer.module.functions[function].blocks.size();
  optimizer.function = function;
  setBlocks(optimizer, std::move(blocks));
  if (changed) applyReplacements(optimizer);
}

}  // namespace

void makeDispatchedCallsDirect(LirOptimizer& optimizer) {
  DispatchState state{optimizer};
  const LowIrModule& module = optimizer.module;
  for (Id<LirFunction> function : module.functions.ids()) {
    // Looks first, so that functions without such calls keep their block lists untouched.
    bool dispatches = false;
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> node) {
      dispatches |=
          module.nodes[node].kind == LirOpKind::CallIndirect && module.dispatches.contains(node);
    });
    if (dispatches) makeCallsDirect(state, function);
  }
}

}  // namespace rung
