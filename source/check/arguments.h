#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Function;
struct SyntaxNode;
struct Type;

/// The arguments of a call in source order, `ArgumentExpr` nodes.
std::span<const Id<SyntaxNode>> callArguments(const CheckerState& state, Id<SyntaxNode> call);
/// Checks the values of all arguments with nothing expected, after an error in the call.
void checkArgumentValues(CheckerState& state, Id<SyntaxNode> call);
/// Checks a value that nothing takes, after an error. That it is a function, as in "self.run", was
/// meant for what failed and is no further mistake.
void checkUnusedValue(CheckerState& state, Id<SyntaxNode> node);

/// Matches the arguments to the parameters, checks them, and stores for the call the value given
/// for each parameter. False after an error.
bool matchArguments(CheckerState& state, Id<SyntaxNode> call, Id<Function> function);

// For built-in functions and methods, whose parameters have no names. The label is the name of what
// is called.

/// False after the error that an argument has a name.
bool rejectNamedArguments(CheckerState& state, Id<SyntaxNode> call, std::string_view label);
bool checkArgumentCount(CheckerState& state, Id<SyntaxNode> call, int minimum, int maximum,
                        std::string_view label);
/// One argument for each type.
void checkFixedArguments(CheckerState& state, Id<SyntaxNode> call,
                         const std::vector<Id<Type>>& types, std::string_view label);

}  // namespace rung
