#pragma once

#include <optional>

#include "package/big_numbers.h"
#include "support/hash.h"

namespace rung {

/// Keys and signatures on the curve P-256 of FIPS 186-4.
constexpr size_t p256Size = 32;  // bytes of a coordinate and of a private key

/// The private key that the bytes hold; none unless it lies between 0 and the order of the group.
std::optional<BigNat> p256PrivateScalar(std::span<const uint8_t> bytes);

/// The public key as a point without compression: 4, x, y.
Bytes encodeEcPublicKey(const BigNat& privateScalar);

struct EcdsaSignature {
  Bytes r, s;  // `p256Size` bytes each
};

/// Key and digest determine the signature (RFC 6979).
EcdsaSignature signEcdsaP256(const BigNat& privateScalar, const Sha256Digest& digest);

}  // namespace rung
