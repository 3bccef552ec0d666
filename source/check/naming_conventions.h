#pragma once

#include <string_view>

namespace rung {

struct CheckerState;

void checkNamingConventions(CheckerState& state);

/// Lower-case letters, digits and "_", no digit at the start.
bool isSnakeCaseName(std::string_view name);
/// Letters and digits, beginning with a capital letter, which one "_" may precede.
bool isCamelCaseName(std::string_view name);

}  // namespace rung
