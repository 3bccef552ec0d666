#pragma once

#include <optional>

#include "codegen/function_plan.h"

namespace rung {

/// A block that returns at once when a test of the parameters sends the function there. The test
/// and the return can come before the function makes its frame.
struct EarlyReturn {
  Id<LirBlock> test{};  // ends in the branch; none: there is no such test
  Id<LirBlock> block{};
  bool returnsWhenTrue = false;
  bool isOnlyWay = false;  // to the block, which then needs no code of its own
  int64_t jump = -1;       // from the test: what `emitEarlyTest` got for it
};

EarlyReturn findEarlyReturn(const FunctionPlan& plan);

/// Where the parameter comes, if code can read it there before the function makes its frame.
std::optional<ValueLocation> earlyLocation(const FunctionPlan& plan, const LirNode& parameter);

/// Calls `emit` with the parameters where they come.
template <typename Emit>
void emitBeforeFrame(FunctionPlan& plan, Emit emit) {
  std::vector<std::pair<Id<LirNode>, ValueLocation>> old;
  for (Id<LirNode> id : plan.module.blocks[plan.blocks()[0]].nodes) {
    const LirNode& node = plan.at(id);
    if (node.kind != LirOpKind::Parameter) continue;
    std::optional<ValueLocation> location = earlyLocation(plan, node);
    if (!location) continue;
    old.emplace_back(id, plan.locations[id]);
    plan.locations[id] = *location;
  }
  emit();
  for (auto [id, location] : old) plan.locations[id] = location;
}

/// At the start of the function. `emitJumpIf` is given a condition that the machine can test.
template <typename Generator, typename EmitJumpIf>
void emitEarlyTest(Generator& generator, EmitJumpIf emitJumpIf) {
  EarlyReturn& early = generator.earlyReturn;
  early = findEarlyReturn(generator);
  if (!early.test) return;
  const LirNode& branch = generator.at(generator.module.blocks[early.test].nodes.back());
  emitBeforeFrame(generator, [&] {
    auto condition = emitIntegerCompare(generator, generator.at(branch.a));
    if (!early.returnsWhenTrue) condition = opposite(condition);
    early.jump = emitJumpIf(generator.emitter, condition);
  });
}

/// Behind the last block: where the jump of the test leads, up to the return itself. False when
/// there is no such test. `patchJump` lets the jump lead to a place in the code.
template <typename Generator, typename PatchJump>
bool emitEarlyReturn(Generator& generator, PatchJump patchJump) {
  const EarlyReturn& early = generator.earlyReturn;
  if (!early.block) return false;
  patchJump(generator.emitter, early.jump, generator.emitter.position());
  Id<LirNode> value = generator.at(generator.module.blocks[early.block].nodes.back()).a;
  emitBeforeFrame(generator, [&] {
    if (value) loadReturnedValue(generator, value);
  });
  return true;
}

}  // namespace rung
