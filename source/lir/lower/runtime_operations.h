#pragma once

#include <string_view>

#include "lir/lower/codegen_state.h"

namespace rung {

/// In the extra pass of the web target: tells the library how to move jobs between threads.
void installTransferHooks(CodegenState& state);

/// Appends a fixed text to a text builder.
void callRuntimeWithText(CodegenState& state, Id<LirNode> builder, std::string_view text);

}  // namespace rung
