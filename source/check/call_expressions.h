#pragma once

#include <string_view>

#include "frontend/source_files.h"
#include "support/table.h"

namespace rung {

struct CheckerState;
struct Function;
struct SyntaxNode;
struct Type;

/// Attached to every error about a value that cannot change threads.
inline constexpr std::string_view transferNote =
    "numbers, texts, and lists, maps and records of them can; references and handles cannot";

Id<Type> checkCallExpression(CheckerState& state, Id<SyntaxNode> call, Id<Type> expected);

/// Report parameters and results that cannot cross to another thread. The label names the call.
void checkParallelArguments(CheckerState& state, Id<Function> function, Id<SyntaxNode> call,
                            std::string_view label);
bool checkParallelResult(CheckerState& state, Id<Type> type, SourceLocation location,
                         std::string_view label);

}  // namespace rung
