#pragma once

#include <string>

#include "lir/low_ir_module.h"

namespace rung {

/// The first fault of the module, or an empty text when it is well-formed: every value is defined
/// on every path to its uses, operands have the types that their operation takes, calls fit their
/// callees, each block ends in its only terminator, and phis match the blocks before theirs.
///
/// `Int64` and `Pointer` fit each other everywhere.
std::string verifyLowIr(const LowIrModule& module);

}  // namespace rung
