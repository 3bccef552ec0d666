#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;

void checkAssignment(CheckerState& state, Id<SyntaxNode> statement);
void checkAugmentedAssignment(CheckerState& state, Id<SyntaxNode> statement);
/// "a, b = value": writes the plain assignments that do the same into the second child list.
void checkDestructuringAssignment(CheckerState& state, Id<SyntaxNode> statement);

}  // namespace rung
