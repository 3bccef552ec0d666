#include <algorithm>

#include "liropt/passes.h"
#include "liropt/tracked_slots.h"

// Memory traffic of stack slots whose addresses nobody else gets to know.
namespace rung {
namespace {

constexpr size_t maximumElidedCopies = 64;  // at a time
constexpr int maximumElisions = 16;         // each reads the whole function
constexpr int64_t maximumValueBytes = 64;
constexpr size_t maximumKnownCopies = 32;  // in a block at a time
constexpr size_t maximumKnownWrites = 32;  // to a slot of zeros

// --- Copies of what stays the same ---

/// A slot that is a copy of other memory and nothing else.
struct SlotCopy {
  int slot = 0;
  Id<LirNode> copy{};
  SplitAddress original{};
  const TrackedSlot* source = nullptr;  // the original lies in it; none: somewhere else
  bool isStale = false;                 // the slot is read when the original may have changed
};

std::vector<SlotCopy> findSlotCopies(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<int> writes = countWrites(state);
  std::vector<SlotCopy> copies;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    const TrackedSlot* slot =
        node.kind == LirOpKind::Copy ? state.findWhole(node.a, node.immediate) : nullptr;
    if (slot == nullptr || writes[size_t(state.numberOf(slot))] != 1) return;
    const TrackedSlot* source = state.find(node.b);
    SplitAddress original = splitAddress(optimizer, node.b);
    // Small records become values, which is better than to read them again and again.
    bool isAway =
        source == nullptr && nodeAt(optimizer, original.base).kind != LirOpKind::Parameter;
    if (source == slot || (isAway && node.immediate <= maximumValueBytes)) return;
    copies.push_back({state.numberOf(slot), id, original, source});
  });
  return copies;
}

/// Whether the node may write to what was copied.
bool changesOriginal(SlotState& state, Id<LirNode> id, const SlotCopy& copy) {
  const LirOptimizer& optimizer = state.optimizer;
  const LirNode& node = nodeAt(optimizer, id);
  bool isStore = node.kind == LirOpKind::Store;
  if (isStore || node.kind == LirOpKind::Copy || node.kind == LirOpKind::Fill) {
    Id<LirNode> address = isStore ? node.b : node.a;
    // What comes from the caller lies in no slot of this function.
    bool isOwn = nodeAt(optimizer, copy.original.base).kind == LirOpKind::Parameter
                     ? state.placeOf(address).slot >= 0
                     : state.find(address) != nullptr;
    if (copy.source != nullptr ? state.find(address) != copy.source : isOwn) return false;
    SplitAddress written = splitAddress(optimizer, address);
    return written.base != copy.original.base ||
           (written.offset < copy.original.offset + nodeAt(optimizer, copy.copy).immediate &&
            copy.original.offset < written.offset + (isStore ? sizeOf(node.type) : node.immediate));
  }
  if (copy.source == nullptr) return mayWriteMemory(optimizer, id);
  bool isWritten = false;
  if (node.kind == LirOpKind::Call) {
    forEachArgument(optimizer, id, [&](size_t i, Id<LirNode> argument) {
      isWritten |=
          !argumentFacts(optimizer, id, i).isOnlyRead && state.find(argument) == copy.source;
    });
  }
  return isWritten;
}

/// Follows the copies that are still the same through a node, and calls `read` with each slot that
/// it reads.
template <typename Read>
void stepForward(SlotState& state, Id<LirNode> id, const std::vector<SlotCopy>& copies,
                 SlotSet& same, Read read) {
  const LirOptimizer& optimizer = state.optimizer;
  const LirNode& node = nodeAt(optimizer, id);
  auto readAt = [&](Id<LirNode> address) {
    if (const TrackedSlot* slot = state.find(address)) read(state.numberOf(slot));
  };
  // Places of one type are the same or apart, so a copy may read what it writes.
  if (node.kind == LirOpKind::Load) return readAt(node.a);
  if (node.kind == LirOpKind::Copy) readAt(node.b);
  for (const SlotCopy& copy : copies) {
    if (same.contains(copy.slot) && changesOriginal(state, id, copy)) same.remove(copy.slot);
  }
  for (const SlotCopy& copy : copies) {
    if (copy.copy == id) same.add(copy.slot);
  }
  if (node.kind == LirOpKind::Call) {
    forEachArgument(optimizer, id, [&](size_t, Id<LirNode> argument) { readAt(argument); });
  }
}

