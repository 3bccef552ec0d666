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
/// Reports arguments for a record without `init`, and checks them.
void reportMissingConstructor(CheckerState& state, Id<SyntaxNode> call, Id<Declaration> record);

}  // namespace rung
