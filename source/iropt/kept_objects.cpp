#include "iropt/kept_objects.h"

#include <algorithm>

#include "ir/function_summaries.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"

namespace rung {
namespace {

constexpr size_t maximumDistance = 100;  // from the copy to the release

/// Whether values of the type end without a change of anything else.
bool endsQuietly(ReferenceState& state, Id<Type> type) {
  return std::ranges::all_of(releaseCallees(state, type), [&](Id<IrFunction> callee) {
    const FunctionEffects& effects = functionEffects(state, callee);
    return !effects.isOpaque && !effects.runsTasks && !effects.leavesProgram &&
           std::ranges::all_of(effects.locations, [](uint64_t word) { return word == 0; });
  });
}

/// Whether the node puts the value in the local into a list or map, where it may take the place of
/// another one.
bool putsIntoContainer(ReferenceState& state, Id<IrNode> id, Id<IrLocal> value) {
  const IrNode& node = state.program.nodes[id];
  std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
  return node.kind == IrNodeKind::Builtin && operands.size() > 1 && operands.back() == value &&
         std::ranges::count(operands, value) == 1 &&
         takesOperand(state.program, node, operands.size() - 1) &&
         movesElements(operationFacts(node.builtin).changes) &&
         endsQuietly(state, currentLocalType(state, value));
}

struct Handover {
  Id<IrNode> set{};
  Id<IrNode> release{};
};

/// Where the copy goes into a container and its source is released, in the block of the copy. None
/// when either has other uses.
Handover findHandover(ReferenceState& state, Id<IrNode> copy) {
  Id<IrLocal> source = irOperand(state.program, copy, 0);
  Id<IrLocal> target = state.program.nodes[copy].destination;
  std::span<const Id<IrNode>> nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[copy]);
  nodes = nodes.subspan(size_t(state.nodePosition[copy]) + 1);
  Handover found;
  for (Id<IrNode> id : nodes.first(std::min(nodes.size(), maximumDistance))) {
    if (state.nodeDeleted[id]) continue;
    const IrNode& node = state.program.nodes[id];
    std::span<const Id<IrLocal>> operands = irOperands(state.program, id);
    if (node.destination == source || node.destination == target) return {};
    if (std::ranges::find(operands, target) != operands.end()) {
      if (found.set || !putsIntoContainer(state, id, target)) return {};
      found.set = id;
    }
    if (std::ranges::find(operands, source) == operands.end()) continue;
    if (node.kind == IrNodeKind::Release) {
      found.release = id;
      return found.set ? found : Handover{};
    }
    bool isLent = node.kind == IrNodeKind::Copy && state.nodeMarks[id].isLoan;
    if (!isLent && !isBorrowingUse(state, id, source)) return {};
  }
  return {};
}

/// The container lives, and the object stays in it, until the function releases it.
bool isKeptByContainer(ReferenceState& state, const Handover& handover) {
  std::span<const Id<IrNode>> nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[handover.set]);
  std::vector<Id<IrNode>> between;
  for (int32_t i = state.nodePosition[handover.set] + 1; i < state.nodePosition[handover.release];
       i++) {
    if (!state.nodeDeleted[nodes[size_t(i)]]) between.push_back(nodes[size_t(i)]);
  }
  collectChanges(state, between);
  Id<IrLocal> container = irOperand(state.program, handover.set, 0);
  return isLocationKept(state, elementLocation(currentLocalType(state, container))) &&
         isValueStable(state, container);
}

}  // namespace

void handObjectsToContainers(ReferenceState& state, std::span<const Id<IrNode>> copies) {
  for (Id<IrNode> copy : copies) {
    const IrNode& node = state.program.nodes[copy];
    if (node.kind != IrNodeKind::CopyRetain || state.nodeDeleted[copy] ||
        analysisTypeKind(state, currentLocalType(state, node.destination)) != TypeKind::Reference) {
      continue;
    }
    Id<IrLocal> source = irOperand(state.program, copy, 0);
    LocalMarks& marks = state.localMarks[size_t(source.index)];
    if (marks.isEscaped || !isFreshReferenceLocal(state, source)) continue;
    Handover handover = findHandover(state, copy);
    if (!handover.release || !isKeptByContainer(state, handover)) continue;
    state.program.nodes[copy].kind = IrNodeKind::Copy;
    state.nodeMarks[copy].isMove = true;
    state.nodeDeleted[handover.release] = true;
    marks.isLent = true;
  }
}

}  // namespace rung
