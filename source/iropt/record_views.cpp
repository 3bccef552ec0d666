/*
 * Marks locals that hold loaded records as views, which show the original memory instead of a copy
 * of their own. makeRecordViews collects the loads worth it, findGroup gathers the locals that
 * copy from each other, canView checks that nothing they show changes while they are in use, and
 * makeViews sets the mark. The decisions in ViewSearch are shared by all groups, so what is
 * settled for one load limits the later ones. The definition and use lists and node positions must
 * be built before the search.
 */
#include "iropt/record_views.h"

#include <algorithm>

#include "ir/lowering_state.h"
#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr int fewestFields = 9;  // fewer numbers are better read once

// Open means not looked at yet and is what resize fills in. Possible means that the local's own
// definitions and uses allow a view. View and Place are settled: canBeView refuses both, so such a
// local joins no later group.
enum class Decision : uint8_t { Open, Possible, View, Place };

struct ViewSearch {
  ReferenceState& state;
  HolderFlow& flow;
  std::vector<Decision> decisions{};  // by local

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  Id<IrLocal> source(Id<IrNode> id) const { return irOperand(state.program, id, 0); }
};

/// Locals that copy records from each other.
struct ViewGroup {
  std::vector<Id<IrLocal>> locals{};
  std::vector<Id<IrNode>> loads{};
  std::vector<Id<IrLocal>> originals{};  // further locals that they are copied from
};

// Counts nested fields, but only as far as needed: a struct of three structs with three numbers
// each gives 9 and stops there. A result below fewestFields is exact, a higher one only says that
// there are enough.
int countFields(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  if (row.kind == TypeKind::Array) return fewestFields;  // an index finds elements only in memory
  if (row.kind != TypeKind::Struct) return 1;
  int count = 0;
  for (Id<Member> member : context.declarations[row.declaration].members) {
    if (Id<Type> part = context.members[member].type) count += countFields(context, part);
    if (count >= fewestFields) break;
  }
  return count;
}

bool isCopy(IrNodeKind kind) { return kind == IrNodeKind::Copy || kind == IrNodeKind::CopyRetain; }

/// The node reads the record and can neither change it nor keep its address.
bool onlyReads(const ViewSearch& search, Id<IrNode> id) {
  // The local is a record and not an address, so a Store that uses it can only take it as the
  // value to write. Its address may be taken only if that address is itself just read.
  const IrNode& node = search.node(id);
  switch (node.kind) {
    case IrNodeKind::LocalAddress: return isReadOnlyUseLocal(search.state, node.destination);
    case IrNodeKind::Builtin: return node.builtin == BuiltinOperation::ListPush;
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Retain:
    case IrNodeKind::Release:
    case IrNodeKind::Field:
    case IrNodeKind::Store:
    case IrNodeKind::Call:
    case IrNodeKind::CallSlot:
    case IrNodeKind::Return: return true;
    default: return false;
  }
}

/// Such locals share their place with others.
bool isScratch(const ReferenceState& state, Id<IrLocal> local) {
  const IrFunction& function = state.program.functions[state.currentFunction];
  return function.locals[size_t(local.index)].name == scratchLocalName;
}

bool canBeView(ViewSearch& search, Id<IrLocal> local) {
  ReferenceState& state = search.state;
  Decision& decision = search.decisions[size_t(local.index)];
  // The answer is kept per local, so each one is examined once.
  if (decision != Decision::Open) return decision == Decision::Possible;
  Id<Type> type = currentLocalType(state, local);
  const std::vector<Id<IrNode>>& definitions = state.localDefinitions[size_t(local.index)];
  const std::vector<Id<IrNode>>& uses = state.localUses[size_t(local.index)];
  bool fits =
      !isParameter(state, local) && !isScratch(state, local) && isStructOrArrayType(state, type) &&
      std::all_of(definitions.begin(), definitions.end(),
                  [&](Id<IrNode> id) {
                    // Copies and loads have an original that a view can show. A local that is also
                    // defined in another way, such as by a call, needs a place of its own.
                    IrNodeKind kind = search.node(id).kind;
                    return isCopy(kind) || kind == IrNodeKind::Load || kind == IrNodeKind::Default;
                  }) &&
      std::all_of(uses.begin(), uses.end(), [&](Id<IrNode> id) { return onlyReads(search, id); });
  decision = fits ? Decision::Possible : Decision::Place;
  return fits;
}

