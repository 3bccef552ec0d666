#pragma once

#include <span>
#include <utility>
#include <vector>

#include "ir/lowering_state.h"

namespace rung {

/// The value of a checked expression. With `mayBorrow` a field or element that needs no work of its
/// own is not counted: nothing may run before the value is used that could change the place.
/// Nothing for calls without a result.
IrValue lowerExpression(LoweringState& state, Id<SyntaxNode> node, bool mayBorrow);
IrValue lowerExpressionValue(LoweringState& state, Id<SyntaxNode> node);
/// Converted to the type; without a type as it is.
IrValue lowerExpressionAs(LoweringState& state, Id<SyntaxNode> node, Id<Type> type);
/// The same, with a reference of its own.
Id<IrLocal> lowerExpressionAsOwned(LoweringState& state, Id<SyntaxNode> node, Id<Type> type);

/// The value of an operand that waits while others are evaluated. Records and arrays lie in their
/// variables, where a call could change them: then a copy waits.
IrValue keepWhile(LoweringState& state, IrValue value, std::span<const Id<SyntaxNode>> evaluated,
                  SourceLocation location);
/// The operands of an operator, from left to right.
std::pair<IrValue, IrValue> lowerOperands(LoweringState& state, const SyntaxNode& syntax);
/// `a if condition else b` as a value of the type. `lowerChosen` gives that of `a` and `b`.
IrValue lowerConditionalValue(LoweringState& state, Id<SyntaxNode> node, Id<Type> type,
                              Id<IrLocal> (*lowerChosen)(LoweringState&, Id<SyntaxNode>,
                                                         Id<Type>) = lowerExpressionAsOwned);
/// A call of the function that stands for an operator of arithmetic. `right` is none for unary
/// operators.
IrValue lowerOperatorMethodCall(LoweringState& state, Id<Function> function, Id<SyntaxNode> left,
                                Id<SyntaxNode> right, SourceLocation location);
/// An owned string. A temporary is released.
Id<IrLocal> convertToText(LoweringState& state, IrValue value, Id<Type> type,
                          SourceLocation location);
/// The text of an expression, an owned string.
Id<IrLocal> lowerAsText(LoweringState& state, Id<SyntaxNode> node);

/// What makes up the text of `a + b + c` or a format string, from left to right. Other nodes stand
/// for themselves.
std::vector<Id<SyntaxNode>> partsOfText(const LoweringState& state, Id<SyntaxNode> node);
/// Whether nothing changes while the text of the part is made. Records have code for theirs.
bool isQuietPart(const LoweringState& state, Id<SyntaxNode> part);
/// One text of all parts, which are evaluated from left to right.
IrValue joinParts(LoweringState& state, std::span<const Id<SyntaxNode>> parts,
                  SourceLocation location);
/// A text that stands in the program, also as a part of a format string.
bool isTextConstant(const SyntaxNode& node);
/// Numbers and characters are appended to a text without a text of their own.
bool isAppendedAtOnce(const LoweringState& state, Id<SyntaxNode> value);
/// The number or character whose text the value is, when that is appended at once; else the value.
Id<SyntaxNode> shownValue(const LoweringState& state, Id<SyntaxNode> value);

/// The operator of an arithmetic, bitwise or comparing token.
IrOperator operatorOf(TokenKind token);

/// An array with a value for each of its elements.
IrValue lowerArrayOf(LoweringState& state, Id<Type> arrayType,
                     std::span<const Id<SyntaxNode>> elements, SourceLocation location);
/// Whether the node is `[x; n]`.
bool isFilledArray(const LoweringState& state, Id<SyntaxNode> node);
/// Fills the array at the address, which holds nothing yet, with what the node says.
void fillArray(LoweringState& state, Id<SyntaxNode> node, Id<IrLocal> address);

}  // namespace rung
