#include "iropt/map_walks.h"

#include "iropt/live_range.h"
#include "iropt/source_stability.h"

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

}  // namespace

void walkMapsByPosition(ReferenceState& state, HolderFlow& flow) {
  std::vector<Id<IrNode>> shifts;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& node = state.program.nodes[id];
      if (node.kind == IrNodeKind::Builtin && node.builtin == BuiltinOperation::MapShift &&
          !state.nodeDeleted[id]) {
        shifts.push_back(id);
      }
    }
  }
  int64_t stepsForOthers = flow.stepsLeft;
  for (Id<IrNode> shift : shifts) {
    std::optional<MapWalk> walk = findWalk(state, shift);
    if (!walk || !isSteady(state, flow, *walk)) continue;
    for (Id<IrNode> part : {walk->start, walk->end, walk->shift}) {
      state.program.nodes[part].integer = 1;
    }
    if (!goesOn(state, *walk)) state.program.nodes[walk->start].integer = 2;
    // The block ends with the question whether the library has to search.
    IrNode& branch = lastNodeOf(state, state.nodeBlock[shift]);
    branch.thenBlock = branch.elseBlock;
  }
  flow.stepsLeft = stepsForOthers;
}

}  // namespace rung
