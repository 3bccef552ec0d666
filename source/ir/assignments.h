#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// Appends texts, and other values of format strings, one by one after all of them have been
/// evaluated. `read` is where the statement reads the target before them, if it does.
void lowerStringAppend(LoweringState& state, Id<SyntaxNode> target,
                       std::span<const Id<SyntaxNode>> values, Id<SyntaxNode> read = {});
void lowerAssignment(LoweringState& state, Id<SyntaxNode> statement);
/// a, b = value
void lowerMultipleAssignment(LoweringState& state, Id<SyntaxNode> statement);
/// target += value, and the other operators.
void lowerAugmentedAssignment(LoweringState& state, Id<SyntaxNode> statement);

}  // namespace rung
