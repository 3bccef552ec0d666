/*
 * Runs `isMisspelling` over pairs of words, both slips and near misses, and compares the verdict
 * with the expected one.
 */
#include "support/spelling.h"

#include <gtest/gtest.h>

namespace rung {

TEST(Spelling, RecognisesOneSlip) {
  // `wihel` has two exchanges, `whilst` differs by more than one letter, and `fro` and `it` are
  // too short, so none of them counts.
  const struct {
    const char* written;
    const char* meant;
    bool isSlip;
  } cases[] = {
      {"whlie", "while", true},  {"whle", "while", true},   {"whiile", "while", true},
      {"wjile", "while", true},  {"WHILE", "while", true},  {"whil", "while", true},
      {"If", "if", true},        {"while", "while", false}, {"it", "if", false},
      {"fro", "for", false},     {"wihel", "while", false}, {"whilst", "while", false},
      {"", "x", false},          {"print", "prints", true}, {"", "", false},
      {"Point", "print", false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(isMisspelling(c.written, c.meant), c.isSlip) << c.written << ' ' << c.meant;
  }
}

}  // namespace rung
