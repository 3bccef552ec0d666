#include <algorithm>

#include "liropt/passes.h"

// The ways of a choice may end with storing to the same place, as in
//   if isAlive: row[x] = 1
//   else: row[x] = 0
// Both ask whether there is such an element, find it and store. When they do this together, a
// choice between two values is left, which needs no jump.
namespace rung {
namespace {

constexpr size_t maximumBlocks = 4;   // at the end of a way
constexpr size_t maximumSteps = 24;   // of a block
constexpr size_t maximumChoices = 3;  // between values that differ
constexpr int maximumChanges = 100;

bool isPlainStore(const LirNode& node) {
  return node.kind == LirOpKind::Store && !isMarked(node) && node.code != countStoreCode &&
         node.immediate == 0;
}

/// The blocks at the end of a way to another block, the last one first: it stores, and those before
/// it fail unless the next one follows. Empty when the way ends otherwise.
std::vector<int> endOfWay(const LirOptimizer& optimizer, int last) {
  const BlockGraph& graph = optimizer.graph;
  if (!terminatorOf(optimizer, graph.blocks[size_t(last)], LirOpKind::Branch)) return {};
  const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, last);
  auto store = std::find_if(nodes.rbegin() + 1, nodes.rend(),
                            [&](Id<LirNode> id) { return !isNumberable(optimizer, id); });
  if (store == nodes.rend() || !isPlainStore(nodeAt(optimizer, *store))) return {};
  std::vector<int> end{last};
  while (end.size() < maximumBlocks && graph.predecessors[size_t(end.back())].size() == 1) {
    int before = graph.predecessors[size_t(end.back())][0];
    Id<LirNode> test =
        terminatorOf(optimizer, graph.blocks[size_t(before)], LirOpKind::ConditionalBranch);
    if (!test) break;
    const LirNode& branch = nodeAt(optimizer, test);
    bool isNext = branch.target == graph.blocks[size_t(end.back())];
    if (!isPlainFailure(optimizer, isNext ? branch.falseTarget : branch.target)) break;
    end.push_back(before);
  }
  return end;
}

/// Computes before the end of a way what stands behind its store and needs nothing from there, as
/// what a way counts besides.
void computeBeforeEnd(LirOptimizer& optimizer, const std::vector<int>& end) {
  Set<Id<LirNode>> inside;
  for (int block : end) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      LirOpKind kind = nodeAt(optimizer, id).kind;
      bool isBefore = isConstant(kind) || (kind == LirOpKind::Phi && block == end.back());
      if (!isBefore) inside.add(id);
    }
  }
  std::vector<Id<LirNode>> moved;
  std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, end[0]);
  for (size_t place = nodes.size() - 1; place-- > 0 && isNumberable(optimizer, nodes[place]);) {
    const LirNode& node = nodeAt(optimizer, nodes[place]);
    bool isFree = !isConstant(node.kind);
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      isFree &= !inside.contains(resolveValue(optimizer, value));
    }
    if (!isFree) continue;
    moved.push_back(nodes[place]);
    nodes.erase(nodes.begin() + ptrdiff_t(place));
  }
  if (moved.empty()) return;
  std::vector<Id<LirBlock>> blocks;
  for (int block : end) blocks.push_back(optimizer.graph.blocks[size_t(block)]);
  moveConstantsToEntry(optimizer, blocks);
  Id<LirBlock> first = blocks.back();
  std::vector<Id<LirNode>>& others = nodesOf(optimizer, first);
  auto phis = ptrdiff_t(lirBlockPhis(optimizer.module, first).size());
  others.insert(others.begin() + phis, moved.begin(), moved.end());
}

/// What two ways do alike from some node of a block to their end.
struct SharedEnd {
  const LirOptimizer& optimizer;
  std::vector<int> first;  // see `endOfWay`
  std::vector<int> second;
  Id<LirNode> firstStart{};
  Id<LirNode> secondStart{};
  ValueMap same{};              // which nodes of the first way do what those of the second do
  Set<Id<LirNode>> computed{};  // these nodes of the first way
  std::vector<std::pair<Id<LirNode>, Id<LirNode>>> stores{};  // of both ways
  size_t choices = 0;

