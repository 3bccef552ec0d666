#include "iropt/renewed_entries.h"

#include <algorithm>
#include <array>

#include "iropt/place_replacements.h"
#include "iropt/reference_queries.h"
#include "iropt/same_work.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr int32_t maximumDistance = 20;  // from the removal to the new entry

bool isOperation(const IrNode& node, BuiltinOperation operation) {
  return node.kind == IrNodeKind::Builtin && node.builtin == operation;
}

/// The entries are found by a number or a text, and nobody can tell when they end.
bool canRenew(ReferenceState& state, Id<Type> map) {
  const Type row = state.context.types[map];
  return (row.first == stringType || isIntegerType(state.context, row.first)) &&
         hasPlainRelease(state, row.first) && hasPlainRelease(state, row.second);
}

/// The local that the value was first copied from.
Id<IrLocal> copiedFrom(SameWork& work, Id<IrLocal> local) {
  while (Id<IrNode> definition = definitionInBlock(work, local)) {
    Id<IrLocal> source = copiedLocal(work.state, definition);
    if (!source) break;
    work.first = std::min(work.first, work.state.nodePosition[definition]);
    local = source;
  }
  return local;
}

/// The node before `set` that removes the entry of a map, when only computations stand between
/// them, and nobody can see it gone.
Id<IrNode> removalBefore(const ReferenceState& state, std::span<const Id<IrNode>> nodes,
                         int32_t set) {
  for (int32_t i = set - 1; i >= std::max(0, set - maximumDistance); i--) {
    Id<IrNode> id = nodes[size_t(i)];
    if (state.nodeDeleted[id]) continue;
    const IrNode& node = state.program.nodes[id];
    if (isOperation(node, BuiltinOperation::MapRemove)) {
      return state.localUses[size_t(node.destination.index)].empty() ? id : Id<IrNode>{};
    }
    if (!onlyComputes(state, id) || mayFailInView(state, id)) return {};
  }
  return {};
}

/// The node releases a value, and nobody can tell.
bool isPlainEnd(const ReferenceState& state, Id<IrNode> id) {
  if (state.program.nodes[id].kind != IrNodeKind::Release) return false;
  Id<Type> type = currentLocalType(state, irOperand(state.program, id, 0));
  return type == stringType;
}

/// Whether the node has nothing to do with what lists hold.
bool leavesListsAlone(const ReferenceState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  return state.nodeDeleted[id] || isPlainEnd(state, id) ||
         (onlyComputes(state, id) && !mayFailInView(state, id) &&
          node.kind != IrNodeKind::ElementAddress && node.kind != IrNodeKind::Builtin);
}

/// Whether the first operands of both nodes are the same, as many as `count` says, with only
/// computations between them.
bool isSameEntry(const ReferenceState& state, std::span<const Id<IrNode>> nodes, Id<IrNode> removal,
                 Id<IrNode> set, int count) {
  SameWork work{state, state.nodeBlock[set], state.nodePosition[removal]};
  for (int position = 0; position < count; position++) {
    if (!isSameWork(work, copiedFrom(work, irOperand(state.program, removal, position)),
                    copiedFrom(work, irOperand(state.program, set, position)))) {
      return false;
    }
  }
  auto range = nodes.subspan(size_t(work.first), size_t(state.nodePosition[set] - work.first));
  return std::ranges::all_of(range, [&](Id<IrNode> id) {
    if (state.nodeDeleted[id] || id == removal || isPlainEnd(state, id)) return true;
    Id<IrLocal> changed = state.program.nodes[id].destination;
    return onlyComputes(state, id) && std::ranges::find(work.fixed, changed) == work.fixed.end();
  });
}

/// The node before `insertion` that takes an element out of the same list, whose gap stays until
/// then without anybody seeing it.
Id<IrNode> gapBefore(const ReferenceState& state, std::span<const Id<IrNode>> nodes,
                     Id<IrNode> insertion) {
  int32_t end = state.nodePosition[insertion];
  for (int32_t i = end - 1; i >= std::max(0, end - maximumDistance); i--) {
    Id<IrNode> id = nodes[size_t(i)];
    if (isOperation(state.program.nodes[id], BuiltinOperation::ListRemoveAt) &&
        !state.nodeDeleted[id]) {
      return isSameEntry(state, nodes, id, insertion, 1) ? id : Id<IrNode>{};
    }
    if (!leavesListsAlone(state, id)) return {};
  }
  return {};
}

}  // namespace

void renewEntries(ReferenceState& state) {
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    std::span<const Id<IrNode>> nodes = state.program.blocks[block].nodes;
    for (Id<IrNode> set : nodes) {
      IrNode& node = state.program.nodes[set];
      if (!isOperation(node, BuiltinOperation::MapSet) || state.nodeDeleted[set] ||
          !canRenew(state, currentLocalType(state, irOperand(state.program, set, 0)))) {
        continue;
      }
      Id<IrNode> removal = removalBefore(state, nodes, state.nodePosition[set]);
      if (!removal || !isSameEntry(state, nodes, removal, set, 2)) continue;
      node.builtin = BuiltinOperation::MapRenew;
      state.nodeDeleted[removal] = true;
    }
  }
}

void moveElements(ReferenceState& state) {
  if (state.hasExportedEntries) return;  // they could see the list when the index is out of range
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    std::span<const Id<IrNode>> nodes = state.program.blocks[block].nodes;
    for (Id<IrNode> insertion : nodes) {
      if (!isOperation(state.program.nodes[insertion], BuiltinOperation::ListInsert) ||
          state.nodeDeleted[insertion]) {
        continue;
      }
      Id<IrNode> removal = gapBefore(state, nodes, insertion);
      if (!removal) continue;
      std::span<const Id<IrLocal>> inserted = irOperands(state.program, insertion);
      Id<IrLocal> gap = irOperand(state.program, removal, 1);
      std::array<Id<IrLocal>, 4> operands{inserted[0], inserted[1], inserted[2], gap};
      auto isWritten = [&](Id<IrNode> id) {
        return !state.nodeDeleted[id] && state.program.nodes[id].destination == gap;
      };
      auto between =
          nodes.subspan(size_t(state.nodePosition[removal]),
                        size_t(state.nodePosition[insertion] - state.nodePosition[removal]));
      if (std::ranges::any_of(between, isWritten)) continue;
      setIrOperands(state.program, insertion, operands);
      state.program.nodes[insertion].integer = state.program.nodes[removal].integer = 1;
    }
  }
}

}  // namespace rung
