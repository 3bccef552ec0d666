#pragma once

#include <string_view>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Member;

/// Reports a field whose type its record may not hold; the field then has the invalid type.
void checkMemberTypeRules(CheckerState& state, Id<Member> member, Id<Declaration> declaration);
/// Reports records and foreign structs that hold themselves through others: siblings in a foreign
/// block may name each other, and extension blocks add fields of later types. Called once, when all
/// declarations are checked.
void checkHoldingCycles(CheckerState& state);

void reportMemberTypeError(CheckerState& state, Id<Member> member, Id<Declaration> declaration,
                           std::string_view rule, std::string_view note);

}  // namespace rung
