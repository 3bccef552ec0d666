#pragma once

#include <cstdint>

#include "support/check.h"

// The arithmetic of compiled programs, for folding: 64-bit numbers that wrap around. Callers test
// for a zero divisor first.
namespace rung {

constexpr int64_t addWrapping(int64_t a, int64_t b) { return int64_t(uint64_t(a) + uint64_t(b)); }
constexpr int64_t subtractWrapping(int64_t a, int64_t b) {
  return int64_t(uint64_t(a) - uint64_t(b));
}
constexpr int64_t multiplyWrapping(int64_t a, int64_t b) {
  return int64_t(uint64_t(a) * uint64_t(b));
}
constexpr int64_t negateWrapping(int64_t a) { return int64_t(0 - uint64_t(a)); }

/// Rounds towards zero.
inline int64_t divideWrapping(int64_t a, int64_t b) {
  check(b != 0, "the divisor is not zero");
  return b == -1 ? negateWrapping(a) : a / b;
}
inline int64_t remainderWrapping(int64_t a, int64_t b) {
  check(b != 0, "the divisor is not zero");
  return b == -1 ? 0 : a % b;
}

/// Keeps the low `bits` of a number and extends them by sign or by zeros.
constexpr int64_t truncateSigned(int64_t value, int bits) {
  return bits >= 64 ? value : int64_t(uint64_t(value) << (64 - bits)) >> (64 - bits);
}
constexpr uint64_t truncateUnsigned(uint64_t value, int bits) {
  return bits >= 64 ? value : value & ((uint64_t(1) << bits) - 1);
}

/// The next multiple of `alignment`, which is a power of two.
constexpr int64_t alignUp(int64_t value, int64_t alignment) {
  return addWrapping(value, alignment - 1) & -alignment;
}

}  // namespace rung
