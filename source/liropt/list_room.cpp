#include <algorithm>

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

}  // namespace

Set<Id<LirNode>> findPushesWithRoom(const LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  Set<Id<LirNode>> found;
  std::vector<KnownRoom> rooms(graph.blocks.size());
  for (int block : reversePostOrder(graph.successors)) {
    KnownRoom& known = rooms[size_t(block)];
    const std::vector<int>& before = graph.predecessors[size_t(block)];
    if (before.size() == 1) known = rooms[size_t(before[0])];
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
  }
  return found;
}

}  // namespace rung
