#include "package/match_trees.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rung {
namespace {

constexpr int32_t countedPlaces = 4096;

/// How many bytes are equal, when the first `known` are.
int64_t equalBytes(const uint8_t* a, const uint8_t* b, int64_t known, int64_t limit) {
  while (known + 8 <= limit) {
    uint64_t x, y;
    std::memcpy(&x, a + known, 8);
    std::memcpy(&y, b + known, 8);
    if (x != y) return known + std::countr_zero(x ^ y) / 8;
    known += 8;
  }
  while (known < limit && a[known] == b[known]) known++;
  return known;
}

}  // namespace

MatchTrees::MatchTrees(std::span<const uint8_t> input)
    : input_(input), places_(input.size()), trees_(size_t(32768)) {}

void MatchTrees::add(int64_t position, int64_t limit, std::vector<RepeatedBytes>& found) {
  auto size = int64_t(input_.size());
  if (position + 2 >= size) return;
  const uint8_t* here = input_.data() + position;
  Tree& tree = trees_[hashThreeBytes(here)];
  Place& own = places_[size_t(position)];
  own.number = tree.size++;
  int32_t next = tree.root;
  tree.root = int32_t(position);

  // The new place becomes the root: what is smaller and what is larger hangs itself below it.
  int32_t* smaller = &own.smaller;
  int32_t* larger = &own.larger;
  int64_t smallerLength = 0;
  int64_t largerLength = 0;
  int64_t comparable = std::min(size - position, longestMatch);
  int64_t best = 2;
  while (next >= 0) {
    Place& place = places_[size_t(next)];
    // All places below are older still.
    if (position - next > windowSize || own.number - place.number > countedPlaces) break;
    const uint8_t* there = input_.data() + next;
    int64_t length = equalBytes(there, here, std::min(smallerLength, largerLength), comparable);
    if (std::min(length, limit) > best) {
      best = std::min(length, limit);
      found.push_back({uint16_t(best), uint16_t(position - next)});
    }
    if (length == comparable) {  // the new place stands for the old one from now on
      *smaller = place.smaller;
      *larger = place.larger;
      return;
    }
    bool isSmaller = there[length] < here[length];
    (isSmaller ? smallerLength : largerLength) = length;
    int32_t*& link = isSmaller ? smaller : larger;
    *link = next;
    link = isSmaller ? &place.larger : &place.smaller;
    next = *link;
  }
  *smaller = *larger = -1;
}

}  // namespace rung
