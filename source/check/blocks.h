#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// Checks the statements of a block in a scope of its own.
void checkBlock(CheckerState& state, Id<SyntaxNode> block);
/// The same, with a warning behind every statement that never lets the next one run.
void checkBlockWithReachability(CheckerState& state, Id<SyntaxNode> block);

bool blockHasTerminatingStatement(const CheckerState& state, Id<SyntaxNode> block);
/// Whether a "break" in the block leaves the loop around it.
bool blockContainsLoopExit(const CheckerState& state, Id<SyntaxNode> block);

/// A pattern of a "case" for a subject of the type.
void checkCasePattern(CheckerState& state, Id<SyntaxNode> pattern, Id<Type> subject);

}  // namespace rung
