#pragma once

#include <cstdint>
#include <optional>

#include "codegen/function_plan.h"

namespace rung {

/// The divisor of a division that is done by multiplication or shifts.
std::optional<int64_t> constantDivisor(const FunctionPlan& plan, const LirNode& division);

/// Numbers that divide by multiplication: q = (n * factor >> 64) >> shift, plus 1 for negative n.
struct DivisionFactor {
  int64_t factor = 0;  // counts as unsigned: the product of n and 2^64 is missing when negative
  int shift = 0;
};

/// For a divisor of 3 or more that is no power of 2.
DivisionFactor divisionFactor(int64_t divisor);

/// How many bits the dividend takes at most; 0 when it may be negative.
int dividendBits(const FunctionPlan& plan, const LirNode& division);

/// For dividends of up to 32 bits: q = n * factor >> shift. None for the few divisors whose factor
/// takes more than 32 bits.
std::optional<DivisionFactor> shortDivisionFactor(int64_t divisor);

/// Whether the dividend may need all 64 bits for a number without a sign.
inline bool isWideUnsigned(const LirNode& division) {
  return !isSignedDivision(division.kind) && sizeOf(division.type) == 8;
}

/// For dividends of up to 63 or 64 bits without a sign:
/// q = ((n >> shiftBefore) * factor >> 64) >> shift.
struct WideDivisionFactor {
  uint64_t factor = 0;
  int shiftBefore = 0;
  int shift = 0;
  bool isLarge = false;  // for 64 bits: the factor is greater by 2^64, and the shift at least 1
};

WideDivisionFactor wideDivisionFactor(int64_t divisor, int bits = 64);

}  // namespace rung
