#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace rung {

/// A declaration that takes part in a program only where something names it. It stands on lines of
/// its own. The numbers are places in the text of its file.
struct OnDemandItem {
  uint64_t start = 0;
  uint64_t end = 0;
  uint64_t line = 0;  // of its start
  uint64_t endLine = 0;
  uint64_t nameStart = 0;
  uint64_t nameEnd = 0;

  std::string_view nameIn(std::string_view text) const {
    return text.substr(nameStart, nameEnd - nameStart);
  }
};

/// A text that the build cache keeps in place of a source file, and the `hashFnv1a` of the file.
struct SourceOverride {
  std::string text;
  uint64_t hash = 0;
  std::vector<OnDemandItem> items;  // in the order of the text
};

}  // namespace rung
