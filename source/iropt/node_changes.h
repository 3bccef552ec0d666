#pragma once

#include <vector>

#include "ir/ir_program.h"

namespace rung {

/// Which nodes come into the blocks of functions, and which go.
struct NodeChanges {
  Map<Id<IrNode>, std::vector<Id<IrNode>>> inserted{};  // before the node
  Set<Id<IrNode>> removed{};
};

void changeNodes(IrProgram& program, Id<IrFunction> function, const NodeChanges& changes);

}  // namespace rung
