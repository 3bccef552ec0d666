#include <algorithm>
#include <optional>

#include "liropt/passes.h"

// Rounds of a loop that compute with the results of the last round can start all the rest before.
// Sums are put together in the order in which their terms are ready, so that as little as possible
// waits for the last round.
namespace rung {
namespace {

constexpr size_t maximumTerms = 16;

struct SumState {
  LirOptimizer& optimizer;
  FunctionColumn<int32_t> uses{optimizer.functionNodes};
  FunctionColumn<Id<LirNode>> user{optimizer.functionNodes};  // the last one
  /// How long the value has to wait for the last round of its loop. 0: not at all.
  FunctionColumn<int32_t> wait{optimizer.functionNodes};
  FunctionColumn<int32_t> depth{optimizer.functionNodes};  // how many loops are around it
  int32_t currentDepth = 0;

  /// What comes from outside the current loop is ready.
  int32_t waitFor(Id<LirNode> value) const { return depth[value] < currentDepth ? 0 : wait[value]; }
};

/// What gives the same for its terms in any order.
struct OrderFree {
  LirOpKind kind{};  // Select: the smallest or the largest one
  LirCompareCode code{};
  LirValueType type{};

  friend bool operator==(const OrderFree&, const OrderFree&) = default;
};

/// A sum of more than two terms, a bit operation on them, or the smallest or largest one.
struct Terms {
  std::vector<Id<LirNode>> terms{};
  std::vector<Id<LirNode>> sums{};  // but the last
};

/// The smaller or larger one of two integers, told by a compare in the same block that nobody else
/// needs.
std::optional<OrderFree> extremeOf(const SumState& state, const LirNode& node) {
  const LirNode& compare = nodeAt(state.optimizer, node.a);
  if (compare.kind != LirOpKind::IntCompare || state.uses[node.a] != 1 ||
      state.optimizer.mark[node.a] != state.optimizer.lastMark) {
    return {};
  }
  LirCompareCode code = compareCode(compare);
  if (compare.a == node.c && compare.b == node.b) {
    code = mirroredCompare(code);
  } else if (compare.a != node.b || compare.b != node.c) {
    return {};
  }
  // Of equal numbers it does not matter which one is taken.
  switch (code) {
    case LirCompareCode::SignedLessOrEqual: code = LirCompareCode::SignedLess; break;
    case LirCompareCode::SignedGreaterOrEqual: code = LirCompareCode::SignedGreater; break;
    case LirCompareCode::UnsignedLessOrEqual: code = LirCompareCode::UnsignedLess; break;
    case LirCompareCode::UnsignedGreaterOrEqual: code = LirCompareCode::UnsignedGreater; break;
    case LirCompareCode::Equal:
    case LirCompareCode::NotEqual: return {};
    default: break;
  }
  return OrderFree{node.kind, code, node.type};
}

std::optional<OrderFree> orderFreeOf(const SumState& state, const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Add:
    case LirOpKind::Xor:
    case LirOpKind::Or:
    case LirOpKind::And: return OrderFree{.kind = node.kind, .type = node.type};
    case LirOpKind::Select: return extremeOf(state, node);
    default: return {};
  }
}

bool isShift(const LirNode& node) {
  return node.kind == LirOpKind::ShiftLeft || node.kind == LirOpKind::LogicalShiftRight;
}

int32_t latencyOf(const LirNode& node) {
  if (isDivision(node.kind)) return 12;
  switch (node.kind) {
    case LirOpKind::Truncate:
    case LirOpKind::Phi: return 0;
    case LirOpKind::Load: return 4;
    case LirOpKind::Multiply: return 3;
    default: return 1;
  }
}

int32_t waitOf(const SumState& state, Id<LirNode> id) {
  int32_t longest = 0;
  for (Id<LirNode> value : lirUsedValues(state.optimizer.module, nodeAt(state.optimizer, id))) {
    longest = std::max(longest, state.waitFor(value));
  }
  return longest > 0 ? longest + latencyOf(nodeAt(state.optimizer, id)) : 0;
}

/// Whether the phi is no counter, whose next value is always ready early.
bool waitsForRound(const LirOptimizer& optimizer, Id<LirNode> phi) {
  for (Id<LirNode> value : lirOperands(optimizer.module, nodeAt(optimizer, phi))) {
    const LirNode& next = nodeAt(optimizer, value);
    if (next.kind == LirOpKind::Add && next.a == phi && isIntConstant(optimizer, next.b)) {
      return false;
    }
  }
  return true;
}

/// How often a sum uses each of its terms.
int32_t usesInSum(const OrderFree& operation) {
  return operation.kind == LirOpKind::Select ? 2 : 1;
}

/// Takes the sum apart where nobody else needs what lies between, and it stands in the same block.
/// Two shifts may turn a value together. False when there are too many terms.
bool collectTerms(const SumState& state, const OrderFree& operation, Id<LirNode> sum, Terms& found,
                  size_t depth = 0) {
  const LirNode& node = nodeAt(state.optimizer, sum);
  bool isExtreme = operation.kind == LirOpKind::Select;
  for (Id<LirNode> value : {isExtreme ? node.c : node.a, node.b}) {
    const LirNode& inner = nodeAt(state.optimizer, value);
    bool isPart =
        state.uses[value] == usesInSum(operation) && orderFreeOf(state, inner) == operation &&
        !(isShift(nodeAt(state.optimizer, inner.a)) && isShift(nodeAt(state.optimizer, inner.b))) &&
        state.optimizer.mark[value] == state.optimizer.lastMark;
    if (!isPart) {
      found.terms.push_back(value);
      continue;
    }
    if (depth == maximumTerms || !collectTerms(state, operation, value, found, depth + 1))
      return false;
    found.sums.push_back(value);
  }
  return found.terms.size() <= maximumTerms;
}

/// The nodes of the block have the last mark. The parts of the sum are added to `ordered` again:
/// they have to stand right before it now.
bool orderSum(SumState& state, Id<LirNode> sum, std::vector<Id<LirNode>>& ordered) {
  LirOptimizer& optimizer = state.optimizer;
  if (state.wait[sum] == 0) return false;
  std::optional<OrderFree> operation = orderFreeOf(state, nodeAt(optimizer, sum));
  if (!operation) return false;
  if (state.uses[sum] == usesInSum(*operation) &&
      orderFreeOf(state, nodeAt(optimizer, state.user[sum])) == operation) {
    return false;  // which takes it apart
  }
  Terms found;
  if (!collectTerms(state, *operation, sum, found) || found.sums.empty()) return false;
  std::vector<std::pair<int32_t, size_t>> order;
  for (Id<LirNode> term : found.terms) order.emplace_back(state.waitFor(term), order.size());
  std::sort(order.begin(), order.end());
  std::vector<Id<LirNode>> terms;
  for (auto [ready, place] : order) terms.push_back(found.terms[place]);
  int32_t wait = state.waitFor(terms[0]);
  for (size_t i = 1; i < terms.size(); i++) {
    wait = std::max(wait, state.waitFor(terms[i]));
    if (wait > 0) wait += usesInSum(*operation);  // each use takes one more instruction
  }
  if (wait >= state.wait[sum]) return false;
  // Constants stand behind other terms.
  if (isIntConstant(optimizer, terms[0])) std::swap(terms[0], terms[1]);
  found.sums.push_back(sum);
  for (size_t i = 0; i < found.sums.size(); i++) {
    Id<LirNode> before = i == 0 ? terms[0] : found.sums[i - 1];
    LirNode& part = nodeAt(optimizer, found.sums[i]);
    if (operation->kind == LirOpKind::Select) {
      LirNode& compare = nodeAt(optimizer, part.a);
      compare.code = int32_t(operation->code);
      compare.a = part.b = before;
      compare.b = part.c = terms[i + 1];
      state.wait[part.a] = waitOf(state, part.a);
      ordered.push_back(part.a);
    } else {
      part.a = before;
      part.b = terms[i + 1];
    }
    state.wait[found.sums[i]] = waitOf(state, found.sums[i]);
    if (found.sums[i] != sum) ordered.push_back(found.sums[i]);
  }
  return true;
}

/// Leaves each node where it comes last.
void removeMoved(LirOptimizer& optimizer, std::vector<Id<LirNode>>& nodes) {
  int32_t seen = ++optimizer.lastMark;
  auto kept = nodes.end();
  for (auto next = nodes.end(); next != nodes.begin();) {
    Id<LirNode> node = *--next;
    if (std::exchange(optimizer.mark[node], seen) != seen) *--kept = node;
  }
  nodes.erase(nodes.begin(), kept);
}

}  // namespace