/// Goes from the local to all that it is copied from or to, until there are too many.
ViewGroup findGroup(ViewSearch& search, Id<IrLocal> first, bool followsChoices) {
  ReferenceState& state = search.state;
  ViewGroup group{{first}};
  auto isTooLarge = [&] { return group.locals.size() > LiveRange::mostLocals; };
  auto meet = [&](Id<IrLocal> local) {
    if (std::find(group.locals.begin(), group.locals.end(), local) != group.locals.end())
      return true;
    if ((!followsChoices && !findSoleDefinition(state, local)) || !canBeView(search, local))
      return false;
    group.locals.push_back(local);
    return true;
  };
  // The list grows while it is walked, hence the index: meet may move the elements.
  for (size_t i = 0; i < group.locals.size(); i++) {
    auto local = size_t(group.locals[i].index);
    for (Id<IrNode> id : state.localDefinitions[local]) {
      // A group cut short here may lack loads and originals. Its size above mostLocals is the only
      // sign of that.
      if (isTooLarge()) return group;
      IrNodeKind kind = search.node(id).kind;
      if (kind == IrNodeKind::Load) group.loads.push_back(id);
      // A source that cannot join keeps its own memory, and the views will read from it.
      if (isCopy(kind) && !meet(search.source(id))) group.originals.push_back(search.source(id));
    }
    for (Id<IrNode> id : state.localUses[local]) {
      if (isTooLarge()) return group;
      // A destination that cannot join is no obstacle: it makes its own copy from the view.
      if (isCopy(search.node(id).kind)) meet(search.node(id).destination);
    }
  }
  return group;
}

/// Adds the addresses through which the records are read, unless there are too many.
void addAddresses(const ViewSearch& search, std::vector<Id<IrLocal>>& locals) {
  // Added addresses are walked too, so for `a = &v; f = &a.field` both a and f are found. Without
  // them the range would end at the last node that names v, though f still reads its memory.
  for (size_t i = 0; i < locals.size(); i++) {
    for (Id<IrNode> id : search.state.localUses[size_t(locals[i].index)]) {
      if (locals.size() > LiveRange::mostLocals) return;
      IrNodeKind kind = search.node(id).kind;
      if (kind != IrNodeKind::LocalAddress && kind != IrNodeKind::FieldAddress &&
          kind != IrNodeKind::ElementAddress) {
        continue;
      }
      Id<IrLocal> address = search.node(id).destination;
      if (std::find(locals.begin(), locals.end(), address) == locals.end()) {
        locals.push_back(address);
      }
    }
  }
}

/// The memory at the address holds the same during the range that was looked at last.
bool staysInPlace(ViewSearch& search, Id<IrLocal> address) {
  const ReferenceState& state = search.state;
  if (!isValueStable(state, address)) return false;
  while (!isParameter(state, address)) {
    Id<IrNode> definition = findSoleDefinition(state, address);
    if (!definition) return false;
    const IrNode& node = search.node(definition);
    Id<IrLocal> base = search.source(definition);
    if (node.kind == IrNodeKind::LocalAddress) {
      // What a view shows may move when the view is of no use any more.
      Decision& decision = search.decisions[size_t(base.index)];
      if (decision == Decision::View) return false;
      // This stays even if the group is refused later, so the base local can no longer become a
      // view.
      decision = Decision::Place;
      return !state.writtenLocals.contains(base);
    }
    if (node.kind == IrNodeKind::ElementAddress &&
        analysisTypeKind(state, node.type) != TypeKind::Array) {
      // An element of a list stays where it is only while neither the list's shape nor its order
      // changes. Map elements are always refused; array elements go on to the base below.
      return analysisTypeKind(state, node.type) == TypeKind::List &&
             isLocationKept(state, shapeLocation(node.type)) &&
             isLocationKept(state, orderLocation(node.type));
    }
    // A base that is not an address ends the walk. Whether the content of the record changes is
    // checked by canView.
    if (analysisTypeKind(state, currentLocalType(state, base)) != TypeKind::Address) return true;
    address = base;
  }
  return true;
}

