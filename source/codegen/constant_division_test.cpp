/*
 * Carries out the multiplications and shifts that the factors are meant for and compares the
 * results with real division, for dividends of 32, 63 and 64 bits.
 */
#include "codegen/constant_division.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>

namespace rung {

/// Next to some multiples of the divisor, and for the largest number of so many bits.
TEST(ConstantDivision, FactorsGiveTheQuotient) {
  constexpr auto divisors = std::to_array<int64_t>(
      {3, 5, 6, 7, 10, 28, 60, 100, 641, 1000, 65521, 65535, 1'000'003, 2'147'483'647,
       4'294'967'297, 1'000'000'007'000, 4'611'686'018'427'387'905, 9'223'372'036'854'775'806});
  for (int64_t divisor : divisors) {
    auto d = uint64_t(divisor);
    auto expectQuotient = [d](uint64_t n, int bits) {
      // Skips neighbours outside the range, such as 0 - 1, which wraps to 2^64 - 1 and counts only
      // for 64 bits.
      if (int(std::bit_width(n)) > bits) return;
      SCOPED_TRACE(testing::Message() << n << " / " << d << ", " << bits << " bits");
      WideDivisionFactor wide = wideDivisionFactor(int64_t(d), std::max(bits, 63));
      n >>= wide.shiftBefore;
      auto product = uint64_t((unsigned __int128)(n)*wide.factor >> 64);
      // The full factor is 2^64 greater, so n has to be added, which could overflow. This form
      // gives (n + product) / 2 without a carry, and the shift below is one less for it.
      if (wide.isLarge) product = (n - product) / 2 + product;
      EXPECT_EQ(product >> (wide.shift - wide.isLarge), n / (d >> wide.shiftBefore));
      std::optional<DivisionFactor> narrow = shortDivisionFactor(int64_t(d));
      if (bits > 32 || !narrow) return;
      EXPECT_EQ(n * uint64_t(narrow->factor) >> narrow->shift, n / d);
    };
    for (int bits : {32, 63, 64}) {
      uint64_t largest = ~uint64_t(0) >> (64 - bits);
      expectQuotient(largest, bits);
      for (uint64_t place : {uint64_t(0), largest / 3, largest / 2, largest}) {
        // Quotients change at multiples of the divisor, so a factor that is slightly off shows up
        // right beside them.
        uint64_t multiple = place - place % d;
        for (uint64_t n : {multiple - 1, multiple, multiple + 1}) expectQuotient(n, bits);
      }
    }
  }
  // 7 ends at shift 3 with factor 4908534053, which is more than 32 bits hold.
  EXPECT_FALSE(shortDivisionFactor(7));
  EXPECT_TRUE(shortDivisionFactor(10));
}

}  // namespace rung
