#pragma once

#include <string>
#include <string_view>

#include "lir/lower/codegen_state.h"

namespace rung {

/// The C header of a library build. `fileName` stands in its first line.
std::string buildCHeaderText(CodegenState& state, std::string_view fileName);

}  // namespace rung
