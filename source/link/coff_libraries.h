#pragma once

#include "link/codegen_unit.h"

namespace rung {

/// Links the static libraries that a program for Windows names into its module. What goes wrong is
/// added to the errors of the unit.
void linkCoffLibraries(CodegenUnit& unit);

}  // namespace rung
