#include <algorithm>

#include "liropt/passes.h"
#include "support/arithmetic.h"

// Memory traffic of stack slots whose addresses nobody else gets to know. Most of them hold value
// records that are too large to become values.
namespace rung {
namespace {

constexpr size_t maximumKnownCopies = 32;           // in a block at a time
constexpr size_t maximumKnownWrites = 32;           // to a slot of zeros
constexpr int64_t maximumLivenessBits = 1LL << 26;  // blocks times slots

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

struct SlotState {
  LirOptimizer& optimizer;
  std::vector<TrackedSlot> slots{};
  std::vector<SlotPlace> places{{}};  // by the mark of a node; the first is that of all others
  int32_t firstMark = 0;
  std::vector<Id<LirNode>> path{};  // work space

  const SlotPlace& placeOf(Id<LirNode> value) {
    if (!value) return places[0];
    Id<LirNode> base = findMarkedBase(optimizer, value, firstMark, path);
    for (; !path.empty(); path.pop_back()) {
      int32_t known = optimizer.mark[base];
      base = path.back();
      optimizer.mark[base] = known;
      if (known == firstMark || nodeAt(optimizer, base).kind == LirOpKind::Call) continue;
      SlotPlace place = places[size_t(known - firstMark)];
      Id<LirNode> distance = nodeAt(optimizer, base).b;
      place.isFixed &= isIntConstant(optimizer, distance);
      if (place.isFixed) {
        place.offset = addWrapping(place.offset, signedConstant(optimizer, distance));
      }
      optimizer.mark[base] = firstMark + int32_t(places.size());
      places.push_back(place);
    }
    return places[size_t(optimizer.mark[value] - firstMark)];
  }
  /// The slot that the address lies in when nobody else knows it; none otherwise.
  TrackedSlot* find(Id<LirNode> address) {
    const SlotPlace& place = placeOf(address);
    return place.slot < 0 || slots[size_t(place.slot)].escapes ? nullptr
                                                               : &slots[size_t(place.slot)];
  }
  /// The same for the address of a whole slot of this size.
  TrackedSlot* findWhole(Id<LirNode> address, int64_t size) {
    TrackedSlot* slot = find(address);
    return slot != nullptr && placeOf(address).isStart() && slot->size == size ? slot : nullptr;
  }
  int numberOf(const TrackedSlot* slot) const { return int(slot - slots.data()); }
};

/// Calls `visit` with the number and value of each argument.
template <typename Visit>
void forEachArgument(const LirOptimizer& optimizer, Id<LirNode> call, Visit visit) {
  std::span<const Id<LirNode>> arguments = lirOperands(optimizer.module, nodeAt(optimizer, call));
  for (size_t i = 0; i < arguments.size(); i++) visit(i, arguments[i]);
}

void findSlots(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  state.firstMark = optimizer.lastMark + 1;
  for (Id<LirNode> id : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::StackSlot) continue;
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
    switch (node.kind) {
      case LirOpKind::Load:
      case LirOpKind::Fill:
      case LirOpKind::Copy:
      case LirOpKind::IntCompare: return;
      case LirOpKind::Offset:
      case LirOpKind::Add: return escape(node.b);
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

// --- Copies of parameters ---

/// Whether the node may write to memory that is no stack slot of this function.
bool writesElsewhere(SlotState& state, Id<LirNode> id) {
  const LirNode& node = nodeAt(state.optimizer, id);
  switch (node.kind) {
    case LirOpKind::Store: return state.placeOf(node.b).slot < 0;
    case LirOpKind::Copy:
    case LirOpKind::Fill: return state.placeOf(node.a).slot < 0;
    default: return mayWriteMemory(state.optimizer, id);
  }
}

/// Lets a slot that only holds a copy of a parameter's memory be that memory, when nothing can have
/// changed it where the slot is read.
bool elideParameterCopies(SlotState& state) {
  struct Candidate {
    Id<LirNode> copy{};  // none: the slot is something else
    int writes = 0;
  };
  LirOptimizer& optimizer = state.optimizer;
  Id<LirBlock> entry = currentBlocks(optimizer)[0];
  std::vector<Candidate> candidates(state.slots.size());
  Map<Id<LirNode>, int> uses;  // of the parameters that are copied
  for (Id<LirNode> id : nodesOf(optimizer, entry)) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Copy || nodeAt(optimizer, node.b).kind != LirOpKind::Parameter) {
      continue;
    }
    TrackedSlot* slot = state.findWhole(node.a, node.immediate);
    if (slot == nullptr) continue;
    candidates[size_t(state.numberOf(slot))].copy = id;
    uses[node.b] = 0;
  }
  if (uses.empty()) return false;

  // Blocks that control can reach after a write to other memory.
  const BlockGraph& graph = optimizer.graph;
  std::vector<uint8_t> isWritten(graph.blocks.size());
  std::vector<int> work;
  auto reach = [&](int block) {
    for (int next : graph.successors[size_t(block)]) {
      if (!std::exchange(isWritten[size_t(next)], 1)) work.push_back(next);
    }
  };
  for (int block = 0; block < graph.size(); block++) {
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, graph.blocks[size_t(block)]);
    if (std::any_of(nodes.begin(), nodes.end(),
                    [&](Id<LirNode> node) { return writesElsewhere(state, node); })) {
      reach(block);
    }
  }
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    reach(block);
  }

