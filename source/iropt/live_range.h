#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// The nodes that run while one of some locals of the current function holds what is read later.
struct LiveRange {
  static constexpr size_t mostLocals = 64;

  std::vector<Id<IrLocal>> locals{};
  bool ignoresReleases = false;  // a release is no use
  std::vector<Id<IrNode>> nodes{};
  bool readsZero = false;  // a local is read where it has no value yet, or no more
};

/// Adds what is reached through the locals. False when there is too much.
bool addDerivedLocals(const ReferenceState& state, std::vector<Id<IrLocal>>& locals);
/// Fills in the rest for `locals`. False when the search takes too long.
bool findLiveRange(const ReferenceState& state, HolderFlow& flow, LiveRange& range);

}  // namespace rung
