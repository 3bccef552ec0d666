#pragma once

#include <cstdint>

#include "support/table.h"

namespace rung {

struct LirFunction;
struct LowIrModule;
struct TargetBuild;

/// The last step of a build for a native target: compiles the program to machine code, then runs or
/// writes it. The exit code.
int64_t finishNativeBuild(TargetBuild& build, LowIrModule& module, Id<LirFunction> entryFunction);

}  // namespace rung
