#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace rung {

/// What stands `distance` bytes before, too.
struct RepeatedBytes {
  uint16_t length = 0;
  uint16_t distance = 0;
};

/// Finds where the bytes at a position stand before, in order from the first position on. Places
/// with the same hash of three bytes form a tree: sorted by the bytes there, and every place newer
/// than those below it. Whatever is the nearest repetition of its length lies on the way that a new
/// place takes from the root, so long chains of similar places cost little.
class MatchTrees {
 public:
  static constexpr int64_t windowSize = 32768;
  static constexpr int64_t longestMatch = 258;

  explicit MatchTrees(std::span<const uint8_t> input);

  /// Adds the position and appends its repetitions to `found`, each longer and farther away than
  /// the one before; only the latest 4096 places with the same hash count. None is longer than
  /// `limit`.
  void add(int64_t position, int64_t limit, std::vector<RepeatedBytes>& found);

 private:
  struct Place {
    int32_t smaller = -1;  // the trees below
    int32_t larger = -1;
    int32_t number = 0;  // among those with the same hash
  };
  struct Tree {
    int32_t root = -1;
    int32_t size = 0;
  };

  std::span<const uint8_t> input_;
  std::vector<Place> places_;
  std::vector<Tree> trees_;
};

/// The first three bytes as a number below 32768.
inline size_t hashThreeBytes(const uint8_t* bytes) {
  return (size_t(bytes[0]) << 10 ^ size_t(bytes[1]) << 5 ^ bytes[2]) & 32767;
}

}  // namespace rung
