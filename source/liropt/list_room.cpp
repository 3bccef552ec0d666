#include <algorithm>
#include <optional>

#include "lir/runtime_layout.h"
#include "liropt/appending_loops.h"

namespace rung {
namespace {

constexpr size_t maximumKnown = 12;

/// What is known of the lists on the way to a place: each has room for at least so many elements.
struct KnownRoom {
  struct Entry {
    Id<LirNode> node{};  // a list, or a load of its count
    Id<LirNode> list{};  // of a load
    int64_t room = 0;    // of a load: when it ran
  };
  std::vector<Entry> entries{};

  Entry* find(Id<LirNode> node) {
    auto found = std::find_if(entries.begin(), entries.end(),
                              [node](const Entry& entry) { return entry.node == node; });
    return found == entries.end() ? nullptr : &*found;
  }
  void set(Entry entry) {
    if (Entry* known = find(entry.node)) {
      *known = entry;
    } else if (entries.size() < maximumKnown) {
      entries.push_back(entry);
    }
  }
  int64_t roomOf(Id<LirNode> list) {
    const Entry* known = find(list);
    return known == nullptr ? 0 : known->room;
  }
  /// Leaves what is known on another way, too.
  void meet(KnownRoom& other) {
    std::erase_if(entries, [&other](Entry& entry) {
      const Entry* same = other.find(entry.node);
      if (same == nullptr) return true;
      entry.room = std::min(entry.room, same->room);
      return false;
    });
  }
  /// Some list now has so many elements more, and may be any of them.
  void take(int64_t count) {
    for (Entry& entry : entries) {
      if (!entry.list) entry.room = std::max<int64_t>(entry.room - count, 0);
    }
  }
};

/// The list whose count stands at the address; none for other places.
Id<LirNode> countedList(const LirOptimizer& optimizer, const LirNode& access) {
  SplitAddress address = accessOf(optimizer, access).address;
  return isMarked(access) && address.offset == ListObject::count ? address.base : Id<LirNode>{};
}

/// A new count is an older one and a constant. The buffer was large enough for the older one.
void noteStore(const LirOptimizer& optimizer, const LirNode& store, KnownRoom& known) {
  if (!isMarked(store)) return;
  Id<LirNode> list = countedList(optimizer, store);
  const LirNode& sum = nodeAt(optimizer, store.a);
  bool isChange = sum.kind == LirOpKind::Add && isIntConstant(optimizer, sum.b);
  const KnownRoom::Entry* old = isChange ? known.find(sum.a) : nullptr;
  if (!list || old == nullptr || old->list != list) {
    known.entries.clear();
    return;
  }
  int64_t change = signedConstant(optimizer, sum.b);
  int64_t room = old->room - change;
  if (change > 0) known.take(change);
  known.set({.node = list, .room = std::max<int64_t>(room, 0)});
}

/// What is known at the end of one block, for each that has been read.
using KnownRooms = std::vector<std::optional<KnownRoom>>;

/// What all ways to the block know; nothing where one of them comes back from behind it.
KnownRoom roomBefore(KnownRooms& rooms, const std::vector<int>& before) {
  bool isKnown = !before.empty() && std::ranges::all_of(before, [&rooms](int way) {
    return rooms[size_t(way)].has_value();
  });
  if (!isKnown) return {};
  KnownRoom known = *rooms[size_t(before[0])];
  for (int way : before) known.meet(*rooms[size_t(way)]);
  return known;
}

}  // namespace

Set<Id<LirNode>> findPushesWithRoom(const LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  Set<Id<LirNode>> found;
  KnownRooms rooms(graph.blocks.size());
  for (int block : reversePostOrder(graph.successors)) {
    KnownRoom known = roomBefore(rooms, graph.predecessors[size_t(block)]);
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Load) {
        Id<LirNode> list = countedList(optimizer, node);
        if (list) known.set({.node = id, .list = list, .room = known.roomOf(list)});
      } else if (node.kind == LirOpKind::Store) {
        noteStore(optimizer, node, known);
      } else if (pushedBytes(optimizer, id) > 0) {
        Id<LirNode> list = argumentOf(optimizer, id, 0);
        int64_t room = known.roomOf(list);
        if (room > 0) found.add(id);
        known.take(1);
      } else if (mayWriteMemory(optimizer, id) && !fillsOwnSlot(optimizer, id)) {
        known.entries.clear();
      }
    }
    rooms[size_t(block)] = std::move(known);
  }
  return found;
}

}  // namespace rung
