#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumNodes = 64;  // to look at for each store

/// Whether the block does nothing but end the program with a fixed message. Functions of the
/// program that never return may look at its lists.
bool onlyFails(const LirOptimizer& optimizer, Id<LirBlock> block) {
  if (optimizer.module.isCalledAtEnd) return false;
  if (isPlainFailure(optimizer, block)) return true;
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  auto isFixed = [&](Id<LirNode> node) { return isConstant(nodeAt(optimizer, node).kind); };
  return terminatorOf(optimizer, block, LirOpKind::Unreachable) && optimizer.known.fail &&
         std::all_of(nodes.begin(), nodes.end() - 1, [&](Id<LirNode> node) {
           return isFixed(node) ||
                  (calleeFunction(optimizer, node) == optimizer.known.fail &&
                   std::ranges::all_of(lirOperands(optimizer.module, nodeAt(optimizer, node)),
                                       isFixed));
         });
}

/// Whether another store always comes before anybody can read what this one writes. Looks at the
/// nodes from `at` on, and takes them from `nodesLeft`.
bool isOverwritten(const LirOptimizer& optimizer, const MemoryAccess& store, Id<LirBlock> block,
                   size_t at, int& nodesLeft) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  for (; at < nodes.size() && nodesLeft-- > 0; at++) {
    if (nodes[at] == store.address.base) return false;  // in the next round: of another object
    const LirNode& node = nodeAt(optimizer, nodes[at]);
    auto isOverwrittenIn = [&](Id<LirBlock> next) {
      return onlyFails(optimizer, next) || isOverwritten(optimizer, store, next, 0, nodesLeft);
    };
    if (node.kind == LirOpKind::Store) {
      MemoryAccess next = accessOf(optimizer, node);
      if (next.address == store.address && next.type == store.type) return true;
    } else if (node.kind == LirOpKind::Load) {
      if (mayChange(optimizer, store, accessOf(optimizer, node))) return false;
    } else if (node.kind == LirOpKind::Branch) {
      return isOverwrittenIn(node.target);
    } else if (node.kind == LirOpKind::ConditionalBranch) {
      return isOverwrittenIn(node.target) && isOverwrittenIn(node.falseTarget);
    } else if (node.kind != LirOpKind::Phi && !isNumberable(optimizer, nodes[at]) &&
               !isDivision(node.kind)) {
      return false;
    }
  }
  return false;
}

bool mayBeDropped(const LirNode& node) {
  return node.kind == LirOpKind::Store && (isHeaderStore(node) || isTyped(node));
}

}  // namespace

bool dropOverwrittenWords(LirOptimizer& optimizer) {
  findPrivateSlots(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    for (size_t i = nodes.size(); i-- > 0;) {
      const LirNode& node = nodeAt(optimizer, nodes[i]);
      int nodesLeft = maximumNodes;
      if (!mayBeDropped(node) ||
          !isOverwritten(optimizer, accessOf(optimizer, node), block, i + 1, nodesLeft)) {
        continue;
      }
      nodes.erase(nodes.begin() + int64_t(i));
      changed = true;
    }
  }
  return changed;
}

}  // namespace rung
