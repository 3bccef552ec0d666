#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

Id<Type> checkIndexExpression(CheckerState& state, Id<SyntaxNode> node);
/// "in" and "not in".
Id<Type> checkMembership(CheckerState& state, Id<SyntaxNode> node);
/// "is" and "is not".
Id<Type> checkIdentity(CheckerState& state, Id<SyntaxNode> node);

/// One type is nullable and the other that of `null`.
bool isNullComparison(const CheckerState& state, Id<Type> a, Id<Type> b);

}  // namespace rung
