#pragma once

#include "lir/lower/codegen_state.h"

// Calls of functions that the built-in library has.
namespace rung {

Id<LirFunction> findRuntimeFunction(CodegenState& state, RuntimeFunction function);
Id<LirNode> callRuntimeFunction(CodegenState& state, RuntimeFunction function, LirValues arguments,
                                SourceLocation location = {});
/// Appends a fixed text to a text builder.
void callRuntimeWithText(CodegenState& state, Id<LirNode> builder, std::string_view text);

}  // namespace rung
