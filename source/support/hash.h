#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace rung {

/// Start value for `hashFnv1a`.
constexpr uint64_t hashOffsetBasis = 0xcbf29ce484222325;

/// Continues the 64-bit FNV-1a hash `running` over the bytes of `text`. Its values reach files.
constexpr uint64_t hashFnv1a(uint64_t running, std::string_view text) {
  for (char c : text) running = (running ^ uint8_t(c)) * 0x100000001b3;
  return running;
}

/// `hashFnv1a` of several texts at once. Each step of a hash waits for the one before it, so that
/// four together take hardly longer than one.
inline std::array<uint64_t, 4> hashFnv1aOfFour(const std::array<std::string_view, 4>& texts) {
  std::array<uint64_t, 4> hashes;
  hashes.fill(hashOffsetBasis);
  size_t common = texts[0].size();
  for (std::string_view text : texts) common = text.size() < common ? text.size() : common;
  for (size_t at = 0; at < common; at++) {
    for (size_t i = 0; i < 4; i++) {
      hashes[i] = (hashes[i] ^ uint8_t(texts[i][at])) * 0x100000001b3;
    }
  }
  for (size_t i = 0; i < 4; i++) hashes[i] = hashFnv1a(hashes[i], texts[i].substr(common));
  return hashes;
}

/// The same over the eight bytes of a number, least significant first.
constexpr uint64_t hashNumber(uint64_t running, uint64_t number) {
  for (int i = 0; i < 8; i++, number >>= 8) {
    running = (running ^ (number & 0xff)) * 0x100000001b3;
  }
  return running;
}

using Sha256Digest = std::array<uint8_t, 32>;

/// SHA-256 of FIPS 180-4.
Sha256Digest computeSha256(std::span<const uint8_t> bytes);

/// Spreads the bits of a number over the whole word, for hash tables in memory only.
constexpr uint64_t mixBits(uint64_t value) {
  value = (value ^ (value >> 32)) * 0x9e3779b97f4a7c15;
  return value ^ (value >> 32);
}

/// A quick hash of a text, for hash tables in memory only.
inline uint64_t hashBytes(std::string_view text) {
  uint64_t hash = text.size();
  for (; text.size() >= 8; text.remove_prefix(8)) {
    uint64_t part;
    std::memcpy(&part, text.data(), 8);
    hash = mixBits(hash ^ part);
  }
  uint64_t part = 0;
  if (!text.empty()) std::memcpy(&part, text.data(), text.size());
  return mixBits(hash ^ part);
}

}  // namespace rung
