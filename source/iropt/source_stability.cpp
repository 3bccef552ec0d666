/*
 * Tells whether values and places stay as they are while a range of nodes runs. `collectChanges`
 * goes first: it records in the state which locals the range writes or gives up and which abstract
 * locations it may change, replacing the record of the run before. The queries read that record,
 * so their answers hold for the last range alone; `isWalkedInPeace` collects a range of its own.
 * `isReferenceStable` and `isPlaceStable` lead into each other, from a value back to the place it
 * was loaded from and on to what holds that place, and answer false where they cannot follow.
 */
#include "iropt/source_stability.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "iropt/reference_queries.h"

namespace rung {
namespace {

// A chain of definitions that goes deeper than this counts as unstable, which is the cautious
// answer.
constexpr int maximumDepth = 12;

/// The reference in the local goes somewhere else, and with it that of whatever the local was
/// copied from.
void giveUp(ReferenceState& state, Id<IrLocal> local) {
  // A local that was given up before ends the walk, so copies that lead round in a circle cannot
  // keep it going.
  while (state.givenUpLocals.add(local) && !isParameter(state, local)) {
    Id<IrNode> definition = findSoleDefinition(state, local);
    // The walk stops at a loan, so what the loan was copied from does not count as given up.
    if (!definition || state.nodeMarks[definition].isLoan) return;
    switch (state.program.nodes[definition].kind) {
      case IrNodeKind::Copy:
      case IrNodeKind::Payload:
      case IrNodeKind::Wrap:
      case IrNodeKind::ToInterface: break;
      default: return;
    }
    local = irOperand(state.program, definition, 0);
  }
}

/// Neither the field nor the whole record is written.
bool isFieldKept(const ReferenceState& state, Id<Type> record, int32_t field) {
  // Locations go by type and field, not by object: a write to the same field of another record of
  // this type counts too. Position -1 stands for the whole record, whose replacement would change
  // the field without naming it.
  return field >= 0 && isLocationKept(state, fieldLocation(state, record, field)) &&
         isLocationKept(state, fieldLocation(state, record, -1));
}

bool isReferenceStable(const ReferenceState& state, Id<IrLocal> value, int depth);

/// The address is that of an array of the function's own, which stays for as long as the nodes run.
bool isInOwnArray(const ReferenceState& state, Id<IrLocal> address) {
  Id<IrNode> definition = findSoleDefinition(state, address);
  if (!definition || state.program.nodes[definition].kind != IrNodeKind::LocalAddress) return false;
  Id<IrLocal> array = irOperand(state.program, definition, 0);
  // Writes to single elements do not show here; `isPlaceStable` asks for the element location
  // besides.
  return !state.writtenLocals.contains(array) && !state.givenUpLocals.contains(array) &&
         isOwnArray(state, array);
}

/// Nothing replaces the record or a part of it.
bool isRecordKept(const ReferenceState& state, Id<Type> type) {
  // Other types give false here, while `isContentKept` gives true for them: this one needs a
  // record or array to vouch for.
  return isStructOrArrayType(state, type) &&
         std::ranges::all_of(replacementLocations(state, type), [&](AbstractLocation location) {
           return isLocationKept(state, location);
         });
}

/// The function's own record keeps its references, although others know its address.
bool isOwnRecordKept(const ReferenceState& state, Id<IrLocal> local) {
  // Unlike `isReferenceStable` this does not refuse an escaped local. It relies on the replacement
  // locations instead, which also cover writes through an address that others know.
  return !state.writtenLocals.contains(local) && !state.givenUpLocals.contains(local) &&
         isRecordKept(state, currentLocalType(state, local)) && isFreshReferenceLocal(state, local);
}

/// What stands at the address stays there.
bool isPlaceStable(const ReferenceState& state, Id<IrLocal> address, int depth) {
  if (depth > maximumDepth) return false;
  // A parameter has no definition to follow, so nothing of the record it leads to may be replaced,
  // whichever part is asked for.
  if (isParameter(state, address)) {
    Id<Type> type = currentLocalType(state, address);
    return analysisTypeKind(state, type) == TypeKind::Address &&
           isRecordKept(state, componentType(state, type));
  }
  Id<IrNode> definition = findSoleDefinition(state, address);
  if (!definition) return false;
  const IrNode& node = state.program.nodes[definition];
  auto base = [&] { return irOperand(state.program, definition, 0); };
  switch (node.kind) {
    case IrNodeKind::LocalAddress:
      return isReferenceStable(state, base(), depth + 1) || isOwnRecordKept(state, base());
    case IrNodeKind::FieldAddress:
      return isFieldKept(state, currentLocalType(state, base()), node.target) &&
             isValueStable(state, base(), depth + 1);
    case IrNodeKind::ElementAddress:
      // For an array of the function's own, element writes are all that is left to rule out. Any
      // other array can also be replaced as a whole or lose its holder, and for other containers
      // the container itself must be stable.
      if (analysisTypeKind(state, node.type) == TypeKind::Array && isInOwnArray(state, base())) {
        return isLocationKept(state, elementLocation(node.type));
      }
      return isLocationKept(state, elementLocation(node.type)) &&
             (analysisTypeKind(state, node.type) != TypeKind::Array ||
              isLocationKept(state, wholeValueLocation(state, node.type))) &&
             isValueStable(state, base(), depth + 1);
    default: return false;
  }
}

// Parameters and fresh locals are judged by themselves, others by their sole definition. Take a
// value loaded from the address of field 2 in a record that parameter `p` refers to: the load asks
// `isPlaceStable` at depth 1, which needs field 2 kept and `p` stable at depth 2. If `p` is a
// reference, that holds while it is not written, lent, escaped or given up.
bool isReferenceStable(const ReferenceState& state, Id<IrLocal> value, int depth) {
  const LocalMarks& marks = state.localMarks[size_t(value.index)];
  if (depth > maximumDepth || marks.isEscaped || state.givenUpLocals.contains(value)) return false;
  // Others only pass on what a place keeps, whatever they get later.
  bool isWritten = state.writtenLocals.contains(value);
  if (isParameter(state, value)) return !isWritten && !marks.isLent;
  if (isFreshReferenceLocal(state, value)) return !isWritten;
  Id<IrNode> definition = findSoleDefinition(state, value);
  if (!definition) return false;
  const IrNode& node = state.program.nodes[definition];
  auto source = [&] { return irOperand(state.program, definition, 0); };
  switch (node.kind) {
    case IrNodeKind::Constant: return true;
    case IrNodeKind::Copy:
      // A reference that went on from a local of its own is followed no further.
      return (state.nodeMarks[definition].isLoan || !isFreshReferenceLocal(state, source())) &&
             isReferenceStable(state, source(), depth + 1);
    case IrNodeKind::Payload: return isReferenceStable(state, source(), depth + 1);
    case IrNodeKind::Load: return isPlaceStable(state, source(), depth + 1);
    case IrNodeKind::Field:
      return isFieldKept(state, currentLocalType(state, source()), node.target) &&
             isValueStable(state, source(), depth + 1);
    default: return false;
  }
}

}  // namespace

// Accepts a local only if its address goes straight into element addresses and these into loads
// and stores. A call that gets the address, or a copy of it, is enough to refuse.
bool isOwnArray(const ReferenceState& state, Id<IrLocal> local) {
  auto node = [&](Id<IrNode> id) -> const IrNode& { return state.program.nodes[id]; };
  auto usesOf = [&](Id<IrNode> id) -> const std::vector<Id<IrNode>>& {
    return state.localUses[size_t(node(id).destination.index)];
  };
  auto isAccess = [&](Id<IrNode> id) {
    return node(id).kind == IrNodeKind::Load || node(id).kind == IrNodeKind::Store;
  };
  auto findsElement = [&](Id<IrNode> id) {
    return node(id).kind == IrNodeKind::ElementAddress && std::ranges::all_of(usesOf(id), isAccess);
  };
  return !isParameter(state, local) &&
         std::ranges::all_of(state.localDefinitions[size_t(local.index)],
                             [&](Id<IrNode> id) { return node(id).kind == IrNodeKind::Default; }) &&
         std::ranges::all_of(state.localUses[size_t(local.index)], [&](Id<IrNode> id) {
           return node(id).kind == IrNodeKind::Release ||
                  (node(id).kind == IrNodeKind::LocalAddress &&
                   std::ranges::all_of(usesOf(id), findsElement));
         });
}

void collectChanges(ReferenceState& state, std::span<const Id<IrNode>> nodes, ChangeView view) {
  state.writtenLocals.clear();
  state.givenUpLocals.clear();
  state.changedLocations = newZeroWordList(state);
  state.changesAnything = false;
  std::vector<AbstractLocation> locations;
  std::vector<Id<IrFunction>> callees;
  int effects = 0;
  for (Id<IrNode> id : nodes) {
    const IrNode& node = state.program.nodes[id];
    const NodeMarks& marks = state.nodeMarks[id];
    if (node.destination) state.writtenLocals.add(node.destination);
    std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
    // A release or a move gives up all operands; other nodes only those that they take.
    bool givesUpAll = node.kind == IrNodeKind::Release || marks.isMove;
    for (size_t i = 0; i < operands.size(); i++) {
      if (givesUpAll || takesOperand(state.program, node, i)) giveUp(state, operands[i]);
    }
    // In this view such a node still counts for the locals it writes and gives up, but not for its
    // other effects.
    if (marks.returnsRecord && view == ChangeView::References) continue;
    effects |= summarizeNodeEffects(state, id, locations, callees, EffectView::FromInside);
  }
  FunctionEffects all{.locations = std::move(state.changedLocations)};
  // Many nodes may call the same function; its effects need merging only once.
  std::sort(callees.begin(), callees.end());
  callees.erase(std::unique(callees.begin(), callees.end()), callees.end());
  for (Id<IrFunction> callee : callees) mergeEffects(all, functionEffects(state, callee));
  addFlags(all, effects);
  // This looks at the effects merged so far, so the callees have to be in before it.
  all.isOpaque |= meetsOthers(state, all);
  // Tasks may run in between, so whatever they do counts as done by the range, and outside effects
  // too if they leave the program.
  if (all.runsTasks) {
    mergeEffects(all, state.taskEffects);
    if (state.taskEffects.leavesProgram) mergeEffects(all, state.outsideEffects);
  }
  for (AbstractLocation location : locations) {
    if (const int32_t* number = state.locationIndex.find(location)) {
      setBit(all.locations, *number);
    } else {
      all.isOpaque = true;  // only seen from inside the function
    }
  }
  state.changedLocations = std::move(all.locations);
  state.changesAnything = all.isOpaque;
  state.leavesProgram = all.leavesProgram;
}

bool isLocationKept(const ReferenceState& state, AbstractLocation location) {
  if (state.changesAnything) return false;
  const int32_t* number = state.locationIndex.find(location);
  // A location without a number cannot be a recorded change, because `collectChanges` sets
  // `changesAnything` when it meets one.
  return number == nullptr || !testBit(state.changedLocations, *number);
}

bool isWalkedInPeace(ReferenceState& state, std::span<const Id<IrLocal>> locals,
                     std::span<const Id<IrNode>> range) {
  auto operation = [&](Id<IrNode> id) {
    const IrNode& node = state.program.nodes[id];
    return node.kind == IrNodeKind::Builtin ? std::optional(node.builtin) : std::nullopt;
  };
  auto walked = std::ranges::find_if(locals, [&](Id<IrLocal> local) {
    return std::ranges::any_of(state.localUses[size_t(local.index)], [&](Id<IrNode> use) {
      return operation(use) == BuiltinOperation::MapStart;
    });
  });
  // Without a walked map nothing is collected, and the record of an earlier `collectChanges` stays
  // in place.
  if (walked == locals.end()) return true;
  Id<Type> map = currentLocalType(state, *walked);
  std::vector<Id<IrNode>> nodes;
  // Removing from a map whose type has a plain release is left out of the changes, so it does not
  // count against the walk.
  std::ranges::copy_if(range, std::back_inserter(nodes), [&](Id<IrNode> id) {
    return operation(id) != BuiltinOperation::MapRemove ||
           !hasPlainRelease(state, currentLocalType(state, irOperand(state.program, id, 0)));
  });
  collectChanges(state, nodes, ChangeView::References);
  return isLocationKept(state, elementLocation(map)) && isLocationKept(state, shapeLocation(map));
}

bool areFieldsKept(const ReferenceState& state, Id<Type> type) {
  std::vector<AbstractLocation> locations = structFieldLocations(state, type);
  return std::all_of(locations.begin(), locations.end(),
                     [&](AbstractLocation location) { return isLocationKept(state, location); });
}

// Goes down through records and arrays held by value. For a record with a number in field 0 and an
// inner record in field 1 it asks for the whole value, both fields, then the inner record
// likewise. Other types end the descent with true, so what a reference leads to is not looked at.
bool isContentKept(const ReferenceState& state, Id<Type> type) {
  if (!isStructOrArrayType(state, type)) return true;
  if (!isLocationKept(state, wholeValueLocation(state, type))) return false;
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Array) {
    return isLocationKept(state, elementLocation(type)) && isContentKept(state, row.first);
  }
  const std::vector<Id<Member>>& members = state.context.declarations[row.declaration].members;
  return std::all_of(members.begin(), members.end(), [&](Id<Member> id) {
    const Member& member = state.context.members[id];
    return !member.type || (isLocationKept(state, fieldLocation(state, type, member.position)) &&
                            isContentKept(state, member.type));
  });
}

// The type picks the walk: for an address what stands there must stay, for other values the
// reference itself. Passing `depth` on keeps one limit for both.
bool isValueStable(const ReferenceState& state, Id<IrLocal> value, int depth) {
  bool isAddress = analysisTypeKind(state, currentLocalType(state, value)) == TypeKind::Address;
  return isAddress ? isPlaceStable(state, value, depth) : isReferenceStable(state, value, depth);
}

}  // namespace rung
