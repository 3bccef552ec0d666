#pragma once

#include <vector>

#include "liropt/passes.h"

// Stack slots whose addresses nobody else gets to know. Most of them hold value records that are
// too large to become values.
namespace rung {

/// Of an address: the slot that it lies in, and the distance from its start.
struct SlotPlace {
  int32_t slot = -1;
  int64_t offset = 0;
  bool isFixed = true;  // the distance is known

  bool isStart() const { return isFixed && offset == 0; }
};

struct TrackedSlot {
  Id<LirNode> node{};
  int64_t size = 0;
  bool escapes = false;
};

/// The slots of the current function. It uses the marks of nodes until `forgetSlots`.
struct SlotState {
  LirOptimizer& optimizer;
  std::vector<TrackedSlot> slots{};
  std::vector<SlotPlace> places{{}};  // by the mark of a node; the first is that of all others
  int32_t firstMark = 0;
  std::vector<Id<LirNode>> path{};  // work space

  const SlotPlace& placeOf(Id<LirNode> value);
  /// The slot that the address lies in when nobody else knows it; none otherwise.
  TrackedSlot* find(Id<LirNode> address);
  /// The same for the address of a whole slot of this size.
  TrackedSlot* findWhole(Id<LirNode> address, int64_t size);
  int numberOf(const TrackedSlot* slot) const { return int(slot - slots.data()); }
};

void findSlots(SlotState& state);
void findEscapes(SlotState& state);
void forgetSlots(SlotState& state);
/// How many nodes write to each slot.
std::vector<int> countWrites(SlotState& state);

/// One bit for each slot.
struct SlotSet {
  std::vector<uint64_t> words;

  bool contains(int slot) const { return words[size_t(slot) / 64] >> (slot % 64) & 1; }
  void add(int slot) { words[size_t(slot) / 64] |= uint64_t(1) << (slot % 64); }
  void remove(int slot) { words[size_t(slot) / 64] &= ~(uint64_t(1) << (slot % 64)); }
};

/// Which slots are read before they are written as a whole. Needs an up-to-date block graph.
struct LiveSlots {
  std::vector<int> order{};  // of the blocks
  std::vector<SlotSet> atStart{};

  SlotSet atEnd(const LirOptimizer& optimizer, int block) const;
};

/// Whether the function is small enough for that.
bool canFindLiveSlots(const SlotState& state);
LiveSlots findLiveSlots(SlotState& state);
/// Takes the node into account in the slots that are read behind it. True when it only writes to
/// one that is not.
bool stepBack(SlotState& state, Id<LirNode> id, SlotSet& live);

/// Whether the node may write to memory that is no stack slot of this function.
bool writesElsewhere(SlotState& state, Id<LirNode> id);

/// Calls `visit` with the number and value of each argument.
template <typename Visit>
void forEachArgument(const LirOptimizer& optimizer, Id<LirNode> call, Visit visit) {
  std::span<const Id<LirNode>> arguments = lirOperands(optimizer.module, nodeAt(optimizer, call));
  for (size_t i = 0; i < arguments.size(); i++) visit(i, arguments[i]);
}

}  // namespace rung
