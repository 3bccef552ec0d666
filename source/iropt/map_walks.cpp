#include "iropt/map_walks.h"

#include <algorithm>
#include <array>

#include "iropt/live_range.h"
#include "iropt/place_replacements.h"
#include "iropt/reference_queries.h"
#include "iropt/same_entries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

// A loop over a map knows its entries by their numbers, see `lowerMapLoop`. Only new entries and
// `clear` make others move; the place of a removed one stays empty until then. Without these a
// position leads to the same entry all the time, and nobody has to search for it.
namespace rung {
namespace {

/// The nodes with which a loop counts.
struct MapWalk {
  Id<IrNode> start{};
  Id<IrNode> end{};
  Id<IrNode> shift{};
};

IrNode& lastNodeOf(const ReferenceState& state, int32_t block) {
  return state.program.nodes[irBlockNodes(state.program, state.currentFunction, block).back()];
}

/// The walk to which the node with the shift belongs. Every loop has a local of its own for its
/// map.
std::optional<MapWalk> findWalk(const ReferenceState& state, Id<IrNode> shift) {
  MapWalk walk;
  Id<IrLocal> map = irOperand(state.program, shift, 0);
  auto note = [](Id<IrNode>& part, Id<IrNode> id) { return !std::exchange(part, id); };
  for (Id<IrNode> use : state.localUses[size_t(map.index)]) {
    const IrNode& node = state.program.nodes[use];
    if (state.nodeDeleted[use] || node.kind != IrNodeKind::Builtin) continue;
    bool isOnlyOne = true;
    if (node.builtin == BuiltinOperation::MapStart) isOnlyOne = note(walk.start, use);
    if (node.builtin == BuiltinOperation::MapEnd) isOnlyOne = note(walk.end, use);
    if (node.builtin == BuiltinOperation::MapShift) isOnlyOne = note(walk.shift, use);
    if (!isOnlyOne) return std::nullopt;
  }
  return walk.start && walk.end && walk.shift ? std::optional(walk) : std::nullopt;
}

bool isSteady(ReferenceState& state, HolderFlow& flow, const MapWalk& walk) {
  auto result = [&](Id<IrNode> id) { return state.program.nodes[id].destination; };
  LiveRange range{{result(walk.start), result(walk.end)}};
  if (!findLiveRange(state, flow, range) || range.readsZero) return false;
  collectChanges(state, range.nodes);
  Id<IrLocal> map = irOperand(state.program, walk.shift, 0);
  return !state.writtenLocals.contains(map) &&
         isLocationKept(state, growthLocation(currentLocalType(state, map)));
}

/// Whether a second entry may follow the first. The loop begins anew only by way of its start.
bool goesOn(const ReferenceState& state, const MapWalk& walk) {
  int32_t start = state.nodeBlock[walk.start];
  int32_t again = state.nodeBlock[walk.shift];
  std::vector<int32_t> pending;
  Set<int32_t> met;
  met.add(start);
  Id<IrLocal> map = irOperand(state.program, walk.shift, 0);
  for (Id<IrNode> use : state.localUses[size_t(map.index)]) {
    const IrNode& node = state.program.nodes[use];
    if (node.kind == IrNodeKind::Builtin && node.builtin == BuiltinOperation::MapEntryUsed) {
      pending.push_back(lastNodeOf(state, state.nodeBlock[use]).thenBlock);
    }
  }
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    if (block == again) return true;
    if (!met.add(block)) continue;
    const std::vector<int32_t>& next = state.successors[size_t(block)];
    pending.insert(pending.end(), next.begin(), next.end());
  }
  return false;
}

void countPositions(ReferenceState& state, const MapWalk& walk) {
  for (Id<IrNode> part : {walk.start, walk.end, walk.shift}) {
    state.program.nodes[part].integer = 1;
  }
  if (!goesOn(state, walk)) state.program.nodes[walk.start].integer = 2;
  // The block ends with the question whether the library has to search.
  IrNode& branch = lastNodeOf(state, state.nodeBlock[walk.shift]);
  branch.thenBlock = branch.elseBlock;
}

/// The node that gives the key of the entry to which the loop has come; none when there are more.
Id<IrNode> findKey(const ReferenceState& state, Id<IrLocal> map) {
  Id<IrNode> key;
  for (Id<IrNode> use : state.localUses[size_t(map.index)]) {
    const IrNode& node = state.program.nodes[use];
    if (state.nodeDeleted[use] || node.kind != IrNodeKind::Builtin) continue;
    if (node.builtin == BuiltinOperation::MapEntryKey && std::exchange(key, use)) return {};
  }
  return key;
}

/// A loop over a map, which goes by positions.
struct PositionWalk {
  Id<IrLocal> map{};
  Id<IrNode> start{};
  Id<IrLocal> key{};
  Id<IrLocal> position{};
  LiveRange range{};
  Map<Id<IrLocal>, Id<IrLocal>> hints{};  // by variable: see `hintFor`
};

/// Whether the node finds the value of a key in the map of the loop, out of which nothing is taken.
bool readsWalkedMap(ReferenceState& state, HolderFlow& flow, const PositionWalk& walk,
                    Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  Id<Type> type = currentLocalType(state, walk.map);
  if (node.kind != IrNodeKind::ElementAddress || state.nodeDeleted[id] || node.integer != 0 ||
      currentLocalType(state, irOperand(state.program, id, 0)) != type) {
    return false;
  }
  LiveRange range{{walk.map, walk.range.locals[0]}};
  Entry entry = entryOf(state, id);
  EntryOrigins origins = findOrigins(state, entry, {walk.map, entry.key}, range.locals);
  std::ranges::sort(range.locals);
  range.locals.erase(std::unique(range.locals.begin(), range.locals.end()), range.locals.end());
  if (!findLiveRange(state, flow, range)) return false;
  collectChanges(state, range.nodes);
  return isLocationKept(state, shapeLocation(type)) && isSameContainer(state, origins);
}

/// The best key so far stands in a variable. A local beside it holds the position from which the
/// variable got its value, if that was in the loop. None when the loop does not write the variable.
Id<IrLocal> hintFor(ReferenceState& state, PositionWalk& walk, Id<IrLocal> variable) {
  const Type& map = state.context.types[currentLocalType(state, walk.map)];
  if (map.first != stringType && !isIntegerType(state.context, map.first)) return {};
  if (const Id<IrLocal>* known = walk.hints.find(variable)) return *known;
  std::vector<Id<IrNode>> writers;
  for (Id<IrNode> id : state.localDefinitions[size_t(variable.index)]) {
    Id<IrLocal> source = copiedLocal(state, id);
    if (source && !state.nodeDeleted[id] && isCopyOf(state, source, walk.key) &&
        std::ranges::find(walk.range.nodes, id) != walk.range.nodes.end()) {
      writers.push_back(id);
    }
  }
  Id<IrLocal> hint;
  if (!writers.empty()) {
    hint = addIrLocal(state.program, state.currentFunction, intType, Text());
    state.localDefinitions.emplace_back();
    state.localUses.emplace_back();
    state.localMarks.emplace_back();
    auto note = [&](Id<IrNode> behind, Id<IrLocal> position) {
      Id<IrNode> copy = newReferenceNode(state, IrNodeKind::Copy, hint, {position},
                                         state.program.nodes[behind].location);
      insertNodeInBlock(state, state.nodeBlock[behind], state.nodePosition[behind] + 1, copy);
    };
    note(walk.start, state.program.nodes[walk.start].destination);
    for (Id<IrNode> writer : writers) note(writer, walk.position);
  }
  walk.hints.add(variable, hint);
  return hint;
}

/// `map[key]` in a loop over the map: the position is known, or can be guessed. `start` begins the
/// loop.
void findValuesByPosition(ReferenceState& state, HolderFlow& flow, Id<IrNode> start) {
  PositionWalk walk{irOperand(state.program, start, 0), start};
  Id<IrNode> key = findKey(state, walk.map);
  walk.range.locals = {state.program.nodes[start].destination};
  if (!key || !findLiveRange(state, flow, walk.range)) return;
  walk.key = state.program.nodes[key].destination;
  walk.position = irOperand(state.program, key, 1);
  for (Id<IrNode> id : walk.range.nodes) {
    if (!readsWalkedMap(state, flow, walk, id)) continue;
    Entry entry = entryOf(state, id);
    if (isCopyOf(state, entry.key, walk.key)) {
      std::array<Id<IrLocal>, 2> operands{entry.container, walk.position};
      setIrOperands(state.program, id, operands);
      state.program.nodes[id].integer = 2;
    } else if (Id<IrLocal> hint = hintFor(state, walk, entry.key)) {
      std::array<Id<IrLocal>, 3> operands{entry.container, entry.key, hint};
      setIrOperands(state.program, id, operands);
      state.program.nodes[id].integer = 3;
    }
  }
}

}  // namespace

void walkMapsByPosition(ReferenceState& state, HolderFlow& flow) {
  std::vector<Id<IrNode>> starts;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& node = state.program.nodes[id];
      if (node.kind == IrNodeKind::Builtin && node.builtin == BuiltinOperation::MapStart &&
          !state.nodeDeleted[id]) {
        starts.push_back(id);
      }
    }
  }
  int64_t stepsForOthers = flow.stepsLeft;
  for (Id<IrNode> start : starts) {
    // Others have been made to count positions.
    if (std::optional<MapWalk> walk = findWalk(state, start)) {
      if (!isSteady(state, flow, *walk)) continue;
      countPositions(state, *walk);
    }
    if (state.program.nodes[start].integer == 1) findValuesByPosition(state, flow, start);
  }
  flow.stepsLeft = stepsForOthers;
}

}  // namespace rung
