#pragma once

#include "support/bytes.h"
#include "support/hash.h"

namespace rung {

/// HMAC with SHA-256 of RFC 2104. The key has at most 64 bytes.
Sha256Digest hmacSha256(std::span<const uint8_t> key, std::span<const uint8_t> message);

/// Random-looking numbers that a seed determines: HMAC_DRBG of NIST SP 800-90A with one block for
/// each call. For an ECDSA signer these are the candidates of RFC 6979.
class HmacDrbg {
 public:
  HmacDrbg(std::span<const uint8_t> seed, std::span<const uint8_t> addition);
  Sha256Digest generate();

 private:
  void update(std::span<const uint8_t> provided);

  Sha256Digest key_{}, value_{};
  bool isFresh_ = true;
};

}  // namespace rung
