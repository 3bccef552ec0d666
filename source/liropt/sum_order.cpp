#include <algorithm>

#include "liropt/passes.h"

// Rounds of a loop that compute with the results of the last round can start all the rest before.
// Sums are put together in the order in which their terms are ready, so that as little as possible
// waits for the last round. So are the smallest and the largest of several numbers.
namespace rung {
namespace {

constexpr size_t maximumTerms = 16;

struct SumState {
  LirOptimizer& optimizer;
  const LoopNest& nest;
  int loop = -1;  // the innermost one around the current block
  FunctionColumn<int32_t> uses{optimizer.functionNodes};
  FunctionColumn<Id<LirNode>> user{optimizer.functionNodes};  // the last one
  /// How long the value has to wait for the last round. 0: not at all.
  FunctionColumn<int32_t> wait{optimizer.functionNodes};
  FunctionColumn<int32_t> block{optimizer.functionNodes};  // where it is computed, if it waits
};

/// A sum of more than two terms, or a bit operation on them.
struct Terms {
  std::vector<Id<LirNode>> terms{};
  std::vector<Id<LirNode>> sums{};  // but the last
};

bool isOrderFree(const LirNode& node) {
  return node.kind == LirOpKind::Add || node.kind == LirOpKind::Xor || node.kind == LirOpKind::Or ||
         node.kind == LirOpKind::And;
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

/// How long the current block has to wait for the value: what comes from a loop around it is ready.
int32_t waitFor(const SumState& state, Id<LirNode> value) {
  int32_t wait = state.wait[value];
  return wait > 0 && state.nest.isInLoop(state.block[value], state.loop) ? wait : 0;
}

int32_t waitOf(const SumState& state, Id<LirNode> id) {
  int32_t longest = 0;
  for (Id<LirNode> value : lirUsedValues(state.optimizer.module, nodeAt(state.optimizer, id))) {
    longest = std::max(longest, waitFor(state, value));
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

/// Takes the sum apart where nobody else needs what lies between, and it stands in the same block.
/// Two shifts may turn a value together. False when there are too many terms.
bool collectTerms(const SumState& state, Id<LirNode> sum, Terms& found, size_t depth = 0) {
  const LirNode& node = nodeAt(state.optimizer, sum);
  for (Id<LirNode> value : {node.a, node.b}) {
    const LirNode& inner = nodeAt(state.optimizer, value);
    bool isPart =
        inner.kind == node.kind && inner.type == node.type && state.uses[value] == 1 &&
        !(isShift(nodeAt(state.optimizer, inner.a)) && isShift(nodeAt(state.optimizer, inner.b))) &&
        state.optimizer.mark[value] == state.optimizer.lastMark;
    if (!isPart) {
      found.terms.push_back(value);
      continue;
    }
    if (depth == maximumTerms || !collectTerms(state, value, found, depth + 1)) return false;
    found.sums.push_back(value);
  }
  return found.terms.size() <= maximumTerms;
}

/// The nodes of the block have the last mark. The parts of the sum are added to `ordered` again:
/// they have to stand right before it now.
bool orderSum(SumState& state, Id<LirNode> sum, std::vector<Id<LirNode>>& ordered) {
  LirOptimizer& optimizer = state.optimizer;
  const LirNode& node = nodeAt(optimizer, sum);
  if (!isOrderFree(node) || state.wait[sum] == 0) return false;
  if (state.uses[sum] == 1) {
    const LirNode& user = nodeAt(optimizer, state.user[sum]);
    if (user.kind == node.kind && user.type == node.type) return false;  // which takes it apart
  }
  Terms found;
  if (!collectTerms(state, sum, found) || found.sums.empty()) return false;
  std::vector<std::pair<int32_t, size_t>> order;
  for (Id<LirNode> term : found.terms) order.emplace_back(waitFor(state, term), order.size());
  std::sort(order.begin(), order.end());
  std::vector<Id<LirNode>> terms;
  for (auto [ready, place] : order) terms.push_back(found.terms[place]);
  int32_t wait = waitFor(state, terms[0]);
  for (size_t i = 1; i < terms.size(); i++) {
    wait = std::max(wait, waitFor(state, terms[i]));
    wait += wait > 0;
  }
  if (wait >= state.wait[sum]) return false;
  // Constants stand behind other terms.
  if (isIntConstant(optimizer, terms[0])) std::swap(terms[0], terms[1]);
  found.sums.push_back(sum);
  for (size_t i = 0; i < found.sums.size(); i++) {
    LirNode& part = nodeAt(optimizer, found.sums[i]);
    part.a = i == 0 ? terms[0] : found.sums[i - 1];
    part.b = terms[i + 1];
    state.wait[found.sums[i]] = waitOf(state, found.sums[i]);
    if (found.sums[i] != sum) ordered.push_back(found.sums[i]);
  }
  return true;
}

/// The smaller or the larger of two integers.
struct Extreme {
  Id<LirNode> compare{};  // none for other values
  Id<LirNode> a{};
  Id<LirNode> b{};
  bool isLeast = false;
};

Extreme extremeOf(const SumState& state, Id<LirNode> id) {
  const LirNode& select = nodeAt(state.optimizer, id);
  if (select.kind != LirOpKind::Select || state.uses[select.a] != 1 ||
      state.optimizer.mark[select.a] != state.optimizer.lastMark) {
    return {};
  }
  const LirNode& compare = nodeAt(state.optimizer, select.a);
  bool isSame = compare.a == select.b && compare.b == select.c;
  bool isMirrored = compare.a == select.c && compare.b == select.b;
  if (compare.kind != LirOpKind::IntCompare || !(isSame || isMirrored)) return {};
  switch (compareCode(compare)) {
    case LirCompareCode::SignedLess:
    case LirCompareCode::SignedLessOrEqual: return {select.a, select.b, select.c, isSame};
    case LirCompareCode::SignedGreater:
    case LirCompareCode::SignedGreaterOrEqual: return {select.a, select.b, select.c, !isSame};
    default: return {};
  }
}

void setExtreme(SumState& state, Id<LirNode> id, const Extreme& extreme) {
  LirNode& compare = nodeAt(state.optimizer, extreme.compare);
  compare.code =
      uint8_t(extreme.isLeast ? LirCompareCode::SignedLess : LirCompareCode::SignedGreater);
  LirNode& select = nodeAt(state.optimizer, id);
  select.b = compare.a = extreme.a;
  select.c = compare.b = extreme.b;
  state.wait[extreme.compare] = waitOf(state, extreme.compare);
  state.wait[id] = waitOf(state, id);
}

/// Takes the value that waits longest last when the node gives the smallest of three, or the
/// largest. Adds to `ordered` as `orderSum` does.
bool orderExtremes(SumState& state, Id<LirNode> id, std::vector<Id<LirNode>>& ordered) {
  if (state.wait[id] == 0) return false;
  Extreme outer = extremeOf(state, id);
  if (!outer.compare) return false;
  for (bool isSecond : {false, true}) {
    Id<LirNode> part = isSecond ? outer.b : outer.a;
    Id<LirNode> third = isSecond ? outer.a : outer.b;
    Extreme inner = extremeOf(state, part);
    if (!inner.compare || inner.isLeast != outer.isLeast || state.uses[part] != 2 ||
        state.optimizer.mark[part] != state.optimizer.lastMark) {
      continue;
    }
    if (waitFor(state, inner.a) > waitFor(state, inner.b)) std::swap(inner.a, inner.b);
    if (waitFor(state, third) >= waitFor(state, inner.b)) continue;
    std::swap(inner.b, third);
    setExtreme(state, part, inner);
    setExtreme(state, id, {outer.compare, part, third, outer.isLeast});
    ordered.insert(ordered.end(), {inner.compare, part, outer.compare});
    return true;
  }
  return false;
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
  SumState state{optimizer, nest};
  optimizer.functionNodes.moveTo(optimizer.module, optimizer.function);
  state.uses.restart(0);
  state.user.restart({});
  state.wait.restart(0);
  state.block.restart(0);
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode> user) {
    state.uses[value]++;
    state.user[value] = user;
  });
  bool changed = false;
  for (int block : tree.order) {
    state.loop = nest.innermost[size_t(block)];
    if (state.loop < 0) continue;
    bool isHeader = loops[size_t(state.loop)].header == block;
    std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    optimizer.lastMark++;
    for (Id<LirNode> id : nodes) optimizer.mark[id] = optimizer.lastMark;
    std::vector<Id<LirNode>> ordered;
    for (Id<LirNode> id : nodes) {
      bool isRoundPhi = isHeader && nodeAt(optimizer, id).kind == LirOpKind::Phi;
      state.block[id] = block;
      state.wait[id] = isRoundPhi ? waitsForRound(optimizer, id) : waitOf(state, id);
      changed |= orderSum(state, id, ordered) || orderExtremes(state, id, ordered);
      ordered.push_back(id);
    }
    if (ordered.size() > nodes.size()) removeMoved(optimizer, ordered);
    nodes = std::move(ordered);
  }
  return changed;
}

}  // namespace rung
