#pragma once

#include <span>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

Id<Type> checkUnaryExpression(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected);

/// The expected types of the elements may be fewer than the elements.
Id<Type> checkTupleExpression(CheckerState& state, Id<SyntaxNode> node,
                              std::span<const Id<Type>> expectedElements);

}  // namespace rung
