/*
 * Builds the names that C code sees, by putting a prefix before a function's restyled name or
 * before a record's name as it stands; the prefix itself is never restyled.
 */
#include "model/external_names.h"

#include "model/declarations.h"
#include "support/text.h"
#include "support/utf8.h"

namespace rung {
namespace {

/// get_size becomes get_size, getSize or GetSize.
std::string applyStyle(NamingStyle style, std::string_view name) {
  if (style == NamingStyle::Keep) return std::string(name);
  std::string result;
  bool isStart = style == NamingStyle::Pascal;
  for (size_t at = 0; at < name.size();) {
    DecodedCharacter next = decodeCharacter(name, at);
    at += size_t(next.length);
    // Underscores are dropped, even a leading one, so with Camel `_size` becomes Size, not size.
    if (next.character == '_') {
      isStart = true;
      continue;
    }
    // Only a to z are raised. Another character still uses up the pending start, so `a_1b` becomes
    // a1b.
    bool isLower = next.character >= 'a' && next.character <= 'z';
    appendCharacter(result, isStart && isLower ? next.character - 'a' + 'A' : next.character);
    isStart = false;
  }
  return result;
}

}  // namespace

std::string externalName(const BlockOptions& options, std::string_view name) {
  return joinTexts(options.prefix, applyStyle(options.naming, name));
}

std::string objectTypeName(std::string_view prefix, std::string_view record, bool isAlsoValue) {
  return joinTexts(prefix, record, isAlsoValue ? "_object" : "");
}

}  // namespace rung
