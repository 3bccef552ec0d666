#include "iropt/node_changes.h"

#include <utility>

namespace rung {

void changeNodes(IrProgram& program, Id<IrFunction> function, const NodeChanges& changes) {
  for (Id<IrBlock> block : program.functions[function].blocks) {
    std::vector<Id<IrNode>> nodes;
    for (Id<IrNode> node : program.blocks[block].nodes) {
      if (const std::vector<Id<IrNode>>* before = changes.inserted.find(node)) {
        nodes.insert(nodes.end(), before->begin(), before->end());
      }
      if (!changes.removed.contains(node)) nodes.push_back(node);
    }
    program.blocks[block].nodes = std::move(nodes);
  }
}

}  // namespace rung
