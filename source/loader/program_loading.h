#pragma once

#include <string_view>

#include "loader/loader_state.h"

namespace rung {

/// Loads the main file, the run-time library and every module that they import into the context:
/// syntax tree, modules, search roots and declarations. Reports every fault that it finds. True
/// when the program can be checked.
bool loadProgram(LoaderState& state, std::string_view mainPath);

}  // namespace rung
