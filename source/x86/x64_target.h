#pragma once

#include <memory>

#include "codegen/code_target.h"
#include "model/target.h"

namespace rung {

/// The back end for x86-64. It adds the routines and constants that it needs to the module.
std::unique_ptr<CodeTarget> newX64Target(LowIrModule& module, ObjectModule& object,
                                         Platform platform);

}  // namespace rung