/// Finds out which copies are read when their originals may have changed.
void findStaleReads(SlotState& state, std::vector<SlotCopy>& copies) {
  const BlockGraph& graph = state.optimizer.graph;
  size_t words = (state.slots.size() + 63) / 64;
  std::vector<SlotSet> sameAtEnd(graph.blocks.size(), {std::vector(words, ~uint64_t(0))});
  auto follow = [&](int block, auto read) {
    const std::vector<int>& before = graph.predecessors[size_t(block)];
    SlotSet same{std::vector(words, before.empty() || block == 0 ? 0 : ~uint64_t(0))};
    for (int from : before) {
      for (size_t i = 0; i < words; i++) same.words[i] &= sameAtEnd[size_t(from)].words[i];
    }
    for (Id<LirNode> id : nodesAt(state.optimizer, block)) {
      stepForward(state, id, copies, same, [&](int slot) { read(same, slot); });
    }
    return same;
  };
  std::vector<int> order = reversePostOrder(graph.successors);
  for (bool changed = true; changed;) {
    changed = false;
    for (int block : order) {
      SlotSet same = follow(block, [](const SlotSet&, int) {});
      if (same.words == sameAtEnd[size_t(block)].words) continue;
      sameAtEnd[size_t(block)] = std::move(same);
      changed = true;
    }
  }
  for (int block : order) {
    follow(block, [&](const SlotSet& same, int slot) {
      if (same.contains(slot)) return;
      for (SlotCopy& copy : copies) copy.isStale |= copy.slot == slot;
    });
  }
}

/// Lets the function read the originals in place of some slots.
struct OriginalReader {
  SlotState& state;
  std::vector<Id<LirNode>> originals;  // by slot: the address; none: it stays
  std::vector<Id<LirNode>> nodes{};    // the new form of a block

  bool isReplaced(Id<LirNode> value) {
    int32_t slot = state.placeOf(value).slot;
    return slot >= 0 && originals[size_t(slot)];
  }
  /// Computes an address anew, since it may stand in front of that of the original.
  Id<LirNode> addressFor(Id<LirNode> value) {
    LirOptimizer& optimizer = state.optimizer;
    const LirNode& node = nodeAt(optimizer, value);
    if (node.kind == LirOpKind::StackSlot) return originals[size_t(state.placeOf(value).slot)];
    if (node.kind != LirOpKind::Offset && node.kind != LirOpKind::Add) return value;
    Id<LirNode> base = addressFor(node.a);
    nodes.push_back(lirAppendNode(optimizer.module, node.kind, node.type, base, node.b));
    return nodes.back();
  }
  void rewrite(Id<LirNode> id) {
    LirOptimizer& optimizer = state.optimizer;
    LirOpKind kind = nodeAt(optimizer, id).kind;
    // Other addresses in the slots are needed no more.
    if (kind == LirOpKind::StackSlot ||
        ((kind == LirOpKind::Offset || kind == LirOpKind::Add) && isReplaced(id))) {
      return nodes.push_back(id);
    }
    lirReplaceUsedValues(optimizer.module, id, [&](Id<LirNode> value) {
      return value && isReplaced(value) ? addressFor(value) : value;
    });
    nodes.push_back(id);
  }
};

/// Reads originals in place of slots that only hold copies of them, when both are the same wherever
/// the slots are read. What the state knows is out of date then.
bool elideCopies(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<SlotCopy> copies = findSlotCopies(state);
  if (copies.empty() || !canFindLiveSlots(state)) return false;
  if (copies.size() > maximumElidedCopies) copies.resize(maximumElidedCopies);
  findStaleReads(state, copies);

  OriginalReader reader{state, std::vector<Id<LirNode>>(state.slots.size())};
  Set<Id<LirNode>> removed;
  SlotSet sources{std::vector<uint64_t>((state.slots.size() + 63) / 64)};
  for (const SlotCopy& copy : copies) {
    int source = copy.source == nullptr ? -1 : state.numberOf(copy.source);
    // A copy of a copy has to wait.
    bool waits = sources.contains(copy.slot) || (source >= 0 && reader.originals[size_t(source)]);
    if (copy.isStale || waits) continue;
    reader.originals[size_t(copy.slot)] = nodeAt(optimizer, copy.copy).b;
    if (source >= 0) sources.add(source);
    removed.add(copy.copy);
  }
  if (removed.empty()) return false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      if (!removed.contains(id)) reader.rewrite(id);
    }
    nodesOf(optimizer, block) = std::exchange(reader.nodes, {});
  }
  growNodeTables(optimizer);
  return true;
}

