#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;

/// Whether the code being checked may name the declaration: declarations are visible to those that
/// come after them.
bool isDeclarationVisible(const CheckerState& state, Id<Declaration> declaration);

}  // namespace rung
