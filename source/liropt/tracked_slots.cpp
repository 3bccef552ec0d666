/*
 * Traces addresses back to the stack slots they lie in and answers from this which slots are
 * private, written or still needed. `findSlots` comes first and marks the slot nodes; `placeOf`
 * then marks derived addresses as they are asked for, and `findEscapes` rules out slots whose
 * address gets out. Which slots are live is found by going backwards through the blocks until
 * nothing changes, with `stepBack` applying one node at a time. `forgetSlots` gives up the marks
 * at the end.
 */
#include "liropt/tracked_slots.h"

#include "support/arithmetic.h"

namespace rung {

// A mark of `firstMark` + k stands for `places[k]`, and k = 0 means no slot. `path` holds the
// nodes between the marked base and the value; the loop goes from the base outwards and gives each
// its place. The returned reference holds until a later call adds places, so copy it to keep it.
const SlotPlace& SlotState::placeOf(Id<LirNode> value) {
  if (!value) return places[0];
  Id<LirNode> base = findMarkedBase(optimizer, value, firstMark, path);
  for (; !path.empty(); path.pop_back()) {
    int32_t known = optimizer.mark[base];
    base = path.back();
    optimizer.mark[base] = known;
    // Nodes without a slot share the first place, and a call on the path takes over the place of
    // its base, distance included.
    if (known == firstMark || nodeAt(optimizer, base).kind == LirOpKind::Call) continue;
    // A copy, because `push_back` below may move the elements.
    SlotPlace place = places[size_t(known - firstMark)];
    Id<LirNode> distance = nodeAt(optimizer, base).b;
    // One unknown distance makes all addresses derived from it unfixed, though the slot stays
    // known. A slot + 16 + 8 ends with offset 24; a slot + i + 8 has just its slot.
    place.isFixed &= isIntConstant(optimizer, distance);
    if (place.isFixed) {
      place.offset = addWrapping(place.offset, signedConstant(optimizer, distance));
    }
    // This is the index that `push_back` is about to fill, so it must be computed before.
    optimizer.mark[base] = firstMark + int32_t(places.size());
    places.push_back(place);
  }
  return places[size_t(optimizer.mark[value] - firstMark)];
}

TrackedSlot* SlotState::find(Id<LirNode> address) {
  const SlotPlace& place = placeOf(address);
  return place.slot < 0 || slots[size_t(place.slot)].escapes ? nullptr : &slots[size_t(place.slot)];
}

TrackedSlot* SlotState::findWhole(Id<LirNode> address, int64_t size) {
  TrackedSlot* slot = find(address);
  return slot != nullptr && placeOf(address).isStart() && slot->size == size ? slot : nullptr;
}

void findSlots(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  // Begins above the last mark in use, so that older marks don't fall into this range.
  state.firstMark = optimizer.lastMark + 1;
  // Looks at the first block alone; a slot made elsewhere is not tracked.
  for (Id<LirNode> id : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::StackSlot) continue;
    // `places` already holds the entry for no slot, so the first slot gets `firstMark` + 1.
    optimizer.mark[id] = state.firstMark + int32_t(state.places.size());
    state.places.push_back({int32_t(state.slots.size())});
    state.slots.push_back({id, node.immediate});
  }
}

void findEscapes(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  auto escape = [&state](Id<LirNode> value) {
    if (TrackedSlot* slot = state.find(value)) slot->escapes = true;
  };
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    // Reading, writing or comparing through an address does not give it away. Kinds not listed,
    // phis among them, let all their operands escape, so `placeOf` need not follow an address that
    // merges with others.
    switch (node.kind) {
      case LirOpKind::Load:
      case LirOpKind::Fill:
      case LirOpKind::Copy:
      case LirOpKind::IntCompare: return;
      case LirOpKind::Offset:
      // The first operand is still followed by `placeOf`. An address used as the distance is not,
      // so its slot has to count as escaping.
      case LirOpKind::Add: return escape(node.b);
      // The stored value gets out, while the address stored to does not.
      case LirOpKind::Store: return escape(node.a);
      case LirOpKind::Call:
        return forEachArgument(optimizer, id, [&](size_t i, Id<LirNode> argument) {
          if (argumentFacts(optimizer, id, i).escapes) escape(argument);
        });
      default:
        for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) escape(value);
    }
  });
}

void forgetSlots(SlotState& state) {
  // Taken before `places` shrinks, as its size tells how many marks were given out. With one slot
  // and two derived addresses there are 4 places, and marks up to `firstMark` + 3 are used up.
  state.optimizer.lastMark = state.firstMark + int32_t(state.places.size());
  state.slots.clear();
  state.places.resize(1);
}

std::vector<int> countWrites(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<int> writes(state.slots.size());
  auto write = [&](Id<LirNode> address) {
    if (const TrackedSlot* slot = state.find(address)) writes[size_t(state.numberOf(slot))]++;
  };
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Store) write(node.b);
    if (node.kind == LirOpKind::Copy || node.kind == LirOpKind::Fill) write(node.a);
    if (node.kind != LirOpKind::Call) return;
    forEachArgument(optimizer, id, [&](size_t i, Id<LirNode> argument) {
      if (!argumentFacts(optimizer, id, i).isOnlyRead) write(argument);
    });
  });
  return writes;
}

