#include "iropt/borrowed_variables.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/retain_elision.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Locals that hand their references to each other.
struct VariableGroup {
  std::vector<Id<IrLocal>> locals{};
  std::vector<Id<IrNode>> copies{};  // of what somebody else keeps
  std::vector<Id<IrNode>> loans{};   // operations that can lend their result
  std::vector<Id<IrNode>> releases{};
  bool handsOn = false;  // a reference leaves the group

  bool contains(Id<IrLocal> local) const {
    return std::find(locals.begin(), locals.end(), local) != locals.end();
  }
  bool isTooLarge() const { return locals.size() > LiveRange::mostLocals; }
  void add(Id<IrLocal> local) {
    if (!isTooLarge() && !contains(local)) locals.push_back(local);
  }
};

/// The reference stays what it is, perhaps as one that may be missing.
bool passesReference(const IrNode& node) {
  return node.kind == IrNodeKind::Copy || node.kind == IrNodeKind::Wrap ||
         node.kind == IrNodeKind::Payload;
}

/// False when one of the locals gets a reference from elsewhere.
bool findGroup(const ReferenceState& state, HolderFlow& flow, VariableGroup& group) {
  for (size_t i = 0; i < group.locals.size(); i++) {
    Id<IrLocal> local = group.locals[i];
    const std::vector<Id<IrNode>>& definitions = state.localDefinitions[size_t(local.index)];
    const std::vector<Id<IrNode>>& uses = state.localUses[size_t(local.index)];
    flow.stepsLeft -= int64_t(definitions.size() + uses.size());
    if (isParameter(state, local) || state.localMarks[size_t(local.index)].isEscaped ||
        group.isTooLarge() || flow.stepsLeft < 0) {
      return false;
    }
    for (Id<IrNode> id : definitions) {
      const IrNode& node = state.program.nodes[id];
      if (state.nodeDeleted[id] || node.kind == IrNodeKind::Default ||
          node.kind == IrNodeKind::Constant) {
        continue;
      }
      if (canLendResult(node) || lendsResult(node)) {
        group.loans.push_back(id);
      } else if (node.kind == IrNodeKind::CopyRetain || state.nodeMarks[id].isLoan) {
        group.copies.push_back(id);
      } else if (passesReference(node)) {
        group.add(irOperand(state.program, id, 0));
      } else {
        return false;
      }
    }
    for (Id<IrNode> id : uses) {
      const IrNode& node = state.program.nodes[id];
      if (state.nodeDeleted[id]) continue;
      if (node.kind == IrNodeKind::Release) {
        group.releases.push_back(id);
      } else if (passesReference(node) && !state.nodeMarks[id].isLoan) {
        group.add(node.destination);
      } else if (!passesReference(node)) {
        group.handsOn |= !isBorrowingUse(state, id, local);
      }
    }
  }
  return !group.isTooLarge();
}

/// Somebody else keeps all that the group gets as long as it is needed.
bool areSourcesStable(const ReferenceState& state, const VariableGroup& group, Id<Type> type) {
  if (!group.loans.empty() ||
      (analysisTypeKind(state, type) == TypeKind::Struct && !areFieldsKept(state, type))) {
    return false;
  }
  return std::ranges::all_of(group.copies, [&](Id<IrNode> id) {
    Id<IrLocal> source = irOperand(state.program, id, 0);
    return group.contains(source) || isValueStable(state, source);
  });
}

}  // namespace

bool canLendResult(const IrNode& node) {
  return node.kind == IrNodeKind::Builtin &&
         operationFacts(node.builtin).loan == OperationLoan::Result && node.integer == 0;
}

void markGroupReleases(ReferenceState& state, HolderFlow& flow, Id<IrNode> copy) {
  VariableGroup group{{state.program.nodes[copy].destination}};
  if (!findGroup(state, flow, group)) return;
  for (Id<IrNode> release : group.releases) state.nodeMarks[release].isPaired = true;
}

bool borrowVariable(ReferenceState& state, HolderFlow& flow, Id<IrNode> copy) {
  if (flow.stepsLeft < 0) return false;
  Id<IrLocal> first = state.program.nodes[copy].destination;
  VariableGroup group{{first}};
  if (!findGroup(state, flow, group) || group.handsOn) return false;
  Id<Type> type = withoutNull(state.context, currentLocalType(state, first));
  LiveRange range{group.locals};
  range.ignoresReleases = hasPlainRelease(state, type);
  if (!addDerivedLocals(state, range.locals) || !findLiveRange(state, flow, range)) return false;
  std::erase_if(range.nodes, [&](Id<IrNode> id) {
    return std::find(group.releases.begin(), group.releases.end(), id) != group.releases.end();
  });
  collectChanges(state, range.nodes);
  bool isKept = areSourcesStable(state, group, type) ||
                (analysisTypeKind(state, type) == TypeKind::Reference &&
                 areNodesReleaseFree(state, range.nodes));
  if (!isKept) return false;
  if (!isWalkedInPeace(state, group.locals, range.nodes)) return false;
  for (Id<IrNode> id : group.copies) {
    state.program.nodes[id].kind = IrNodeKind::Copy;
    state.nodeMarks[id].isLoan = true;
  }
  for (Id<IrNode> id : group.loans) {
    state.program.nodes[id].integer = 1;
    state.nodeMarks[id].isLoan = true;
  }
  for (Id<IrNode> release : group.releases) state.nodeDeleted[release] = true;
  for (Id<IrLocal> local : group.locals) state.localMarks[size_t(local.index)].isLent = true;
  return true;
}

}  // namespace rung
