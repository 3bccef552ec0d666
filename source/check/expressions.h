#pragma once

#include <span>
#include <string_view>

#include "frontend/source_files.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Diagnostic;
struct Function;
struct SyntaxNode;
struct Type;

/// Gives an expression and everything in it its type and its facts, and returns the type: the
/// invalid type after an error, which has been reported then. The expected type is a hint for
/// literals, `null`, lists and branches; nobody is told when the result differs from it.
Id<Type> checkExpression(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected = {});

/// The same where there must be a value: reports a call that returns nothing.
Id<Type> checkValue(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected = {});

/// The same, and the value must fit the expected type. The label opens the message and names what
/// the value is for: "the condition".
Id<Type> checkExpressionAs(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                           std::string_view label);

/// Reports a value that nothing can be declared with: none at all, `null`, and a failure whose
/// outcome has no type. Returns the type, the invalid one after an error.
Id<Type> requireStorableType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type);
/// Reports a value that has no text.
void requireDisplayable(CheckerState& state, Id<SyntaxNode> node, Id<Type> type);

/// Checks the elements of a list or an array, and gives their type: the expected one, or that of
/// the first element.
Id<Type> checkElements(CheckerState& state, std::span<const Id<SyntaxNode>> elements,
                       Id<Type> expected);

/// Types an integer literal and reports one that does not fit. `negated`: it stands behind "-".
Id<Type> checkIntegerLiteral(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                             bool negated);

/// True inside a function of a reference record; otherwise reports that `form` is not allowed here.
bool requireReferenceMethod(CheckerState& state, SourceLocation location, std::string_view form);

/// The event of that name, or none.
Id<Function> findEventByName(const CheckerState& state, Id<Declaration> declaration, Text name);
Id<Diagnostic> reportMissingEvent(CheckerState& state, SourceLocation location,
                                  Id<Declaration> declaration, Text name);

}  // namespace rung
