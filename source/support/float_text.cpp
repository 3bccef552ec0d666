/*
 * Turns a float or double into text: special values get fixed words, and any other number is taken
 * apart from the scientific form of `std::to_chars` and laid out again.
 */
#include "support/float_text.h"

#include <charconv>
#include <cmath>

namespace rung {
namespace {

template <typename Float>
std::string textOf(Float value) {
  if (std::isnan(value)) return "nan";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  if (value == 0) return std::signbit(value) ? "-0.0" : "0.0";
  char buffer[64];
  char* end =
      std::to_chars(buffer, buffer + sizeof(buffer), value, std::chars_format::scientific).ptr;
  // d.ddde+XX
  std::string text = value < 0 ? "-" : "";
  std::string digits;
  const char* at = value < 0 ? buffer + 1 : buffer;
  for (; *at != 'e'; at++) {
    if (*at != '.') digits += *at;
  }
  // `std::from_chars` takes a minus but no plus, so a plus is skipped along with the `e`.
  at += at[1] == '+' ? 2 : 1;
  int exponent = 0;
  std::from_chars(at, end, exponent);
  if (exponent < -4 || exponent >= 16) {
    text += digits[0];
    if (digits.size() > 1) text += "." + digits.substr(1);
    return text + "e" + std::to_string(exponent);
  }
  if (exponent < 0) return text + "0." + std::string(size_t(-exponent) - 1, '0') + digits;
  size_t whole = size_t(exponent) + 1;
  // Zeros fill the whole part and leave one digit behind the point: 100.0 has the digits `1` and
  // the exponent 2, which become `1000` and then `100.0`.
  if (digits.size() <= whole) digits.resize(whole + 1, '0');
  return text + digits.substr(0, whole) + "." + digits.substr(whole);
}

}  // namespace

std::string floatText(double value) { return textOf(value); }
std::string floatText(float value) { return textOf(value); }

}  // namespace rung
