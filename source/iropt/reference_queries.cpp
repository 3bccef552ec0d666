/*
 * Answers what passes over reference counts ask before they change a function: whether the end of
 * a value can go unseen, who owns the reference in a local, and whether a use only looks at it.
 * Whether a release is plain, or a local fresh or only read, is answered with false when a node
 * kind is not known or a limit is passed. Queries about locals read the use and definition lists,
 * places and marks in the state, so these must be built for the current function first. The
 * helpers that make and insert nodes update places and marks, but not those lists.
 */
#include "iropt/reference_queries.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The first address has depth 0, so eight further steps, such as a field of a field, are followed
// and a ninth gives false. This also ends the walk when a loop makes an address from itself.
constexpr int maximumDepth = 8;
// Counts over all locals that `isFreshReferenceLocal` walks together: the 101st definition gives
// false.
constexpr size_t maximumDefinitions = 100;

/// Nodes that only take apart and free what is released.
bool isPlainNode(IrNodeKind kind) {
  switch (kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Copy:
    case IrNodeKind::Default:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Load:
    case IrNodeKind::Field:
    case IrNodeKind::Free:
    case IrNodeKind::HasValue:
    case IrNodeKind::Payload:
    case IrNodeKind::Jump:
    case IrNodeKind::Branch:
    case IrNodeKind::Return: return true;
    default: return false;
  }
}

/// Adds the types of all that may end with a value of the type. False when the end can be seen.
bool followRelease(ReferenceState& state, Id<Type> type, Set<Id<Type>>& met) {
  // A type met before gives true, which ends the walk for types that contain themselves. This is
  // an assumption until the whole walk is done, since another part may still make the result
  // false.
  if (!type || !isRefCountedType(state.context, type) || !met.add(type)) return true;
  if (const bool* known = state.plainReleases.find(type)) return *known;
  const Type row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::String: return true;
    case TypeKind::Interface: {
      // A single weak target in the program rules out every interface, whichever types implement
      // it.
      if (!state.weakTargets.empty() || isOpenInterface(state, type)) return false;
      Id<IrInterface> interface = state.program.interfaceByType.valueOr(type, {});
      return interface &&
             std::all_of(state.program.implementations.begin(), state.program.implementations.end(),
                         [&](const IrImplementation& implementation) {
                           return !canStandBehind(state.context, state.program, implementation,
                                                  interface) ||
                                  followRelease(state, implementation.type, met);
                         });
    }
    case TypeKind::Reference: break;
    case TypeKind::Registration: return false;
    default:
      return !anyPart(state.context, type,
                      [&](Id<Type> part) { return !followRelease(state, part, met); });
  }
  const Id<IrRecord>* record = state.program.recordByType.find(type);
  if (record == nullptr || state.weakTargets.contains(type)) return false;
  Id<IrFunction> destroy = state.program.records[*record].destroy;
  // Without a body there is nothing to look through, so the answer is no.
  if (!destroy || state.program.functions[destroy].blocks.empty()) return false;
  for (Id<IrBlock> block : state.program.functions[destroy].blocks) {
    for (Id<IrNode> node : state.program.blocks[block].nodes) {
      IrNodeKind kind = state.program.nodes[node].kind;
      if (isPlainNode(kind)) continue;
      // Besides plain nodes only releases are accepted, and their types are followed in turn. One
      // call or store in the destroy function gives false, even if it had no visible effect.
      if (kind != IrNodeKind::Release ||
          !followRelease(
              state, irLocalType(state.program, destroy, irOperand(state.program, node, 0)), met)) {
        return false;
      }
    }
  }
  return true;
}

