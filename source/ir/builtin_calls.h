#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// A built-in method: value.name(...).
IrValue lowerBuiltinCall(LoweringState& state, Id<SyntaxNode> call);
/// A built-in function: name(...).
IrValue lowerBuiltinFunctionCall(LoweringState& state, Id<SyntaxNode> call);

}  // namespace rung
