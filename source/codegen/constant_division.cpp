/*
 * Computes the numbers that let a multiplication and shifts replace division by a constant. One
 * part reads the plan to find a usable divisor and a bound on the dividend; the other is pure
 * arithmetic on the divisor. Each factor comes from a search for a power of two large enough that
 * dividing it by the divisor and rounding up stays exact.
 */
#include "codegen/constant_division.h"

#include <bit>

#include "support/check.h"

namespace rung {

std::optional<int64_t> constantDivisor(const FunctionPlan& plan, const LirNode& division) {
  if (plan.at(division.b).kind != LirOpKind::IntConstant) return {};
  bool isSigned = isSignedDivision(division.kind);
  int64_t divisor = integerConstant(plan, division.b, isSigned);
  // Besides 0, 1 and negative numbers, this drops unsigned divisors from 2^63 on, which are
  // negative as int64_t.
  return divisor >= 2 ? std::optional(divisor) : std::nullopt;
}

DivisionFactor divisionFactor(int64_t divisor) {
  // The smallest power of two p for which rounding 2^p / divisor up is exact for all 64-bit n.
  using Wide = unsigned __int128;
  auto d = uint64_t(divisor);
  // The largest number below 2^63 with remainder d - 1. For 3 it is 2^63 - 3; the loop then stops
  // at power 64, with factor (2^64 + 2) / 3 and shift 0.
  uint64_t limit = (uint64_t(1) << 63) - 1 - (uint64_t(1) << 63) % d;
  int power = 63;
  Wide value;
  do {
    power++;
    value = Wide(1) << power;
  } while (value <= Wide(limit) * (d - uint64_t(value % d)));
  return {int64_t(uint64_t((value + d - uint64_t(value % d)) / d)), power - 64};
}

int dividendBits(const FunctionPlan& plan, const LirNode& division) {
  int64_t size = sizeOf(division.type);
  bool isSigned = isSignedDivision(division.kind);
  if (size < 8) return isSigned ? hasNonNegativeDividend(division) ? 63 : 0 : int(size) * 8;
  const LirNode& dividend = plan.at(division.a);
  bool isConstant = dividend.b && plan.at(dividend.b).kind == LirOpKind::IntConstant;
  // 0 also stands for "no constant" and fails both tests below. A shift by 8 leaves 56 bits and a
  // mask of 255 leaves 8, while a negative mask keeps the top bit and bounds nothing.
  int64_t number = isConstant ? plan.at(dividend.b).immediate : 0;
  if (dividend.kind == LirOpKind::ZeroExtend) return int(sizeOf(plan.at(dividend.a).type)) * 8;
  if (dividend.kind == LirOpKind::LogicalShiftRight && (number & 63) > 0) return 64 - (number & 63);
  if (dividend.kind == LirOpKind::And && number > 0) return int(std::bit_width(uint64_t(number)));
  return !isSigned ? 64 : hasNonNegativeDividend(division) ? 63 : 0;
}

std::optional<DivisionFactor> shortDivisionFactor(int64_t divisor) {
  auto d = uint64_t(divisor);
  int shift = 0;
  uint64_t power = uint64_t(1) << 32;
  while (d - power % d > uint64_t(1) << shift && shift < 31) power = uint64_t(1) << (32 + ++shift);
  uint64_t factor = power / d + 1;
  // The loop may also end because the shift reached 31, so exactness is tested again. For 10 it
  // ends at shift 3 with factor 3435973837, which still fits in 32 bits.
  bool isExact = d - power % d <= uint64_t(1) << shift;
  if (!isExact || factor >> 32 != 0) return {};
  return DivisionFactor{int64_t(factor), 32 + shift};
}

WideDivisionFactor wideDivisionFactor(int64_t divisor, int bits) {
  using Wide = unsigned __int128;
  // Even divisors that would need a larger factor divide shorter numbers.
  for (int before : {0, std::countr_zero(uint64_t(divisor))}) {
    uint64_t d = uint64_t(divisor) >> before;
    int shift = 0;
    Wide power = Wide(1) << 64;
    // Rounding up is exact while the error of the factor is small for the longest dividend.
    while (d - uint64_t(power % d) > uint64_t(1) << (shift + before + 64 - bits))
      power = Wide(1) << (64 + ++shift);
    Wide factor = power / d + 1;
    bool isLarge = factor >> 64 != 0;
    // Odd divisors leave in the first round. For 28 the first factor exceeds 64 bits; the second
    // round divides n >> 2 by 7 and gets by with shift 1.
    if (!isLarge || divisor % 2 != 0) return {uint64_t(factor), before, shift, isLarge};
  }
  failCheck("a shorter dividend needs no larger factor");
}

}  // namespace rung
