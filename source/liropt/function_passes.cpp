#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumSlotRounds = 3;

/// Ends blocks behind calls that never return.
void cutAfterNoReturnCalls(LirOptimizer& optimizer) {
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    for (size_t i = 0; i + 1 < nodes.size(); i++) {
      Id<LirFunction> callee = calleeFunction(optimizer, nodes[i]);
      if (!callee || !optimizer.facts[callee].noReturn) continue;
      if (nodeAt(optimizer, nodes[i + 1]).kind == LirOpKind::Unreachable) break;
      for (Id<LirBlock> target : lirSuccessors(optimizer.module, nodeAt(optimizer, nodes.back()))) {
        for (Id<LirNode> phi : lirBlockPhis(optimizer.module, target)) {
          removePhiIncoming(optimizer, phi, block);
        }
      }
      nodes.resize(i + 1);
      nodes.push_back(lirAppendNode(optimizer.module, LirOpKind::Unreachable, LirValueType::None));
      changed = true;
      break;
    }
  }
  if (changed) buildBlockGraph(optimizer);
}

/// Of computations and of loads.
bool mergeEqualValues(LirOptimizer& optimizer) {
  bool changed = numberValues(optimizer);
  applyReplacements(optimizer);
  if (!removeRedundantLoads(optimizer)) return changed;
  applyReplacements(optimizer);
  numberValues(optimizer);
  applyReplacements(optimizer);
  return true;
}

}  // namespace

void finishFunction(LirOptimizer& optimizer) {
  bool changed = separateFirstReturn(optimizer);
  if (changed) simplifyToFixpoint(optimizer);
  changed |= guardOwnCalls(optimizer);
  buildBlockGraph(optimizer);
  if (!findLoops(optimizer, computeDominators(optimizer)).empty()) {
    bypassEmptyBlocks(optimizer);
    changed = true;
    if (checkRangesBeforeLoops(optimizer)) {
      simplifyToFixpoint(optimizer);
      mergeEqualValues(optimizer);
      decideBranches(optimizer);
      simplifyToFixpoint(optimizer);
      if (hoistLoopInvariants(optimizer)) mergeEqualValues(optimizer);
    }
  }
  if (!changed) return;
  simplifyToFixpoint(optimizer);
  splitEdgesIntoPhiBlocks(optimizer);
  layoutBlocks(optimizer);
}

void runFunctionPasses(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  cutAfterNoReturnCalls(optimizer);
  removeUnreachableBlocks(optimizer);
  simplifyToFixpoint(optimizer);
  for (int round = 1; round < maximumSlotRounds; round++) {
    bool changed = optimizeSlotMemory(optimizer);
    changed |= promoteStackSlots(optimizer);
    if (!changed) break;
    applyReplacements(optimizer);
    removeDeadNodes(optimizer);
    simplifyToFixpoint(optimizer);
  }
  if (eliminateTailRecursion(optimizer)) simplifyToFixpoint(optimizer);
  if (convertBranchesToSelects(optimizer)) simplifyToFixpoint(optimizer);
  if (rewriteDivisibilityTests(optimizer)) simplifyToFixpoint(optimizer);
  if (shortenAppends(optimizer)) simplifyToFixpoint(optimizer);
  bool again = mergeEqualValues(optimizer);
  if (decideBranches(optimizer)) simplifyToFixpoint(optimizer);
  again |= hoistLoopInvariants(optimizer);
  if (applySignFacts(optimizer)) {
    simplifyToFixpoint(optimizer);
    again = true;
  }
  if (optimizer.options.rotateLoops && rotateLoops(optimizer)) {
    again = true;
    // What stood behind the test of a loop may now leave it, too.
    mergeEqualValues(optimizer);
    if (decideBranches(optimizer)) simplifyToFixpoint(optimizer);
    if (hoistLoopInvariants(optimizer)) mergeEqualValues(optimizer);
  }
  if (again) simplifyToFixpoint(optimizer);
  if (mergeNoReturnCallBlocks(optimizer)) simplifyToFixpoint(optimizer);
  if (returnBehindCalls(optimizer)) simplifyToFixpoint(optimizer);
  splitEdgesIntoPhiBlocks(optimizer);
  layoutBlocks(optimizer);
}

}  // namespace rung
