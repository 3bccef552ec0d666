/*
 * Merges pairs of slots when one is copied whole to the other, and drops fills whose bytes are all
 * overwritten. joinSlots works in rounds: copies suggest the pairs, a backward walk with the live
 * slots rules out those whose contents would clash, and the rest lose their copies and share the
 * lower-numbered slot. Each round starts from a new SlotState, because a join changes which slots
 * there are. dropOverwrittenFills follows bytes within one block at a time and so needs no live
 * slots. In both, findSlots and findEscapes run before an address is looked up.
 */
#include <algorithm>

#include "liropt/passes.h"
#include "liropt/tracked_slots.h"

// A record or an array that a function makes in one place and copies to another needs only one of
// them, unless something is kept in both at once.
namespace rung {
namespace {

constexpr int maximumRounds = 8;  // each reads the whole function
constexpr size_t maximumPairs = 64;
constexpr int64_t maximumValueSize = 128;  // smaller slots may become values
constexpr int64_t maximumFilledBytes = 1024;  // of a slot that is filled and then written

struct SlotPair {
  int first = 0;  // in the entry block
  int second = 0;
  bool isApart = true;  // never needed at once

  bool has(int slot) const { return slot == first || slot == second; }
};

/// The slots when the node copies all of one, which is larger than `smaller`, to the other.
SlotPair copiedPair(SlotState& state, Id<LirNode> id, int64_t smaller) {
  const LirNode& node = nodeAt(state.optimizer, id);
  // What is no whole copy gives 0 and 0. This matches no listed pair, since findPairs takes only
  // those with two different slots.
  if (node.kind != LirOpKind::Copy) return {};
  const TrackedSlot* to = state.findWhole(node.a, node.immediate);
  const TrackedSlot* from = state.findWhole(node.b, node.immediate);
  if (to == nullptr || from == nullptr || node.immediate <= smaller) return {};
  // Sorting makes a copy and its reverse the same pair. The braces choose the minmax that returns
  // values; the one for two arguments returns references, which may outlive what they refer to.
  auto [first, second] = std::minmax({state.numberOf(to), state.numberOf(from)});
  return {first, second};
}

std::vector<SlotPair> findPairs(SlotState& state, int64_t smaller) {
  std::vector<SlotPair> pairs;
  forEachNode(state.optimizer, [&](Id<LirNode> id) {
    SlotPair pair = copiedPair(state, id, smaller);
    bool isKnown = std::ranges::any_of(pairs, [&](const SlotPair& other) {
      return other.first == pair.first && other.second == pair.second;
    });
    // The limit bounds the work of findConflicts, which checks each pair at each node. A pair left
    // out here can still be found in a later round.
    if (pair.first != pair.second && !isKnown && pairs.size() < maximumPairs) pairs.push_back(pair);
  });
  return pairs;
}

/// What a node does with slots.
struct SlotUses {
  std::vector<int> used{};
  std::vector<int> written{};
};

SlotUses usesOf(SlotState& state, Id<LirNode> id) {
  const LirNode& node = nodeAt(state.optimizer, id);
  SlotUses uses;
  auto use = [&](Id<LirNode> address, bool isWritten) {
    const TrackedSlot* slot = state.find(address);
    if (slot == nullptr) return;
    uses.used.push_back(state.numberOf(slot));
    if (isWritten) uses.written.push_back(state.numberOf(slot));
  };
  switch (node.kind) {
    case LirOpKind::Store: use(node.b, true); break;
    case LirOpKind::Fill: use(node.a, true); break;
    case LirOpKind::Copy:
    // Comparing the addresses of two slots would give another result once they are one, so this
    // counts as a use of both.
    case LirOpKind::IntCompare:
      use(node.a, node.kind == LirOpKind::Copy);
      use(node.b, false);
      break;
    case LirOpKind::Call:
      forEachArgument(state.optimizer, id, [&](size_t i, Id<LirNode> argument) {
        use(argument, !argumentFacts(state.optimizer, id, i).isOnlyRead);
      });
      break;
    // Loads need no entry: reading a single slot cannot spoil the other one of a pair.
    default: break;
  }
  return uses;
}

// Walks each block backwards, so that at a node `live` holds the slots still needed after it. A
// pair stays apart only if no node writes one slot while the other is live.
void findConflicts(SlotState& state, std::vector<SlotPair>& pairs) {
  LiveSlots liveSlots = findLiveSlots(state);
  auto has = [](const std::vector<int>& slots, int slot) {
    return std::ranges::find(slots, slot) != slots.end();
  };
  for (int block : liveSlots.order) {
    SlotSet live = liveSlots.atEnd(state.optimizer, block);
    const std::vector<Id<LirNode>>& nodes = nodesAt(state.optimizer, block);
    for (size_t at = nodes.size(); at > 0; at--) {
      SlotUses uses = usesOf(state, nodes[at - 1]);
      SlotPair copied = copiedPair(state, nodes[at - 1], 0);
      for (SlotPair& pair : pairs) {
        // The copy between the two is no conflict, as both hold the same afterwards. Storing to
        // one of them later, while the other is still live, is.
        if (uses.used.empty() || (pair.first == copied.first && pair.second == copied.second)) {
          continue;
        }
        auto disturbs = [&](int slot, int other) {
          return has(uses.written, slot) && live.contains(other);
        };
        // A node that gets both, such as a call or a copy of only a part, needs two separate
        // places even if neither is live afterwards.
        bool needsBoth = has(uses.used, pair.first) && has(uses.used, pair.second);
        if (needsBoth || disturbs(pair.first, pair.second) || disturbs(pair.second, pair.first)) {
          pair.isApart = false;
        }
      }
      stepBack(state, nodes[at - 1], live);
    }
  }
}

/// Joins pairs that have no slot in common.
bool joinPairs(SlotState& state, const std::vector<SlotPair>& pairs) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<SlotPair> joined;
  // Conflicts were checked for two slots at a time: if 1 and 2 can be joined, and 2 and 3, nothing
  // is known yet about 1 and 3. The second pair has to wait for the next round.
  for (const SlotPair& pair : pairs) {
    if (pair.isApart && std::ranges::none_of(joined, [&](const SlotPair& other) {
          return other.has(pair.first) || other.has(pair.second);
        })) {
      joined.push_back(pair);
    }
  }
  if (joined.empty()) return false;
  // The copies have to go while both slots can still be told apart; after the replacement they
  // would copy a slot onto itself.
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::erase_if(nodesOf(optimizer, block), [&](Id<LirNode> id) {
      SlotPair copied = copiedPair(state, id, 0);
      return std::ranges::any_of(joined, [&](const SlotPair& pair) {
        return pair.first == copied.first && pair.second == copied.second;
      });
    });
  }
  for (const SlotPair& pair : joined) {
    Id<LirNode> kept = state.slots[size_t(pair.first)].node;
    Id<LirNode> dropped = state.slots[size_t(pair.second)].node;
    nodeAt(optimizer, kept).code =
        std::max(nodeAt(optimizer, kept).code, nodeAt(optimizer, dropped).code);
    optimizer.replacement[dropped] = kept;
  }
  return true;
}

