#pragma once

#include <cstdint>
#include <optional>

#include "ir/ir_program.h"

namespace rung {

struct TargetBuild;

/// Lowers the checked program to the mid-level IR, checks it, runs the optional passes and prints
/// the listing when it was asked for. The exit code when the pass ends here.
std::optional<int64_t> runMidLevelPhases(TargetBuild& build, IrProgram& program);

}  // namespace rung
