#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// "int(value)" and its like: the type is a number type or char.
Id<Type> checkBuiltinConversionCall(CheckerState& state, Id<SyntaxNode> call, Id<Type> target);

}  // namespace rung
