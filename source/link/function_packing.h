#pragma once

#include "link/codegen_unit.h"

namespace rung {

/// Changes the order of the functions, which are all that the code has, so that less room is left
/// between them.
void packFunctions(CodegenUnit& unit);

}  // namespace rung
