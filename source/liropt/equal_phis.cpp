#include "liropt/passes.h"

// A loop over the letters of a text counts them, and the program often does so, too. What is known
// of one counter then holds for the other.
namespace rung {
namespace {

constexpr int maximumSweeps = 12;

struct KnownValue {
  Id<LirNode> node{};
  int block = 0;
};

/// Puts values into classes, at first as if all that comes back into a loop were equal. Each sweep
/// splits classes by what the last one has found; once it splits none, their values are equal.
struct ValueClasses {
  LirOptimizer& optimizer;
  FunctionColumn<Id<LirNode>> leader{optimizer.functionNodes};   // none: not yet known
  Map<uint64_t, KnownValue> known{};                             // leaders by what makes them
  std::vector<std::pair<Id<LirNode>, Id<LirNode>>> equalPhis{};  // each with one before it
  bool changed = false;

  Id<LirNode> leaderOf(Id<LirNode> value) const { return value ? leader[value] : value; }
};

/// The only class from which the phi takes values; none when there are several.
Id<LirNode> onlyClass(const ValueClasses& classes, const LirNode& phi) {
  std::span<const Id<LirNode>> values = lirOperands(classes.optimizer.module, phi);
  if (values.empty()) return {};
  Id<LirNode> first = classes.leaderOf(values[0]);
  bool isOnly = std::ranges::all_of(
      values, [&](Id<LirNode> value) { return classes.leaderOf(value) == first; });
  return isOnly ? first : Id<LirNode>{};
}

uint64_t phiHash(const ValueClasses& classes, int block, const LirNode& phi) {
  const LowIrModule& module = classes.optimizer.module;
  std::span<const Id<LirBlock>> sources = lirBlocks(module, phi);
  std::span<const Id<LirNode>> values = lirOperands(module, phi);
  uint64_t hash = hashKeys(phi.kind, phi.type, block);
  for (size_t i = 0; i < values.size(); i++) {
    hash = hashKeys(hash, sources[i], classes.leaderOf(values[i]));
  }
  return hash;
}

bool areEqualPhis(const ValueClasses& classes, const LirNode& x, const LirNode& y) {
  const LowIrModule& module = classes.optimizer.module;
  auto leaderOf = [&classes](Id<LirNode> value) { return classes.leaderOf(value); };
  return x.kind == y.kind && x.type == y.type &&
         std::ranges::equal(lirBlocks(module, x), lirBlocks(module, y)) &&
         std::ranges::equal(lirOperands(module, x), lirOperands(module, y), {}, leaderOf, leaderOf);
}

/// The operation on the leaders of its operands.
LirNode operationOnClasses(const ValueClasses& classes, Id<LirNode> id) {
  LirNode node = nodeAt(classes.optimizer, id);
  for (Id<LirNode>* operand : {&node.a, &node.b, &node.c}) {
    *operand = classes.leaderOf(*operand);
  }
  return node;
}

Id<LirNode> findPhiLeader(ValueClasses& classes, int block, Id<LirNode> id) {
  const LirOptimizer& optimizer = classes.optimizer;
  const LirNode& phi = nodeAt(optimizer, id);
  if (Id<LirNode> only = onlyClass(classes, phi)) return only;
  KnownValue& known = classes.known[phiHash(classes, block, phi)];
  if (!known.node) known = {id, block};
  const LirNode& other = nodeAt(optimizer, known.node);
  if (known.node == id || known.block != block || !areEqualPhis(classes, phi, other)) return id;
  classes.equalPhis.emplace_back(id, known.node);
  return known.node;
}

Id<LirNode> findLeader(ValueClasses& classes, int block, Id<LirNode> id) {
  const LirOptimizer& optimizer = classes.optimizer;
  if (nodeAt(optimizer, id).kind == LirOpKind::Phi) return findPhiLeader(classes, block, id);
  if (!isNumberable(optimizer, id)) return id;
  LirNode operation = operationOnClasses(classes, id);
  KnownValue& known = classes.known[operationHash(operation)];
  if (!known.node) known = {id, block};
  return isSameOperation(operation, operationOnClasses(classes, known.node)) ? known.node : id;
}

void sweep(ValueClasses& classes, const std::vector<int>& order) {
  classes.known.clear();
  classes.equalPhis.clear();
  classes.changed = false;
  for (int block : order) {
    for (Id<LirNode> id : nodesAt(classes.optimizer, block)) {
      Id<LirNode> leader = findLeader(classes, block, id);
      classes.changed |= std::exchange(classes.leader[id], leader) != leader;
    }
  }
}

}  // namespace

bool mergeEqualPhis(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  if (!hasReturningEdge(graph)) return false;
  optimizer.functionNodes.moveTo(optimizer.module, optimizer.function);
  ValueClasses classes{optimizer};
  classes.leader.restart({});
  std::vector<int> order = reversePostOrder(graph.successors);
  for (int i = 0; i < maximumSweeps; i++) {
    sweep(classes, order);
    if (classes.equalPhis.empty()) return false;
    if (!classes.changed) break;
  }
  if (classes.changed) return false;
  for (auto [phi, first] : classes.equalPhis) optimizer.replacement[phi] = first;
  return removeReplacedNodes(optimizer);
}

}  // namespace rung
