#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "support/table.h"

namespace rung {

/// A file of the program or of the library, as it was read.
struct SourceFile {
  std::string path;
  std::string name;                     // shown in diagnostics
  std::string contents;                 // byte for byte; never changes, so views into it stay good
  std::vector<std::string_view> lines;  // empty until a diagnostic shows an excerpt
  bool silenced = false;                // its warnings are kept hidden and are not counted
};

/// A position in a source file in one word: file index in bits 53-63 (all ones: no location), line
/// in bits 29-52, column in bits 12-28 (both from 1, the column in bytes), length in bytes in bits
/// 0-11. Line 0, which a new location has, means that there is no position either.
struct SourceLocation {
  uint64_t bits = 0;

  friend auto operator<=>(SourceLocation, SourceLocation) = default;
};

constexpr int64_t maximumSourceFiles = 2047;
constexpr size_t maximumSourceSize = size_t(32) << 20;  // keeps tokens and nodes in bounds
constexpr int64_t maximumLine = 0xff'ffff;
constexpr int64_t maximumColumn = 0x1'ffff;
constexpr int64_t maximumLength = 0xfff;

constexpr SourceLocation noLocation{0xffe0'0000'0000'0000};

/// Clamps what has no room.
constexpr SourceLocation newLocation(Id<SourceFile> file, int64_t line, int64_t column,
                                     int64_t length) {
  uint64_t fileBits = uint32_t(file.index) & 0x7ff;
  return {fileBits << 53 | uint64_t(std::clamp<int64_t>(line, 0, maximumLine)) << 29 |
          uint64_t(std::clamp<int64_t>(column, 0, maximumColumn)) << 12 |
          uint64_t(std::clamp<int64_t>(length, 0, maximumLength))};
}

/// None for `noLocation`.
constexpr Id<SourceFile> fileOf(SourceLocation location) {
  int32_t file = int32_t(location.bits >> 53);
  return {file == maximumSourceFiles ? -1 : file};
}
constexpr int64_t lineOf(SourceLocation location) { return location.bits >> 29 & 0xff'ffff; }
constexpr int64_t columnOf(SourceLocation location) { return location.bits >> 12 & 0x1'ffff; }
constexpr int64_t lengthOf(SourceLocation location) { return location.bits & 0xfff; }

/// From the start of the first to the end of the second when both stand on one line in this order,
/// else the first.
SourceLocation joinLocations(SourceLocation first, SourceLocation second);

}  // namespace rung
