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
  if (node.kind == LirOpKind::Intrinsic) return intrinsicKind(node) > LirIntrinsicKind::Truncate;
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

}  // namespace

bool isLoadedByUser(const FunctionPlan& plan, Id<LirNode> value) {
  return plan.at(value).kind == LirOpKind::Load && plan.uses[value].count == 1 &&
         plan.locations[value].kind == LocationKind::None;
}

void foldX64Operands(FunctionPlan& plan, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
  for (size_t i = 0; i < nodes.size(); i++) {
    LirNode& node = plan.module.nodes[nodes[i]];
    if (!takesMemory(node.kind) || node.a == node.b) continue;
    auto isOwnLoad = [&](Id<LirNode> value) {
      return plan.at(value).kind == LirOpKind::Load && plan.uses[value].count == 1 &&
             canLoadHere(plan, nodes, i, value);
    };
    if (!isOwnLoad(node.b)) {
      if (!isCommutative(node.kind) || !isOwnLoad(node.a)) continue;
      std::swap(node.a, node.b);
    }
    plan.locations[node.b] = {};
    plan.allocator.ties[node.b] = {plan.at(node.b).a, {}};
  }
}

}  // namespace rung
