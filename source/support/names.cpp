/*
 * Turns texts into names: it makes identifiers, with or without a hash, lowers ASCII capitals and
 * finds where the last part of a path begins.
 */
#include "support/names.h"

#include "support/hash.h"
#include "support/utf8.h"

namespace rung {

std::string sanitizeIdentifier(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t at = 0; at < text.size();) {
    char c = text[at];
    bool stays = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    result += stays ? c : '_';
    // A character of several bytes is stepped over whole, so it leaves one underscore.
    at += uint8_t(c) < 0x80 ? 1 : size_t(decodeCharacter(text, at).length);
  }
  return result;
}

std::string identifierWithHash(std::string_view text) {
  constexpr std::string_view digits = "0123456789abcdef";
  uint64_t hash = hashFnv1a(hashOffsetBasis, text);
  std::string name = sanitizeIdentifier(text) + '_';
  // Sixteen digits from the highest four bits down, with leading zeros kept, so the suffix has a
  // fixed length.
  for (int shift = 60; shift >= 0; shift -= 4) name += digits[hash >> shift & 15];
  return name;
}

std::string toLowerCase(std::string_view text) {
  std::string result(text);
  for (char& c : result) {
    if (c >= 'A' && c <= 'Z') c = char(c - 'A' + 'a');
  }
  return result;
}

int64_t findLastPathSeparator(std::string_view path) {
  size_t at = path.find_last_of("/\\");
  return at == std::string_view::npos ? -1 : int64_t(at);
}

}  // namespace rung
