#pragma once

#include <string>

#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// A method call on a value of a built-in type.
Id<Type> checkBuiltinTypeMethodCall(CheckerState& state, Id<SyntaxNode> call,
                                    Id<Type> receiverType);

/// What to write for a function that the built-in type does not have; empty when nothing is known.
std::string adviceForMethod(const CheckerState& state, Id<Type> type, Text written);

}  // namespace rung
