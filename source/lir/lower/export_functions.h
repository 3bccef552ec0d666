#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// For all functions of the public block, and a release function for each record that they show.
void generateExportWrappers(CodegenState& state);

}  // namespace rung
