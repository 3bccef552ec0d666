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
  SideColumn<LirBlock, int32_t> place;  // of a block in the functions that are compared

  /// Numbers the nodes and blocks of a function. Equal functions get equal numbers.
  void number(const LirFunction& function, int32_t firstMark) {
    int32_t next = firstMark;
    for (size_t i = 0; i < function.blocks.size(); i++) {
      place[function.blocks[i]] = int32_t(i);
      for (Id<LirNode> node : module.blocks[function.blocks[i]].nodes) {
        optimizer.mark[node] = next++;
      }
    }
  }
};

bool canMerge(const MergeState& state, Id<LirFunction> id) {
  const LowIrModule& module = state.module;
  const LirFunction& function = module.functions[id];
  // A failure names the function that it happened in, unless failures name no place at all.
  bool isNamed =
      !function.text.empty() && state.optimizer.facts[id].isOpaque && !module.compactCalls;
  return !function.blocks.empty() && function.convention == LirCallConvention::Own &&
         !function.signature && !function.keep && !function.keepInUnit && !isNamed &&
         function.linkName != programEntryName && function.linkName != workerEntryName &&
         !isSpecialFunction(module, id) && id != module.suspendFunction &&
         id != module.compactCallTarget && !module.noStackCheck.contains(id) &&
         !state.exported.contains(id);
}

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
      hash = hashKeys(hash, row.kind, row.type, row.immediate, row.code, row.operands.count,
                      row.symbol);
      if (row.symbol) summary.naming.push_back(node);
    }
  }
  summary.hash = hash;
}

bool areEqual(MergeState& state, Id<LirFunction> x, Id<LirFunction> y) {
  const LowIrModule& module = state.module;
  const LirFunction& a = module.functions[x];
  const LirFunction& b = module.functions[y];
  if (a.parameterTypes != b.parameterTypes || a.resultType != b.resultType ||
      a.blocks.size() != b.blocks.size()) {
    return false;
  }
  int32_t firstMark = state.optimizer.lastMark + 1;
  for (size_t i = 0; i < a.blocks.size(); i++) {
    size_t size = module.blocks[a.blocks[i]].nodes.size();
    if (size != module.blocks[b.blocks[i]].nodes.size()) return false;
    state.optimizer.lastMark += int32_t(size);
  }
  state.number(a, firstMark);
  state.number(b, firstMark);
  const auto& mark = state.optimizer.mark;
  auto sameValue = [&](Id<LirNode> v, Id<LirNode> w) {
    return v == w || (v && w && mark[v] >= firstMark && mark[v] == mark[w]);
  };
  auto sameBlock = [&](Id<LirBlock> v, Id<LirBlock> w) {
    return v == w || (v && w && state.place[v] == state.place[w]);
  };
  auto sameNode = [&](Id<LirNode> v, Id<LirNode> w) {
    const LirNode& m = module.nodes[v];
    const LirNode& n = module.nodes[w];
    return m.kind == n.kind && m.type == n.type && m.maySuspend == n.maySuspend &&
           m.code == n.code && m.symbol == n.symbol && m.immediate == n.immediate &&
           m.location == n.location && sameValue(m.a, n.a) && sameValue(m.b, n.b) &&
           sameValue(m.c, n.c) && sameBlock(m.target, n.target) &&
           sameBlock(m.falseTarget, n.falseTarget) &&
           std::ranges::equal(lirOperands(module, m), lirOperands(module, n), sameValue) &&
           std::ranges::equal(lirBlocks(module, m), lirBlocks(module, n), sameBlock);
  };
  for (size_t i = 0; i < a.blocks.size(); i++) {
    if (!std::ranges::equal(module.blocks[a.blocks[i]].nodes, module.blocks[b.blocks[i]].nodes,
                            sameNode)) {
      return false;
    }
  }
  return true;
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
    merged.add(module.functions[id].symbol, module.functions[*same].symbol);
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
    if (isChanged) summarize(state, id);
  }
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
  for (Id<LirFunction> id : module.functions.ids()) summarize(state, id);
  for (const LirExport& row : module.exports) state.exported.add(row.function);
  for (int round = 0; round < maximumRounds && mergeOnce(state); round++) {
  }
}

}  // namespace rung
