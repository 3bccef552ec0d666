#pragma once

#include <string>

namespace rung {

/// The text that programs of the language print for the number: the shortest digits that read back
/// as the same value, `100.0`, `0.0001`, `1e-5`, `nan`, `-inf`.
std::string floatText(double value);
std::string floatText(float value);

}  // namespace rung
