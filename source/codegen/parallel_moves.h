#pragma once

#include <algorithm>
#include <vector>

namespace rung {

/// Between two places, which are numbers.
template <typename Place>
struct ParallelMove {
  Place to{};
  Place from{};
};

/// Calls `emit` with moves that together have the effect of all at once: none reads what another
/// has written. `spare` may be changed; no move reads or writes it.
template <typename Place, typename Emit>
void emitInOrder(std::vector<ParallelMove<Place>> moves, Place spare, const Emit& emit) {
  using Move = ParallelMove<Place>;
  std::erase_if(moves, [](const Move& move) { return move.to == move.from; });
  while (!moves.empty()) {
    auto next = std::find_if(moves.begin(), moves.end(), [&moves](const Move& move) {
      return std::none_of(moves.begin(), moves.end(),
                          [&move](const Move& other) { return other.from == move.to; });
    });
    if (next != moves.end()) {
      emit(*next);
      moves.erase(next);
      continue;
    }
    // Only cycles are left: one value steps aside.
    Place blocked = moves[0].to;
    emit(Move{spare, blocked});
    for (Move& move : moves) {
      if (move.from == blocked) move.from = spare;
    }
  }
}

}  // namespace rung