  for (int block = 0; block < graph.size(); block++) {
    bool written = isWritten[size_t(block)] != 0;
    auto write = [&](Id<LirNode> address) {
      if (TrackedSlot* slot = state.find(address))
        candidates[size_t(state.numberOf(slot))].writes++;
    };
    auto read = [&](Id<LirNode> address) {
      TrackedSlot* slot = written ? state.find(address) : nullptr;
      if (slot != nullptr) candidates[size_t(state.numberOf(slot))].copy = {};
    };
    for (Id<LirNode> id : nodesOf(optimizer, graph.blocks[size_t(block)])) {
      const LirNode& node = nodeAt(optimizer, id);
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        if (int* count = uses.find(value)) ++*count;
      }
      written |= node.kind == LirOpKind::Call && writesElsewhere(state, id);
      if (node.kind == LirOpKind::Load) read(node.a);
      if (node.kind == LirOpKind::Store) write(node.b);
      if (node.kind == LirOpKind::Copy || node.kind == LirOpKind::Fill) write(node.a);
      if (node.kind == LirOpKind::Copy) read(node.b);
      if (node.kind == LirOpKind::Call) {
        forEachArgument(optimizer, id, [&](size_t i, Id<LirNode> argument) {
          if (!argumentFacts(optimizer, id, i).isOnlyRead) write(argument);
          read(argument);
        });
      }
      written = written || writesElsewhere(state, id);
    }
  }

  Set<Id<LirNode>> removed;
  for (size_t i = 0; i < candidates.size(); i++) {
    Id<LirNode> copy = candidates[i].copy;
    if (!copy || candidates[i].writes != 1) continue;
    Id<LirNode> parameter = nodeAt(optimizer, copy).b;
    if (*uses.find(parameter) != 1) continue;
    optimizer.replacement[state.slots[i].node] = parameter;
    state.slots[i].escapes = true;  // it is gone
    removed.add(copy);
  }
  if (removed.empty()) return false;
  std::erase_if(nodesOf(optimizer, entry),
                [&](Id<LirNode> node) { return removed.contains(node); });
  applyReplacements(optimizer);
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
    bool onlyComputes =
        (node.kind >= LirOpKind::IntConstant && node.kind <= LirOpKind::SymbolAddress) ||
        (node.kind >= LirOpKind::Offset && node.kind <= LirOpKind::Subtract);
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

/// Drops zeros that are written where zeros are.
bool removeRedundantZeroWrites(SlotState& state, Id<LirBlock> block) {
  struct Range {
    int64_t start = 0;
    int64_t end = 0;
  };
  LirOptimizer& optimizer = state.optimizer;
  Map<int, std::vector<Range>> zeroSlots;  // what was written into them since
  auto isZeroAt = [&](const TrackedSlot* slot, int64_t start, int64_t end) {
    const std::vector<Range>* written = zeroSlots.find(state.numberOf(slot));
    return written != nullptr &&
           std::none_of(written->begin(), written->end(),
                        [&](const Range& range) { return range.start < end && start < range.end; });
  };
  auto forget = [&](const TrackedSlot* slot) {
    if (slot != nullptr) zeroSlots.remove(state.numberOf(slot));
  };
  auto note = [&](const TrackedSlot* slot, const SlotPlace& place, int64_t size) {
    std::vector<Range>* written = zeroSlots.find(state.numberOf(slot));
    if (written == nullptr) return;
    if (!place.isFixed || written->size() == maximumKnownWrites) return forget(slot);
    written->push_back({place.offset, place.offset + size});
  };
  bool changed = false;
  size_t removed = std::erase_if(nodesOf(optimizer, block), [&](Id<LirNode> id) {
    LirNode& node = nodeAt(optimizer, id);
    const TrackedSlot* source = node.kind == LirOpKind::Copy ? state.find(node.b) : nullptr;
    if (source != nullptr) {
      SlotPlace place = state.placeOf(node.b);
      if (place.isFixed && isZeroAt(source, place.offset, place.offset + node.immediate)) {
        node.kind = LirOpKind::Fill;
        node.b = {};
        node.code = 0;
        changed = true;
      }
    }
    if (node.kind == LirOpKind::Fill || node.kind == LirOpKind::Store) {
      bool isFill = node.kind == LirOpKind::Fill;
      Id<LirNode> address = isFill ? node.a : node.b;
      const TrackedSlot* slot = state.find(address);
      if (slot == nullptr) return false;
      SlotPlace place = state.placeOf(address);
      int64_t size = isFill ? node.immediate : sizeOf(node.type);
      bool isZero = isFill ? node.code == 0 : isConstant(optimizer, node.a, 0);
      if (isZero && place.isFixed && isZeroAt(slot, place.offset, place.offset + size)) {
        return true;
      }
      if (isZero && isFill && state.findWhole(address, size) != nullptr) {
        zeroSlots[state.numberOf(slot)] = {};
      } else {
        note(slot, place, size);
      }
    }
    if (node.kind == LirOpKind::Copy) forget(state.find(node.a));
    if (node.kind == LirOpKind::Call) {
      forEachArgument(optimizer, id, [&](size_t i, Id<LirNode> argument) {
        if (!argumentFacts(optimizer, id, i).isOnlyRead) forget(state.find(argument));
      });
    }
    return false;
  });
  return changed || removed > 0;
}

