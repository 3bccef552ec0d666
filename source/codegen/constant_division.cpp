#include "codegen/constant_division.h"

namespace rung {

std::optional<int64_t> constantDivisor(const FunctionPlan& plan, const LirNode& division) {
  if (plan.at(division.b).kind != LirOpKind::IntConstant) return {};
  bool isSigned = isSignedDivision(division.kind);
  int64_t divisor = integerConstant(plan, division.b, isSigned);
  bool isPossible = divisor >= 2 && (isSigned || sizeOf(division.type) < 8);
  return isPossible ? std::optional(divisor) : std::nullopt;
}

DivisionFactor divisionFactor(int64_t divisor) {
  // The smallest power of two p for which rounding 2^p / divisor up is exact for all 64-bit n.
  using Wide = unsigned __int128;
  auto d = uint64_t(divisor);
  uint64_t limit = (uint64_t(1) << 63) - 1 - (uint64_t(1) << 63) % d;
  int power = 63;
  Wide value;
  do {
    power++;
    value = Wide(1) << power;
  } while (value <= Wide(limit) * (d - uint64_t(value % d)));
  return {int64_t(uint64_t((value + d - uint64_t(value % d)) / d)), power - 64};
}

}  // namespace rung
