#pragma once

#include "frontend/source_files.h"
#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// A call whose callee is a name but no local: built-in functions, conversions, constructions.
Id<Type> checkNamedCall(CheckerState& state, Id<SyntaxNode> call, Id<Type> expected);

/// The type of a shared cell over a value of the type; reports a type that cannot be shared.
Id<Type> sharedCellType(CheckerState& state, Id<Type> type, SourceLocation location);

}  // namespace rung
