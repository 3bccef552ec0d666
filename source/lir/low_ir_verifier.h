#pragma once

#include <string>

#include "lir/low_ir_module.h"
#include "support/side_column.h"

namespace rung {

/// The first fault of the module, or an empty text when it is well-formed: every value is defined
/// on every path to its uses, operands have the types that their operation takes, calls fit their
/// callees, each block ends in its only terminator, and phis match the blocks before theirs.
///
/// `Int64` and `Pointer` fit each other everywhere.
std::string verifyLowIr(const LowIrModule& module);

/// Where blocks and nodes stand.
struct LirPlaces {
  SideColumn<LirBlock, Id<LirFunction>> functionOfBlock{};
  SideColumn<LirBlock, int32_t> positionOfBlock{};
  SideColumn<LirNode, Id<LirBlock>> blockOfNode{};
  SideColumn<LirNode, int32_t> positionOfNode{};
};

/// The same for one function between two passes, when a branch with a choice may lead to a phi.
/// `places` is work space that the next call takes over.
std::string verifyLowIrFunction(const LowIrModule& module, Id<LirFunction> function,
                                LirPlaces& places);

}  // namespace rung
