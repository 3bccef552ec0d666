#pragma once

#include <memory>

#include "codegen/code_target.h"
#include "model/target.h"

namespace rung {

/// The back end for AArch64. It adds the routines and constants that it needs to the module.
std::unique_ptr<CodeTarget> newArm64Target(LowIrModule& module, ObjectModule& object,
                                           Platform platform);

}  // namespace rung
