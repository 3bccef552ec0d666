#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumNodes = 48;  // between a store and the next one

/// Whether the block does nothing but end the program, and looks at nothing for that.
bool onlyFails(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return terminatorOf(optimizer, block, LirOpKind::Unreachable) &&
         std::all_of(nodes.begin(), nodes.end() - 1, [&optimizer](Id<LirNode> node) {
           Id<LirFunction> callee = calleeFunction(optimizer, node);
           bool isFailure = callee && optimizer.facts[callee].noReturn;
           return isConstant(nodeAt(optimizer, node).kind) || isFailure;
         });
}

/// The block where control goes on unless the program ends; none when there are several.
Id<LirBlock> onlyWay(const LirOptimizer& optimizer, const LirNode& last) {
  if (last.kind == LirOpKind::Branch) return last.target;
  if (last.kind != LirOpKind::ConditionalBranch) return {};
  if (onlyFails(optimizer, last.falseTarget)) return last.target;
  return onlyFails(optimizer, last.target) ? last.falseTarget : Id<LirBlock>{};
}

/// Whether another store follows before anybody can read what this one writes to the header of an
/// object.
bool isOverwritten(const LirOptimizer& optimizer, Id<LirBlock> block, size_t at) {
  const std::vector<Id<LirNode>>* nodes = &optimizer.module.blocks[block].nodes;
  MemoryAccess store = accessOf(optimizer, nodeAt(optimizer, (*nodes)[at]));
  for (int i = 0; i < maximumNodes; i++) {
    const LirNode& node = nodeAt(optimizer, (*nodes)[++at]);
    switch (lirOpGroups[node.kind]) {
      case LirOpGroup::Memory: {
        if (node.kind == LirOpKind::Load) {
          if (mayChange(optimizer, store, accessOf(optimizer, node))) return false;
          break;
        }
        if (node.kind != LirOpKind::Store) return false;
        MemoryAccess next = accessOf(optimizer, node);
        if (next.address == store.address && next.type == store.type) return true;
        break;
      }
      case LirOpGroup::Call: return false;
      case LirOpGroup::Terminator: {
        Id<LirBlock> next = onlyWay(optimizer, node);
        if (!next) return false;
        nodes = &optimizer.module.blocks[next].nodes;
        at = size_t(-1);
        break;
      }
      default: break;
    }
  }
  return false;
}

}  // namespace

bool dropOverwrittenWords(LirOptimizer& optimizer) {
  findPrivateSlots(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    for (size_t i = nodes.size(); i-- > 0;) {
      const LirNode& node = nodeAt(optimizer, nodes[i]);
      if (node.kind != LirOpKind::Store || !isHeaderStore(node) ||
          !isOverwritten(optimizer, block, i)) {
        continue;
      }
      nodes.erase(nodes.begin() + int64_t(i));
      changed = true;
    }
  }
  return changed;
}

}  // namespace rung
