#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "object/object_module.h"

namespace rung {

/// Where padding stands so that a loop begins at a multiple of the alignment.
struct AlignmentPoint {
  int64_t position = 0;
  int64_t alignment = 1;
  /// Puts a short loop `alignment` bytes further on when the test at its end would lie in two lines
  /// of the cache: then processors take half as long again for each round.
  bool keepsEndWhole = false;
};

/// Appends instructions that do nothing; from 16 bytes on a jump over them. At most 127 bytes.
void emitPadding(Bytes& code, int64_t count);

/// How the code of a function moved when its jumps became shorter.
struct CodeShift {
  /// A jump, or a place where padding stands.
  struct Entry {
    int64_t position = 0;
    int64_t field = -1;      // of the jump; -1 for padding
    int64_t target = 0;      // of the jump; for padding its alignment
    int64_t gain = 0;        // bytes that go away here; padding can also grow
    bool isShort = false;    // always true for padding
    int64_t gainBefore = 0;  // of all entries in front of this one
    bool keepsEndWhole = false;  // of padding
  };
  std::vector<Entry> entries;

  /// Bytes that go away in front of the position.
  int64_t before(int64_t position) const;
  /// The same for the target of a jump, which stands behind the padding at its place.
  int64_t beforeTarget(int64_t position) const;
};

/// Shortens the jumps of the code from `start` on and pads its loops anew. Moves the symbols, the
/// relocations and the call sites with the code.
CodeShift relaxBranches(ObjectModule& object, int64_t start, std::span<const int64_t> jumpFixups,
                        std::span<const AlignmentPoint> alignmentPoints);

}  // namespace rung
