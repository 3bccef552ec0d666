#pragma once

#include "frontend/source_files.h"
#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Function;
struct Type;

/// Makes the record of everything that a foreign function hands back, when that is more than its
/// result; calls of the function then give this record.
void addResultRecord(CheckerState& state, Id<Declaration> owner, Id<Function> function);

/// Reports a type that the functions of a public block cannot take or return.
void checkPublicType(CheckerState& state, Id<Type> type, SourceLocation location);

}  // namespace rung
