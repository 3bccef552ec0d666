/*
 * Computes HMAC over SHA-256 and builds on it a deterministic generator whose output follows from
 * `seed` and `addition`: the constructor works both into `key_` and `value_`, and `generate` moves
 * these on.
 */
#include "package/hmac_drbg.h"

#include <utility>

namespace rung {
namespace {

constexpr size_t blockSize = 64;

Sha256Digest hashPadded(std::span<const uint8_t> key, uint8_t pad,
                        std::span<const uint8_t> message) {
  Bytes bytes(blockSize, pad);
  for (size_t i = 0; i < key.size(); i++) bytes[i] ^= key[i];
  bytes.insert(bytes.end(), message.begin(), message.end());
  return computeSha256(bytes);
}

}  // namespace

Sha256Digest hmacSha256(std::span<const uint8_t> key, std::span<const uint8_t> message) {
  // A longer key would make `hashPadded` write past its block.
  check(key.size() <= blockSize, "the key fits into a block");
  return hashPadded(key, 0x5c, hashPadded(key, 0x36, message));
}

HmacDrbg::HmacDrbg(std::span<const uint8_t> seed, std::span<const uint8_t> addition) {
  value_.fill(1);
  for (uint8_t round : {0, 1}) {
    Bytes provided{round};
    provided.insert(provided.end(), seed.begin(), seed.end());
    provided.insert(provided.end(), addition.begin(), addition.end());
    update(provided);
  }
}

Sha256Digest HmacDrbg::generate() {
  // The constructor has just updated the state, so only later calls do it first.
  if (!std::exchange(isFresh_, false)) update(Bytes{0});
  return value_ = hmacSha256(key_, value_);
}

void HmacDrbg::update(std::span<const uint8_t> provided) {
  Bytes message(value_.begin(), value_.end());
  message.insert(message.end(), provided.begin(), provided.end());
  // The new key must come first, as the new value is computed with it.
  key_ = hmacSha256(key_, message);
  value_ = hmacSha256(key_, value_);
}

}  // namespace rung