  bool isSame(Id<LirNode> a, Id<LirNode> b) const {
    a = resolveValue(optimizer, a);
    b = resolveValue(optimizer, b);
    if (a == b || !a || !b) return a == b;
    const LirNode& x = nodeAt(optimizer, a);
    const LirNode& y = nodeAt(optimizer, b);
    if (!isConstant(x.kind)) return same.valueOr(b, {}) == a;
    return x.kind == y.kind && x.type == y.type && x.immediate == y.immediate &&
           x.symbol == y.symbol;
  }
  /// Whether both are the same, or known before the ways do anything alike.
  bool canChoose(Id<LirNode> a, Id<LirNode> b) {
    if (isSame(a, b)) return true;
    a = resolveValue(optimizer, a);
    b = resolveValue(optimizer, b);
    return !computed.contains(a) && same.find(b) == nullptr &&
           nodeAt(optimizer, a).type == nodeAt(optimizer, b).type && ++choices <= maximumChoices;
  }
};

/// The last nodes of the block that are no constants.
std::vector<Id<LirNode>> lastSteps(const LirOptimizer& optimizer, int block) {
  std::vector<Id<LirNode>> steps;
  const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
  for (auto id = nodes.rbegin(); id != nodes.rend() && steps.size() < maximumSteps; ++id) {
    if (!isConstant(nodeAt(optimizer, *id).kind)) steps.push_back(*id);
  }
  std::ranges::reverse(steps);
  return steps;
}

bool isSameStep(SharedEnd& end, Id<LirNode> first, Id<LirNode> second) {
  const LirOptimizer& optimizer = end.optimizer;
  const LirNode& x = nodeAt(optimizer, first);
  const LirNode& y = nodeAt(optimizer, second);
  if (x.kind != y.kind || x.type != y.type || x.code != y.code || x.immediate != y.immediate ||
      x.isSlowPath != y.isSlowPath) {
    return false;
  }
  switch (x.kind) {
    case LirOpKind::Branch: return true;
    case LirOpKind::ConditionalBranch:
      return end.isSame(x.a, y.a) &&
             isPlainFailure(optimizer, x.target) == isPlainFailure(optimizer, y.target);
    case LirOpKind::Store:
      end.stores.emplace_back(first, second);
      return isPlainStore(x) && end.isSame(x.b, y.b) && end.canChoose(x.a, y.a);
    default: break;
  }
  if (x.kind != LirOpKind::Load && !isNumberable(optimizer, first)) return false;
  if (!end.isSame(x.a, y.a) || !end.isSame(x.b, y.b) || !end.isSame(x.c, y.c)) return false;
  end.same.add(second, first);
  end.computed.add(first);
  return true;
}

/// Whether both ways do the same in their last blocks, in the first of these only in the last
/// steps.
bool isSharedFrom(SharedEnd& end, size_t blocks, size_t steps) {
  const LirOptimizer& optimizer = end.optimizer;
  end.same = {};
  end.computed = {};
  end.stores.clear();
  end.choices = 0;
  for (size_t i = blocks; i-- > 0;) {
    std::vector<Id<LirNode>> first = lastSteps(optimizer, end.first[i]);
    std::vector<Id<LirNode>> second = lastSteps(optimizer, end.second[i]);
    if (i + 1 == blocks) {
      first.erase(first.begin(), first.end() - ptrdiff_t(steps));
      second.erase(second.begin(), second.end() - ptrdiff_t(steps));
      end.firstStart = first[0];
      end.secondStart = second[0];
    }
    if (first.size() != second.size() || first.size() == maximumSteps) return false;
    for (size_t step = 0; step < first.size(); step++) {
      if (!isSameStep(end, first[step], second[step])) return false;
    }
  }
  Id<LirBlock> join = nodeAt(optimizer, nodesAt(optimizer, end.first[0]).back()).target;
  return std::ranges::all_of(lirBlockPhis(optimizer.module, join), [&](Id<LirNode> phi) {
    auto valueFrom = [&](int block) {
      return lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi),
                            optimizer.graph.blocks[size_t(block)]);
    };
    return end.canChoose(valueFrom(end.first[0]), valueFrom(end.second[0]));
  });
}

/// Finds as much as possible that both ways do alike, the store at least.
bool findSharedEnd(SharedEnd& end) {
  for (size_t blocks = std::min(end.first.size(), end.second.size()); blocks > 0; blocks--) {
    size_t steps = std::min(lastSteps(end.optimizer, end.first[blocks - 1]).size(),
                            lastSteps(end.optimizer, end.second[blocks - 1]).size());
    for (; steps > 0; steps--) {
      if (!isSharedFrom(end, blocks, steps) || end.stores.empty()) continue;
      end.first.resize(blocks);
      end.second.resize(blocks);
      return true;
    }
  }
  return false;
}

