#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

/// Constants that are shared live from their first use to their last. A function with more of them,
/// such as one with a long table, would have to keep them all.
constexpr int64_t maximumSharedConstants = 4000;

/// The text and the index.
std::span<const Id<LirNode>> textReadOperands(const LirOptimizer& optimizer, Id<LirNode> id) {
  return lirOperands(optimizer.module, nodeAt(optimizer, id)).first(2);
}

using ValueTable = Map<uint64_t, std::vector<Id<LirNode>>>;

/// Calls of these give the same for the same number, and change nothing.
bool isSineCall(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && (callee == optimizer.known.sine || callee == optimizer.known.cosine);
}

/// Numbers the values of a block and returns the keys under which it entered new ones.
std::vector<uint64_t> numberBlockValues(LirOptimizer& optimizer, Id<LirBlock> block,
                                        ValueTable& table, bool sharesConstants) {
  std::vector<uint64_t> added;
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    resolveOperands(optimizer, id);
    bool isSine = isSineCall(optimizer, id);
    bool readsText = isTextRead(optimizer, id);
    const LirNode& node = nodeAt(optimizer, id);
    // A division may end the program, but not when the same one has come before.
    bool isNumber = isNumberable(optimizer, id) || isDivision(node.kind);
    if (!readsText && !isSine &&
        (!isNumber || (!sharesConstants && isIntConstant(optimizer, id)))) {
      continue;
    }
    std::span<const Id<LirNode>> read;
    if (readsText) read = textReadOperands(optimizer, id);
    if (isSine) read = lirOperands(optimizer.module, node);
    uint64_t key = readsText ? hashKeys(node.symbol, read[0], read[1])
                   : isSine  ? hashKeys(node.symbol, read[0])
                             : operationHash(node);
    std::vector<Id<LirNode>>& known = table[key];
    auto same = std::find_if(known.begin(), known.end(), [&](Id<LirNode> other) {
      if (isSine) {
        return calleeFunction(optimizer, other) == calleeFunction(optimizer, id) &&
               std::ranges::equal(read, lirOperands(optimizer.module, nodeAt(optimizer, other)));
      }
      if (!readsText) return isSameOperation(node, nodeAt(optimizer, other));
      return isTextRead(optimizer, other) &&
             std::ranges::equal(read, textReadOperands(optimizer, other));
    });
    if (same != known.end()) {
      optimizer.replacement[id] = *same;
    } else {
      known.push_back(id);
      added.push_back(key);
    }
  }
  return added;
}

}  // namespace

uint64_t operationHash(const LirNode& node) {
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  if (isCommutative(node.kind) && b < a) std::swap(a, b);
  return hashKeys(node.kind, node.type, a, b, node.c, node.immediate, node.code, node.symbol);
}

bool isSameOperation(const LirNode& x, const LirNode& y) {
  if (x.kind != y.kind || x.type != y.type || x.c != y.c || x.immediate != y.immediate ||
      x.code != y.code || x.symbol != y.symbol) {
    return false;
  }
  return (x.a == y.a && x.b == y.b) || (isCommutative(x.kind) && x.a == y.b && x.b == y.a);
}

bool isNumberable(const LirOptimizer& optimizer, Id<LirNode> id) {
  LirOpKind kind = nodeAt(optimizer, id).kind;
  if (isDivision(kind)) {
    return !isNodeRequired(optimizer, id);
  }
  return isComputed(kind);
}

bool isTextRead(const LirOptimizer& optimizer, Id<LirNode> id) {
  return isCallOf(optimizer, id, optimizer.known.stringAt);
}

bool isLetterRead(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && (callee == optimizer.known.stringAt || callee == optimizer.known.stringFindChar);
}

bool numberValues(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  ValueTable table;
  Set<int64_t> constants;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    if (isIntConstant(optimizer, node)) constants.add(nodeAt(optimizer, node).immediate);
  });
  auto number = [&](int block) {
    return numberBlockValues(optimizer, optimizer.graph.blocks[size_t(block)], table,
                             constants.size() <= maximumSharedConstants);
  };
  walkDominators(computeDominators(optimizer), number, [&](const std::vector<uint64_t>& added) {
    for (uint64_t key : added) table[key].pop_back();
  });
  return removeReplacedNodes(optimizer);
}

}  // namespace rung
