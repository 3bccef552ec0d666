#pragma once

#include <string>
#include <string_view>

#include "support/table.h"

// What the notes of errors about types advise.
namespace rung {

struct CheckerState;
struct CompilationContext;
struct Diagnostic;
struct SyntaxNode;
struct Type;

/// Says what was meant by a value that is not of the expected type.
void noteMismatch(CheckerState& state, Id<Diagnostic> error, Id<SyntaxNode> value,
                  Id<Type> expected);

/// Says what was meant by an operator, a BinaryExpr, that does not take these types.
void noteOperandMismatch(CheckerState& state, Id<Diagnostic> error, const SyntaxNode& syntax,
                         Id<Type> left, Id<Type> right);

/// Says how values of the type, whose operator failed, come to it or do without.
void noteOperatorMethod(CheckerState& state, Id<Diagnostic> error, Id<Type> type,
                        std::string_view method);

/// How the parts are read that a foreign function hands back together; empty for other types.
std::string partsOfResult(const CompilationContext& context, Id<Type> type);

}  // namespace rung
