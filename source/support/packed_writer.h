#pragma once

#include <algorithm>

#include "support/bytes.h"

namespace rung {

// Small numbers of either sign take few bytes.
constexpr uint64_t foldSign(int64_t value) { return uint64_t(value) << 1 ^ uint64_t(value >> 63); }
constexpr int64_t unfoldSign(uint64_t value) { return int64_t(value >> 1 ^ (0 - (value & 1))); }

/// Writes what `ByteReader` reads, for long lists of small numbers: it asks for room once for each
/// number, not for each byte.
struct PackedWriter {
  Bytes bytes{};  // longer than what is written
  size_t length = 0;

  uint8_t* makeRoom(size_t size) {
    if (bytes.size() - length < size) bytes.resize((length + size) * 2);
    return bytes.data() + length;
  }
  void writeU8(uint8_t value) {
    *makeRoom(1) = value;
    length++;
  }
  void writeUnsignedLeb(uint64_t value) {
    constexpr size_t longestNumber = 10;
    uint8_t* place = makeRoom(longestNumber);
    for (; value >= 0x80; value >>= 7) *place++ = uint8_t(value | 0x80);
    *place++ = uint8_t(value);
    length = size_t(place - bytes.data());
  }
  void writeRaw(std::span<const uint8_t> raw) {
    std::ranges::copy(raw, makeRoom(raw.size()));
    length += raw.size();
  }
  std::span<const uint8_t> written() const { return std::span(bytes).first(length); }
};

}  // namespace rung
