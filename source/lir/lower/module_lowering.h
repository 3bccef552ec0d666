#pragma once

#include <span>

#include "lir/lower/codegen_state.h"

namespace rung {

/// Lowers the program, or the unit that `setCodegenModule` chose, into the module of the state.
void generateLirModule(CodegenState& state);

/// Lower only the modules of one unit. `moduleUnits` has the unit of each module; the initialisers
/// are those of the other units, for the unit with the entry.
void setCodegenModule(CodegenState& state, int32_t unit, std::vector<int32_t> moduleUnits,
                      Text name, bool isMainModule, std::vector<Text> otherModuleInitializers);

}  // namespace rung
