#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct SyntaxNode;
struct Type;

/// A call that makes a value of a declared type.
Id<Type> checkConstructorCall(CheckerState& state, Id<SyntaxNode> call,
                              Id<Declaration> declaration);

}  // namespace rung
