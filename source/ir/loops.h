#pragma once

#include "ir/lowering_state.h"

namespace rung {

void lowerWhile(LoweringState& state, Id<SyntaxNode> statement);
void lowerFor(LoweringState& state, Id<SyntaxNode> statement);
/// Keeps the value of an expression until its frame is left.
Id<IrLocal> holdLoopValue(LoweringState& state, Id<SyntaxNode> node);

}  // namespace rung
