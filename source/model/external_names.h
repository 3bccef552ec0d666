#pragma once

#include <string>
#include <string_view>

namespace rung {

struct BlockOptions;

/// What C code calls a function of a foreign or public block that does not say so itself: the
/// prefix of the block, then the name in its style.
std::string externalName(const BlockOptions& options, std::string_view name);

// Besides its functions a library offers some that end what they return: for each record PREFIX +
// record + suffix, for texts PREFIX + name.
constexpr std::string_view releaseSuffix = "_release";
constexpr std::string_view freeTextName = "free_text";

/// What C code calls the object behind a reference. A record that also travels as a value has its
/// own name for that, since C code reads the fields of a value, but not those of an object.
std::string objectTypeName(std::string_view prefix, std::string_view record, bool isAlsoValue);

}  // namespace rung
