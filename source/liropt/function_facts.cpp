/*
 * Gathers facts about the functions of a module as a whole: which can be reached, how many call
 * sites they have, which are opaque, which lie in circles of calls and which may run often. Direct
 * calls and addresses are read from the nodes; references from data and exports are added on their
 * own, as they stand in no node. Most results go into `optimizer.facts`, but unreachable functions
 * lose their blocks, and the frequent ones are returned as a column. Reachability, opaqueness and
 * frequency spread over work lists, and each list takes a function at most once.
 */
#include <algorithm>

#include "lir/control_flow.h"
#include "lir/runtime_functions.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "liropt/dominators.h"
#include "liropt/module_passes.h"
#include "support/side_column.h"

namespace rung {
namespace {

/// Calls `visit` with each function that data or exports refer to.
template <typename Visit>
void forEachOutsideReference(const LowIrModule& module, Visit visit) {
  for (const LirGlobal& global : module.globals) {
    for (const LirRelocation& relocation : global.relocations) {
      // A relocation may also point to something other than a function, which is passed over. The
      // same function can be visited several times, so `visit` has to bear repeats.
      const LirSymbol& symbol = module.symbols[relocation.target];
      if (symbol.kind == LirSymbolKind::Function) visit(Id<LirFunction>{symbol.row});
    }
  }
  for (const LirExport& exported : module.exports) visit(exported.function);
}

/// The function whose address or call the node is.
Id<LirFunction> referredFunction(const LowIrModule& module, const LirNode& node) {
  if (node.kind != LirOpKind::Call && node.kind != LirOpKind::SymbolAddress) return {};
  const LirSymbol& symbol = module.symbols[node.symbol];
  return symbol.kind == LirSymbolKind::Function ? Id<LirFunction>{symbol.row} : Id<LirFunction>{};
}

/// The functions that the tables of an interface have at a place.
std::vector<Id<LirFunction>> dispatchedFunctions(const LowIrModule& module,
                                                 const LirDispatch& dispatch) {
  std::vector<Id<LirFunction>> functions;
  const std::vector<Id<LirGlobal>>* tables = module.dispatchTables.find(dispatch.interface);
  // An interface without tables gives no functions, and its row in `findCallees` then stays empty.
  if (tables == nullptr) return {};
  for (Id<LirGlobal> table : *tables) {
    for (const LirRelocation& relocation : module.globals[table].relocations) {
      // A slot has the same offset in each table, so only a relocation at that offset names a
      // function for this dispatch.
      if (relocation.offset != DispatchTableLayout::function(dispatch.slot)) continue;
      const LirSymbol& symbol = module.symbols[relocation.target];
      if (symbol.kind == LirSymbolKind::Function) functions.push_back({symbol.row});
    }
  }
  return functions;
}

/// What calls what. Row 0 calls all functions, which follow it; behind them stand the functions of
/// interfaces, which call those of the records.
BlockEdges findCallees(const LirOptimizer& optimizer) {
  const LowIrModule& module = optimizer.module;
  BlockEdges callees(1);
  int count = module.functions.size();
  // Maps each pair to its row in the result, so that all indirect calls of one slot share a row.
  Map<std::pair<int32_t, int32_t>, int> dispatches;  // by interface and slot
  std::vector<LirDispatch> found;
  for (Id<LirFunction> function : module.functions.ids()) {
    callees[0].push_back(function.index + 1);
    std::vector<int>& own = callees.emplace_back();
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> node) {
      if (Id<LirFunction> callee = calleeFunction(optimizer, node)) own.push_back(callee.index + 1);
      // An indirect call without a known dispatch adds no edge.
      if (module.nodes[node].kind != LirOpKind::CallIndirect) return;
      const LirDispatch* dispatch = module.dispatches.find(node);
      if (dispatch == nullptr) return;
      std::pair<int32_t, int32_t> key{dispatch->interface, dispatch->slot};
      // The row is reckoned before the dispatch is appended: with 3 functions, the first dispatch
      // gets row 3 + 1 + 0 = 4 and the next new one row 5. For a known pair `found` does not grow,
      // and the row is looked up below.
      if (dispatches.add(key, count + 1 + int(found.size()))) found.push_back(*dispatch);
      own.push_back(*dispatches.find(key));
    });
  }
  // These rows may follow only when every function has its row, as rows are found by their index
  // and `own` refers into `callees`. The order of `found` must match the row numbers given out
  // above.
  for (const LirDispatch& dispatch : found) {
    std::vector<int>& own = callees.emplace_back();
    for (Id<LirFunction> function : dispatchedFunctions(module, dispatch)) {
      own.push_back(function.index + 1);
    }
  }
  return callees;
}

