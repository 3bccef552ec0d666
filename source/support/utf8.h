#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace rung {

constexpr char32_t replacementCharacter = 0xfffd;

/// A character of a text and the number of bytes that it takes there.
struct DecodedCharacter {
  char32_t character = 0;
  int length = 0;
  bool valid = true;  // false: `character` is the replacement for one ill-formed byte
};

/// The character that begins at `position`, which lies inside the text.
DecodedCharacter decodeCharacter(std::string_view text, size_t position);
/// Appends the UTF-8 bytes of a character; surrogates and values above U+10FFFF give U+FFFD.
void appendCharacter(std::string& text, char32_t character);
bool isUtf8(std::string_view text);
/// Whether each character takes one byte.
bool isAscii(std::string_view text);
/// The text with U+FFFD in place of every ill-formed byte.
std::string repairText(std::string_view text);
/// The number of characters in well-formed UTF-8.
int64_t countCharacters(std::string_view text);

}  // namespace rung
