/*
 * Checks the texts of `floatText`: where plain notation gives way to an exponent, the sign of
 * zero, and infinity.
 */
#include "support/float_text.h"

#include <gtest/gtest.h>

#include <limits>

namespace rung {

TEST(FloatText, HasTheShortestDigits) {
  const struct {
    double value;
    const char* text;
  } cases[] = {
      {100.0, "100.0"},
      {0.1 + 0.2, "0.30000000000000004"},
      {1e15, "1000000000000000.0"},
      {1e16, "1e16"},
      {1.5e300, "1.5e300"},
      {0.0001, "0.0001"},
      {0.00001, "1e-5"},
      {-2.5e-7, "-2.5e-7"},
      {-0.0, "-0.0"},
      {-std::numeric_limits<double>::infinity(), "-inf"},
      {double(0.1f), "0.10000000149011612"},
  };
  for (const auto& c : cases) EXPECT_EQ(floatText(c.value), c.text);
  // The `float` overload needs fewer digits than the same value widened to `double` in the last
  // row.
  EXPECT_EQ(floatText(0.1f), "0.1");
}

}  // namespace rung
