/*
 * Merges two packed source locations into one spanning both.
 */
#include "frontend/source_files.h"

namespace rung {

SourceLocation joinLocations(SourceLocation first, SourceLocation second) {
  constexpr uint64_t fileAndLine = ~uint64_t(0) << 29;
  int64_t end = columnOf(second) + lengthOf(second);
  if ((first.bits & fileAndLine) != (second.bits & fileAndLine) || end <= columnOf(first)) {
    return first;
  }
  // Columns 5 and 10 with second length 2 give 12 - 5 = 7; longer spans stop at 4095.
  uint64_t length = uint64_t(std::min(end - columnOf(first), maximumLength));
  return {(first.bits & ~uint64_t(maximumLength)) | length};
}

}  // namespace rung
