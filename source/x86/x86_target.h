#pragma once

#include <memory>

#include "codegen/code_target.h"
#include "model/target.h"

namespace rung {

/// The back end for x86 with 32 bits. Both modules outlive it.
std::unique_ptr<CodeTarget> newX86Target(LowIrModule& module, ObjectModule& object,
                                         Platform platform);

}  // namespace rung
