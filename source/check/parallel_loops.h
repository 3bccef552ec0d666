#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// "parallel [call for name in source]".
Id<Type> checkParallelLoop(CheckerState& state, Id<SyntaxNode> node);

}  // namespace rung
