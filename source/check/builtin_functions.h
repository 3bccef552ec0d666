#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// A call of the built-in function with that id.
Id<Type> checkBuiltinFunctionCall(CheckerState& state, Id<SyntaxNode> call, int id,
                                  Id<Type> expected);

}  // namespace rung
