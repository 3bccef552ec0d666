#pragma once

#include <string>
#include <string_view>

namespace rung {

struct BlockOptions;

/// What C code calls a function of a foreign or public block that does not say so itself: the
/// prefix of the block, then the name in its style.
std::string externalName(const BlockOptions& options, std::string_view name);

}  // namespace rung
