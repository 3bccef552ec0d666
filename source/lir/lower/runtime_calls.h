#pragma once

#include "lir/lower/codegen_state.h"

// Calls of functions that the built-in library has.
namespace rung {

Id<LirFunction> findRuntimeFunction(CodegenState& state, RuntimeFunction function);
/// Declares a function that the optimiser may call in place of others.
void offerToOptimizer(CodegenState& state, RuntimeFunction function);
Id<LirNode> callRuntimeFunction(CodegenState& state, RuntimeFunction function, LirValues arguments,
                                SourceLocation location = {});
/// Appends a fixed text to a text builder.
void callRuntimeWithText(CodegenState& state, Id<LirNode> builder, std::string_view text);
/// Fails when the program runs and the index is not below the length.
void checkIndex(CodegenState& state, Id<LirNode> index, Id<LirNode> length,
                SourceLocation location);

}  // namespace rung
