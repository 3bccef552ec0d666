#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "support/bytes.h"

namespace rung {

/// Bits go out least significant first.
struct DeflateBitWriter {
  Bytes bytes;
  uint64_t buffer = 0;
  int count = 0;  // bits in the buffer, 0 to 7 between calls

  void writeBits(uint64_t value, int width) {
    buffer |= value << count;
    for (count += width; count >= 8; count -= 8) {
      bytes.push_back(uint8_t(buffer));
      buffer >>= 8;
    }
  }
  void alignToByte() {
    if (count > 0) writeBits(0, 8 - count);
  }
};

/// The code of each symbol, reversed so that it can be written least significant bit first.
struct HuffmanCodeSet {
  std::vector<uint8_t> lengths;  // 0: the symbol does not occur
  std::vector<uint16_t> codes;

  void write(DeflateBitWriter& out, int symbol) const {
    out.writeBits(codes[size_t(symbol)], lengths[size_t(symbol)]);
  }
};

/// The lengths of an optimal code whose codes have at most `longest` bits.
std::vector<uint8_t> buildHuffmanLengths(std::span<const int64_t> frequencies, int longest);
HuffmanCodeSet buildCanonicalCodes(std::vector<uint8_t> lengths);

}  // namespace rung
