#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// A value record that holds only numbers, bool, char, arrays of these and other such records.
bool isPlainDataStruct(CheckerState& state, Id<Type> type);
/// The node takes over what is known about another, except its type.
void copyNodeFacts(CheckerState& state, Id<SyntaxNode> to, Id<SyntaxNode> from);

}  // namespace rung
