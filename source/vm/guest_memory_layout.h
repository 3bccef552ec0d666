#pragma once

#include <cstdint>

namespace rung {

constexpr uint64_t scratchBytes = 4096;
constexpr uint64_t mainStackBytes = uint64_t(8) << 20;
constexpr uint64_t heapStep = uint64_t(1) << 20;  // by which the heap grows
/// The host takes memory in larger steps, for which it can use large pages.
constexpr uint64_t commitStep = uint64_t(32) << 20;

/// Memory behind the accessible end. An instruction reaches any slot of a frame, up to 64 KiB above
/// a frame that begins at the very end, without a check.
constexpr uint64_t slackBytes = 0x11000;

constexpr uint64_t roundUp(uint64_t value, uint64_t alignment) {
  return (value + alignment - 1) / alignment * alignment;
}

}  // namespace rung
