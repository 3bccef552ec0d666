#pragma once

#include <string>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Function;

/// Reports functions of the interfaces that a record names, and of those that they build on, that
/// the record lacks or has with another signature.
void checkInterfaceImplementations(CheckerState& state, Id<Declaration> declaration);
void checkDuplicateMemberNames(CheckerState& state, Id<Declaration> declaration);
/// How the first signature differs from the required one; empty when they agree.
std::string describeSignatureMismatch(CheckerState& state, Id<Function> function,
                                      Id<Function> required);

}  // namespace rung
