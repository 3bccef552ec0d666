#pragma once

#include <string_view>

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Member;
struct Type;

/// Reports a field whose type its record may not hold.
void checkMemberTypeRules(CheckerState& state, Id<Member> member, Id<Declaration> declaration,
                          Id<Type> type);
void reportMemberTypeError(CheckerState& state, Id<Member> member, Id<Declaration> declaration,
                           std::string_view rule, std::string_view note);

}  // namespace rung
