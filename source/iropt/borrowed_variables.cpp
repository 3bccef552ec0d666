#include "iropt/borrowed_variables.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Locals that hand their references to each other.
struct VariableGroup {
  std::vector<Id<IrLocal>> locals{};
  std::vector<Id<IrNode>> copies{};  // of what somebody else keeps
  std::vector<Id<IrNode>> releases{};

  bool contains(Id<IrLocal> local) const {
    return std::find(locals.begin(), locals.end(), local) != locals.end();
  }
  void add(Id<IrLocal> local) {
    if (!contains(local)) locals.push_back(local);
  }
};

/// False when one of the locals gets a reference from elsewhere, or hands one on.
bool findGroup(const ReferenceState& state, VariableGroup& group) {
  for (size_t i = 0; i < group.locals.size(); i++) {
    Id<IrLocal> local = group.locals[i];
    if (isParameter(state, local) || state.localMarks[size_t(local.index)].isEscaped ||
        group.locals.size() > LiveRange::mostLocals) {
      return false;
    }
    for (Id<IrNode> id : state.localDefinitions[size_t(local.index)]) {
      const IrNode& node = state.program.nodes[id];
      if (state.nodeDeleted[id] || node.kind == IrNodeKind::Default ||
          node.kind == IrNodeKind::Constant) {
        continue;
      }
      if (node.kind == IrNodeKind::CopyRetain || state.nodeMarks[id].isLoan) {
        if (node.kind == IrNodeKind::Builtin) return false;
        group.copies.push_back(id);
      } else if (node.kind == IrNodeKind::Copy) {
        group.add(irOperand(state.program, id, 0));
      } else {
        return false;
      }
    }
    for (Id<IrNode> id : state.localUses[size_t(local.index)]) {
      const IrNode& node = state.program.nodes[id];
      if (state.nodeDeleted[id]) continue;
      if (node.kind == IrNodeKind::Release) {
        group.releases.push_back(id);
      } else if (node.kind == IrNodeKind::Copy && !state.nodeMarks[id].isLoan) {
        group.add(node.destination);
      } else if (node.kind == IrNodeKind::Payload ||
                 (node.kind != IrNodeKind::Copy && !isBorrowingUse(state, id, local))) {
        return false;
      }
    }
  }
  return true;
}

/// Adds what is reached through the locals. False when there is too much.
bool addDerivedLocals(const ReferenceState& state, std::vector<Id<IrLocal>>& locals) {
  for (size_t i = 0; i < locals.size(); i++) {
    if (locals.size() > LiveRange::mostLocals) return false;
    for (Id<IrNode> use : state.localUses[size_t(locals[i].index)]) {
      const IrNode& node = state.program.nodes[use];
      if (state.nodeDeleted[use] || !node.destination ||
          irOperand(state.program, use, 0) != locals[i] || !passesValueOn(state, node) ||
          std::find(locals.begin(), locals.end(), node.destination) != locals.end()) {
        continue;
      }
      locals.push_back(node.destination);
    }
  }
  return true;
}

}  // namespace

bool borrowVariable(ReferenceState& state, HolderFlow& flow, Id<IrNode> copy) {
  if (flow.stepsLeft < 0) return false;
  Id<IrLocal> first = state.program.nodes[copy].destination;
  VariableGroup group{{first}};
  if (!findGroup(state, group)) return false;
  Id<Type> type = currentLocalType(state, first);
  LiveRange range{group.locals};
  range.ignoresReleases = hasPlainRelease(state, type);
  if (!addDerivedLocals(state, range.locals) || !findLiveRange(state, flow, range)) return false;
  std::erase_if(range.nodes, [&](Id<IrNode> id) {
    return std::find(group.releases.begin(), group.releases.end(), id) != group.releases.end();
  });
  collectChanges(state, range.nodes);
  if (analysisTypeKind(state, withoutNull(state.context, type)) == TypeKind::Struct &&
      !areFieldsKept(state, withoutNull(state.context, type))) {
    return false;
  }
  for (Id<IrNode> id : group.copies) {
    Id<IrLocal> source = irOperand(state.program, id, 0);
    if (!group.contains(source) && !isValueStable(state, source)) return false;
  }
  if (!isWalkedInPeace(state, group.locals, range.nodes)) return false;
  for (Id<IrNode> id : group.copies) {
    state.program.nodes[id].kind = IrNodeKind::Copy;
    state.nodeMarks[id].isLoan = true;
  }
  for (Id<IrNode> release : group.releases) state.nodeDeleted[release] = true;
  for (Id<IrLocal> local : group.locals) state.localMarks[size_t(local.index)].isLent = true;
  return true;
}

}  // namespace rung
