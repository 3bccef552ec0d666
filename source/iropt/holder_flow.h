#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// What one block does with the reference of a candidate.
struct HolderBlock {
  int32_t mark = 0;  // of the last candidate that reached it with a reference
  Id<IrLocal> entered{};
  Id<IrLocal> left{};
  bool isNeeded = false;  // at its start: the value is read later
  size_t first = 0;       // its part of `HolderFlow::nodes`
  size_t end = 0;
};

/// The way of a new reference through the function: who holds it, and where it goes.
struct HolderFlow {
  std::vector<HolderBlock> blocks{};
  std::vector<int32_t> reached{};  // blocks that a holder reaches
  std::vector<int32_t> reachMarks{};

  struct Node {
    Id<IrNode> id{};
    bool readsValue = false;
    bool isEnd = false;  // releases the reference or hands it to a map
  };
  std::vector<Node> nodes{};  // that run while somebody holds it

  std::vector<Id<IrNode>> range{};  // during which the value has to stay as it is
  std::vector<Id<IrNode>> ends{};
  /// Blocks that come with a reference of their own where the candidate's has been released on
  /// all other ways, and the local that holds it.
  Map<int32_t, Id<IrLocal>> merges{};

  int64_t stepsLeft = 0;
};

/// Follows the reference that the candidate makes. False when it may leave the function, or when
/// the ways of the function do not agree about it. `isPlain`: nobody can tell when the value ends.
bool followHolder(ReferenceState& state, HolderFlow& flow, Id<IrNode> candidate, bool isPlain);

/// No way from behind the node uses the local before it is written again. With `mayRelease` a
/// release is no use.
bool isUnusedAfter(const ReferenceState& state, HolderFlow& flow, Id<IrNode> node,
                   Id<IrLocal> local, bool mayRelease);

}  // namespace rung
