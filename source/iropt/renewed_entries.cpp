#include "iropt/renewed_entries.h"

#include <algorithm>

#include "iropt/place_replacements.h"
#include "iropt/reference_queries.h"
#include "iropt/same_work.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr int32_t maximumDistance = 20;  // from the removal to the new entry

bool isMapOperation(const IrNode& node, BuiltinOperation operation) {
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
    if (isMapOperation(node, BuiltinOperation::MapRemove)) {
      return state.localUses[size_t(node.destination.index)].empty() ? id : Id<IrNode>{};
    }
    if (!onlyComputes(state, id) || mayFailInView(state, id)) return {};
  }
  return {};
}

bool isSameEntry(const ReferenceState& state, std::span<const Id<IrNode>> nodes, Id<IrNode> removal,
                 Id<IrNode> set) {
  SameWork work{state, state.nodeBlock[set], state.nodePosition[removal]};
  for (int position : {0, 1}) {
    if (!isSameWork(work, copiedFrom(work, irOperand(state.program, removal, position)),
                    copiedFrom(work, irOperand(state.program, set, position)))) {
      return false;
    }
  }
  auto range = nodes.subspan(size_t(work.first), size_t(state.nodePosition[set] - work.first));
  return std::ranges::all_of(range, [&](Id<IrNode> id) {
    if (state.nodeDeleted[id] || id == removal) return true;
    Id<IrLocal> changed = state.program.nodes[id].destination;
    return onlyComputes(state, id) && std::ranges::find(work.fixed, changed) == work.fixed.end();
  });
}

}  // namespace

void renewEntries(ReferenceState& state) {
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    std::span<const Id<IrNode>> nodes = state.program.blocks[block].nodes;
    for (Id<IrNode> set : nodes) {
      IrNode& node = state.program.nodes[set];
      if (!isMapOperation(node, BuiltinOperation::MapSet) || state.nodeDeleted[set] ||
          !canRenew(state, currentLocalType(state, irOperand(state.program, set, 0)))) {
        continue;
      }
      Id<IrNode> removal = removalBefore(state, nodes, state.nodePosition[set]);
      if (!removal || !isSameEntry(state, nodes, removal, set)) continue;
      node.builtin = BuiltinOperation::MapRenew;
      state.nodeDeleted[removal] = true;
    }
  }
}

}  // namespace rung
