#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// "[value; length]" and "[a, b; 2]".
Id<Type> checkArrayRepeatLiteral(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected);

}  // namespace rung
