#pragma once

#include <cstdint>

namespace rung {

struct IrProgram;
struct TargetBuild;

/// From the checked mid-level IR to the end of the build: the low-level IR, its listing, and the
/// back end that the target asks for. The exit code.
int64_t runLowLevelPhases(TargetBuild& build, IrProgram& program);

}  // namespace rung
