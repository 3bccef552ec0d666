#pragma once

#include <string_view>

namespace rung {

/// Whether one word looks like a slip of the other: other capitals, or one letter that is missing,
/// too many, wrong or exchanged with its neighbour. Never for equal words, nor for very short ones.
bool isMisspelling(std::string_view written, std::string_view meant);

}  // namespace rung
