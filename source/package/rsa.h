#pragma once

#include <array>

#include "package/big_numbers.h"

namespace rung {

/// The numbers of a key, in the order in which a key file has them.
enum class RsaPart : uint8_t {
  Modulus,
  PublicExponent,
  PrivateExponent,
  FirstPrime,
  SecondPrime,
  FirstExponent,   // the private exponent modulo the first prime less 1
  SecondExponent,  // the same for the second prime
  Coefficient,     // 1 / the second prime, modulo the first
  Last = Coefficient,
};
using RsaParts = std::array<Bytes, size_t(RsaPart::Last) + 1>;  // big-endian

inline const Bytes& partOf(const RsaParts& parts, RsaPart part) { return parts[size_t(part)]; }

/// The seed determines the key. `bits`: of the modulus, a multiple of 512.
RsaParts generateRsaKey(std::span<const uint8_t> seed, size_t bits);

/// Whether the numbers can be calculated with, whatever a damaged file holds.
bool isUsableRsaKey(const RsaParts& parts);

/// RSASSA-PKCS1-v1_5 with SHA-256: as many bytes as the modulus.
Bytes signRsaPkcs1(const RsaParts& parts, std::span<const uint8_t> message);
bool verifyRsaPkcs1(const RsaParts& parts, std::span<const uint8_t> message,
                    std::span<const uint8_t> signature);

}  // namespace rung
