#pragma once

#include <optional>

#include "frontend/token_kind.h"
#include "model/compilation_context.h"

namespace rung {

/// The value of a checked expression when it is known at compile time and fits the expression's
/// type. Reports nothing.
ConstantValue foldConstant(const CompilationContext& context, Id<SyntaxNode> node);

/// The exact result of an operation on whole numbers; none when it has none, or leaves 64 bits,
/// signed or unsigned.
std::optional<int64_t> foldIntegerBinary(TokenKind operation, int64_t a, int64_t b,
                                         bool isUnsigned);

/// Whether an expression is made of number literals and arithmetic alone.
bool isFoldableNumericShape(const CompilationContext& context, Id<SyntaxNode> node);

/// Whether an expression takes the numeric type that is expected of it: number literals, also those
/// that are shifted by whatever count, and arithmetic of these.
bool adaptsToNumericType(const CompilationContext& context, Id<SyntaxNode> node);

}  // namespace rung
