#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace rung {

/// One character for each character of the text: ASCII letters, digits and the underscore stay,
/// every other character becomes an underscore.
std::string sanitizeIdentifier(std::string_view text);
/// The same with the hash of the text behind it, which tells it from others that look alike.
std::string identifierWithHash(std::string_view text);

/// The text with small ASCII letters in place of capitals.
std::string toLowerCase(std::string_view text);

/// The byte position of the last slash or backslash; -1 when there is none.
int64_t findLastPathSeparator(std::string_view path);

}  // namespace rung
