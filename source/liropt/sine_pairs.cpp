/*
 * Replaces a sine and a cosine call on the same angle with one call that yields both. The block
 * graph is built first, then split into chains of blocks in which control can only run from one to
 * the next. Each chain is searched for pairs and then rewritten, and a final sweep deals with the
 * replaced calls.
 */
#include "liropt/passes.h"

namespace rung {

namespace {

/// The block to which control goes on from this one alone, unless the program ends; -1 for none.
int blockBehind(const LirOptimizer& optimizer, int block) {
  int next = -1;
  for (int successor : optimizer.graph.successors[size_t(block)]) {
    Id<LirNode> end = nodesAt(optimizer, successor).back();
    // A branch to a block that ends the program, as after a failed check, does not break the
    // chain.
    if (nodeAt(optimizer, end).kind == LirOpKind::Unreachable) continue;
    if (next >= 0) return -1;
    next = successor;
  }
  // With a second predecessor, the later call could be reached without the earlier one having run,
  // and its value could not be reused.
  return next >= 0 && optimizer.graph.predecessors[size_t(next)].size() == 1 ? next : -1;
}

/// Sines and cosines of one angle in blocks that follow each other: the second call by the first.
Map<Id<LirNode>, Id<LirNode>> findPairs(const LirOptimizer& optimizer, int first) {
  const KnownFunctions& known = optimizer.known;
  Map<Id<LirNode>, Id<LirNode>> callOf;  // of one of the two functions, by the angle
  Map<Id<LirNode>, Id<LirNode>> pairs;
  for (int block = first; block >= 0; block = blockBehind(optimizer, block)) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      Id<LirFunction> callee = calleeFunction(optimizer, id);
      if (!callee || (callee != known.sine && callee != known.cosine)) continue;
      Id<LirNode> angle = lirOperand(optimizer.module, nodeAt(optimizer, id), 0);
      // Only the first call on an angle is kept: for sin x, sin x, cos x, the first sine is paired
      // with the cosine and the second sine stays.
      if (callOf.add(angle, id)) continue;
      Id<LirNode> other = *callOf.find(angle);
      if (calleeFunction(optimizer, other) != callee) pairs.add(other, id);
    }
  }
  return pairs;
}

/// The blocks that go on behind no other one.
std::vector<int> findFirstBlocks(const LirOptimizer& optimizer) {
  std::vector<uint8_t> isBehind(size_t(optimizer.graph.size()));
  for (int block = 0; block < optimizer.graph.size(); block++) {
    int next = blockBehind(optimizer, block);
    if (next >= 0) isBehind[size_t(next)] = 1;
  }
  std::vector<int> result;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    if (isBehind[size_t(block)] == 0) result.push_back(block);
  }
  return result;
}

}  // namespace

bool pairSines(LirOptimizer& optimizer) {
  const KnownFunctions& known = optimizer.known;
  if (!known.sine || !known.cosine || !known.sinePair) return false;
  LowIrModule& module = optimizer.module;
  buildBlockGraph(optimizer);
  Id<LirNode> results;  // the sine, then the cosine
  for (int first : findFirstBlocks(optimizer)) {
    Map<Id<LirNode>, Id<LirNode>> pairs = findPairs(optimizer, first);
    if (pairs.empty()) continue;
    if (!results) {
      // One slot of two 8-byte floats serves all pairs, as both values are loaded right after each
      // call.
      results = newSlot(optimizer, 16, 8);
      insertAtEntry(optimizer, std::vector{results});
    }
    for (int block = first; block >= 0; block = blockBehind(optimizer, block)) {
      // The list is emptied and refilled in order, so the new call lands where the earlier of the
      // two stood.
      std::vector<Id<LirNode>> old = std::exchange(nodesAt(optimizer, block), {});
      module.currentBlock = optimizer.graph.blocks[size_t(block)];
      for (Id<LirNode> id : old) {
        const Id<LirNode>* second = pairs.find(id);
        if (second == nullptr) {
          nodesAt(optimizer, block).push_back(id);
          continue;
        }
        Id<LirNode> angle = lirOperand(module, nodeAt(optimizer, id), 0);
        lirCallFunction(module, known.sinePair, {angle, results});
        Id<LirNode> values[] = {
            lirLoad(module, LirValueType::Float64, results),
            lirLoad(module, LirValueType::Float64, lirAddOffset(module, results, 8))};
        growNodeTables(optimizer);
        bool isSine = calleeFunction(optimizer, id) == known.sine;
        // If the cosine came first, it takes values[1] and the later sine takes values[0].
        optimizer.replacement[id] = values[isSine ? 0 : 1];
        optimizer.replacement[*second] = values[isSine ? 1 : 0];
      }
    }
  }
  if (results) removeReplacedNodes(optimizer);
  return bool(results);
}

}  // namespace rung
