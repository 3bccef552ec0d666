#pragma once

#include <vector>

#include "support/bytes.h"

namespace rung {

/// A number of any size: limbs of 64 bits, the least significant first. Leading zeros are allowed.
using BigNat = std::vector<uint64_t>;

/// Big-endian bytes as a number of `count` limbs, or of as many as the bytes take.
BigNat bigFromBytes(std::span<const uint8_t> bytes, size_t count = 0);
/// Exactly `length` big-endian bytes; higher ones are dropped.
Bytes bigToBytes(const BigNat& number, size_t length);
Bytes bigToBytes(const BigNat& number);  // as many as it takes, at least one

int bigCompare(const BigNat& a, const BigNat& b);  // -1, 0 or 1
bool bigIsZero(const BigNat& number);
bool bigBit(const BigNat& number, size_t index);
size_t bigBitLength(const BigNat& number);

/// Sum and difference modulo 2^(64·count).
BigNat bigAdd(const BigNat& a, const BigNat& b, size_t count);
BigNat bigSubtract(const BigNat& a, const BigNat& b, size_t count);
BigNat bigMultiply(const BigNat& a, const BigNat& b);
BigNat bigModulo(const BigNat& a, const BigNat& modulus);  // as many limbs as the modulus
uint32_t bigModuloSmall(const BigNat& a, uint32_t modulus);

/// Arithmetic modulo an odd number of L limbs. Operands and results have exactly L limbs, lie below
/// the modulus and stand for x as x·R with R = 2^(64·L).
struct MontgomeryContext {
  BigNat modulus;
  uint64_t negativeInverse = 0;  // -1 / modulus, modulo 2^64
  BigNat squaredRadix;           // R² modulo the modulus
  BigNat one, minusOne;

  explicit MontgomeryContext(const BigNat& odd);
};

BigNat toMontgomery(const MontgomeryContext& context, const BigNat& number);
BigNat fromMontgomery(const MontgomeryContext& context, const BigNat& number);
BigNat multiplyModulo(const MontgomeryContext& context, const BigNat& a, const BigNat& b);
BigNat addModulo(const MontgomeryContext& context, const BigNat& a, const BigNat& b);
BigNat subtractModulo(const MontgomeryContext& context, const BigNat& a, const BigNat& b);
/// The exponent is a plain number.
BigNat powerModulo(const MontgomeryContext& context, const BigNat& base, const BigNat& exponent);
/// 1 / number; the modulus must be a prime.
BigNat invertModulo(const MontgomeryContext& context, const BigNat& number);

}  // namespace rung
