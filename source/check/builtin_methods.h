#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// A method call on a value of a built-in type.
Id<Type> checkBuiltinTypeMethodCall(CheckerState& state, Id<SyntaxNode> call,
                                    Id<Type> receiverType);

}  // namespace rung