/// Drops what fills a slot when the block then writes all of it before anything reads it.
bool removeOverwrittenFills(SlotState& state, Id<LirBlock> block) {
  LirOptimizer& optimizer = state.optimizer;
  Map<int, std::vector<uint8_t>> written;  // later, for each byte of a slot
  // The marks for these bytes, or an empty span when the place is not known exactly. Writes then
  // mark nothing, which can only keep a fill that might have gone.
  auto range = [&](Id<LirNode> address, int64_t size) -> std::span<uint8_t> {
    const TrackedSlot* slot = state.find(address);
    SlotPlace place = state.placeOf(address);
    if (slot == nullptr || slot->size > maximumFilledBytes || !place.isFixed || place.offset < 0 ||
        place.offset + size > slot->size) {
      return {};
    }
    std::vector<uint8_t>& bytes = written[state.numberOf(slot)];
    bytes.resize(size_t(slot->size));
    return std::span(bytes).subspan(size_t(place.offset), size_t(size));
  };
  auto write = [&](Id<LirNode> address, int64_t size) {
    std::ranges::fill(range(address, size), uint8_t(1));
  };
  // Forgets the marks of the whole slot, even if only a part is read.
  auto read = [&](Id<LirNode> address) {
    if (const TrackedSlot* slot = state.find(address)) written.remove(state.numberOf(slot));
  };
  std::vector<Id<LirNode>> kept;
  const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  for (size_t at = nodes.size(); at > 0; at--) {
    const LirNode& node = nodeAt(optimizer, nodes[at - 1]);
    switch (node.kind) {
      case LirOpKind::Load: read(node.a); break;
      case LirOpKind::Store: write(node.b, sizeOf(node.type)); break;
      case LirOpKind::Copy:
        // A copy reads before it writes, so going backwards the write comes first. The read then
        // clears the marks if both are in the same slot.
        write(node.a, node.immediate);
        read(node.b);
        break;
      case LirOpKind::Fill: {
        std::span<uint8_t> bytes = range(node.a, node.immediate);
        // With a fill of 16 bytes followed by stores of 8 at offsets 0 and 8, all 16 marks are set
        // and the fill goes. A load between them would have cleared the marks. The test for an
        // empty span keeps fills of unknown places, in which no 0 would be found either.
        if (!bytes.empty() && std::ranges::find(bytes, 0) == bytes.end()) continue;
        std::ranges::fill(bytes, uint8_t(1));
        break;
      }
      case LirOpKind::Call:
        forEachArgument(optimizer, nodes[at - 1], [&](size_t, Id<LirNode> value) { read(value); });
        break;
      default: break;
    }
    kept.push_back(nodes[at - 1]);
  }
  if (kept.size() == nodes.size()) return false;
  nodesOf(optimizer, block).assign(kept.rbegin(), kept.rend());
  return true;
}

}  // namespace

bool joinSlots(LirOptimizer& optimizer, bool isFinal) {
  buildBlockGraph(optimizer);
  bool changed = false;
  for (int round = 0; round < maximumRounds; round++) {
    SlotState state{optimizer};
    findSlots(state);
    if (state.slots.size() < 2) break;
    findEscapes(state);
    // Before the final run, slots of up to 128 bytes are left alone here.
    std::vector<SlotPair> pairs = findPairs(state, isFinal ? 0 : maximumValueSize);
    bool joined = !pairs.empty() && canFindLiveSlots(state);
    if (joined) {
      findConflicts(state, pairs);
      joined = joinPairs(state, pairs);
    }
    forgetSlots(state);
    if (!joined) break;
    applyReplacements(optimizer);
    removeDeadNodes(optimizer);
    changed = true;
  }
  return changed;
}

bool dropOverwrittenFills(LirOptimizer& optimizer) {
  SlotState state{optimizer};
  findSlots(state);
  if (state.slots.empty()) return false;
  findEscapes(state);
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    changed |= removeOverwrittenFills(state, block);
  }
  forgetSlots(state);
  return changed;
}

}  // namespace rung
