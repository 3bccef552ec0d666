#pragma once

#include "ir/lowering_state.h"

namespace rung {

void lowerAssignment(LoweringState& state, Id<SyntaxNode> statement);
/// target += value, and the other operators.
/// a, b = value
void lowerMultipleAssignment(LoweringState& state, Id<SyntaxNode> statement);
void lowerAugmentedAssignment(LoweringState& state, Id<SyntaxNode> statement);

}  // namespace rung