/// The address is only read through, or called on by functions that leave their receiver as it is.
/// With `mayStoreNumbers` also written through, but no reference.
bool isSafeAddress(const AnalysisState& state, Id<IrLocal> local, bool mayStoreNumbers, int depth) {
  // An address without uses passes, but not a missing local or one nested too deeply.
  if (depth > maximumDepth || !local) return false;
  for (Id<IrNode> use : state.localUses[size_t(local.index)]) {
    const IrNode& node = state.program.nodes[use];
    std::span<const Id<IrLocal>> operands = irOperands(state.program, use);
    switch (node.kind) {
      case IrNodeKind::Load: break;
      case IrNodeKind::Store:
        // As operand 1 the address itself would be stored somewhere, and its uses could no longer
        // be followed.
        if (mayStoreNumbers && operands[1] != local &&
            !isRefCountedType(state.context, currentLocalType(state, operands[1]))) {
          break;
        }
        return false;
      case IrNodeKind::FieldAddress:
      case IrNodeKind::ElementAddress:
        // The local must be the base and not the index, and the address made from it has to pass
        // the same test.
        if (operands[0] == local &&
            isSafeAddress(state, node.destination, mayStoreNumbers, depth + 1)) {
          break;
        }
        return false;
      case IrNodeKind::Call:
        // The node uses the local, so if it is not among the later operands it is the first, the
        // receiver. About other arguments `neverWritesReceiver` says nothing.
        if (state.neverWritesReceiver[{node.target}] &&
            std::find(operands.begin() + 1, operands.end(), local) == operands.end()) {
          break;
        }
        return false;
      default: return false;
    }
  }
  return true;
}

}  // namespace

bool isReferenceOrRecordType(const CompilationContext& context, Id<Type> type) {
  TypeKind kind = typeKindOf(context, withoutNull(context, type));
  bool isReference = typeFacts[kind].isCounted && typeFacts[kind].isNullAtZero;
  return isReference || (kind == TypeKind::Struct && isRefCountedType(context, type));
}

bool hasPlainRelease(ReferenceState& state, Id<Type> type) {
  // Answers are kept and not checked again, so the weak targets and destroy functions that they
  // rest on must be settled before the first question.
  if (const bool* known = state.plainReleases.find(type)) return *known;
  Set<Id<Type>> met;
  bool isPlain = followRelease(state, type, met);
  state.plainReleases.add(type, isPlain);
  // What can end with a value whose end nobody sees is no different.
  for (Id<Type> part : met) {
    // After a false the other types stay unknown: the walk stopped early, and a true inside it may
    // rest on a type that was still being followed.
    if (isPlain) state.plainReleases.add(part, true);
  }
  return isPlain;
}

std::vector<AbstractLocation> structFieldLocations(const AnalysisState& state, Id<Type> type) {
  std::vector<AbstractLocation> locations;
  std::vector<Id<Type>> records{type};
  // The list grows while it is walked, so the loop goes by index and copies each id; a reference
  // into the list could dangle after `push_back`.
  for (size_t next = 0; next < records.size(); next++) {
    Id<Type> record = records[next];
    Id<Declaration> declaration = state.context.types[record].declaration;
    for (Id<Member> id : state.context.declarations[declaration].members) {
      const Member& member = state.context.members[id];
      if (!member.type || !isRefCountedType(state.context, member.type)) continue;
      locations.push_back(fieldLocation(state, record, member.position));
      Id<Type> part = member.type;
      // An array of arrays adds one location for each level, and `part` ends as the innermost
      // element type. Of a list only the field itself is added.
      while (analysisTypeKind(state, part) == TypeKind::Array) {
        locations.push_back(elementLocation(part));
        part = componentType(state, part);
      }
      if (analysisTypeKind(state, part) == TypeKind::Struct &&
          std::find(records.begin(), records.end(), part) == records.end()) {
        // Locations name the record type and not the path to it, so one visit is enough for a
        // record that occurs in several fields.
        records.push_back(part);
      }
    }
  }
  return locations;
}

// `Copy`, `Constant` and `Default` give false here, so `isFreshReferenceLocal` deals with them
// itself.
bool makesReference(const IrProgram& program, Id<IrNode> id) {
  const IrNode& node = program.nodes[id];
  switch (node.kind) {
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Allocate:
    case IrNodeKind::Call:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::ToInterface:
    case IrNodeKind::Cast:
    case IrNodeKind::Wrap: return true;
    case IrNodeKind::Builtin: return !lendsResult(node);
    default: return false;
  }
}

