#pragma once

#include <string_view>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct SyntaxNode;
struct Type;

/// The type that a name or "block.Name" stands for; none when it stands for no type.
Id<Type> resolveTypeName(CheckerState& state, Id<SyntaxNode> node);
/// The same for the operand of a type form, also written "&Name"; the node is marked as a type.
Id<Type> resolveTypeOperand(CheckerState& state, Id<SyntaxNode> node);
/// Reports "SUBJECT needs a type" with the note "write HINT" when the node is no type.
bool requireTypeExpression(CheckerState& state, Id<SyntaxNode> node, std::string_view subject,
                           std::string_view hint);
/// Reports a pointer-sized type outside a foreign block.
void checkPointerSizedTypeUse(CheckerState& state, Id<Type> type, Id<SyntaxNode> node);

/// Whether an expression is written like a type. Checks and reports nothing.
bool isTypeExpr(CheckerState& state, Id<SyntaxNode> node);
/// True for the name of the type that holds any reference, behind "&".
bool isAnyReferenceName(CheckerState& state, Id<SyntaxNode> node);
/// Whether an expression names something that modules declare, rather than a value.
bool isModuleEntityExpr(CheckerState& state, Id<SyntaxNode> node);

}  // namespace rung
