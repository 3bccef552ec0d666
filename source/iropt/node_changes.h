#pragma once

#include <span>
#include <vector>

#include "ir/ir_program.h"

namespace rung {

/// Which nodes come into the blocks of functions, and which go.
struct NodeChanges {
  Map<Id<IrNode>, std::vector<Id<IrNode>>> inserted{};  // before the node
  Set<Id<IrNode>> removed{};
};

/// Adds a node with these operands before another one, at whose place in the source it stands.
void insertNode(IrProgram& program, NodeChanges& changes, Id<IrNode> before, IrNode node,
                std::span<const Id<IrLocal>> operands);

void changeNodes(IrProgram& program, Id<IrFunction> function, const NodeChanges& changes);

}  // namespace rung
