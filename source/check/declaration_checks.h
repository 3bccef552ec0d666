#pragma once

#include <cstdint>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Function;

enum class TypeMode : uint8_t;

/// Checks a declaration unless that has been done or is being done: the types of its members and
/// signatures, the values of enumerations, and the rules of its kind. Function bodies come later.
/// Whoever reads a declaration's types calls this first.
void checkDeclaration(CheckerState& state, Id<Declaration> declaration);

/// Gives the parameters and the written result of a function their types.
void checkFunctionSignature(CheckerState& state, Id<Function> function, TypeMode mode);

}  // namespace rung
