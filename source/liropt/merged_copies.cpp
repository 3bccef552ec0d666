/*
 * Repairs a function after some of its blocks have been copied, so that code reached from both the
 * originals and the copies sees the right values. Phis at the exits first get an entry for each
 * copy, then the copies join the block graph. After that, each use outside both groups is traced
 * backwards through the predecessors until an original or a copy supplies the value, with new phis
 * where several ways meet. These phis are put into their blocks only after the walk over all uses.
 */
#include "liropt/editing.h"

namespace rung {
namespace {

enum class Side : uint8_t { Elsewhere, Original, Copy };

/// Finds what counts as a value of the originals at some place behind them.
struct CopyMerger {
  LirOptimizer& optimizer;
  const BlockCopies& copies;
  std::vector<Side> sides;  // by the position of the block
  // Keyed by the original value and the block position. A phi stands here before its operands are
  // complete.
  Map<std::pair<Id<LirNode>, int>, Id<LirNode>> atStart{};
  std::vector<std::pair<int, Id<LirNode>>> phis{};  // new ones, with their blocks
};

Id<LirNode> valueAtStart(CopyMerger& merger, Id<LirNode> value, int block);

Id<LirNode> valueAtEnd(CopyMerger& merger, Id<LirNode> value, int block) {
  switch (merger.sides[size_t(block)]) {
    case Side::Original: return value;
    case Side::Copy: return merger.copies.values.valueOr(value, value);
    case Side::Elsewhere: return valueAtStart(merger, value, block);
  }
  failCheck("unknown side");
}

// With originals in block 2 and copies in block 5, both leading to 7, a value v with copy w
// becomes a phi of v from 2 and w from 5 at the start of 7. Block 8, entered from 7 alone, gets
// that same phi.
Id<LirNode> valueAtStart(CopyMerger& merger, Id<LirNode> value, int block) {
  if (const Id<LirNode>* known = merger.atStart.find(std::pair{value, block})) return *known;
  LirOptimizer& optimizer = merger.optimizer;
  const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
  check(!before.empty(), "a value is computed on every way to its users");
  if (before.size() == 1) {
    Id<LirNode> found = valueAtEnd(merger, value, before[0]);
    merger.atStart.add({value, block}, found);
    return found;
  }
  Id<LirNode> phi = lirAppendNode(optimizer.module, LirOpKind::Phi, nodeAt(optimizer, value).type);
  // Must come before the predecessors are visited: in a loop the search returns to this block and
  // has to find the phi, or it would never end.
  merger.atStart.add({value, block}, phi);
  merger.phis.emplace_back(block, phi);
  for (int source : before) {
    Id<LirNode> found = valueAtEnd(merger, value, source);
    addPhiIncoming(optimizer, phi, optimizer.graph.blocks[size_t(source)], found);
  }
  return phi;
}

/// Tells the phis behind the blocks what comes from the copies.
void extendPhis(LirOptimizer& optimizer, const BlockCopies& copies) {
  Set<Id<LirBlock>> isCopy;
  for (const auto& [original, copy] : copies.blocks) isCopy.add(copy);
  for (const auto& [original, copy] : copies.blocks) {
    // A set, so that a branch with both arms to one target adds a single entry to its phis.
    Set<Id<LirBlock>> targets;
    for (Id<LirBlock> target :
         lirSuccessors(optimizer.module, nodeAt(optimizer, blockTerminator(optimizer, copy)))) {
      if (!isCopy.contains(target)) targets.add(target);
    }
    for (Id<LirBlock> target : targets) {
      for (Id<LirNode> phi : lirBlockPhis(optimizer.module, target)) {
        Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), original);
        addPhiIncoming(optimizer, phi, copy, mapped(copies.values, value));
      }
    }
  }
}

}  // namespace

void mergeBehindCopies(LirOptimizer& optimizer, const BlockCopies& copies) {
  extendPhis(optimizer, copies);
  std::vector<Id<LirBlock>> added;
  for (const auto& [original, copy] : copies.blocks) added.push_back(copy);
  // The graph built next must include the copies, since their positions are looked up in it below.
  addBlocks(optimizer, added);
  buildBlockGraph(optimizer);

  CopyMerger merger{optimizer, copies, std::vector(optimizer.graph.blocks.size(), Side::Elsewhere)};
  for (const auto& [original, copy] : copies.blocks) {
    merger.sides[size_t(optimizer.blockPosition[original])] = Side::Original;
    merger.sides[size_t(optimizer.blockPosition[copy])] = Side::Copy;
  }
  for (int block = 0; block < optimizer.graph.size(); block++) {
    if (merger.sides[size_t(block)] != Side::Elsewhere) continue;
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (nodeAt(optimizer, id).kind == LirOpKind::Phi) {
        for (size_t i = 0; i < lirOperands(optimizer.module, nodeAt(optimizer, id)).size(); i++) {
          Id<LirNode> value = lirOperand(optimizer.module, nodeAt(optimizer, id), int64_t(i));
          if (!copies.values.contains(value)) continue;
          Id<LirBlock> source = lirBlocks(optimizer.module, nodeAt(optimizer, id))[i];
          // A phi takes its operand on the way in, so what counts is the end of the source block,
          // not the start of this one.
          Id<LirNode> found = valueAtEnd(merger, value, optimizer.blockPosition[source]);
          lirOperands(optimizer.module, nodeAt(optimizer, id))[i] = found;
        }
        continue;
      }
      std::vector<Id<LirNode>> values;
      for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
        if (copies.values.contains(value)) values.push_back(value);
      }
      if (values.empty()) continue;
      ValueMap changed;
      // The value at the start holds for the whole block, since blocks outside both groups compute
      // none of the copied values.
      for (Id<LirNode> value : values) changed.add(value, valueAtStart(merger, value, block));
      mapOperands(optimizer, id, changed);
    }
  }
  for (auto [block, phi] : merger.phis) {
    insertPhi(optimizer, optimizer.graph.blocks[size_t(block)], phi);
  }
  growNodeTables(optimizer);
}

}  // namespace rung
