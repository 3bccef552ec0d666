#include "liropt/passes.h"

namespace rung {

bool pairSines(LirOptimizer& optimizer) {
  const KnownFunctions& known = optimizer.known;
  if (!known.sine || !known.cosine || !known.sinePair) return false;
  LowIrModule& module = optimizer.module;
  Id<LirNode> results;  // the sine, then the cosine
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    Map<Id<LirNode>, Id<LirNode>> callOf;  // of one of the two functions, by the angle
    Map<Id<LirNode>, Id<LirNode>> pairs;   // the second call by the first one
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      Id<LirFunction> callee = calleeFunction(optimizer, id);
      if (!callee || (callee != known.sine && callee != known.cosine)) continue;
      Id<LirNode> angle = lirOperand(module, nodeAt(optimizer, id), 0);
      if (callOf.add(angle, id)) continue;
      Id<LirNode> first = *callOf.find(angle);
      if (calleeFunction(optimizer, first) != callee) pairs.add(first, id);
    }
    if (pairs.empty()) continue;
    if (!results) {
      results = lirAppendNode(module, LirOpKind::StackSlot, LirValueType::Pointer);
      nodeAt(optimizer, results).immediate = 16;
      nodeAt(optimizer, results).code = 8;
      insertAtEntry(optimizer, std::vector{results});
    }
    std::vector<Id<LirNode>> old = std::exchange(nodesOf(optimizer, block), {});
    module.currentBlock = block;
    for (Id<LirNode> id : old) {
      const Id<LirNode>* second = pairs.find(id);
      if (second == nullptr) {
        nodesOf(optimizer, block).push_back(id);
        continue;
      }
      Id<LirNode> angle = lirOperand(module, nodeAt(optimizer, id), 0);
      lirCallFunction(module, known.sinePair, {angle, results});
      Id<LirNode> values[] = {
          lirLoad(module, LirValueType::Float64, results),
          lirLoad(module, LirValueType::Float64, lirAddOffset(module, results, 8))};
      growNodeTables(optimizer);
      bool isSine = calleeFunction(optimizer, id) == known.sine;
      optimizer.replacement[id] = values[isSine ? 0 : 1];
      optimizer.replacement[*second] = values[isSine ? 1 : 0];
    }
    changed = true;
  }
  if (changed) removeReplacedNodes(optimizer);
  return changed;
}

}  // namespace rung
