/*
 * Does unsigned arithmetic on vectors of 64-bit limbs, first on plain numbers and then modulo an
 * odd number in Montgomery form. Most plain functions accept operands of different lengths, since
 * limbs past the end read as zero. The modular ones share a MontgomeryContext, which must be built
 * first: numbers enter through toMontgomery, are multiplied, added or raised to powers there, and
 * leave through fromMontgomery.
 */
#include "package/big_numbers.h"

#include <algorithm>
#include <bit>

namespace rung {
namespace {

using Wide = unsigned __int128;
constexpr size_t limbBits = 64;

uint64_t limbOf(const BigNat& number, size_t index) {
  return index < number.size() ? number[index] : 0;
}

}  // namespace

BigNat bigFromBytes(std::span<const uint8_t> bytes, size_t count) {
  BigNat number(count != 0 ? count : (bytes.size() + 7) / 8);
  for (size_t i = 0; i < bytes.size(); i++) {
    size_t place = bytes.size() - 1 - i;
    // With a given count, bytes too high for it are dropped. Nine bytes without a count take two
    // limbs.
    if (place / 8 < number.size()) number[place / 8] |= uint64_t(bytes[i]) << (place % 8 * 8);
  }
  return number;
}

Bytes bigToBytes(const BigNat& number, size_t length) {
  Bytes bytes(length);
  for (size_t i = 0; i < length; i++) {
    size_t place = length - 1 - i;
    bytes[i] = uint8_t(limbOf(number, place / 8) >> (place % 8 * 8));
  }
  return bytes;
}

Bytes bigToBytes(const BigNat& number) {
  // Zero has a bit length of 0, so the maximum is what gives it one byte.
  return bigToBytes(number, std::max<size_t>(1, (bigBitLength(number) + 7) / 8));
}

int bigCompare(const BigNat& a, const BigNat& b) {
  // Going by the longer operand makes numbers equal even if one has more leading zero limbs.
  for (size_t i = std::max(a.size(), b.size()); i-- > 0;) {
    uint64_t left = limbOf(a, i), right = limbOf(b, i);
    if (left != right) return left < right ? -1 : 1;
  }
  return 0;
}

bool bigIsZero(const BigNat& number) {
  return std::ranges::all_of(number, [](uint64_t limb) { return limb == 0; });
}

bool bigBit(const BigNat& number, size_t index) {
  return (limbOf(number, index / limbBits) >> (index % limbBits) & 1) != 0;
}

size_t bigBitLength(const BigNat& number) {
  for (size_t i = number.size(); i-- > 0;) {
    // A 5 in limb 1 gives 64 + 3 = 67.
    if (number[i] != 0) return i * limbBits + size_t(std::bit_width(number[i]));
  }
  return 0;
}

BigNat bigAdd(const BigNat& a, const BigNat& b, size_t count) {
  BigNat sum(count);
  uint64_t carry = 0;
  for (size_t i = 0; i < count; i++) {
    Wide value = Wide(limbOf(a, i)) + limbOf(b, i) + carry;
    sum[i] = uint64_t(value);
    carry = uint64_t(value >> limbBits);
  }
  return sum;
}

BigNat bigSubtract(const BigNat& a, const BigNat& b, size_t count) {
  BigNat difference(count);
  uint64_t borrow = 0;
  for (size_t i = 0; i < count; i++) {
    Wide value = Wide(limbOf(a, i)) - limbOf(b, i) - borrow;
    difference[i] = uint64_t(value);
    // A negative result wraps and fills the upper half with ones, so its lowest bit is the borrow:
    // 0 - 1 leaves 2^64 - 1 and borrows 1.
    borrow = uint64_t(value >> limbBits) & 1;
  }
  return difference;
}

BigNat bigMultiply(const BigNat& a, const BigNat& b) {
  BigNat product(a.size() + b.size());
  for (size_t i = 0; i < a.size(); i++) {
    uint64_t carry = 0;
    for (size_t j = 0; j < b.size(); j++) {
      // This cannot overflow: (2^64 - 1)² + 2·(2^64 - 1) is exactly 2^128 - 1.
      Wide value = Wide(a[i]) * b[j] + product[i + j] + carry;
      product[i + j] = uint64_t(value);
      carry = uint64_t(value >> limbBits);
    }
    // Earlier rows ended one limb lower, so there is nothing here to add to.
    product[i + b.size()] = carry;
  }
  return product;
}

BigNat bigModulo(const BigNat& a, const BigNat& modulus) {
  // The extra limb takes the bit that doubling may push out. The rest stays below the modulus, so
  // one subtraction per bit is enough: 13 modulo 7 runs through 1, 3, 6 and 13 - 7 = 6.
  size_t count = modulus.size() + 1;
  BigNat rest(count);
  for (size_t i = bigBitLength(a); i-- > 0;) {
    rest = bigAdd(rest, rest, count);
    if (bigBit(a, i)) rest[0] |= 1;
    if (bigCompare(rest, modulus) >= 0) rest = bigSubtract(rest, modulus, count);
  }
  rest.pop_back();
  return rest;
}

uint32_t bigModuloSmall(const BigNat& a, uint32_t modulus) {
  uint64_t rest = 0;
  for (size_t i = a.size(); i-- > 0;) {
    // The rest is below 2^32, so it fits in 64 bits together with half a limb. The modulus must
    // not be 0.
    rest = (rest << 32 | a[i] >> 32) % modulus;
    rest = (rest << 32 | uint32_t(a[i])) % modulus;
  }
  return uint32_t(rest);
}

MontgomeryContext::MontgomeryContext(const BigNat& odd) : modulus(odd) {
  check(!modulus.empty() && (modulus[0] & 1) != 0, "the modulus is odd");
  uint64_t inverse = 1;  // each step doubles the number of low bits that are right
  // For an odd modulus the starting value is right in one bit, so six steps reach 64.
  for (int step = 0; step < 6; step++) inverse *= 2 - inverse * modulus[0];
  negativeInverse = -inverse;
  BigNat square(2 * modulus.size() + 1);
  square.back() = 1;
  squaredRadix = bigModulo(square, modulus);
  // This multiplies with the fields set above, so it has to come after them.
  one = toMontgomery(*this, {1});
  minusOne = bigSubtract(modulus, one, modulus.size());
}

BigNat multiplyModulo(const MontgomeryContext& context, const BigNat& a, const BigNat& b) {
  const BigNat& modulus = context.modulus;
  size_t count = modulus.size();
  BigNat total(count + 2);
  for (size_t i = 0; i < count; i++) {
    uint64_t carry = 0;
    for (size_t j = 0; j < count; j++) {
      Wide value = Wide(a[i]) * b[j] + total[j] + carry;
      total[j] = uint64_t(value);
      carry = uint64_t(value >> limbBits);
    }
    Wide top = Wide(total[count]) + carry;
    total[count] = uint64_t(top);
    total[count + 1] = uint64_t(top >> limbBits);

    // The factor makes the lowest limb of total + factor·modulus zero. Only its carry is kept, and
    // the loop below stores each limb one place lower, which divides by 2^64.
    uint64_t factor = total[0] * context.negativeInverse;
    carry = uint64_t((Wide(factor) * modulus[0] + total[0]) >> limbBits);
    for (size_t j = 1; j < count; j++) {
      Wide value = Wide(factor) * modulus[j] + total[j] + carry;
      total[j - 1] = uint64_t(value);
      carry = uint64_t(value >> limbBits);
    }
    top = Wide(total[count]) + carry;
    total[count - 1] = uint64_t(top);
    total[count] = total[count + 1] + uint64_t(top >> limbBits);
  }
  total.pop_back();
  // With both operands below the modulus the total is below twice the modulus, so one subtraction
  // is enough.
  if (bigCompare(total, modulus) >= 0) return bigSubtract(total, modulus, count);
  total.pop_back();
  return total;
}

BigNat toMontgomery(const MontgomeryContext& context, const BigNat& number) {
  BigNat padded = number;
  padded.resize(context.modulus.size());
  return multiplyModulo(context, padded, context.squaredRadix);
}

BigNat fromMontgomery(const MontgomeryContext& context, const BigNat& number) {
  BigNat one(context.modulus.size());
  one[0] = 1;
  // Multiplying by a plain 1 leaves just the division by R, which turns x·R into x.
  return multiplyModulo(context, number, one);
}

BigNat addModulo(const MontgomeryContext& context, const BigNat& a, const BigNat& b) {
  size_t count = context.modulus.size();
  BigNat sum = bigAdd(a, b, count + 1);
  if (bigCompare(sum, context.modulus) >= 0) return bigSubtract(sum, context.modulus, count);
  sum.pop_back();
  return sum;
}

BigNat subtractModulo(const MontgomeryContext& context, const BigNat& a, const BigNat& b) {
  size_t count = context.modulus.size();
  BigNat difference = bigSubtract(a, b, count);
  // If a < b the difference has wrapped, and adding the modulus wraps it back: modulo 7, 2 - 5
  // becomes -3 + 7 = 4.
  return bigCompare(a, b) >= 0 ? difference : bigAdd(difference, context.modulus, count);
}

BigNat powerModulo(const MontgomeryContext& context, const BigNat& base, const BigNat& exponent) {
  BigNat power = context.one;
  // Squares for each bit from the top and multiplies where it is set: exponent 5 goes through x,
  // x² and x⁴·x. Exponent 0 returns one.
  for (size_t i = bigBitLength(exponent); i-- > 0;) {
    power = multiplyModulo(context, power, power);
    if (bigBit(exponent, i)) power = multiplyModulo(context, power, base);
  }
  return power;
}

BigNat invertModulo(const MontgomeryContext& context, const BigNat& number) {
  // By Fermat's little theorem, number^(p - 2) is the inverse modulo a prime p. Zero has none and
  // yields zero.
  return powerModulo(context, number, bigSubtract(context.modulus, {2}, context.modulus.size()));
}

}  // namespace rung
