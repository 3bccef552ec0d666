#include <algorithm>

#include "liropt/passes.h"

// Half of the calls that a function makes to itself, and more, do nothing but find out that there
// is nothing left to do. They need no call.
namespace rung {
namespace {

constexpr size_t maximumTests = 3;
constexpr int maximumNodes = 8;  // of a copy, but for constants
constexpr int maximumBlocks = 8;
constexpr size_t maximumCalls = 4;

/// What the function computes first, in order.
struct ComputedNode {
  Id<LirNode> node{};
  Id<LirNode> incoming{};  // of a phi: what it has on this way
};
using ComputedNodes = std::vector<ComputedNode>;

/// A test with which the function may return before it has done anything.
struct EarlyReturn {
  ComputedNodes before;  // behind those of the test before
  Id<LirNode> condition{};
  bool returnsWhenTrue = false;
  ComputedNodes behind;  // when it returns
  Id<LirNode> value{};   // that it returns; none: nothing
};

struct EarlyReturnSearch {
  LirOptimizer& optimizer;
  Set<Id<LirNode>> known{};  // can be computed in front of a call
  int nodesLeft = maximumNodes;
  bool readsLengths = true;  // of objects that are surely there

  bool isKnown(Id<LirNode> value) const {
    return known.contains(value) || nodeAt(optimizer, value).kind == LirOpKind::IntConstant ||
           nodeAt(optimizer, value).kind == LirOpKind::FloatConstant;
  }
};

/// Follows control through the block up to its terminator. False when it does more than compute.
bool readBlock(EarlyReturnSearch& search, Id<LirBlock> from, Id<LirBlock> block,
               ComputedNodes& computed) {
  LirOptimizer& optimizer = search.optimizer;
  const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  for (size_t i = 0; i + 1 < nodes.size(); i++) {
    const LirNode& node = nodeAt(optimizer, nodes[i]);
    if (node.kind == LirOpKind::Parameter || search.isKnown(nodes[i])) continue;
    if (node.kind == LirOpKind::Phi) {
      Id<LirNode> value = from ? lirPhiValueFor(optimizer.module, node, from) : Id<LirNode>{};
      if (!value || !search.isKnown(value)) continue;  // perhaps nobody asks for it
      computed.push_back({nodes[i], value});
    } else {
      bool isLength = search.readsLengths && node.kind == LirOpKind::Load && isMarked(node);
      bool isReady = true;
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        isReady &= search.isKnown(value);
      }
      if ((!isLength && !isNumberable(optimizer, nodes[i])) || !isReady || --search.nodesLeft < 0) {
        return false;
      }
      computed.push_back({nodes[i]});
    }
    search.known.add(nodes[i]);
  }
  return true;
}

/// Whether the function returns when control comes this way, and what.
bool readReturn(EarlyReturnSearch search, Id<LirBlock> from, Id<LirBlock> block,
                EarlyReturn& found) {
  LirOptimizer& optimizer = search.optimizer;
  search.readsLengths = false;  // the test may be whether there is an object
  for (int i = 0; i < maximumBlocks; i++) {
    if (!readBlock(search, from, block, found.behind)) return false;
    const LirNode& end = nodeAt(optimizer, nodesOf(optimizer, block).back());
    if (end.kind == LirOpKind::Return) {
      found.value = end.a;
      return !end.a || search.isKnown(end.a);
    }
    if (end.kind != LirOpKind::Branch) return false;
    from = std::exchange(block, end.target);
  }
  return false;
}

std::vector<EarlyReturn> findEarlyReturns(LirOptimizer& optimizer) {
  EarlyReturnSearch search{optimizer};
  std::vector<EarlyReturn> found;
  EarlyReturn next;
  Id<LirBlock> from{};
  Id<LirBlock> block = currentBlocks(optimizer)[0];
  for (Id<LirNode> node : nodesOf(optimizer, block)) {
    if (nodeAt(optimizer, node).kind == LirOpKind::Parameter) search.known.add(node);
  }
  for (int i = 0; i < maximumBlocks && found.size() < maximumTests; i++) {
    if (!readBlock(search, from, block, next.before)) break;
    const LirNode& end = nodeAt(optimizer, nodesOf(optimizer, block).back());
    from = block;
    if (end.kind == LirOpKind::Branch) {
      block = end.target;
      continue;
    }
    if (end.kind != LirOpKind::ConditionalBranch || !search.isKnown(end.a)) break;
    next.condition = end.a;
    next.returnsWhenTrue = readReturn(search, block, end.target, next);
    if (!next.returnsWhenTrue) {
      next.behind = {};
      if (!readReturn(search, block, end.falseTarget, next)) break;
    }
    block = next.returnsWhenTrue ? end.falseTarget : end.target;
    found.push_back(std::exchange(next, {}));
  }
  return found;
}

/// Copies what a call would compute first.
struct GuardWriter {
  LirOptimizer& optimizer;
  ValueMap values{};
  std::vector<Id<LirNode>> nodes{};

