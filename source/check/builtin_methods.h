#pragma once

#include <cstdint>

#include "support/table.h"

namespace rung {

enum class Builtin : uint8_t;
struct CheckerState;
struct SyntaxNode;
struct Type;

/// Whether the method changes the value that it is called on.
bool changesReceiver(Builtin method);

/// A method call on a value of a built-in type.
Id<Type> checkBuiltinTypeMethodCall(CheckerState& state, Id<SyntaxNode> call,
                                    Id<Type> receiverType);

}  // namespace rung