void findPrivateSlots(LirOptimizer& optimizer) {
  optimizer.privateSlots.clear();
  SlotState state{optimizer};
  findSlots(state);
  // Nothing has been marked yet, so there are no marks to give up.
  if (state.slots.empty()) return;
  findEscapes(state);
  for (const TrackedSlot& slot : state.slots) {
    if (!slot.escapes) optimizer.privateSlots.add(slot.node);
  }
  forgetSlots(state);
}

SlotSet LiveSlots::atEnd(const LirOptimizer& optimizer, int block) const {
  SlotSet live{std::vector<uint64_t>(atStart[0].words.size())};
  // A slot is needed at the end if any successor needs it at its start. Without successors the set
  // stays empty.
  for (int next : optimizer.graph.successors[size_t(block)]) {
    for (size_t i = 0; i < live.words.size(); i++) {
      live.words[i] |= atStart[size_t(next)].words[i];
    }
  }
  return live;
}

bool canFindLiveSlots(const SlotState& state) {
  // With 65536 blocks, for example, this allows 1024 slots.
  constexpr int64_t maximumBits = 1LL << 26;  // blocks times slots
  return state.optimizer.graph.size() * int64_t(state.slots.size()) <= maximumBits;
}

LiveSlots findLiveSlots(SlotState& state) {
  const LirOptimizer& optimizer = state.optimizer;
  const BlockGraph& graph = optimizer.graph;
  // Rounded up to whole words: 64 slots take one, 65 take two.
  SlotSet none{std::vector<uint64_t>((state.slots.size() + 63) / 64)};
  LiveSlots result{reversePostOrder(graph.successors), std::vector(graph.blocks.size(), none)};
  // The sets start empty and grow until a whole pass changes none. Going against the reverse
  // post-order visits successors first except along loops, which is what further passes are for.
  for (bool changed = true; changed;) {
    changed = false;
    for (size_t i = result.order.size(); i > 0; i--) {
      int block = result.order[i - 1];
      SlotSet live = result.atEnd(optimizer, block);
      const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
      for (size_t at = nodes.size(); at > 0; at--) stepBack(state, nodes[at - 1], live);
      if (live.words == result.atStart[size_t(block)].words) continue;
      result.atStart[size_t(block)] = std::move(live);
      changed = true;
    }
  }
  return result;
}

bool stepBack(SlotState& state, Id<LirNode> id, SlotSet& live) {
  const LirNode& node = nodeAt(state.optimizer, id);
  auto read = [&](Id<LirNode> address) {
    if (const TrackedSlot* slot = state.find(address)) live.add(state.numberOf(slot));
  };
  switch (node.kind) {
    case LirOpKind::Load: read(node.a); return false;
    // A store does not take its slot out of the set, since other parts of it may still be needed.
    case LirOpKind::Store: {
      const TrackedSlot* slot = state.find(node.b);
      return slot != nullptr && !live.contains(state.numberOf(slot));
    }
    case LirOpKind::Fill:
    case LirOpKind::Copy: {
      const TrackedSlot* slot = state.find(node.a);
      // Returns before the source is looked at: a copy that nobody reads does not make its source
      // live.
      if (slot != nullptr && !live.contains(state.numberOf(slot))) return true;
      // Just a write to the whole slot ends the need for earlier contents. The removal comes
      // before the read, because the node reads first and this walk goes backwards.
      if (state.findWhole(node.a, node.immediate) != nullptr) live.remove(state.numberOf(slot));
      if (node.kind == LirOpKind::Copy) read(node.b);
      return false;
    }
    case LirOpKind::Call:
      // An argument may be read by way of one that is written.
      forEachArgument(state.optimizer, id, [&](size_t i, Id<LirNode> argument) {
        int64_t written = argumentFacts(state.optimizer, id, i).writtenBytes;
        const TrackedSlot* slot = written > 0 ? state.findWhole(argument, written) : nullptr;
        if (slot != nullptr) live.remove(state.numberOf(slot));
      });
      // A second walk, after all removals: if a call gets one slot both to overwrite and to read,
      // a single walk could remove the bit it had just set.
      forEachArgument(state.optimizer, id, [&](size_t i, Id<LirNode> argument) {
        int64_t written = argumentFacts(state.optimizer, id, i).writtenBytes;
        if (written == 0 || state.findWhole(argument, written) == nullptr) read(argument);
      });
      return false;
    default: return false;
  }
}

bool writesElsewhere(SlotState& state, Id<LirNode> id) {
  const LirNode& node = nodeAt(state.optimizer, id);
  switch (node.kind) {
    // Asks for the place and not for `find`, because a slot that escapes is still a slot of this
    // function.
    case LirOpKind::Store: return state.placeOf(node.b).slot < 0;
    case LirOpKind::Copy:
    case LirOpKind::Fill: return state.placeOf(node.a).slot < 0;
    default: return mayWriteMemory(state.optimizer, id);
  }
}

}  // namespace rung
