#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;

void checkStatement(CheckerState& state, Id<SyntaxNode> statement);

/// Whether the code behind a checked statement is never reached.
bool isTerminatingStatement(const CheckerState& state, Id<SyntaxNode> statement);

}  // namespace rung
