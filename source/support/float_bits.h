#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

namespace rung {

/// The bits of a float. Every NaN has the same ones.
inline uint64_t encodeFloat32Bits(float value) {
  return std::isnan(value) ? 0x7fc00000 : std::bit_cast<uint32_t>(value);
}
inline uint64_t encodeFloat64Bits(double value) {
  return std::isnan(value) ? 0x7ff8000000000000 : std::bit_cast<uint64_t>(value);
}

}  // namespace rung
