/*
 * Decodes and encodes UTF-8. `decodeCharacter` is where sequences are judged: `isUtf8` stops at
 * its first refusal, while `repairText` writes the replacement that it returns. Both step on by
 * the returned length, which is at least 1, so they come to an end.
 */
#include "support/utf8.h"

#include <algorithm>

namespace rung {

DecodedCharacter decodeCharacter(std::string_view text, size_t position) {
  // A byte past the end reads as 0, which is no continuation byte, so a sequence that is cut short
  // is refused.
  auto byteAt = [&](size_t at) { return at < text.size() ? uint8_t(text[at]) : uint8_t(0); };
  uint8_t first = byteAt(position);
  if (first < 0x80) return {first, 1, true};
  int length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : 2;
  // Indexed by length: the first character that needs so many bytes. Anything smaller is an
  // overlong form.
  constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
  // The mask leaves 0x1f, 0x0f or 0x07 of the first byte for two, three or four bytes.
  char32_t character = first & (0x7f >> length);
  bool valid = first >= 0xc2 && first <= 0xf4;
  for (int i = 1; i < length && valid; i++) {
    uint8_t next = byteAt(position + size_t(i));
    valid = (next & 0xc0) == 0x80;
    character = character << 6 | (next & 0x3f);
  }
  valid = valid && character >= smallest[length] && character <= 0x10ffff &&
          (character < 0xd800 || character > 0xdfff);
  if (!valid) return {replacementCharacter, 1, false};
  return {character, length, true};
}

void appendCharacter(std::string& text, char32_t character) {
  if (character > 0x10ffff || (character >= 0xd800 && character <= 0xdfff)) {
    character = replacementCharacter;
  }
  if (character < 0x80) {
    text += char(character);
    return;
  }
  int length = character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
  // The low byte of the shifted 0xf00 is 0xc0, 0xe0 or 0xf0. For U+20AC, 0xe0 and 2 give 0xe2; the
  // loop adds 0x82 and 0xac.
  text += char(0xf00 >> length | character >> (6 * (length - 1)));
  for (int i = length - 2; i >= 0; i--) text += char(0x80 | (character >> (6 * i) & 0x3f));
}

bool isUtf8(std::string_view text) {
  for (size_t at = 0; at < text.size();) {
    DecodedCharacter next = decodeCharacter(text, at);
    if (!next.valid) return false;
    at += size_t(next.length);
  }
  return true;
}

bool isAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return uint8_t(c) < 0x80; });
}

std::string repairText(std::string_view text) {
  std::string result;
  for (size_t at = 0; at < text.size();) {
    DecodedCharacter next = decodeCharacter(text, at);
    appendCharacter(result, next.character);
    at += size_t(next.length);
  }
  return result;
}

int64_t countCharacters(std::string_view text) {
  // Each character has exactly one byte that is not a continuation byte.
  return std::count_if(text.begin(), text.end(), [](char c) { return (c & 0xc0) != 0x80; });
}

}  // namespace rung
