#include <algorithm>

#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr size_t maximumDistance = 16;

bool takesMemory(LirOpKind kind) {
  return kind == LirOpKind::FloatAdd || kind == LirOpKind::FloatSubtract ||
         kind == LirOpKind::FloatMultiply || kind == LirOpKind::FloatDivide;
}

bool mayWriteMemory(LirOpKind kind) {
  return kind == LirOpKind::Store || kind == LirOpKind::Copy || kind == LirOpKind::Fill ||
         kind == LirOpKind::Intrinsic || isCall(kind);
}

/// Whether nothing between the node and the load before it may change what the load reads.
bool canLoadHere(const FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position,
                 Id<LirNode> load) {
  for (size_t distance = 1; distance <= std::min(position, maximumDistance); distance++) {
    Id<LirNode> before = nodes[position - distance];
    if (before == load) return true;
    if (mayWriteMemory(plan.at(before).kind)) return false;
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
    const LirNode& node = plan.at(nodes[i]);
    if (!takesMemory(node.kind) || node.a == node.b) continue;
    const LirNode& load = plan.at(node.b);
    if (load.kind != LirOpKind::Load || plan.uses[node.b].count != 1 ||
        !canLoadHere(plan, nodes, i, node.b)) {
      continue;
    }
    plan.locations[node.b] = {};
    plan.allocator.ties[node.b] = {load.a, {}};
  }
}

}  // namespace rung
