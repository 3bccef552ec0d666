#pragma once

#include <string_view>

#include "lir/lower/codegen_state.h"

namespace rung {

/// Copies for other threads, parallel loops, and calls on other threads: from `CopyValue` on. None
/// when the operation has no value.
Id<LirNode> lowerRuntimeOperation(CodegenState& state, const IrNode& node);

/// In the extra pass of the web target: tells the library how to move jobs between threads.
void installTransferHooks(CodegenState& state);

/// Appends a fixed text to a text builder.
void callRuntimeWithText(CodegenState& state, Id<LirNode> builder, std::string_view text);

}  // namespace rung