/// Takes the nodes from this one on out of the block, which goes on to another one now.
std::vector<Id<LirNode>> cutOff(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> start,
                                Id<LirBlock> next) {
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  auto place = std::find(nodes.begin(), nodes.end(), start);
  std::vector<Id<LirNode>> rest(place, nodes.end());
  nodes.erase(place, nodes.end());
  nodes.push_back(newBranch(optimizer, next));
  return rest;
}

/// Lets the second way do together with the first one what both do alike.
void joinEnds(LirOptimizer& optimizer, const SharedEnd& end) {
  LowIrModule& module = optimizer.module;
  auto blockAt = [&](int position) { return optimizer.graph.blocks[size_t(position)]; };
  Id<LirBlock> firstLast = blockAt(end.first[0]);
  Id<LirBlock> secondLast = blockAt(end.second[0]);
  Id<LirBlock> first = blockAt(end.first.back());
  Id<LirBlock> second = blockAt(end.second.back());
  Id<LirBlock> join = nodeAt(optimizer, nodesOf(optimizer, firstLast).back()).target;
  // Each way may have its own constants.
  moveConstantsToEntry(optimizer, std::vector(currentBlocks(optimizer)));

  Id<LirBlock> shared = newBlock(optimizer, {});
  auto choose = [&](Id<LirNode> a, Id<LirNode> b) {
    a = resolveValue(optimizer, a);
    if (end.isSame(a, b)) return a;
    Id<LirNode> phi = lirAppendNode(module, LirOpKind::Phi, nodeAt(optimizer, a).type);
    setPhiIncoming(optimizer, phi, {first, second}, {a, resolveValue(optimizer, b)});
    insertPhi(optimizer, shared, phi);
    return phi;
  };
  for (auto [store, other] : end.stores) {
    Id<LirNode> value = choose(nodeAt(optimizer, store).a, nodeAt(optimizer, other).a);
    nodeAt(optimizer, store).a = value;
  }
  for (Id<LirNode> phi : lirBlockPhis(module, join)) {
    Id<LirNode> value = choose(lirPhiValueFor(module, nodeAt(optimizer, phi), firstLast),
                               lirPhiValueFor(module, nodeAt(optimizer, phi), secondLast));
    removePhiIncoming(optimizer, phi, firstLast);
    removePhiIncoming(optimizer, phi, secondLast);
    addPhiIncoming(optimizer, phi, firstLast == first ? shared : firstLast, value);
  }
  std::vector<Id<LirNode>> rest = cutOff(optimizer, first, end.firstStart, shared);
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, shared);
  nodes.insert(nodes.end(), rest.begin(), rest.end());
  cutOff(optimizer, second, end.secondStart, shared);
  addBlocks(optimizer, {shared});
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
}

/// Joins the ends of two ways to the block.
bool joinWays(LirOptimizer& optimizer, int position) {
  const std::vector<int>& sources = optimizer.graph.predecessors[size_t(position)];
  if (sources.size() < 2) return false;
  std::vector<std::vector<int>> ends;
  for (int source : sources) {
    if (std::vector<int> end = endOfWay(optimizer, source); !end.empty()) ends.push_back(end);
  }
  if (ends.size() < 2) return false;
  for (const std::vector<int>& end : ends) computeBeforeEnd(optimizer, end);
  // The last ways are the closest to each other.
  for (size_t i = ends.size() - 1; i > 0; i--) {
    SharedEnd end{optimizer, ends[i - 1], ends[i]};
    if (!findSharedEnd(end)) continue;
    DominatorTree tree = computeDominators(optimizer);
    int first = end.first.back();
    int second = end.second.back();
    // One way may use what the other one has found in an earlier round, and a loop has one entry.
    if (tree.dominates(first, second) || tree.dominates(second, first) ||
        tree.dominates(position, first) != tree.dominates(position, second)) {
      continue;
    }
    joinEnds(optimizer, end);
    return true;
  }
  return false;
}

}  // namespace

bool joinStoresOfWays(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  int changes = 0;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    Id<LirBlock> join = optimizer.graph.blocks[size_t(block)];
    while (changes < maximumChanges && joinWays(optimizer, block)) {
      changes++;
      block = optimizer.blockPosition[join];
    }
  }
  return changes > 0;
}

}  // namespace rung
