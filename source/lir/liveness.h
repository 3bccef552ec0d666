#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "lir/control_flow.h"

namespace rung {

/// Which of a batch of up to 64 values live in a block, a bit for each.
struct LiveBits {
  uint64_t defined = 0;  // the block writes them
  uint64_t in = 0;       // live where it starts
  uint64_t out = 0;      // live where it ends
};

constexpr size_t livenessBatch = 64;

/// Finds where values live. For each batch `beginBatch` comes first, then the caller marks through
/// `liveBitsAt` where its values are written and read: `defined`, `in` of blocks that read before
/// they write, and `out` of those that read at their end. `spreadLiveness` finds the rest. It only
/// looks at blocks where something lives.
struct Liveness {
  /// `reached` holds the blocks that can be reached, in reverse post-order.
  Liveness(const BlockEdges& predecessors, std::vector<int> reached);

  std::vector<int> order;   // all blocks
  std::vector<int> places;  // of the blocks in `order`
  // By place, so that large functions are read from one end to the other:
  std::vector<LiveBits> bits;
  std::vector<int> edges;     // places of the blocks before
  std::vector<int> edgeEnds;  // in `edges`
  // A bit for each:
  std::vector<uint64_t> touched;  // block with bits
  std::vector<uint64_t> waiting;  // place whose predecessors are to learn what lives there
};

void beginBatch(Liveness& live);
LiveBits& liveBitsAt(Liveness& live, int block);
void spreadLiveness(Liveness& live);

inline const LiveBits& liveBitsOf(const Liveness& live, int block) {
  return live.bits[size_t(live.places[size_t(block)])];
}

/// Calls `visit` with each block where something lives or is written, in ascending order.
template <typename Visit>
void forEachLiveBlock(const Liveness& live, const Visit& visit) {
  for (size_t i = 0; i < live.touched.size(); i++) {
    for (uint64_t word = live.touched[i]; word != 0; word &= word - 1) {
      visit(int(i * 64) + std::countr_zero(word));
    }
  }
}

}  // namespace rung
