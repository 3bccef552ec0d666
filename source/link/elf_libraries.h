#pragma once

#include "link/codegen_unit.h"

namespace rung {

/// Links the static libraries that the program names into its module. What goes wrong is added to
/// the errors of the unit.
void linkElfLibraries(CodegenUnit& unit, bool isSharedObject);

}  // namespace rung
