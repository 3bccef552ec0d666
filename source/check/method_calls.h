#pragma once

#include "frontend/source_files.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Function;
struct Local;
struct SyntaxNode;
struct Type;

/// A method call on a record or on a reference to one.
Id<Type> checkValueMethodCall(CheckerState& state, Id<SyntaxNode> call, Id<Type> receiverType);

/// "init" and "destroy", which the language calls itself.
bool isReservedFunctionName(Text name);
void reportReservedCall(CheckerState& state, SourceLocation location, Text name);
/// Reports a call "value.init(...)" or "value.destroy()". True when it is one.
bool rejectReservedCall(CheckerState& state, Id<SyntaxNode> call);

/// The record has no function with the name that the callee gives.
void reportMissingMethod(CheckerState& state, Id<SyntaxNode> callee, Id<Declaration> record);

/// The result type of a function, whose body is checked now when its result is not written. The
/// location is that of the call.
Id<Type> functionResultType(CheckerState& state, Id<Function> function, SourceLocation location);

/// The function of an interface or of what it builds on.
Id<Function> findMethodDeep(const CheckerState& state, Id<Declaration> declaration, Text name);

/// Remembers a write to a place: its root local, and whether the place is in a value receiver.
void markLocalMutated(CheckerState& state, Id<Local> local, bool receiver);
/// Remembers that C gets the address of a value and may write there. The program may be forbidden
/// to do that itself.
void markLentToC(CheckerState& state, Id<SyntaxNode> value);

}  // namespace rung
