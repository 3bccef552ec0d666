#pragma once

#include "ir/lowering_state.h"

namespace rung {

/// Ends in a jump to one of the two blocks.
void lowerCondition(LoweringState& state, Id<SyntaxNode> node, int32_t trueBlock,
                    int32_t falseBlock);
/// The condition of an `if`, `elif` or `while`, which may bind a name to the value it tests.
void lowerIfCondition(LoweringState& state, Id<SyntaxNode> branch, int32_t trueBlock,
                      int32_t falseBlock);
/// A condition as a bool.
Id<IrLocal> lowerConditionValue(LoweringState& state, Id<SyntaxNode> node);

// Comparisons, each a bool.

Id<IrLocal> lowerComparison(LoweringState& state, Id<SyntaxNode> node);
/// `a is b`, or `a is not b` when negated.
Id<IrLocal> lowerIdentityComparison(LoweringState& state, Id<SyntaxNode> node, bool isNegated);
/// `a in b`, or `a not in b` when negated.
Id<IrLocal> lowerMembershipValue(LoweringState& state, Id<SyntaxNode> node, bool isNegated);

}  // namespace rung
