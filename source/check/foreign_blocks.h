#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct CompilationContext;
struct Declaration;
struct Function;
struct Type;

/// Checks the nested declarations and the functions of a foreign block.
void checkForeignBlock(CheckerState& state, Id<Declaration> block);

/// What C code can hand over and take back as it is: numbers, bool, char, handles and structs of
/// these.
bool isPlainInteropType(const CompilationContext& context, Id<Type> type);

/// Holds a function of a block with the tag "intrinsic" against the table of intrinsics.
void checkIntrinsicFunction(CheckerState& state, Id<Declaration> block, Id<Function> function);

}  // namespace rung