bool isUnwindFunction(const LowIrModule& module, Id<LirFunction> function) {
  return function == module.unwindPushFunction || function == module.unwindPopFunction ||
         function == module.unwindPeekFunction;
}

}  // namespace

bool isSpecialFunction(const LowIrModule& module, Id<LirFunction> function) {
  return function == module.threadEntryFunction || function == module.fiberMainFunction ||
         function == module.segmentAllocFunction || function == module.stackOverflowFunction ||
         isUnwindFunction(module, function);
}

bool isRoot(const LowIrModule& module, Id<LirFunction> id) {
  const LirFunction& function = module.functions[id];
  // The unwind functions are special but no roots: `removeUnreachableFunctions` reaches them only
  // when some reached call may suspend.
  return function.keep || function.keepInUnit || function.convention != LirCallConvention::Own ||
         function.linkName == programEntryName || function.linkName == workerEntryName ||
         (isSpecialFunction(module, id) && !isUnwindFunction(module, id));
}

void removeUnreachableFunctions(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  SideColumn<LirFunction, bool> reached(module.functions.size(), false);
  std::vector<Id<LirFunction>> work;
  // Marks a function when it is queued, not when it is taken out, so that recursion ends and
  // nothing is queued twice. A null id is ignored, which lets `referredFunction` be passed on
  // unchecked.
  auto reach = [&](Id<LirFunction> function) {
    if (function && !std::exchange(reached[function], true)) work.push_back(function);
  };
  for (Id<LirFunction> function : module.functions.ids()) {
    if (isRoot(module, function)) reach(function);
  }
  // All data counts, even data that no reached function uses. Indirect calls need no step of their
  // own below, since their targets have their address in data or in a node.
  forEachOutsideReference(module, reach);
  for (Id<LirFunction> function : optimizer.calledLater) reach(function);
  while (!work.empty()) {
    Id<LirFunction> function = work.back();
    work.pop_back();
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> id) {
      const LirNode& node = module.nodes[id];
      reach(referredFunction(module, node));
      // Such calls need the unwind functions although no node refers to them yet.
      if (!module.unwindBlock || !lirCallMaySuspend(module, node)) return;
      reach(module.unwindPushFunction);
      reach(module.unwindPopFunction);
      reach(module.unwindPeekFunction);
    });
  }
  for (Id<LirFunction> function : module.functions.ids()) {
    // Only the blocks go. The function keeps its id, so columns indexed by functions still fit.
    if (!reached[function]) module.functions[function].blocks.clear();
  }
}

void countCallSites(LirOptimizer& optimizer) {
  const LowIrModule& module = optimizer.module;
  // Starting from zero lets the counts be taken again after calls have been inlined or removed.
  for (Id<LirFunction> function : optimizer.facts.ids()) {
    optimizer.facts[function].callSites = 0;
    optimizer.facts[function].addressTaken = false;
  }
  for (Id<LirFunction> function : module.functions.ids()) {
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> id) {
      const LirNode& node = module.nodes[id];
      Id<LirFunction> referred = referredFunction(module, node);
      if (!referred) return;
      FunctionFacts& facts = optimizer.facts[referred];
      (node.kind == LirOpKind::Call ? void(facts.callSites++) : void(facts.addressTaken = true));
    });
  }
  forEachOutsideReference(
      module, [&](Id<LirFunction> function) { optimizer.facts[function].addressTaken = true; });
}

