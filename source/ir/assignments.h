#pragma once

#include "ir/lowering_state.h"

namespace rung {

void lowerAssignment(LoweringState& state, Id<SyntaxNode> statement);
/// target += value, and the other operators.
void lowerAugmentedAssignment(LoweringState& state, Id<SyntaxNode> statement);

}  // namespace rung
