/*
 * Collects edits to blocks and carries them out in one go: insertNode makes the node at once but
 * only notes its place, and it joins a block when changeNodes rebuilds the lists of that function.
 */
#include "iropt/node_changes.h"

#include <utility>

namespace rung {

void insertNode(IrProgram& program, NodeChanges& changes, Id<IrNode> before, IrNode node,
                std::span<const Id<IrLocal>> operands) {
  node.location = program.nodes[before].location;
  Id<IrNode> id = program.nodes.add(node);
  setIrOperands(program, id, operands);
  changes.inserted[before].push_back(id);
}

void changeNodes(IrProgram& program, Id<IrFunction> function, const NodeChanges& changes) {
  for (Id<IrBlock> block : program.functions[function].blocks) {
    std::vector<Id<IrNode>> nodes;
    for (Id<IrNode> node : program.blocks[block].nodes) {
      if (const std::vector<Id<IrNode>>* before = changes.inserted.find(node)) {
        nodes.insert(nodes.end(), before->begin(), before->end());
      }
      // What was noted before a removed node still goes in, so both together replace it.
      if (!changes.removed.contains(node)) nodes.push_back(node);
    }
    program.blocks[block].nodes = std::move(nodes);
  }
}

}  // namespace rung
