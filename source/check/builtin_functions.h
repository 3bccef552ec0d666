/*
 * Declares the check of a built-in function's call; the enum's fixed base type lets it be passed
 * by value here.
 */
#pragma once

#include <cstdint>

#include "support/table.h"

namespace rung {

enum class Builtin : uint8_t;
struct CheckerState;
struct SyntaxNode;
struct Type;

Id<Type> checkBuiltinFunctionCall(CheckerState& state, Id<SyntaxNode> call, Builtin builtin,
                                  Id<Type> expected);

}  // namespace rung
