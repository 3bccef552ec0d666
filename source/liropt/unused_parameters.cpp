/*
 * Shortens parameter lists and the calls that fill them, across the whole module. Functions that
 * must keep their parameters are marked first; then each body is scanned for direct uses and for
 * parameters merely handed on, and a worklist carries use back from callee to caller. Bodies and
 * calls are rewritten only after that, from decisions that no longer change, so caller and callee
 * agree whichever comes first.
 */
#include "liropt/module_passes.h"
#include "liropt/passes.h"

// What a method never asks of its object need not be passed: an argument less to keep across calls,
// and one more that finds a register.
namespace rung {
namespace {

struct ParameterOf {
  Id<LirFunction> function{};
  int64_t index = 0;
};

struct ParameterUses {
  SideColumn<LirFunction, bool> isFixed;  // others rely on the parameters as they are
  SideColumn<LirFunction, std::vector<uint8_t>> isUsed;
  /// The parameters that are passed on as this one.
  SideColumn<LirFunction, std::vector<std::vector<ParameterOf>>> sources;
  std::vector<ParameterOf> work{};

  void use(Id<LirFunction> function, int64_t index) {
    // The flag flips once, so a parameter enters the work list at most once and recursive calls
    // cannot keep the list growing.
    if (!std::exchange(isUsed[function][size_t(index)], 1)) work.push_back({function, index});
  }
};

void findFixedFunctions(LirOptimizer& optimizer, ParameterUses& uses) {
  const LowIrModule& module = optimizer.module;
  countCallSites(optimizer);
  for (Id<LirFunction> id : module.functions.ids()) {
    const LirFunction& function = module.functions[id];
    uses.isFixed[id] = function.blocks.empty() || function.signature ||
                       optimizer.facts[id].addressTaken || isRoot(module, id) ||
                       isSpecialFunction(module, id) || id == module.suspendFunction ||
                       id == optimizer.known.listReserve;  // new calls of it may come
  }
  for (const LirFunction& function : module.functions) {
    lirForEachNode(module, function, [&](Id<LirNode> node) {
      Id<LirFunction> callee = calleeFunction(optimizer, node);
      // A single call that does not match keeps the callee as it is. This has to be known for all
      // calls before collectUses, which indexes the callee's parameters by argument position.
      if (callee && !callMatchesSignature(optimizer, node, callee)) uses.isFixed[callee] = true;
    });
  }
}

/// Notes what the function does with its parameters, but for passing them on.
void collectUses(LirOptimizer& optimizer, ParameterUses& uses, Id<LirFunction> id) {
  const LowIrModule& module = optimizer.module;
  auto parameterAt = [&](Id<LirNode> value) {
    const LirNode& node = module.nodes[value];
    return node.kind == LirOpKind::Parameter ? node.immediate : -1;
  };
  lirForEachNode(module, module.functions[id], [&](Id<LirNode> at) {
    const LirNode& node = module.nodes[at];
    Id<LirFunction> callee = calleeFunction(optimizer, at);
    // An argument counts as used at once if the callee is unknown or fixed, since that parameter
    // stays. Otherwise it depends on the callee, so a parameter that a function only passes to
    // itself remains unused.
    if (!callee || uses.isFixed[callee]) {
      for (Id<LirNode> value : lirUsedValues(module, node)) {
        if (int64_t index = parameterAt(value); index >= 0) uses.use(id, index);
      }
      return;
    }
    std::span<const Id<LirNode>> arguments = lirOperands(module, node);
    for (size_t i = 0; i < arguments.size(); i++) {
      int64_t index = parameterAt(arguments[i]);
      if (index >= 0) uses.sources[callee][i].push_back({id, index});
    }
  });
}

/// Leaves those of the elements whose parameter is used.
template <typename Elements>
int32_t keepUsed(const std::vector<uint8_t>& isUsed, Elements& elements) {
  int32_t kept = 0;
  for (size_t i = 0; i < isUsed.size(); i++) {
    // `kept` never exceeds `i`, so no element is overwritten before it is read. With flags 1, 0, 1
    // the third element moves to index 1 and the result is 2; the caller must cut off the tail.
    if (isUsed[i]) elements[size_t(kept++)] = elements[i];
  }
  return kept;
}

void dropParameters(LirOptimizer& optimizer, const std::vector<uint8_t>& isUsed) {
  LirFunction& function = optimizer.module.functions[optimizer.function];
  std::erase_if(nodesOf(optimizer, function.blocks[0]), [&](Id<LirNode> id) {
    LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Parameter) return false;
    // Read before the next line changes the index that it depends on.
    bool isGone = !isUsed[size_t(node.immediate)];
    // The new index is the number of used parameters in front: with flags 1, 0, 1, parameter 2
    // becomes 1.
    node.immediate = std::count(isUsed.begin(), isUsed.begin() + node.immediate, 1);
    return isGone;
  });
  function.parameterTypes.resize(size_t(keepUsed(isUsed, function.parameterTypes)));
}

}  // namespace

void removeUnusedParameters(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  int32_t count = module.functions.size();
  ParameterUses uses{{count, false}, {count, {}}, {count, {}}};
  findFixedFunctions(optimizer, uses);
  for (Id<LirFunction> id : module.functions.ids()) {
    size_t parameters = module.functions[id].parameterTypes.size();
    // All functions get their sizes before the first scan, as a caller may note sources for a
    // callee that comes later.
    uses.isUsed[id].resize(parameters);
    uses.sources[id].resize(parameters);
  }
  for (Id<LirFunction> id : module.functions.ids()) collectUses(optimizer, uses, id);
  while (!uses.work.empty()) {
    ParameterOf parameter = uses.work.back();
    uses.work.pop_back();
    // If f passes its parameter 0 on as parameter 1 of g, and g reads that, taking g's entry from
    // the list marks f's parameter too.
    for (ParameterOf source : uses.sources[parameter.function][size_t(parameter.index)]) {
      uses.use(source.function, source.index);
    }
  }
  auto changes = [&uses](Id<LirFunction> id) {
    const std::vector<uint8_t>& isUsed = uses.isUsed[id];
    return !uses.isFixed[id] && std::count(isUsed.begin(), isUsed.end(), 0) > 0;
  };
  for (Id<LirFunction> id : module.functions.ids()) {
    if (module.functions[id].blocks.empty()) continue;
    setCurrentFunction(optimizer, id);
    bool hasShorterCalls = false;
    forEachNode(optimizer, [&](Id<LirNode> at) {
      Id<LirFunction> callee = calleeFunction(optimizer, at);
      if (!callee || !changes(callee)) return;
      LirNode& call = nodeAt(optimizer, at);
      std::span<Id<LirNode>> arguments = lirOperands(module, call);
      call.operands.count = keepUsed(uses.isUsed[callee], arguments);
      hasShorterCalls = true;
    });
    // Comes after the calls are shortened: an unused parameter may still have been an argument
    // there, and its node can go only once nothing takes it.
    if (changes(id)) dropParameters(optimizer, uses.isUsed[id]);
    // What was computed only for a dropped argument may have no user left.
    if (hasShorterCalls) removeDeadNodes(optimizer);
  }
}

}  // namespace rung