// --- Within a block ---

/// Reads the original in place of a copy that is still the same.
bool forwardSlotCopies(SlotState& state, Id<LirBlock> block) {
  struct KnownCopy {
    const TrackedSlot* slot = nullptr;
    const TrackedSlot* original = nullptr;
  };
  LirOptimizer& optimizer = state.optimizer;
  std::vector<KnownCopy> known;
  auto forget = [&known](const TrackedSlot* slot) {
    std::erase_if(known, [slot](const KnownCopy& copy) {
      return slot != nullptr && (copy.slot == slot || copy.original == slot);
    });
  };
  auto originalOf = [&](Id<LirNode> address, int64_t size) -> const TrackedSlot* {
    const TrackedSlot* slot = state.findWhole(address, size);
    auto copy = std::find_if(known.begin(), known.end(),
                             [slot](const KnownCopy& row) { return row.slot == slot; });
    return slot == nullptr || copy == known.end() ? nullptr : copy->original;
  };
  bool changed = false;
  std::erase_if(nodesOf(optimizer, block), [&](Id<LirNode> id) {
    LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Store) forget(state.find(node.b));
    if (node.kind == LirOpKind::Fill) forget(state.find(node.a));
    if (node.kind == LirOpKind::Copy) {
      if (const TrackedSlot* original = originalOf(node.b, node.immediate)) {
        node.b = original->node;
        changed = true;
      }
      if (node.a == node.b) return changed = true;
      forget(state.find(node.a));
      const TrackedSlot* target = state.findWhole(node.a, node.immediate);
      const TrackedSlot* source = state.findWhole(node.b, node.immediate);
      if (target != nullptr && source != nullptr && known.size() < maximumKnownCopies) {
        known.push_back({target, source});
      }
    }
    if (node.kind != LirOpKind::Call) return false;
    std::span<Id<LirNode>> arguments = lirOperands(optimizer.module, node);
    std::vector<const TrackedSlot*> written;
    for (size_t i = 0; i < arguments.size(); i++) {
      if (!argumentFacts(optimizer, id, i).isOnlyRead) written.push_back(state.find(arguments[i]));
    }
    auto isWritten = [&written](const TrackedSlot* slot) {
      return std::find(written.begin(), written.end(), slot) != written.end();
    };
    for (size_t i = 0; i < arguments.size(); i++) {
      const TrackedSlot* slot = state.find(arguments[i]);
      const TrackedSlot* original =
          slot == nullptr ? nullptr : originalOf(arguments[i], slot->size);
      // Behind an address that comes back, the copy may still be written.
      bool comesBack = returnedArgument(optimizer, id) == arguments[i];
      if (original == nullptr || comesBack || isWritten(slot) || isWritten(original)) continue;
      arguments[i] = original->node;
      changed = true;
    }
    for (const TrackedSlot* slot : written) forget(slot);
    return false;
  });
  return changed;
}

/// Drops a retain and the release of the same value that follows it at once.
bool cancelCallPairs(LirOptimizer& optimizer, Id<LirBlock> block) {
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  std::vector<Id<LirNode>> kept;
  size_t retain = 0;  // the position behind the last retain among the kept; 0: none counts
  auto argument = [&](Id<LirNode> call) {
    return resolveValue(optimizer, lirOperand(optimizer.module, nodeAt(optimizer, call), 0));
  };
  for (Id<LirNode> id : nodes) {
    const LirNode& node = nodeAt(optimizer, id);
    Id<LirFunction> callee = calleeFunction(optimizer, id);
    ReferenceRole role =
        callee && node.operands.count == 1 ? optimizer.facts[callee].role : ReferenceRole::None;
    if (role == ReferenceRole::Release && retain > 0) {
      Id<LirNode> first = kept[retain - 1];
      Id<LirFunction> retaining = calleeFunction(optimizer, first);
      if (optimizer.facts[retaining].countedType == optimizer.facts[callee].countedType &&
          argument(first) == argument(id)) {
        kept.erase(kept.begin() + int64_t(retain) - 1);
        retain = 0;
        continue;
      }
    }
    kept.push_back(id);
    bool onlyComputes = isConstant(node.kind) || node.kind == LirOpKind::Offset ||
                        node.kind == LirOpKind::Add || node.kind == LirOpKind::Subtract;
    if (role == ReferenceRole::Retain) {
      retain = kept.size();
    } else if (!onlyComputes) {
      retain = 0;
    }
  }
  if (kept.size() == nodes.size()) return false;
  nodes = std::move(kept);
  return true;
}

