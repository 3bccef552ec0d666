#pragma once

#include <string>

#include "lir/low_ir_module.h"

namespace rung {

/// The module as text for people.
std::string lirPrintModule(const LowIrModule& module);
/// A node as a line.
std::string lirPrintNode(const LowIrModule& module, Id<LirNode> node);
/// A value as it is written where it is used: constants and symbols by themselves, others by
/// number.
std::string lirOperandText(const LowIrModule& module, Id<LirNode> node);

}  // namespace rung
