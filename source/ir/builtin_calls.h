#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// A built-in method: value.name(...).
IrValue lowerBuiltinCall(LoweringState& state, Id<SyntaxNode> call);
/// Whether "text.slice(...) == other", or the reverse, can compare the part where it stands.
bool comparesSlice(const LoweringState& state, const SyntaxNode& comparison);
Id<IrLocal> lowerSliceComparison(LoweringState& state, const SyntaxNode& comparison);
/// A built-in function: name(...).
IrValue lowerBuiltinFunctionCall(LoweringState& state, Id<SyntaxNode> call);

}  // namespace rung