Id<IrNode> newReferenceNode(ReferenceState& state, IrNodeKind kind, Id<IrLocal> destination,
                            std::initializer_list<Id<IrLocal>> operands, SourceLocation location) {
  Id<IrNode> node = newIrNode(state.program, kind, destination, location);
  setIrOperands(state.program, node, {operands.begin(), operands.size()});
  // The columns are indexed by node and must cover the new one. Block and position stay at -1
  // until `insertNodeInBlock` sets them.
  state.nodeBlock.growTo(state.program.nodes.size(), -1);
  state.nodePosition.growTo(state.program.nodes.size(), -1);
  state.nodeDeleted.growTo(state.program.nodes.size(), false);
  state.nodeMarks.growTo(state.program.nodes.size(), {});
  return node;
}

void insertNodeInBlock(ReferenceState& state, int32_t block, int32_t index, Id<IrNode> node) {
  std::vector<Id<IrNode>>& nodes = irBlockNodes(state.program, state.currentFunction, block);
  nodes.insert(nodes.begin() + index, node);
  state.nodeBlock[node] = block;
  // Nodes behind the new one move up by one: an insertion at 2 into a block of five numbers
  // positions 2 to 5 again.
  for (size_t i = size_t(index); i < nodes.size(); i++) state.nodePosition[nodes[i]] = int32_t(i);
}

std::span<const Id<IrNode>> laterUsesInBlock(const AnalysisState& state, Id<IrLocal> local,
                                             Id<IrNode> node) {
  constexpr std::ptrdiff_t most = 100;
  auto placeOf = [&](Id<IrNode> id) {
    return std::pair(state.nodeBlock[id], state.nodePosition[id]);
  };
  auto isBefore = [&](Id<IrNode> a, Id<IrNode> b) { return placeOf(a) < placeOf(b); };
  const std::vector<Id<IrNode>>& uses = state.localUses[size_t(local.index)];
  // The search needs the uses sorted by block and position. For a node at (2, 5) and uses at (2,
  // 3), (2, 5), (2, 9) and (3, 0), it skips the first two, and the loop stops at block 3, which
  // leaves (2, 9).
  auto first = std::upper_bound(uses.begin(), uses.end(), node, isBefore);
  auto last = first;
  while (last != uses.end() && last - first < most &&
         state.nodeBlock[*last] == state.nodeBlock[node]) {
    ++last;
  }
  // The span points into `localUses` and holds only while that list is unchanged. A hundred
  // results may mean that more follow.
  return {first, last};
}

bool isFreshReferenceLocal(const ReferenceState& state, Id<IrLocal> local) {
  // The local and those that it was copied from.
  std::vector<Id<IrLocal>> locals{local};
  size_t definitions = 0;
  for (size_t next = 0; next < locals.size(); next++) {
    // What a parameter comes with belongs to the caller.
    if (isParameter(state, locals[next]) || state.localMarks[size_t(locals[next].index)].isLent) {
      return false;
    }
    for (Id<IrNode> id : state.localDefinitions[size_t(locals[next].index)]) {
      if (state.nodeDeleted[id]) continue;
      // The mark has to be asked for as well as the kind, because a loan keeps a kind that
      // otherwise makes a reference.
      if (++definitions > maximumDefinitions || state.nodeMarks[id].isLoan) return false;
      IrNodeKind kind = state.program.nodes[id].kind;
      if (kind == IrNodeKind::Copy) {
        Id<IrLocal> source = irOperand(state.program, id, 0);
        // Copies in a loop lead back to locals already listed; not adding them again lets the walk
        // end.
        if (std::find(locals.begin(), locals.end(), source) == locals.end()) {
          locals.push_back(source);
        }
      } else if (kind != IrNodeKind::Constant && kind != IrNodeKind::Default &&
                 !makesReference(state.program, id)) {
        return false;
      }
    }
  }
  // Without a live definition nothing shows that the function owns a reference.
  return definitions > 0;
}

