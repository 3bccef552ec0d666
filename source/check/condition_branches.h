#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;

/// A condition with its block, of "if", "elif" and "while"; it may bind a name.
void checkConditionBranch(CheckerState& state, Id<SyntaxNode> branch);

}  // namespace rung
