#pragma once

#include <string>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Function;

/// Reports functions of an interface, and of those that it builds on, that a record lacks or has
/// with another signature.
void checkInterfaceImplementation(CheckerState& state, Id<Declaration> declaration,
                                  Id<Declaration> interface);
void checkDuplicateMemberNames(CheckerState& state, Id<Declaration> declaration);
/// How the first signature differs from the required one; empty when they agree.
std::string describeSignatureMismatch(CheckerState& state, Id<Function> function,
                                      Id<Function> required);

}  // namespace rung