bool isReadOnlyUseLocal(const AnalysisState& state, Id<IrLocal> local) {
  return isSafeAddress(state, local, false, 0);
}

bool takesKey(const ReferenceState& state, Id<IrNode> id, Id<IrLocal> local) {
  const IrNode& node = state.program.nodes[id];
  if (node.kind != IrNodeKind::Builtin || operationFacts(node.builtin).loan != OperationLoan::Key ||
      node.integer == 1) {
    return false;
  }
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  // The local must be the key alone; as the map or the value too, it would be used in a second
  // way.
  return operands.size() == 3 && operands[1] == local && operands[0] != local &&
         operands[2] != local;
}

bool isBorrowingUse(const ReferenceState& state, Id<IrNode> id, Id<IrLocal> local) {
  const IrNode& node = state.program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  for (size_t i = 0; i < operands.size(); i++) {
    // One operand that the node takes over decides, even when the same local also stands where it
    // is only read.
    if (operands[i] == local && takesOperand(state.program, node, i)) return false;
  }
  switch (node.kind) {
    // Numbers may be stored through the address here, since they leave the counts alone;
    // `isReadOnlyUseLocal` does not allow even that.
    case IrNodeKind::LocalAddress: return isSafeAddress(state, node.destination, true, 0);
    case IrNodeKind::Builtin: return !operationFacts(node.builtin).keepsCounts;
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Compare:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::ElementAddress:
    case IrNodeKind::Load:
    case IrNodeKind::Field:
    case IrNodeKind::Call:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::Cast:
    case IrNodeKind::Same:
    case IrNodeKind::HasValue:
    case IrNodeKind::Payload:
    case IrNodeKind::Fail:
    case IrNodeKind::Branch:
    case IrNodeKind::CallValue: return true;
    default: return false;
  }
}

Id<IrLocal> nullOnEdge(const ReferenceState& state, int32_t from, int32_t to) {
  std::span<const Id<IrNode>> nodes = irBlockNodes(state.program, state.currentFunction, from);
  const IrNode& branch = state.program.nodes[nodes.back()];
  // If both ways lead to `to`, arriving there says nothing about the test.
  if (branch.kind != IrNodeKind::Branch || branch.elseBlock != to || branch.thenBlock == to)
    return {};
  Id<IrNode> test = findSoleDefinition(state, irOperand(state.program, nodes.back(), 0));
  if (!test || state.program.nodes[test].kind != IrNodeKind::HasValue ||
      state.nodeBlock[test] != from) {
    return {};
  }
  Id<IrLocal> local = irOperand(state.program, test, 0);
  // The test speaks of the local at the moment it ran, so a later write in the block makes it
  // stale. A test from another block was refused above, because only the nodes of `from` are
  // searched for such writes.
  bool isOld = std::ranges::any_of(
      nodes.subspan(size_t(state.nodePosition[test]) + 1),
      [&](Id<IrNode> node) { return state.program.nodes[node].destination == local; });
  return isOld ? Id<IrLocal>{} : local;
}

bool passesValueOn(const AnalysisState& state, const IrNode& node) {
  switch (node.kind) {
    case IrNodeKind::Copy:
    case IrNodeKind::LocalAddress:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::ElementAddress:
    case IrNodeKind::Load:
    case IrNodeKind::Field:
    case IrNodeKind::Payload: break;
    case IrNodeKind::Builtin:
      if (!lendsResult(node) &&
          analysisTypeKind(state, currentLocalType(state, node.destination)) != TypeKind::Address) {
        return false;
      }
      break;
    default: return false;
  }
  // A number read out of a record ends the trail: only addresses and counted values count as
  // passed on.
  Id<Type> type = currentLocalType(state, node.destination);
  return analysisTypeKind(state, type) == TypeKind::Address ||
         isRefCountedType(state.context, type);
}

}  // namespace rung
