#include <algorithm>

#include "liropt/module_passes.h"

// With which numbers the program begins recursion. What stands here runs before all other passes:
// locals still live in the frame.
namespace rung {
namespace {

constexpr int maximumValues = 100;  // looked at for one argument
// Sums that begin no higher, and grow no faster, never come to the end of their type.
constexpr int64_t highestStart = int64_t(1) << 62;
constexpr int64_t largestStep = int64_t(1) << 16;

/// What a function stores in the slots of its frame.
struct SlotValues {
  const LirOptimizer& optimizer;
  Map<Id<LirNode>, std::vector<Id<LirNode>>> stored{};
  Set<Id<LirNode>> shared{};  // others may write there, or parts of it are written
  Set<Id<LirNode>> visited{};
};

SlotValues findSlotValues(const LirOptimizer& optimizer, const LirFunction& function) {
  const LowIrModule& module = optimizer.module;
  SlotValues slots{optimizer};
  auto share = [&](Id<LirNode> value) {
    if (module.nodes[value].kind == LirOpKind::StackSlot) slots.shared.add(value);
  };
  lirForEachNode(module, function, [&](Id<LirNode> id) {
    const LirNode& node = module.nodes[id];
    if (node.kind == LirOpKind::Load) return;
    if (node.kind != LirOpKind::Store || node.type != LirValueType::Int64) {
      for (Id<LirNode> value : lirUsedValues(module, node)) share(value);
    } else {
      share(node.a);
      slots.stored[node.b].push_back(node.a);
    }
  });
  return slots;
}

/// Calls `test` with each value that the one may be; false when one fails or nobody knows them.
template <typename Test>
bool holdsForStored(const SlotValues& slots, const LirNode& load, Test test) {
  const std::vector<Id<LirNode>>* stored = slots.stored.find(load.a);
  return load.type == LirValueType::Int64 && stored != nullptr && stored->size() <= maximumValues &&
         !slots.shared.contains(load.a) &&
         nodeAt(slots.optimizer, load.a).kind == LirOpKind::StackSlot &&
         std::ranges::all_of(*stored, test);
}

bool isStep(const SlotValues& slots, Id<LirNode> value) {
  auto isSmall = [&slots](Id<LirNode> number) {
    return isIntConstant(slots.optimizer, number) && signedConstant(slots.optimizer, number) >= 0 &&
           signedConstant(slots.optimizer, number) < largestStep;
  };
  const LirNode& node = nodeAt(slots.optimizer, value);
  return isSmall(value) || (node.kind == LirOpKind::Load && holdsForStored(slots, node, isSmall));
}

/// Whether the value is never less than the number, which is 0 or 1.
bool isAtLeast(SlotValues& slots, Id<LirNode> value, int64_t least) {
  if (!slots.visited.add(value)) return true;
  if (slots.visited.size() > maximumValues) return false;
  const LirNode& node = nodeAt(slots.optimizer, value);
  switch (node.kind) {
    case LirOpKind::IntConstant: {
      int64_t number = signedConstant(slots.optimizer, value);
      return number >= least && number <= highestStart;
    }
    case LirOpKind::Load:
      return (least == 0 && isMarked(node) && node.type == LirValueType::Int64) ||  // a length
             holdsForStored(slots, node,
                            [&](Id<LirNode> stored) { return isAtLeast(slots, stored, least); });
    case LirOpKind::Add:
      // One way only: what was visited and failed would count as proven on another one.
      return isStep(slots, node.b) ? isAtLeast(slots, node.a, least)
                                   : isStep(slots, node.a) && isAtLeast(slots, node.b, least);
    default: return false;
  }
}

int32_t leastOf(SlotValues& slots, Id<LirNode> argument) {
  for (int32_t least : {1, 0}) {
    slots.visited.clear();
    if (isAtLeast(slots, argument, least)) return least;
  }
  return -1;
}

}  // namespace

void findRecursionStarts(LirOptimizer& optimizer) {
  const LowIrModule& module = optimizer.module;
  SideColumn<LirFunction, bool> isRecursive(module.functions.size(), false);
  for (Id<LirFunction> function : module.functions.ids()) {
    if (optimizer.facts[function].addressTaken || isRoot(module, function)) continue;
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> node) {
      if (calleeFunction(optimizer, node) == function) isRecursive[function] = true;
    });
    if (!isRecursive[function]) continue;
    for (ParameterFacts& parameter : optimizer.facts[function].parameters) parameter.least = 1;
  }
  for (Id<LirFunction> function : module.functions.ids()) {
    std::vector<Id<LirNode>> calls;
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> node) {
      Id<LirFunction> callee = calleeFunction(optimizer, node);
      if (callee && callee != function && isRecursive[callee]) calls.push_back(node);
    });
    if (calls.empty()) continue;
    SlotValues slots = findSlotValues(optimizer, module.functions[function]);
    for (Id<LirNode> call : calls) {
      std::vector<ParameterFacts>& parameters =
          optimizer.facts[calleeFunction(optimizer, call)].parameters;
      std::span<const Id<LirNode>> arguments = lirOperands(module, nodeAt(optimizer, call));
      for (size_t i = 0; i < parameters.size(); i++) {
        int32_t least = i < arguments.size() ? leastOf(slots, arguments[i]) : int32_t(-1);
        parameters[i].least = std::min(parameters[i].least, least);
      }
    }
  }
}

}  // namespace rung
