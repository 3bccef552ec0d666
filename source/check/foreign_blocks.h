#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Function;

/// Checks the nested declarations and the functions of a foreign block.
void checkMemberDeclarations(CheckerState& state, Id<Declaration> block);

/// Holds a function of a block with the tag "intrinsic" against the table of intrinsics.
void checkSpecialMember(CheckerState& state, Id<Declaration> block, Id<Function> function);

}  // namespace rung
