#include <algorithm>

#include "x86/x64_generator.h"

namespace rung {
namespace {

bool comesInRegister(const LirNode& node) {
  return node.kind == LirOpKind::Parameter && node.immediate < 4;
}

/// Whether the value is known before the function has a frame.
bool isKnownEarly(const X64Generator& generator, Id<LirNode> value) {
  return comesInRegister(generator.at(value)) ||
         generator.locations[value].kind == X64LocationKind::Constant;
}

bool onlyReturns(const X64Generator& generator, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = generator.module.blocks[block].nodes;
  if (nodes.empty()) return false;
  const LirNode& last = generator.at(nodes.back());
  bool isFree = std::all_of(nodes.begin(), nodes.end() - 1, [&generator](Id<LirNode> id) {
    return generator.locations[id].kind == X64LocationKind::Constant;
  });
  return last.kind == LirOpKind::Return && isFree && (!last.a || isKnownEarly(generator, last.a));
}

bool onlyComesFrom(const X64Generator& generator, Id<LirBlock> block, Id<LirBlock> from) {
  const std::vector<Id<LirBlock>>& blocks = generator.module.functions[generator.function].blocks;
  const BlockEdges& successors = generator.shape.successors;
  for (size_t i = 0; i < successors.size(); i++) {
    for (int successor : successors[i]) {
      if (blocks[size_t(successor)] == block && blocks[i] != from) return false;
    }
  }
  return true;
}

/// The first branch of the function, when there is nothing to compute before it.
Id<LirBlock> firstBranch(const X64Generator& generator) {
  Id<LirBlock> block = generator.module.functions[generator.function].blocks[0];
  Id<LirBlock> from{};
  while (onlyComesFrom(generator, block, from)) {
    const std::vector<Id<LirNode>>& nodes = generator.module.blocks[block].nodes;
    bool isFree = std::all_of(nodes.begin(), nodes.end() - 1, [&generator](Id<LirNode> id) {
      X64LocationKind kind = generator.locations[id].kind;
      return generator.at(id).kind == LirOpKind::Parameter ||
             (hasValue(generator.at(id)) && kind != X64LocationKind::Register &&
              kind != X64LocationKind::Slot && kind != X64LocationKind::Result);
    });
    const LirNode& last = generator.at(nodes.back());
    if (isFree && last.kind == LirOpKind::ConditionalBranch) return block;
    if (!isFree || last.kind != LirOpKind::Branch) return {};
    from = std::exchange(block, last.target);
  }
  return {};
}

/// Whether the condition compares parameters with each other or with constants.
bool isKnownCondition(const X64Generator& generator, Id<LirNode> condition) {
  if (generator.locations[condition].kind != X64LocationKind::Flags ||
      generator.at(condition).kind != LirOpKind::IntCompare) {
    return false;
  }
  IntegerCompare compare = orderedCompare(generator, generator.at(condition));
  return isKnownEarly(generator, compare.a) && isKnownEarly(generator, compare.b);
}

/// Calls `emit` with the parameters where they come.
template <typename Emit>
auto emitBeforeFrame(X64Generator& generator, Emit emit) {
  const LirFunction& function = generator.module.functions[generator.function];
  std::vector<std::pair<Id<LirNode>, X64Location>> places;
  for (Id<LirNode> id : generator.module.blocks[function.blocks[0]].nodes) {
    const LirNode& node = generator.at(id);
    if (!comesInRegister(node)) continue;
    places.emplace_back(id, generator.locations[id]);
    int reg = isFloatNode(node) ? int(node.immediate) : x64ArgumentRegisters[node.immediate];
    generator.locations[id] = {X64LocationKind::Register, reg};
  }
  emit();
  for (auto [id, place] : places) generator.locations[id] = place;
}

}  // namespace

void emitEarlyTest(X64Generator& generator) {
  generator.earlyReturn = {};
  const LirFunction& function = generator.module.functions[generator.function];
  if (generator.frame.usesPlatformConvention || function.signature) return;
  Id<LirBlock> test = firstBranch(generator);
  if (!test) return;
  const LirNode& branch = generator.at(generator.module.blocks[test].nodes.back());
  if (branch.target == branch.falseTarget) return;
  bool returnsWhenTrue = onlyReturns(generator, branch.target);
  bool returns = returnsWhenTrue || onlyReturns(generator, branch.falseTarget);
  if (!returns || !isKnownCondition(generator, branch.a)) return;
  Id<LirBlock> block = returnsWhenTrue ? branch.target : branch.falseTarget;
  generator.earlyReturn = {test, block, onlyComesFrom(generator, block, test)};
  emitBeforeFrame(generator, [&] {
    X64Condition condition = emitIntegerCompare(generator, generator.at(branch.a));
    if (!returnsWhenTrue) condition = opposite(condition);
    generator.earlyReturn.jump = emitJccRel32(generator.emitter, condition);
  });
}

void emitEarlyReturn(X64Generator& generator) {
  if (!generator.earlyReturn.block) return;
  X64Emitter& emitter = generator.emitter;
  patchRel32(emitter, generator.earlyReturn.jump, emitter.position());
  Id<LirNode> last = generator.module.blocks[generator.earlyReturn.block].nodes.back();
  Id<LirNode> value = generator.at(last).a;
  emitBeforeFrame(generator, [&] {
    if (!value) return;
    isFloatNode(generator.at(value)) ? loadFloat(generator, 0, value)
                                     : loadInteger(generator, rax, value);
  });
  emitRet(emitter);
}

}  // namespace rung
