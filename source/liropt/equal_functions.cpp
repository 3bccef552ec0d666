/*
 * Finds functions with the same body, keeps the first of them and leads whatever names the others
 * to it. Nodes and blocks get numbers that start again in each function, so bodies can be hashed
 * and compared by place. The hash picks candidates and a full comparison decides. The numbers must
 * be set before the first hash and hold for all rounds, since merging changes symbols and empties
 * functions but moves no node.
 */
#include <algorithm>

#include "lir/symbol_names.h"
#include "liropt/module_passes.h"
#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumRounds = 4;

struct Summary {
  uint64_t hash = 0;                  // equal functions have equal ones
  std::vector<Id<LirNode>> naming{};  // the nodes with a symbol
};

struct MergeState {
  LirOptimizer& optimizer;
  LowIrModule& module;
  Set<Id<LirFunction>> exported{};
  SideColumn<LirFunction, Summary> summaries;
  SideColumn<LirBlock, int32_t> blockNumbers;  // -1: in no function
  int32_t firstMark = 0;                       // of the first node of each function

  // Equal functions have equal numbers in equal places. A value that stands in no function has a
  // number of its own.
  int32_t numberOf(Id<LirNode> node) const {
    // With `firstMark` 100, a node marked 102 gives 2 and a loose node with index 7 gives -9. None
    // gives -1, so the three cases never meet.
    if (!node) return -1;
    int32_t mark = optimizer.mark[node];
    return mark >= firstMark ? mark - firstMark : -2 - node.index;
  }
  int32_t numberOf(Id<LirBlock> block) const { return block ? blockNumbers[block] : -1; }
};

void numberFunctions(MergeState& state) {
  LirOptimizer& optimizer = state.optimizer;
  // Lies above the marks given so far, so an older mark shows that a node stands in no function.
  state.firstMark = optimizer.lastMark + 1;
  for (const LirFunction& function : state.module.functions) {
    int32_t mark = state.firstMark;
    int32_t blockNumber = 0;
    for (Id<LirBlock> block : function.blocks) {
      state.blockNumbers[block] = blockNumber++;
      for (Id<LirNode> node : state.module.blocks[block].nodes) optimizer.mark[node] = mark++;
    }
    // The functions share one range of marks. Its far end is recorded so that later marks start
    // beyond it.
    optimizer.lastMark = std::max(optimizer.lastMark, mark);
  }
}

bool canMerge(const MergeState& state, Id<LirFunction> id) {
  const LowIrModule& module = state.module;
  const LirFunction& function = module.functions[id];
  // A failure names the function that it happened in, unless failures name no place at all.
  bool isNamed =
      !function.text.empty() && state.optimizer.facts[id].isOpaque && !module.compactCalls;
  // A function without blocks has no body to compare, or lost it in an earlier round. Both sides
  // of a merge meet these conditions, since only functions that pass enter the table.
  return !function.blocks.empty() && function.convention == LirCallConvention::Own &&
         !function.signature && !function.keep && !function.keepInUnit && !isNamed &&
         function.linkName != programEntryName && function.linkName != workerEntryName &&
         !isSpecialFunction(module, id) && id != module.suspendFunction &&
         id != module.compactCallTarget && !module.noStackCheck.contains(id) &&
         !state.exported.contains(id) && !state.optimizer.calledLater.contains(id);
}

// Leaves out `maySuspend` and the lists of blocks, which `areEqual` does compare; that only lets
// more functions share a hash. Runs again when symbols in the function change, hence the clearing.
void summarize(MergeState& state, Id<LirFunction> id) {
  const LowIrModule& module = state.module;
  const LirFunction& function = module.functions[id];
  Summary& summary = state.summaries[id];
  summary.naming.clear();
  uint64_t hash = hashKeys(function.resultType, function.blocks.size());
  for (LirValueType type : function.parameterTypes) hash = hashKeys(hash, type);
  for (Id<LirBlock> block : function.blocks) {
    hash = hashKeys(hash, module.blocks[block].nodes.size());
    for (Id<LirNode> node : module.blocks[block].nodes) {
      const LirNode& row = module.nodes[node];
      hash =
          hashKeys(hash, row.kind, row.type, row.immediate, row.code, row.symbol, row.location.bits,
                   state.numberOf(row.a), state.numberOf(row.b), state.numberOf(row.c),
                   state.numberOf(row.target), state.numberOf(row.falseTarget));
      for (Id<LirNode> operand : lirOperands(module, row)) {
        hash = hashKeys(hash, state.numberOf(operand));
      }
      if (row.symbol) summary.naming.push_back(node);
    }
  }
  summary.hash = hash;
}

