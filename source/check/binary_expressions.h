/*
 * Declares the check that takes a binary expression and yields its type.
 */
#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

Id<Type> checkBinaryExpression(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected);

}  // namespace rung
