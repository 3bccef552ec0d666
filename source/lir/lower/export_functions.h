#pragma once

#include "lir/lower/codegen_state.h"

namespace rung {

/// The function that C code calls for `function`, in the platform's calling convention.
void generateExportFunction(CodegenState& state, Text name, Id<IrFunction> function);
/// For all functions of the public block, and a release function for each record that they show.
void generateExportWrappers(CodegenState& state);

}  // namespace rung
