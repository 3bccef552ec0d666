#pragma once

#include <string_view>

#include "frontend/source_files.h"
#include "frontend/token_kind.h"
#include "support/table.h"

namespace rung {

struct CheckerState;
struct Function;
struct SyntaxNode;
struct Type;

/// Reports a checked value that does not fit the expected type: "LABEL must be int, not string".
/// The label is a noun phrase that says what the value is for.
bool requireAssignable(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                       std::string_view label);

/// Checks the arguments of a built-in function that wants values of one type, and returns the type:
/// that of the first argument that is more than number literals, else `fallback`.
Id<Type> unifyArgumentTypes(CheckerState& state, Id<SyntaxNode> call, Id<Type> fallback,
                            std::string_view label);

/// The function of a record that an operator stands for; empty for operators without one.
std::string_view operatorMethodName(TokenKind operation);

/// True when a function can stand for an operator with so many operands behind its own value; else
/// this is reported, once, at the function. `use` is where the operator stands.
bool requireOperatorForm(CheckerState& state, Id<Function> function, size_t parameterCount,
                         SourceLocation use);

/// Resolves an operator between records to a function of theirs. None when there is no such
/// function. The node is a BinaryExpr or AugmentedAssignStmt whose left side has the type.
Id<Type> checkOperatorMethod(CheckerState& state, Id<SyntaxNode> node, Id<Type> type);

/// Reports that an operator does not take these operands, and returns the invalid type.
Id<Type> reportOperandMismatch(CheckerState& state, Id<SyntaxNode> node, Id<Type> left,
                               Id<Type> right);

}  // namespace rung