bool canView(ViewSearch& search, const ViewGroup& group) {
  ReferenceState& state = search.state;
  // The range gets its own copy of the list, so the addresses added to it never become views
  // themselves.
  LiveRange range{group.locals};
  addAddresses(search, range.locals);
  if (!findLiveRange(state, search.flow, range) || range.readsZero) return false;
  // The nodes come from findLiveRange, and the checks below ask about these changes, so this order
  // matters.
  collectChanges(state, range.nodes);
  // A write to the original during the range would show through the view, while a copy would have
  // kept the old value. An escaped original could be written through its address.
  auto isOriginalKept = [&](Id<IrLocal> local) {
    return search.decisions[size_t(local.index)] != Decision::View && !isScratch(state, local) &&
           !state.localMarks[size_t(local.index)].isEscaped && !state.writtenLocals.contains(local);
  };
  return !state.leavesProgram && isContentKept(state, currentLocalType(state, group.locals[0])) &&
         std::all_of(group.loads.begin(), group.loads.end(),
                     [&](Id<IrNode> load) { return staysInPlace(search, search.source(load)); }) &&
         std::all_of(group.originals.begin(), group.originals.end(), isOriginalKept);
}

/// The node copies a record that is worth a view.
bool copiesRecord(const ReferenceState& state, Id<IrNode> id) {
  const IrNode& node = state.program.nodes[id];
  if (node.kind != IrNodeKind::Load) return false;
  Id<Type> type = currentLocalType(state, node.destination);
  return isStructOrArrayType(state, type) &&
         (isRefCountedType(state.context, type) ||
          countFields(state.context, type) >= fewestFields);
}

std::vector<Id<IrNode>> findRecordCopies(const ReferenceState& state) {
  std::vector<Id<IrNode>> copies;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      if (copiesRecord(state, id)) copies.push_back(id);
    }
  }
  return copies;
}

void makeViews(ViewSearch& search, const ViewGroup& group) {
  IrFunction& function = search.state.program.functions[search.state.currentFunction];
  for (Id<IrLocal> local : group.locals) {
    search.decisions[size_t(local.index)] = Decision::View;
    function.locals[size_t(local.index)].isView = true;
  }
  // The views read the memory of these locals, so a later group must not turn them into views.
  for (Id<IrLocal> local : group.originals) {
    search.decisions[size_t(local.index)] = Decision::Place;
  }
}

}  // namespace

void makeRecordViews(ReferenceState& state, HolderFlow& flow) {
  std::vector<Id<IrNode>> copies = findRecordCopies(state);
  if (copies.empty()) return;
  buildDefUseLists(state, state.currentFunction);
  placeNodes(state, state.currentFunction);
  ViewSearch search{state, flow};
  // The size comes from the use lists, which is why they are built first.
  search.decisions.resize(state.localUses.size());
  for (Id<IrNode> copy : copies) {
    Id<IrLocal> local = search.node(copy).destination;
    // Once the step budget is used up, the remaining loads keep their copies.
    if (flow.stepsLeft < 0 || !canBeView(search, local)) continue;
    // Tries the wide group first. If one of its locals spoils it, the narrower group without
    // locals of several definitions may still pass.
    for (bool followsChoices : {true, false}) {
      ViewGroup group = findGroup(search, local, followsChoices);
      if (!canView(search, group)) continue;
      makeViews(search, group);
      break;
    }
    // A local that failed both ways is settled here, so later groups treat it as an original and
    // not as a member.
    Decision& decision = search.decisions[size_t(local.index)];
    if (decision != Decision::View) decision = Decision::Place;
  }
}

}  // namespace rung