// --- Through the function ---

/// One bit for each slot.
struct SlotSet {
  std::vector<uint64_t> words;

  bool contains(int slot) const { return words[size_t(slot) / 64] >> (slot % 64) & 1; }
  void add(int slot) { words[size_t(slot) / 64] |= uint64_t(1) << (slot % 64); }
  void remove(int slot) { words[size_t(slot) / 64] &= ~(uint64_t(1) << (slot % 64)); }
};

/// Takes the node into account in the slots that are read behind it. True when it only writes to
/// one that is not.
bool stepBack(SlotState& state, Id<LirNode> id, SlotSet& live) {
  const LirNode& node = nodeAt(state.optimizer, id);
  auto read = [&](Id<LirNode> address) {
    if (const TrackedSlot* slot = state.find(address)) live.add(state.numberOf(slot));
  };
  switch (node.kind) {
    case LirOpKind::Load: read(node.a); return false;
    case LirOpKind::Store: {
      const TrackedSlot* slot = state.find(node.b);
      return slot != nullptr && !live.contains(state.numberOf(slot));
    }
    case LirOpKind::Fill:
    case LirOpKind::Copy: {
      const TrackedSlot* slot = state.find(node.a);
      if (slot != nullptr && !live.contains(state.numberOf(slot))) return true;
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
      forEachArgument(state.optimizer, id, [&](size_t i, Id<LirNode> argument) {
        int64_t written = argumentFacts(state.optimizer, id, i).writtenBytes;
        if (written == 0 || state.findWhole(argument, written) == nullptr) read(argument);
      });
      return false;
    default: return false;
  }
}

bool removeDeadStores(SlotState& state) {
  LirOptimizer& optimizer = state.optimizer;
  const BlockGraph& graph = optimizer.graph;
  if (graph.size() * int64_t(state.slots.size()) > maximumLivenessBits) return false;
  SlotSet none{std::vector<uint64_t>((state.slots.size() + 63) / 64)};
  std::vector<SlotSet> liveAtStart(graph.blocks.size(), none);
  auto liveAtEnd = [&](int block) {
    SlotSet live = none;
    for (int next : graph.successors[size_t(block)]) {
      for (size_t i = 0; i < live.words.size(); i++) {
        live.words[i] |= liveAtStart[size_t(next)].words[i];
      }
    }
    return live;
  };
  auto nodesAt = [&](int block) -> std::vector<Id<LirNode>>& {
    return nodesOf(optimizer, graph.blocks[size_t(block)]);
  };
  std::vector<int> order = reversePostOrder(graph.successors);
  for (bool changed = true; changed;) {
    changed = false;
    for (size_t i = order.size(); i > 0; i--) {
      int block = order[i - 1];
      SlotSet live = liveAtEnd(block);
      const std::vector<Id<LirNode>>& nodes = nodesAt(block);
      for (size_t at = nodes.size(); at > 0; at--) stepBack(state, nodes[at - 1], live);
      if (live.words == liveAtStart[size_t(block)].words) continue;
      liveAtStart[size_t(block)] = std::move(live);
      changed = true;
    }
  }
  bool removed = false;
  for (int block : order) {
    SlotSet live = liveAtEnd(block);
    std::vector<Id<LirNode>> kept;
    const std::vector<Id<LirNode>>& nodes = nodesAt(block);
    for (size_t at = nodes.size(); at > 0; at--) {
      if (!stepBack(state, nodes[at - 1], live)) kept.push_back(nodes[at - 1]);
    }
    if (kept.size() == nodes.size()) continue;
    nodesAt(block).assign(kept.rbegin(), kept.rend());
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
  findSlots(state);
  if (state.slots.empty()) return changed;
  findEscapes(state);
  changed |= elideParameterCopies(state);
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    changed |= forwardSlotCopies(state, block);
    changed |= removeRedundantZeroWrites(state, block);
  }
  changed |= removeDeadStores(state);
  optimizer.lastMark = state.firstMark + int32_t(state.places.size());
  return changed;
}

}  // namespace rung
