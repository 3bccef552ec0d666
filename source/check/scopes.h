#pragma once

#include "check/checker_state.h"

namespace rung {

/// Opens a scope. Its locals are kept for the marker node, when there is one.
void pushScope(CheckerState& state, Id<SyntaxNode> marker = {});
void popScope(CheckerState& state);

/// Declares a local in the innermost scope; reports a name that a visible local has, with `advice`.
Id<Local> declareLocal(
    CheckerState& state, Text name, SourceLocation location, Id<Type> type,
    std::string_view advice = "a local may not hide another one; rename one of them");
/// Makes the local of a parameter visible, without any check.
void addParameterToScope(CheckerState& state, Id<Local> local);
/// The local of the innermost scope ends with the statement, not with its block.
void endLocalWithStatement(CheckerState& state, Id<Local> local, Id<SyntaxNode> statement);

/// The visible local of that name, or none.
Id<Local> lookupName(const CheckerState& state, Text name);
/// The same with the scope that it stands in.
VisibleLocal lookupVisibleLocal(const CheckerState& state, Text name);

/// Declares the parameters of an "on" block, which are written as the arguments of `call`, and
/// holds them against the parameters of the event. Without an event they get the invalid type.
void declareHandlerParameters(CheckerState& state, Id<SyntaxNode> call, Id<Function> event,
                              Id<NestedBody> body);

}  // namespace rung
