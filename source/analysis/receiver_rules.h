#pragma once

#include <string_view>

namespace rung {

struct CheckerState;

/// The checks that need the whole checked program: functions that change their record are called
/// on places only, locals and fields have a value before they are read, `destroy` keeps its object
/// to itself, references never form a ring, and packages keep to themselves what is theirs.
void lintSyntaxTree(CheckerState& checker);

/// A record whose value cannot be changed: notes with the same advice in several checks.
inline constexpr std::string_view sharedValueNote = "write *cell for a copy that can be changed";

}  // namespace rung