/// The slots that were filled with zeros at a place in a block.
struct ZeroSlots {
  struct Range {
    int64_t start = 0;
    int64_t end = 0;
  };

  SlotState& state;
  Map<int, std::vector<Range>> written{};  // since, by slot

  bool isZeroAt(Id<LirNode> address, int64_t size) {
    const TrackedSlot* slot = state.find(address);
    const std::vector<Range>* ranges =
        slot == nullptr ? nullptr : written.find(state.numberOf(slot));
    SlotPlace place = state.placeOf(address);
    return ranges != nullptr && place.isFixed &&
           std::none_of(ranges->begin(), ranges->end(), [&](const Range& range) {
             return range.start < place.offset + size && place.offset < range.end;
           });
  }
  void forget(Id<LirNode> address) {
    if (const TrackedSlot* slot = state.find(address)) written.remove(state.numberOf(slot));
  }
  void noteWrite(Id<LirNode> address, int64_t size) {
    const TrackedSlot* slot = state.find(address);
    std::vector<Range>* ranges = slot == nullptr ? nullptr : written.find(state.numberOf(slot));
    if (ranges == nullptr) return;
    SlotPlace place = state.placeOf(address);
    if (!place.isFixed || ranges->size() == maximumKnownWrites) return forget(address);
    ranges->push_back({place.offset, place.offset + size});
  }
  void noteFill(const LirNode& fill) {
    const TrackedSlot* whole = fill.code == 0 ? state.findWhole(fill.a, fill.immediate) : nullptr;
    if (whole == nullptr) return noteWrite(fill.a, fill.immediate);
    written[state.numberOf(whole)] = {};
  }
};

/// Drops zeros that are written where zeros are.
bool removeRedundantZeroWrites(SlotState& state, Id<LirBlock> block) {
  LirOptimizer& optimizer = state.optimizer;
  ZeroSlots zeros{state};
  bool changed = false;
  size_t removed = std::erase_if(nodesOf(optimizer, block), [&](Id<LirNode> id) {
    LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Copy && zeros.isZeroAt(node.b, node.immediate)) {
      node.kind = LirOpKind::Fill;
      node.b = {};
      node.code = 0;
      changed = true;
    }
    switch (node.kind) {
      case LirOpKind::Fill:
        if (node.code == 0 && zeros.isZeroAt(node.a, node.immediate)) return true;
        zeros.noteFill(node);
        return false;
      case LirOpKind::Store:
        if (isConstant(optimizer, node.a, 0) && zeros.isZeroAt(node.b, sizeOf(node.type))) {
          return true;
        }
        zeros.noteWrite(node.b, sizeOf(node.type));
        return false;
      case LirOpKind::Copy: zeros.forget(node.a); return false;
      case LirOpKind::Call:
        forEachArgument(optimizer, id, [&](size_t i, Id<LirNode> argument) {
          if (!argumentFacts(optimizer, id, i).isOnlyRead) zeros.forget(argument);
        });
        return false;
      default: return false;
    }
  });
  return changed || removed > 0;
}

// --- Through the function ---

bool removeDeadStores(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  if (!canFindLiveSlots(state)) return false;
  LiveSlots liveSlots = findLiveSlots(state);
  bool removed = false;
  for (int block : liveSlots.order) {
    SlotSet live = liveSlots.atEnd(optimizer, block);
    std::vector<Id<LirNode>> kept;
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    for (size_t at = nodes.size(); at > 0; at--) {
      if (!stepBack(state, nodes[at - 1], live)) kept.push_back(nodes[at - 1]);
    }
    if (kept.size() == nodes.size()) continue;
    nodesAt(optimizer, block).assign(kept.rbegin(), kept.rend());
    removed = true;
  }
  return removed;
}

}  // namespace

bool optimizeSlotMemory(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) changed |= cancelCallPairs(optimizer, block);
  SlotState state{optimizer};
  for (int elisions = 0;; elisions++) {
    findSlots(state);
    if (state.slots.empty()) return changed;
    findEscapes(state);
    if (elisions == maximumElisions || !elideCopies(state)) break;
    forgetSlots(state);
    removeDeadNodes(optimizer);
    changed = true;
  }
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    changed |= forwardSlotCopies(state, block);
    changed |= removeRedundantZeroWrites(state, block);
  }
  changed |= removeDeadStores(state);
  forgetSlots(state);
  return changed;
}

}  // namespace rung
