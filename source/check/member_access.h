#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// "value.field", "Enumeration.member" and "Record.constant"; not the callee of a call.
Id<Type> checkMemberAccess(CheckerState& state, Id<SyntaxNode> access);

}  // namespace rung
