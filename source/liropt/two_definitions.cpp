/*
 * Gives each use of a value that is now computed in two blocks the definition that reaches it.
 * From the block of a use it searches backwards through the predecessors, making a phi wherever
 * several ways meet, and remembers the answer for each value and block. The new phis are put into
 * their blocks after all uses have been repaired.
 */
#include "liropt/two_definitions.h"

namespace rung {

Id<LirNode> TwoDefinitions::atEndOf(Id<LirNode> value, Id<LirBlock> block) {
  const Places places = *values_.find(value);
  if (block == places.original) return value;
  return block == places.copy ? places.copied : atStartOf(value, block);
}

Id<LirNode> TwoDefinitions::atStartOf(Id<LirNode> value, Id<LirBlock> block) {
  if (const Id<LirNode>* known = atStart_.find(std::pair{value, block})) return *known;
  const std::vector<int> before =
      optimizer_.graph.predecessors[size_t(optimizer_.blockPosition[block])];
  check(!before.empty(), "a value is computed on every way to its users");
  if (before.size() == 1) {
    Id<LirNode> found = atEndOf(value, optimizer_.graph.blocks[size_t(before[0])]);
    atStart_.add({value, block}, found);
    return found;
  }
  Id<LirNode> phi =
      lirAppendNode(optimizer_.module, LirOpKind::Phi, nodeAt(optimizer_, value).type);
  // Recorded before the predecessors are asked: around a loop the search comes back to this block
  // and must find the phi, or it would not end.
  atStart_.add({value, block}, phi);
  phis_.emplace_back(block, phi);
  for (int source : before) {
    Id<LirBlock> from = optimizer_.graph.blocks[size_t(source)];
    Id<LirNode> found = atEndOf(value, from);
    addPhiIncoming(optimizer_, phi, from, found);
  }
  return phi;
}

void TwoDefinitions::repairPhi(Id<LirNode> phi) {
  size_t count = lirOperands(optimizer_.module, nodeAt(optimizer_, phi)).size();
  for (size_t i = 0; i < count; i++) {
    // Operands are looked up anew at each step, since `atEndOf` may append nodes and phi entries
    // in between.
    Id<LirNode> value = lirOperands(optimizer_.module, nodeAt(optimizer_, phi))[i];
    if (!values_.contains(value)) continue;
    // A phi takes its value at the end of the incoming block, not at the start of its own.
    Id<LirNode> found = atEndOf(value, lirBlocks(optimizer_.module, nodeAt(optimizer_, phi))[i]);
    lirOperands(optimizer_.module, nodeAt(optimizer_, phi))[i] = found;
  }
}

void TwoDefinitions::repairNode(Id<LirNode> node, Id<LirBlock> block) {
  // Collected first, because the search below may append nodes while the operands would still be
  // walked.
  std::vector<Id<LirNode>> used;
  for (Id<LirNode> value : lirUsedValues(optimizer_.module, nodeAt(optimizer_, node))) {
    if (values_.contains(value)) used.push_back(value);
  }
  if (used.empty()) return;
  ValueMap changed;
  for (Id<LirNode> value : used) {
    const Places places = *values_.find(value);
    changed.add(value, block == places.original ? value
                       : block == places.copy   ? places.copied
                                                : atStartOf(value, block));
  }
  mapOperands(optimizer_, node, changed);
}

void TwoDefinitions::repairUses() {
  for (Id<LirBlock> block : std::vector(optimizer_.graph.blocks)) {
    for (Id<LirNode> id : nodesOf(optimizer_, block)) {
      if (nodeAt(optimizer_, id).kind == LirOpKind::Phi) {
        repairPhi(id);
      } else {
        repairNode(id, block);
      }
    }
  }
  // Inserting earlier would change the node lists during the walk. These phis need no repair, as
  // their values came from `atEndOf`.
  for (auto [block, phi] : phis_) insertPhi(optimizer_, block, phi);
  growNodeTables(optimizer_);
}

}  // namespace rung
