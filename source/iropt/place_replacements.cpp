/*
 * Answers small questions about the nodes of the current function, so that reference counts can be
 * dropped where a place or variable gives up its old value. findReplacement and findLastCopy start
 * from a release and walk back to the load or copy that gave the released value, and takeFromPlace
 * then rewrites a copy with such a Replacement. All of it leans on the definition and use lists,
 * blocks and positions in ReferenceState, which must match the nodes when these functions run.
 */
#include "iropt/place_replacements.h"

#include "model/type_queries.h"

namespace rung {
namespace {

/// What gave the released value, when it is of this kind, in the same block and for the release
/// alone.
Id<IrNode> sourceOfRelease(const ReferenceState& state, Id<IrNode> release, IrNodeKind kind) {
  Id<IrLocal> old = irOperand(state.program, release, 0);
  Id<IrNode> source = onlyDefinition(state, old);
  // The single use is the release itself, so nothing else reads the old value. With a second use,
  // dropping the load and the release would take the value from that reader.
  bool isSource = source && state.program.nodes[source].kind == kind &&
                  state.nodeBlock[source] == state.nodeBlock[release] &&
                  state.localUses[size_t(old.index)].size() == 1;
  return isSource ? source : Id<IrNode>{};
}

}  // namespace

std::optional<Replacement> findReplacement(const ReferenceState& state, Id<IrNode> release) {
  Id<IrNode> load = sourceOfRelease(state, release, IrNodeKind::Load);
  if (!load) return {};
  Id<IrLocal> address = irOperand(state.program, load, 0);
  const std::vector<Id<IrNode>>& nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[release]);
  // Looks strictly between the two nodes: with the load at position 3 and the release at 7, it
  // checks 4 to 6. A store matches only if it uses the very same address local; another local that
  // holds an equal address is not recognized.
  for (int32_t i = state.nodePosition[load] + 1; i < state.nodePosition[release]; i++) {
    Id<IrNode> id = nodes[size_t(i)];
    if (state.program.nodes[id].kind == IrNodeKind::Store &&
        irOperand(state.program, id, 0) == address) {
      return Replacement{load, id, release};
    }
  }
  return {};
}

Id<IrNode> findLastCopy(const ReferenceState& state, Id<IrNode> release) {
  Id<IrNode> copy = sourceOfRelease(state, release, IrNodeKind::Copy);
  if (!copy) return {};
  Id<IrLocal> variable = irOperand(state.program, copy, 0);
  return state.localMarks[size_t(variable.index)].isLent ? Id<IrNode>{} : copy;
}

Id<IrNode> onlyDefinition(const ReferenceState& state, Id<IrLocal> local) {
  // A parameter already has a value from the caller, so even a single definition in the list would
  // not be its only one.
  const std::vector<Id<IrNode>>& definitions = state.localDefinitions[size_t(local.index)];
  return !isParameter(state, local) && definitions.size() == 1 ? definitions[0] : Id<IrNode>{};
}

Id<IrLocal> copiedLocal(const ReferenceState& state, Id<IrNode> node) {
  IrNodeKind kind = state.program.nodes[node].kind;
  if (kind == IrNodeKind::Load) {
    // Steps from the load to the node that made its address. If that is a LocalAddress, its
    // operand 0 is the local itself, so the last line serves both ways.
    node = onlyDefinition(state, irOperand(state.program, node, 0));
    if (!node || state.program.nodes[node].kind != IrNodeKind::LocalAddress) return {};
  } else if (kind != IrNodeKind::Copy && kind != IrNodeKind::CopyRetain) {
    return {};
  }
  return irOperand(state.program, node, 0);
}

bool onlyComputes(const ReferenceState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  switch (node.kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Default:
    case IrNodeKind::Convert:
    case IrNodeKind::LocalAddress:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Load:
    case IrNodeKind::Field: return true;
    case IrNodeKind::ElementAddress: return analysisTypeKind(state, node.type) != TypeKind::Map;
    case IrNodeKind::Binary:
      return isNumericType(state.context, currentLocalType(state, node.destination));
    case IrNodeKind::Builtin:
      return node.builtin == BuiltinOperation::ListLength ||
             node.builtin == BuiltinOperation::StringLength;
    default: return false;
  }
}

bool mayFailInView(const ReferenceState& state, Id<IrNode> computation) {
  if (!state.hasExportedEntries) return false;
  const IrNode& node = state.program.nodes[computation];
  if (node.kind == IrNodeKind::ElementAddress) return node.integer != 1;
  return node.kind == IrNodeKind::Binary && !isSimple(node.operation) &&
         isIntegerType(state.context, currentLocalType(state, node.destination));
}

// The copy becomes a plain Copy that takes no reference, and the release that would have given one
// back goes too, so the count stays balanced. The store stays. Nodes are only marked as deleted,
// so lists and positions still contain them.
void takeFromPlace(ReferenceState& state, Id<IrNode> copy, const Replacement& replacement) {
  state.program.nodes[copy].kind = IrNodeKind::Copy;
  state.program.nodes[copy].integer = 1;
  state.nodeMarks[copy].isMove = true;
  state.nodeDeleted[replacement.load] = true;
  state.nodeDeleted[replacement.release] = true;
}

bool appendsToText(const IrNode& node) {
  return node.kind == IrNodeKind::Builtin && (node.builtin == BuiltinOperation::StringAppend ||
                                              node.builtin == BuiltinOperation::StringAppendInt);
}

bool isEmptyText(const ReferenceState& state, Id<IrLocal> value) {
  Id<IrNode> definition = onlyDefinition(state, value);
  // Follows plain copies back to the constant: for `a = ""; b = a; c = b`, asking about c goes
  // through b to a. A parameter or a local with several definitions ends the walk with false.
  while (definition && state.program.nodes[definition].kind == IrNodeKind::Copy) {
    definition = onlyDefinition(state, irOperand(state.program, definition, 0));
  }
  if (!definition) return false;
  const IrNode& node = state.program.nodes[definition];
  return node.kind == IrNodeKind::Constant && node.string &&
         state.program.strings[node.string].text.empty();
}

}  // namespace rung
