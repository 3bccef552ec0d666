#pragma once

#include <cstdint>

#include "support/table.h"

namespace rung {

struct LirFunction;
struct LowIrModule;
struct TargetBuild;

/// The last step of a build for the virtual machine: runs the program there, or writes its image.
/// The exit code.
int64_t finishVirtualMachineBuild(TargetBuild& build, LowIrModule& module,
                                  Id<LirFunction> entryFunction);

}  // namespace rung