  Id<LirNode> valueOf(Id<LirNode> value) {
    if (const Id<LirNode>* known = values.find(value)) return *known;
    nodes.push_back(copyNode(optimizer, value));  // a constant
    values.add(value, nodes.back());
    return nodes.back();
  }
  void compute(const ComputedNodes& computed) {
    for (auto [node, incoming] : computed) {
      if (incoming) {
        values[node] = valueOf(incoming);
        continue;
      }
      for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, node))) {
        valueOf(value);
      }
      Id<LirNode> copy = copyNode(optimizer, node);
      mapOperands(optimizer, copy, values);
      nodes.push_back(copy);
      values[node] = copy;
    }
  }
};

/// Copies the tests in front of a call that the function makes to itself.
void guardOwnCall(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call,
                  const std::vector<EarlyReturn>& tests, std::vector<Id<LirBlock>>& added) {
  LowIrModule& module = optimizer.module;
  GuardWriter writer{optimizer};
  for (Id<LirNode> id : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Parameter) continue;
    writer.values.add(id, lirOperand(module, nodeAt(optimizer, call), node.immediate));
  }
  Id<LirBlock> rest = splitAtCall(optimizer, block, call);
  std::vector<Id<LirBlock>> sources;
  std::vector<Id<LirNode>> results;
  auto finish = [&](Id<LirNode> end) {
    writer.nodes.push_back(end);
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    nodes.insert(nodes.end(), writer.nodes.begin(), writer.nodes.end());
    writer.nodes.clear();
  };
  for (const EarlyReturn& test : tests) {
    writer.compute(test.before);
    Id<LirNode> condition = writer.valueOf(test.condition);
    // What is only returned is cheap enough to be computed before the test.
    writer.compute(test.behind);
    if (test.value) results.push_back(writer.valueOf(test.value));
    Id<LirBlock> next = newBlock(optimizer, {});
    sources.push_back(block);
    finish(newChoice(optimizer, condition, test.returnsWhenTrue ? rest : next,
                     test.returnsWhenTrue ? next : rest));
    added.push_back(next);
    block = next;
  }
  Id<LirNode> repeated = copyNode(optimizer, call);
  writer.nodes.push_back(repeated);
  sources.push_back(block);
  finish(newBranch(optimizer, rest));
  growNodeTables(optimizer);
  if (!results.empty()) {
    results.push_back(repeated);
    Id<LirNode> phi = lirAppendPhi(module, nodeAt(optimizer, call).type, sources, results);
    insertPhi(optimizer, rest, phi);
    growNodeTables(optimizer);
    optimizer.replacement[call] = phi;
  }
  added.push_back(rest);
}

}  // namespace

bool guardOwnCalls(LirOptimizer& optimizer) {
  std::vector<std::pair<Id<LirBlock>, Id<LirNode>>> calls;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      if (isOwnCall(optimizer, node)) calls.emplace_back(block, node);
    }
  }
  if (calls.empty() || calls.size() > maximumCalls) return false;
  std::vector<EarlyReturn> tests = findEarlyReturns(optimizer);
  if (tests.empty()) return false;
  // From the last to the first, so that the earlier calls stay in their blocks.
  std::vector<Id<LirBlock>> added;
  for (size_t i = calls.size(); i-- > 0;) {
    if (calls[i].first != currentBlocks(optimizer)[0]) {
      guardOwnCall(optimizer, calls[i].first, calls[i].second, tests, added);
    }
  }
  addBlocks(optimizer, added);
  applyReplacements(optimizer);
  return true;
}

}  // namespace rung
