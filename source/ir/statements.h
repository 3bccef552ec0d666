#pragma once

#include "ir/lowering_state.h"

namespace rung {

void lowerStatement(LoweringState& state, Id<SyntaxNode> node);
/// The statements of a block, then the release of the variables that it declares.
void lowerBlock(LoweringState& state, Id<SyntaxNode> block, SourceLocation location);

}  // namespace rung
