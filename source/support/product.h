/*
 * Holds fixed texts as compile-time constants for the code that includes it.
 */
#pragma once

#include <string_view>

namespace rung {

constexpr std::string_view productName = "rung";
constexpr std::string_view productVersion = "1.0.0";
constexpr std::string_view sourceSuffix = ".rg";
constexpr std::string_view variablePrefix = "RUNG_";

}  // namespace rung