bool orderSums(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  DominatorTree tree = computeDominators(optimizer);
  std::vector<NaturalLoop> loops = findLoops(optimizer, tree);
  LoopNest nest = findLoopNest(optimizer, loops);
  SumState state{optimizer};
  optimizer.functionNodes.moveTo(optimizer.module, optimizer.function);
  state.uses.restart(0);
  state.user.restart({});
  state.wait.restart(0);
  state.depth.restart(0);
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode> user) {
    state.uses[value]++;
    state.user[value] = user;
  });
  bool changed = false;
  for (int block : tree.order) {
    int loop = nest.innermost[size_t(block)];
    if (loop < 0) continue;
    bool isHeader = loops[size_t(loop)].header == block;
    state.currentDepth = 0;
    for (int around = loop; around >= 0; around = nest.parent[size_t(around)]) state.currentDepth++;
    std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    optimizer.lastMark++;
    for (Id<LirNode> id : nodes) optimizer.mark[id] = optimizer.lastMark;
    std::vector<Id<LirNode>> ordered;
    for (Id<LirNode> id : nodes) {
      state.depth[id] = state.currentDepth;
      bool isRoundPhi = isHeader && nodeAt(optimizer, id).kind == LirOpKind::Phi;
      state.wait[id] = isRoundPhi ? waitsForRound(optimizer, id) : waitOf(state, id);
      changed |= orderSum(state, id, ordered);
      ordered.push_back(id);
    }
    if (ordered.size() > nodes.size()) removeMoved(optimizer, ordered);
    nodes = std::move(ordered);
  }
  return changed;
}

}  // namespace rung
