/*
 * Looks for a branch near the start of a function that parameters and constants alone decide, with
 * one side that does nothing but return. `findEarlyReturn` walks from the entry block to that
 * branch, then checks its sides and its condition. It reads `plan.locations`, so values must have
 * their places by then, and it changes nothing in the plan. When a check fails, the result is
 * empty.
 */
#include "codegen/early_return.h"

#include <algorithm>

namespace rung {

std::optional<ValueLocation> earlyLocation(const FunctionPlan& plan, const LirNode& parameter) {
  ArgumentPlace place = plan.parameterPlaces[size_t(parameter.immediate)];
  // A negative `reg` means the parameter comes on the stack: with `firstStackArgument` 16 and
  // offset 8, the slot is 24.
  if (place.reg >= 0) return ValueLocation{LocationKind::Register, place.reg};
  if (!plan.machine.readsStackEarly) return {};
  return ValueLocation{LocationKind::Slot, plan.machine.firstStackArgument + place.offset};
}

namespace {

/// Whether the value is known before the function has a frame.
bool isKnownEarly(const FunctionPlan& plan, Id<LirNode> value) {
  const LirNode& node = plan.at(value);
  // A parameter counts by where it arrives, not by `plan.locations`, which tells where it lives
  // later.
  if (node.kind != LirOpKind::Parameter) {
    return plan.locations[value].kind == LocationKind::Constant;
  }
  return bool(earlyLocation(plan, node));
}

bool onlyReturns(const FunctionPlan& plan, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
  // `nodes.end() - 1` and `back()` below need at least one node.
  if (nodes.empty()) return false;
  const LirNode& last = plan.at(nodes.back());
  bool isFree = std::all_of(nodes.begin(), nodes.end() - 1, [&plan](Id<LirNode> id) {
    return plan.locations[id].kind == LocationKind::Constant;
  });
  return last.kind == LirOpKind::Return && isFree && (!last.a || isKnownEarly(plan, last.a));
}

bool onlyComesFrom(const FunctionPlan& plan, Id<LirBlock> block, Id<LirBlock> from) {
  const std::vector<Id<LirBlock>>& blocks = plan.blocks();
  const BlockEdges& successors = plan.shape.successors;
  // Every edge of the function is looked at. With an empty `from`, a single edge into the block is
  // enough to refuse it.
  for (size_t i = 0; i < successors.size(); i++) {
    for (int successor : successors[i]) {
      if (blocks[size_t(successor)] == block && blocks[i] != from) return false;
    }
  }
  return true;
}

/// The first branch of the function, when there is nothing to compute before it.
Id<LirBlock> firstBranch(const FunctionPlan& plan) {
  Id<LirBlock> block = plan.blocks()[0];
  Id<LirBlock> from{};
  // The walk ends: the entry has no way in, and each later block only the one before it, so no
  // block comes twice.
  while (onlyComesFrom(plan, block, from)) {
    const std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
    bool isFree = std::all_of(nodes.begin(), nodes.end() - 1, [&plan](Id<LirNode> id) {
      LocationKind kind = plan.locations[id].kind;
      // Flags pass here, so the compare that feeds the branch does not stop the walk.
      return plan.at(id).kind == LirOpKind::Parameter ||
             (hasValue(plan.at(id)) && kind != LocationKind::Register &&
              kind != LocationKind::Slot && kind != LocationKind::Result);
    });
    const LirNode& last = plan.at(nodes.back());
    if (isFree && last.kind == LirOpKind::ConditionalBranch) return block;
    if (!isFree || last.kind != LirOpKind::Branch) return {};
    from = std::exchange(block, last.target);
  }
  return {};
}

/// Whether the condition compares parameters with each other or with constants.
bool isKnownCondition(const FunctionPlan& plan, Id<LirNode> condition) {
  if (plan.locations[condition].kind != LocationKind::Flags ||
      plan.at(condition).kind != LirOpKind::IntCompare) {
    return false;
  }
  IntegerCompare compare = orderedCompare(plan, plan.at(condition));
  return isKnownEarly(plan, compare.a) && isKnownEarly(plan, compare.b);
}

}  // namespace

EarlyReturn findEarlyReturn(const FunctionPlan& plan) {
  const LirFunction& function = plan.module.functions[plan.function];
  if (plan.frame.usesPlatformConvention || function.signature) return {};
  Id<LirBlock> test = firstBranch(plan);
  if (!test) return {};
  const LirNode& branch = plan.at(plan.module.blocks[test].nodes.back());
  if (branch.target == branch.falseTarget) return {};
  // When both sides only return, the true side is taken.
  bool returnsWhenTrue = onlyReturns(plan, branch.target);
  bool returns = returnsWhenTrue || onlyReturns(plan, branch.falseTarget);
  if (!returns || !isKnownCondition(plan, branch.a)) return {};
  Id<LirBlock> block = returnsWhenTrue ? branch.target : branch.falseTarget;
  return {test, block, returnsWhenTrue, onlyComesFrom(plan, block, test)};
}

}  // namespace rung
