#include "lir/liveness.h"

#include <algorithm>
#include <utility>

namespace rung {

Liveness::Liveness(const BlockEdges& edges, std::vector<int> reached)
    : predecessors(edges),
      order(std::move(reached)),
      places(edges.size(), -1),
      bits(edges.size()),
      touched((edges.size() + 63) / 64),
      waiting(touched.size()) {
  for (size_t i = 0; i < order.size(); i++) places[size_t(order[i])] = int(i);
  for (size_t block = 0; block < places.size(); block++) {
    if (places[block] >= 0) continue;
    places[block] = int(order.size());
    order.push_back(int(block));
  }
}

void beginBatch(Liveness& live) {
  forEachLiveBlock(live, [&live](int block) { live.bits[size_t(block)] = {}; });
  std::ranges::fill(live.touched, 0);
}

LiveBits& liveBitsAt(Liveness& live, int block) {
  auto number = size_t(block);
  auto place = size_t(live.places[number]);
  live.touched[number / 64] |= uint64_t(1) << number % 64;
  live.waiting[place / 64] |= uint64_t(1) << place % 64;
  return live.bits[number];
}

void spreadLiveness(Liveness& live) {
  // From the end of the function to its start. Loops lead back towards the end.
  for (size_t word = live.waiting.size(); word-- > 0;) {
    while (live.waiting[word] != 0) {
      size_t last = size_t(std::bit_width(live.waiting[word])) - 1;
      live.waiting[word] ^= uint64_t(1) << last;
      auto block = size_t(live.order[word * 64 + last]);
      LiveBits& bits = live.bits[block];
      bits.in |= bits.out & ~bits.defined;
      for (int predecessor : live.predecessors[block]) {
        if ((bits.in & ~live.bits[size_t(predecessor)].out) == 0) continue;
        liveBitsAt(live, predecessor).out |= bits.in;
        word = std::max(word, size_t(live.places[size_t(predecessor)]) / 64);
      }
    }
  }
}

}  // namespace rung
