#pragma once

#include <compare>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace rung {

/// A text that lives as long as the program. Equal texts have equal handles; the empty text is 0.
struct Text {
  uint32_t handle = 0;

  Text() = default;
  /// Enters the text into the pool, or finds it there.
  explicit Text(std::string_view text);

  std::string_view view() const;
  operator std::string_view() const { return view(); }  // NOLINT: a text is read like any other
  std::string string() const { return std::string(view()); }
  bool empty() const { return handle == 0; }
  friend bool operator==(Text a, Text b) { return a.handle == b.handle; }
  friend bool operator==(Text a, std::string_view b) { return a.view() == b; }
  friend bool operator==(Text a, const char* b) { return a.view() == b; }
};

inline Text internText(std::string_view text) { return Text(text); }

/// The text when the pool has it, else the empty text; adds nothing.
Text findText(std::string_view text);

inline void appendText(std::string& to, std::string_view part) { to += part; }
inline void appendText(std::string& to, const char* part) { to += part; }
inline void appendText(std::string& to, Text part) { to += part.view(); }
inline void appendText(std::string& to, char part) { to += part; }
template <std::integral Number>
void appendText(std::string& to, Number part) {
  to += std::to_string(part);
}

/// About how long a part gets.
inline size_t partSize(std::string_view part) { return part.size(); }
inline size_t partSize(std::integral auto) { return 1; }

/// One text from texts, characters and whole numbers.
template <typename... Parts>
std::string joinTexts(const Parts&... parts) {
  std::string result;
  result.reserve((partSize(parts) + ... + 0));
  (appendText(result, parts), ...);
  return result;
}

/// The parts between the separators: one more than there are separators.
std::vector<std::string_view> splitText(std::string_view text, char separator);

}  // namespace rung
