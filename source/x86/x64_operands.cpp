#include <algorithm>

#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr size_t maximumDistance = 16;

bool takesMemory(LirOpKind kind) {
  return kind == LirOpKind::FloatAdd || kind == LirOpKind::FloatSubtract ||
         kind == LirOpKind::FloatMultiply || kind == LirOpKind::FloatDivide;
}

bool mayWriteMemory(const LirNode& node) {
  if (node.kind == LirOpKind::Intrinsic) return intrinsicEffect(node) != LirIntrinsicEffect::None;
  return node.kind == LirOpKind::Store || node.kind == LirOpKind::Copy ||
         node.kind == LirOpKind::Fill || isCall(node.kind);
}

/// Whether nothing between the node and the load before it may change what the load reads.
bool canLoadHere(const FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position,
                 Id<LirNode> load) {
  for (size_t distance = 1; distance <= std::min(position, maximumDistance); distance++) {
    Id<LirNode> before = nodes[position - distance];
    if (before == load) return true;
    if (mayWriteMemory(plan.at(before))) return false;
  }
  return false;
}

/// Whether the only user of the load, at this position of the block, can read the memory itself.
bool isOwnLoad(const FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position,
               Id<LirNode> value) {
  return plan.at(value).kind == LirOpKind::Load && plan.uses[value].count == 1 &&
         canLoadHere(plan, nodes, position, value);
}

void leaveToUser(FunctionPlan& plan, Id<LirNode> load) {
  plan.locations[load] = {};
  plan.allocator.ties[load] = {plan.at(load).a, {}};
}

bool isSum(const LirNode& node) {
  return (node.kind == LirOpKind::Add || node.kind == LirOpKind::Subtract ||
          node.kind == LirOpKind::And || node.kind == LirOpKind::Or ||
          node.kind == LirOpKind::Xor) &&
         sizeOf(node.type) >= 4;
}

bool takesInteger(const FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  bool isProduct = node.kind == LirOpKind::Multiply && sizeOf(node.type) == 8;
  return plan.locations[id].kind == LocationKind::Slot && (isSum(node) || isProduct) &&
         !isImmediate(plan, node.a) && !isImmediate(plan, node.b);
}

/// Turns "load, add a value, store to the same place" into one instruction.
void foldUpdate(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position) {
  const LirNode& store = plan.at(nodes[position]);
  LirNode& sum = plan.module.nodes[store.a];
  if (isFloatNode(store) || plan.locations[store.a].kind != LocationKind::Slot ||
      plan.uses[store.a].count != 1 || !isSum(sum) || sum.type != store.type) {
    return;
  }
  auto isOld = [&](Id<LirNode> value) {
    return isOwnLoad(plan, nodes, position, value) && plan.at(value).a == store.b;
  };
  bool isSecond = isCommutative(sum.kind) && isOld(sum.b);
  Id<LirNode> other = isSecond ? sum.a : sum.b;
  if (!(isSecond || isOld(sum.a)) || plan.locations[other].kind != LocationKind::Slot) return;
  if (isSecond) std::swap(sum.a, sum.b);
  plan.locations[sum.a] = plan.locations[store.a] = {};
  plan.allocator.ties[store.a] = {other, {}};
}

/// Lets the branch compare what stands in memory.
void foldCondition(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position) {
  auto isLoad = [&](Id<LirNode> value) { return isOwnLoad(plan, nodes, position, value); };
  Id<LirNode> condition = plan.at(nodes[position]).a;
  if (isLoad(condition)) return leaveToUser(plan, condition);
  LirNode& compare = plan.module.nodes[condition];
  if (plan.locations[condition].kind != LocationKind::Flags || plan.uses[condition].count != 1 ||
      compare.kind != LirOpKind::IntCompare) {
    return;
  }
  auto [code, a, b, testsBits] = orderedCompare(plan, compare);
  int size = sizeOf(plan.at(a).type);
  if (isImmediate(plan, b)) {
    // Constants of 16 bits make instructions slow.
    bool isPossible = testsBits ? plan.at(b).immediate > 0 && size >= 4 : size != 2;
    if (isPossible && isLoad(a)) leaveToUser(plan, a);
  } else if (size >= 4 && isLoad(b)) {
    leaveToUser(plan, b);
  } else if (size >= 4 && isLoad(a) && plan.at(b).kind != LirOpKind::IntConstant) {
    std::swap(compare.a, compare.b);
    compare.code = int32_t(mirroredCompare(code));
    leaveToUser(plan, a);
  }
}

/// Lets the node turn the value itself. All others who need one of the shifts keep both.
void foldRotation(FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  if (rotatedBits(plan, node) == 0) return;
  for (Id<LirNode> shift : {node.a, node.b}) {
    if (plan.uses[shift].count != 1 || plan.locations[shift].kind != LocationKind::Slot) return;
  }
  for (Id<LirNode> shift : {node.a, node.b}) {
    plan.locations[shift] = {};
    plan.allocator.ties[shift] = {plan.at(shift).a, {}};
  }
}

}  // namespace

int rotatedBits(const FunctionPlan& plan, const LirNode& node) {
  bool joins =
      node.kind == LirOpKind::Or || node.kind == LirOpKind::Xor || node.kind == LirOpKind::Add;
  if (!joins || sizeOf(node.type) < 4) return 0;
  const LirNode* right = &plan.at(node.a);
  const LirNode* left = &plan.at(node.b);
  if (right->kind == LirOpKind::ShiftLeft) std::swap(right, left);
  if (right->kind != LirOpKind::LogicalShiftRight || left->kind != LirOpKind::ShiftLeft ||
      right->a != left->a || plan.at(right->b).kind != LirOpKind::IntConstant ||
      plan.at(left->b).kind != LirOpKind::IntConstant) {
    return 0;
  }
  int64_t bits = plan.at(right->b).immediate;
  int64_t width = 8 * sizeOf(node.type);
  return bits > 0 && bits < width && bits + plan.at(left->b).immediate == width ? int(bits) : 0;
}

bool isLoadedByUser(const FunctionPlan& plan, Id<LirNode> value) {
  return plan.at(value).kind == LirOpKind::Load && plan.uses[value].count == 1 &&
         plan.locations[value].kind == LocationKind::None;
}

void foldX64Operands(FunctionPlan& plan, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
  for (size_t i = 0; i < nodes.size(); i++) {
    LirNode& node = plan.module.nodes[nodes[i]];
    if (node.kind == LirOpKind::ConditionalBranch) foldCondition(plan, nodes, i);
    if (node.kind == LirOpKind::Store) foldUpdate(plan, nodes, i);
    foldRotation(plan, nodes[i]);
    if (!takesMemory(node.kind) && !takesInteger(plan, nodes[i])) continue;
    if (!isOwnLoad(plan, nodes, i, node.b)) {
      if (!isCommutative(node.kind) || !isOwnLoad(plan, nodes, i, node.a)) continue;
      std::swap(node.a, node.b);
    }
    leaveToUser(plan, node.b);
  }
}

}  // namespace rung
