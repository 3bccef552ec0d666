#pragma once

#include "model/compilation_context.h"

namespace rung {

/// Reports functions that offer handles, callbacks and the like to other modules, and what a
/// package offers with types that only the package itself may see.
void checkPackageExports(const CompilationContext& context, Id<Module> module);

}  // namespace rung