void markOpaqueCallers(LirOptimizer& optimizer) {
  const LowIrModule& module = optimizer.module;
  // Edges are kept from callee to caller, because opaqueness spreads in that direction: if A calls
  // B and B calls C, an opaque C makes B and then A opaque.
  SideColumn<LirFunction, std::vector<Id<LirFunction>>> callers(module.functions.size(), {});
  std::vector<Id<LirFunction>> work;
  for (Id<LirFunction> id : module.functions.ids()) {
    const LirFunction& function = module.functions[id];
    bool isOpaque =
        function.blocks.empty() || function.linkName.view().starts_with(runtimeFailurePrefix);
    lirForEachNode(module, function, [&](Id<LirNode> node) {
      if (!isCall(module.nodes[node].kind)) return;
      Id<LirFunction> callee = calleeFunction(optimizer, node);
      // With stack checks any call at all makes the caller opaque. No edge is needed in either
      // case, as the caller is already on the work list.
      if (!callee || module.stackChecks) {
        isOpaque = true;
      } else {
        callers[callee].push_back(id);
      }
    });
    optimizer.facts[id].isOpaque = isOpaque;
    if (isOpaque) work.push_back(id);
  }
  while (!work.empty()) {
    Id<LirFunction> function = work.back();
    work.pop_back();
    for (Id<LirFunction> caller : callers[function]) {
      // Only a function that was not opaque before is queued, so circles of calls come to an end.
      if (!std::exchange(optimizer.facts[caller].isOpaque, true)) work.push_back(caller);
    }
  }
}

void markCircles(LirOptimizer& optimizer) {
  for (const std::vector<int>& circle : findCircles(findCallees(optimizer))) {
    for (int function : circle) {
      // Row 0 is called by nobody and so lies in no circle; rows above the number of functions
      // belong to interfaces. Row 2 is the function with index 1. The fact is only set here, never
      // cleared.
      if (function <= optimizer.facts.size()) optimizer.facts[{function - 1}].isInCircle = true;
    }
  }
}

// Takes each function as frequent until all its counted calls are found outside loops in functions
// that are seldom themselves. With two calls of which one is in a loop, the count stops at 1 and
// the callee stays frequent; so do functions that call each other in a circle. The current
// function of the optimizer is changed on the way and not restored.
SideColumn<LirFunction, bool> findFrequentFunctions(LirOptimizer& optimizer) {
  const LowIrModule& module = optimizer.module;
  SideColumn<LirFunction, bool> isFrequent(module.functions.size(), true);
  SideColumn<LirFunction, int64_t> callsLeft(module.functions.size(), 0);  // that may run often
  for (const LirFunction& function : module.functions) {
    lirForEachNode(module, function, [&](Id<LirNode> node) {
      if (Id<LirFunction> callee = calleeFunction(optimizer, node)) callsLeft[callee]++;
    });
  }
  std::vector<Id<LirFunction>> seldom;
  for (Id<LirFunction> function : module.functions.ids()) {
    if (callsLeft[function] == 0) seldom.push_back(function);
  }
  while (!seldom.empty()) {
    setCurrentFunction(optimizer, seldom.back());
    seldom.pop_back();
    isFrequent[optimizer.function] = false;
    std::vector<uint8_t> inLoop = findLoopBlocks(optimizer);
    for (int block = 0; block < optimizer.graph.size(); block++) {
      // Calls in loops are not taken off, which keeps the count of their callee above zero.
      if (inLoop[size_t(block)]) continue;
      for (Id<LirNode> node : nodesAt(optimizer, block)) {
        Id<LirFunction> callee = calleeFunction(optimizer, node);
        if (callee && --callsLeft[callee] == 0) seldom.push_back(callee);
      }
    }
  }
  return isFrequent;
}

}  // namespace rung
