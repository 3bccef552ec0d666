/*
 * Solves liveness backwards for a batch of values at once, a bit for each. Blocks are handled by
 * their place in `order`, and a bit set of places is the list of work. Marking a block puts it on
 * that list; spreading takes the last place first and passes what lives at its start to its
 * predecessors until nothing changes.
 */
#include "lir/liveness.h"

#include <algorithm>
#include <utility>

namespace rung {

Liveness::Liveness(const BlockEdges& predecessors, std::vector<int> reached)
    : order(std::move(reached)),
      places(predecessors.size(), -1),
      bits(predecessors.size()),
      touched((predecessors.size() + 63) / 64),
      waiting(touched.size()) {
  for (size_t i = 0; i < order.size(); i++) places[size_t(order[i])] = int(i);
  // Blocks that cannot be reached go to the end, so that each block has a place.
  for (size_t block = 0; block < places.size(); block++) {
    if (places[block] >= 0) continue;
    places[block] = int(order.size());
    order.push_back(int(block));
  }
  for (int block : order) {
    for (int before : predecessors[size_t(block)]) edges.push_back(places[size_t(before)]);
    edgeEnds.push_back(int(edges.size()));
  }
}

void beginBatch(Liveness& live) {
  forEachLiveBlock(live, [&](int block) { live.bits[size_t(live.places[size_t(block)])] = {}; });
  std::ranges::fill(live.touched, 0);
}

LiveBits& liveBitsAt(Liveness& live, int block) {
  auto place = size_t(live.places[size_t(block)]);
  live.waiting[place / 64] |= uint64_t(1) << place % 64;
  return live.bits[place];
}

void spreadLiveness(Liveness& live) {
  // From the end of the function to its start. Loops lead back towards the end.
  for (size_t word = live.waiting.size(); word-- > 0;) {
    while (live.waiting[word] != 0) {
      // The highest bit is the last place: bits 0 and 5 of word 1 give 64 + 6 - 1 = 69.
      size_t place = word * 64 + size_t(std::bit_width(live.waiting[word])) - 1;
      live.waiting[word] ^= uint64_t(1) << place % 64;
      auto block = size_t(live.order[place]);
      live.touched[block / 64] |= uint64_t(1) << block % 64;
      LiveBits& bits = live.bits[place];
      bits.in |= bits.out & ~bits.defined;
      int edge = place == 0 ? 0 : live.edgeEnds[place - 1];
      for (; edge < live.edgeEnds[place]; edge++) {
        auto before = size_t(live.edges[size_t(edge)]);
        if ((bits.in & ~live.bits[before].out) == 0) continue;
        live.bits[before].out |= bits.in;
        live.waiting[before / 64] |= uint64_t(1) << before % 64;
        // A predecessor in a later word, as in a loop, takes the search back up there; it then
        // comes down again.
        word = std::max(word, before / 64);
      }
    }
  }
}

}  // namespace rung
