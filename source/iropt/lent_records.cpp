/*
 * Saves the references taken for a record that is copied only to be put into a map. For each
 * retaining copy of a record, `mapSetBehind` looks for a single map set later in the same block,
 * with nothing in between that could disturb the source. If there is one, the copy becomes a loan
 * and the set is marked to match.
 */
#include "iropt/lent_records.h"

#include <algorithm>

#include "iropt/reference_queries.h"

namespace rung {
namespace {

/// The node leaves the source of the copy and its references alone.
bool staysAside(const ReferenceState& state, Id<IrNode> id, Id<IrLocal> source) {
  const IrNode& node = state.program.nodes[id];
  if (node.destination == source) return false;
  switch (node.kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::LocalAddress:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Load: return true;
    // Even a plain copy of the source is refused, since it might take over the source's
    // references.
    case IrNodeKind::Copy: return irOperand(state.program, id, 0) != source;
    default: return false;
  }
}

/// The node that puts the copy into a map and comes right behind it; none when the copy has other
/// uses.
Id<IrNode> mapSetBehind(const ReferenceState& state, Id<IrNode> copy) {
  Id<IrLocal> value = state.program.nodes[copy].destination;
  Id<IrNode> set{};
  for (Id<IrNode> use : state.localUses[size_t(value.index)]) {
    if (state.nodeDeleted[use]) continue;
    const IrNode& node = state.program.nodes[use];
    // A second use, another block, a use ahead of the copy or use as the key all rule the loan
    // out.
    if (set || node.kind != IrNodeKind::Builtin || node.builtin != BuiltinOperation::MapSet ||
        state.nodeBlock[use] != state.nodeBlock[copy] ||
        state.nodePosition[use] < state.nodePosition[copy] ||
        irOperand(state.program, use, 1) == value) {
      return {};
    }
    set = use;
  }
  if (!set || findSoleDefinition(state, value) != copy) return {};
  const std::vector<Id<IrNode>>& nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[copy]);
  Id<IrLocal> source = irOperand(state.program, copy, 0);
  // The loan relies on the source's references until the set has run, so each remaining node up to
  // there has to leave them alone.
  for (int32_t i = state.nodePosition[copy] + 1; i < state.nodePosition[set]; i++) {
    Id<IrNode> between = nodes[size_t(i)];
    if (!state.nodeDeleted[between] && !staysAside(state, between, source)) return {};
  }
  return set;
}

}  // namespace

void lendRecordsToMaps(ReferenceState& state, std::span<const Id<IrNode>> copies) {
  for (Id<IrNode> copy : copies) {
    IrNode& node = state.program.nodes[copy];
    if (node.kind != IrNodeKind::CopyRetain ||
        analysisTypeKind(state, currentLocalType(state, node.destination)) != TypeKind::Struct) {
      continue;
    }
    if (Id<IrNode> set = mapSetBehind(state, copy)) {
      node.kind = IrNodeKind::Copy;
      state.nodeMarks[copy].isLoan = true;
      // The mark is 2 if the set also returns a record, otherwise 1.
      state.program.nodes[set].target = state.nodeMarks[set].returnsRecord ? 2 : 1;
    }
  }
}

}  // namespace rung
