#include <utility>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

// Whoever has the object of a weak reference and makes a weak reference to it gets the same one.
namespace rung {
namespace {

using enum LirOpKind;

constexpr int maximumSteps = 16;  // to the test, block by block

/// What the node shifts by this distance; none for any other node.
Id<LirNode> shiftedBy(const LirOptimizer& optimizer, Id<LirNode> id, LirOpKind kind,
                      int64_t distance) {
  const LirNode& node = nodeAt(optimizer, id);
  return node.kind == kind && isConstant(optimizer, node.b, distance) ? node.a : Id<LirNode>{};
}

/// The weak reference that holds the address.
Id<LirNode> referenceWithAddress(const LirOptimizer& optimizer, Id<LirNode> address) {
  constexpr int64_t generationBits = 64 - HandleLayout::generationShift;
  Id<LirNode> shifted =
      shiftedBy(optimizer, address, LogicalShiftRight, generationBits - HandleLayout::addressShift);
  return shifted ? shiftedBy(optimizer, shifted, ShiftLeft, generationBits) : shifted;
}

/// Whether control only comes to the block where the reference has this generation.
bool isGenerationKnown(const LirOptimizer& optimizer, int block, Id<LirNode> reference,
                       Id<LirNode> generation) {
  for (int step = 0; step < maximumSteps; step++) {
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
    if (before.size() != 1) return false;
    Id<LirBlock> from = optimizer.graph.blocks[size_t(before[0])];
    if (Id<LirNode> last = terminatorOf(optimizer, from, ConditionalBranch)) {
      const LirNode& branch = nodeAt(optimizer, last);
      const LirNode& test = nodeAt(optimizer, branch.a);
      auto isTestOf = [&](Id<LirNode> a, Id<LirNode> b) {
        return a == generation && shiftedBy(optimizer, b, LogicalShiftRight,
                                            HandleLayout::generationShift) == reference;
      };
      if (branch.target == optimizer.graph.blocks[size_t(block)] &&
          branch.target != branch.falseTarget && test.kind == IntCompare &&
          compareCode(test) == LirCompareCode::Equal &&
          (isTestOf(test.a, test.b) || isTestOf(test.b, test.a))) {
        return true;
      }
    }
    block = before[0];
  }
  return false;
}

/// The weak reference that the node makes once more; none for any other node.
Id<LirNode> findSameReference(const LirOptimizer& optimizer, int block, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind != Or || node.type != LirValueType::Int64) return {};
  for (auto [high, low] : {std::pair(node.a, node.b), std::pair(node.b, node.a)}) {
    Id<LirNode> generation = shiftedBy(optimizer, high, ShiftLeft, HandleLayout::generationShift);
    Id<LirNode> address = shiftedBy(optimizer, low, LogicalShiftRight, HandleLayout::addressShift);
    if (!generation || !address) continue;
    Id<LirNode> reference = referenceWithAddress(optimizer, address);
    if (reference && isGenerationKnown(optimizer, block, reference, generation)) return reference;
  }
  return {};
}

}  // namespace

bool keepWeakReferences(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  bool changed = false;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      Id<LirNode> same = findSameReference(optimizer, block, id);
      if (!same) continue;
      optimizer.replacement[id] = same;
      changed = true;
    }
  }
  if (changed) removeReplacedNodes(optimizer);
  return changed;
}

}  // namespace rung