bool areEqual(const MergeState& state, Id<LirFunction> x, Id<LirFunction> y) {
  const LowIrModule& module = state.module;
  const LirFunction& a = module.functions[x];
  const LirFunction& b = module.functions[y];
  if (a.parameterTypes != b.parameterTypes || a.resultType != b.resultType) return false;
  auto same = [&state](auto v, auto w) { return state.numberOf(v) == state.numberOf(w); };
  auto sameNode = [&](Id<LirNode> v, Id<LirNode> w) {
    const LirNode& m = module.nodes[v];
    const LirNode& n = module.nodes[w];
    // Symbols are compared as they are and not by place, so a function that calls itself differs
    // from its twin.
    return m.kind == n.kind && m.type == n.type && m.maySuspend == n.maySuspend &&
           m.code == n.code && m.symbol == n.symbol && m.immediate == n.immediate &&
           m.location == n.location && same(m.a, n.a) && same(m.b, n.b) && same(m.c, n.c) &&
           same(m.target, n.target) && same(m.falseTarget, n.falseTarget) &&
           std::ranges::equal(lirOperands(module, m), lirOperands(module, n), same) &&
           std::ranges::equal(lirBlocks(module, m), lirBlocks(module, n), same);
  };
  return std::ranges::equal(a.blocks, b.blocks, [&](Id<LirBlock> v, Id<LirBlock> w) {
    return std::ranges::equal(module.blocks[v].nodes, module.blocks[w].nodes, sameNode);
  });
}

/// Whether a function took the place of another one.
bool mergeOnce(MergeState& state) {
  LowIrModule& module = state.module;
  Map<uint64_t, std::vector<Id<LirFunction>>> known;
  Map<Id<LirSymbol>, Id<LirSymbol>> merged;
  for (Id<LirFunction> id : module.functions.ids()) {
    if (!canMerge(state, id)) continue;
    std::vector<Id<LirFunction>>& alike = known[state.summaries[id].hash];
    auto same = std::find_if(alike.begin(), alike.end(),
                             [&](Id<LirFunction> other) { return areEqual(state, other, id); });
    if (same == alike.end()) {
      alike.push_back(id);
      continue;
    }
    // The function that stays is not merged away in the same round, so one lookup in `merged` is
    // enough. Symbols change only after the loop, so until then the hashes fit the bodies.
    merged.add(module.functions[id].symbol, module.functions[*same].symbol);
    // The row stays, so ids keep their meaning. Having no blocks is what makes later loops pass it
    // by.
    module.functions[id].blocks.clear();
  }
  if (merged.empty()) return false;
  for (Id<LirFunction> id : module.functions.ids()) {
    if (module.functions[id].blocks.empty()) continue;
    bool isChanged = false;
    for (Id<LirNode> node : state.summaries[id].naming) {
      Id<LirSymbol>& symbol = module.nodes[node].symbol;
      Id<LirSymbol>* other = merged.find(symbol);
      if (other == nullptr) continue;
      symbol = *other;
      isChanged = true;
    }
    // This can make callers alike. If f1 calls g1 and f2 calls g2, merging g2 into g1 makes f2
    // name g1, and the next round can merge f2 into f1.
    if (isChanged) summarize(state, id);
  }
  // Data can hold the address of a merged function, whose body is gone.
  for (LirGlobal& global : module.globals) {
    for (LirRelocation& row : global.relocations)
      row.target = merged.valueOr(row.target, row.target);
  }
  return true;
}

}  // namespace

void mergeEqualFunctions(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  growNodeTables(optimizer);
  markOpaqueCallers(optimizer);
  MergeState state{
      optimizer, module, {}, {module.functions.size(), {}}, {module.blocks.size(), -1}};
  numberFunctions(state);
  for (Id<LirFunction> id : module.functions.ids()) summarize(state, id);
  for (const LirExport& row : module.exports) state.exported.add(row.function);
  // Each round can reach one level further up the calls. The loop ends early when a round merges
  // nothing.
  for (int round = 0; round < maximumRounds && mergeOnce(state); round++) {
  }
}

}  // namespace rung
