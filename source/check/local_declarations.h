#pragma once

#include "frontend/source_files.h"
#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct SyntaxNode;
struct Type;

/// Declares the local that an assignment to a new name makes.
void declareLocalByAssignment(CheckerState& state, Id<SyntaxNode> statement);
/// The type that a declaration stands for where a type is written, or none.
Id<Type> namedDeclarationType(CheckerState& state, Id<Declaration> declaration,
                              SourceLocation location);

}  // namespace rung
