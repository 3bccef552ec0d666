/*
 * Proves from dominating branches and from how values are computed that integers are not negative
 * or stay below a bound. With that it marks signed divisions, replaces conditions of branches by
 * constants and turns appending a one-digit number into appending a character. Questions about
 * signs and bounds call each other, and share the caches and the budget in `FactState`. The
 * compares at block entries and the memory numbers must be filled in before the first question,
 * and a budget must be set before each. A failed proof only means that nothing is known, so the
 * code then stays as it is.
 */
#include <algorithm>

#include "liropt/appending_loops.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirCompareCode;

constexpr int maximumDepth = 12;
constexpr int maximumEdges = 64;             // above a place, of those that say something
constexpr int maximumSweeps = 16;            // before memory counts as changing everywhere
constexpr int maximumValues = 200;           // looked at to prove one thing
constexpr int64_t maximumBound = 1LL << 62;  // sums of two bounds fit

// A fact or a question of the form `a code b`. Users test `a` before they read the rest.
struct Compare {
  LirCompareCode code = Equal;
  Id<LirNode> a{};  // none: nothing is known
  Id<LirNode> b{};

  // Without operands the result has none either, so unknown stays unknown.
  Compare negated() const { return {negatedCompare(code), a, b}; }
  // The same statement read from the other side: 3 < x becomes x > 3.
  Compare swapped() const { return {mirroredCompare(code), b, a}; }
  friend bool operator==(const Compare&, const Compare&) = default;
};

// Everything one run knows about a function. The tables describe the blocks and nodes as they were
// when the run began, and the proofs below are kept from one question to the next.
struct FactState {
  LirOptimizer& optimizer;
  const BlockGraph& graph;
  DominatorTree tree;
  int32_t firstMark = 0;           // the mark of a node is this and the position of its block
  std::vector<Compare> entry{};    // what holds whenever control comes to a block
  std::vector<int> nextEntry{};    // the nearest dominator where something holds, with the block
  // An entry may be a mere assumption while its phi is still being examined, see
  // `isNonNegativePhi`.
  Map<Id<LirNode>, bool> signs{};  // of phis: not negative
  // Here -1 stands both for a phi without a bound and for one whose bound is still being computed.
  Map<Id<LirNode>, int64_t> bounds{};
  /// What was proved of a value in a block, so that sums of sums take no longer than they are.
  Map<std::pair<Id<LirNode>, int>, int64_t> provedBounds{};
  // Holds successes only. A failure may come from the depth or the budget, and a later question
  // may do better.
  Set<std::pair<Id<LirNode>, int>> provedSigns{};
  /// Of marked loads: equal numbers mean that no header word changed in between.
  Map<Id<LirNode>, int> memoryVersion{};
  // Counts down across nested questions about signs and bounds alike, so that one proof cannot
  // branch out without end.
  int valuesLeft = 0;

  const LirNode& at(Id<LirNode> node) const { return nodeAt(optimizer, node); }
  /// -1 for constants that stand in no block yet.
  int positionOf(Id<LirNode> node) const {
    // With a first mark of 100, a mark of 103 is position 3, and a mark of 99 was not set by this
    // numbering.
    return optimizer.mark[node] < firstMark ? -1 : optimizer.mark[node] - firstMark;
  }
  bool isNumber(Id<LirNode> value) const { return isIntConstant(optimizer, value); }
  int64_t number(Id<LirNode> value) const { return signedConstant(optimizer, value); }
};

// Gives a compare without operands for anything but an integer compare, floating-point compares
// included.
Compare compareOf(const FactState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  return node.kind == LirOpKind::IntCompare ? Compare{compareCode(node), node.a, node.b}
                                            : Compare{};
}

/// What holds on the way from one block to another.
Compare edgeCompare(const FactState& state, Id<LirBlock> from, Id<LirBlock> to) {
  // Without a conditional branch at its end, the first block says nothing about the way taken.
  Id<LirNode> last = terminatorOf(state.optimizer, from, LirOpKind::ConditionalBranch);
  if (!last) return {};
  const LirNode& branch = state.at(last);
  Compare compare = compareOf(state, branch.a);
  // The target is reached when the condition holds, so the other way out carries the opposite:
  // behind `i < n` the fall through knows `i >= n`.
  return !compare.a || branch.target == to ? compare : compare.negated();
}

// Relies on an order that brings a block's immediate dominator before the block, since `nextEntry`
// is copied from there.
void findEntryCompares(FactState& state) {
  state.entry.resize(state.graph.blocks.size());
  state.nextEntry.assign(state.graph.blocks.size(), -1);
  for (int block : state.tree.order) {
    int before = findBlockBefore(state.optimizer, state.tree, block);
    if (before >= 0) {
      state.entry[size_t(block)] =
          edgeCompare(state, state.graph.blocks[size_t(before)], state.graph.blocks[size_t(block)]);
    }
    bool isKnown = bool(state.entry[size_t(block)].a);
    // If 0 dominates 2, 2 dominates 5 and only 2 knows something, the entries are -1 for 0, and 2
    // for both 2 and 5. The first block has nothing above it, which ends the chain.
    state.nextEntry[size_t(block)] =
        isKnown      ? block
        : block == 0 ? -1
                     : state.nextEntry[size_t(state.tree.immediate[size_t(block)])];
  }
}

/// Calls `test` with everything that holds at the start of the block, from the nearest on, until it
/// answers.
template <typename Test>
bool anyEntryCompare(const FactState& state, int block, Test test) {
  // Dominators that say nothing are jumped over, so the limit counts compares rather than blocks.
  for (int i = 0; i < maximumEdges && block >= 0; i++) {
    block = state.nextEntry[size_t(block)];
    if (block < 0) return false;
    if (test(state.entry[size_t(block)])) return true;
    // Without this step up, `nextEntry` would give the same block again.
    block = block == 0 ? -1 : state.tree.immediate[size_t(block)];
  }
  // Also reached when the limit runs out, so false means that no answer was found.
  return false;
}

// --- Equal loads ---

bool changesHeaders(const FactState& state, Id<LirNode> id) {
  // A store counts only when it is marked; another node counts when it may write to unknown
  // places.
  const LirNode& node = state.at(id);
  return node.kind == LirOpKind::Store ? isMarked(node) : writesOf(state.optimizer, id).isUnknown;
}

/// Numbers the states that the header words of objects go through. Where different ones meet, a
/// block has one of its own.
void numberMemory(FactState& state) {
  // Three ranges of numbers are kept apart. With 10 blocks, 0 to 9 are states that begin at a
  // block, 10 to 19 are states after the last write of a block, and from 20 on come the states
  // between two writes in one block.
  const BlockGraph& graph = state.graph;
  int size = graph.size();
  std::vector<int> writes(graph.blocks.size());
  for (int block : state.tree.order) {
    for (Id<LirNode> node : nodesAt(state.optimizer, block))
      writes[size_t(block)] += changesHeaders(state, node);
  }
  constexpr int unknown = -1;
  std::vector<int> start(graph.blocks.size(), unknown);
  // A block that writes leaves a state of its own whatever came in; one that does not write passes
  // on what it got.
  auto end = [&](int block) {
    return writes[size_t(block)] > 0 ? size + block : start[size_t(block)];
  };
  bool changed = true;
  // States that arrive over the back edge of a loop are known only after a sweep, so the sweeps
  // repeat until nothing moves.
  for (int sweep = 0; sweep < maximumSweeps && changed; sweep++) {
    changed = false;
    for (int block : state.tree.order) {
      int& version = start[size_t(block)];
      // A block that has a state of its own keeps it, whatever its predecessors say later.
      if (version == block) continue;
      // The first block starts with state 0, which comes from outside.
      int found = block == 0 ? 0 : unknown;
      for (int predecessor : graph.predecessors[size_t(block)]) {
        int before = end(predecessor);
        // A predecessor without a state yet is passed over for now. This is a guess that a later
        // sweep corrects if its state turns out to differ.
        if (before == unknown) continue;
        // Predecessors that end in 13 and 13 hand on 13; those that end in 13 and 2 give the block
        // its own number.
        found = found == unknown || found == before ? before : block;
      }
      changed |= std::exchange(version, found) != found;
    }
  }
  int next = 2 * size;
  for (int block : state.tree.order) {
    // If the sweeps ran out, the guesses may be wrong. Each block then begins with its own number,
    // so only loads within one block can be found equal.
    int version = changed ? block : start[size_t(block)];
    int left = writes[size_t(block)];
    for (Id<LirNode> id : nodesAt(state.optimizer, block)) {
      const LirNode& node = state.at(id);
      // The load gets the state before any later write in the block, so this comes before the step
      // to the next state.
      if (node.kind == LirOpKind::Load && isMarked(node)) state.memoryVersion.add(id, version);
      // The last write must give the number that `end` told the successors. With two writes in
      // block 3 of 10, the first leads to 20 and the second to 13.
      if (changesHeaders(state, id)) version = --left == 0 ? size + block : next++;
    }
  }
}

// Finds equality beyond the same node in two cases: constants of one type with the same number,
// and marked loads through the same operand with no change in between.
bool isSameValue(const FactState& state, Id<LirNode> u, Id<LirNode> v) {
  if (u == v) return true;
  const LirNode& x = state.at(u);
  const LirNode& y = state.at(v);
  if (x.kind != y.kind || x.type != y.type) return false;
  if (x.kind == LirOpKind::IntConstant) return state.number(u) == state.number(v);
  if (x.kind != LirOpKind::Load || x.a != y.a) return false;
  // A load that is not marked has no number, so it equals nothing but itself.
  const int* first = state.memoryVersion.find(u);
  const int* second = state.memoryVersion.find(v);
  return first != nullptr && second != nullptr && *first == *second;
}

// --- Signs and bounds ---

/// In the block; without one, wherever it is computed.
bool isNonNegative(FactState& state, Id<LirNode> value, int depth = 0, int block = -1);

/// A number from 0 to `maximumBound` that is above the value, as its type reads it with a sign, in
/// the block; -1 when none is known.
int64_t upperBound(FactState& state, Id<LirNode> value, int depth, int block);

/// A number that is above the value where the compare holds; -1 when it says nothing of that kind.
int64_t boundFromCompare(FactState& state, Compare compare, Id<LirNode> value, int depth) {
  if (!compare.a) return -1;
  // Brings the value to the left, so that 8 > i is read as i < 8.
  if (compare.b == value) compare = compare.swapped();
  if (compare.a != value) return -1;
  // What is less than a phi is less than the bound of that phi. The bound is asked for without a
  // block, because this function does not know where the compare holds.
  if (compare.code == SignedLess && state.at(compare.b).kind == LirOpKind::Phi) {
    return upperBound(state, compare.b, depth, -1);
  }
  if (!state.isNumber(compare.b)) return -1;
  int64_t limit = state.number(compare.b);
  // The limit has to stay under the maximum because 1 may be added to it below.
  if (limit < 0 || limit >= maximumBound) return -1;
  // Bounds are exclusive: i < 8 gives 8, while i <= 8 and i == 8 give 9.
  if (compare.code == SignedLess) return limit;
  return compare.code == SignedLessOrEqual || compare.code == Equal ? limit + 1 : -1;
}

// The bound is the largest one found for the incoming values. For i = phi(0, k) with a back edge
// taken on k < 10, the 0 gives 1 and k gives 10, so i has the bound 10.
int64_t boundOfPhi(FactState& state, Id<LirNode> phi, int depth) {
  if (const int64_t* known = state.bounds.find(phi)) return *known;
  // Ends the recursion when the phi depends on itself. Such a use finds no bound, so a counter
  // gets one only if a compare limits what comes round the loop.
  state.bounds.add(phi, -1);
  const LirNode& node = state.at(phi);
  Id<LirBlock> block = state.graph.blocks[size_t(state.positionOf(phi))];
  int64_t bound = 0;
  for (size_t i = 0; i < lirBlocks(state.optimizer.module, node).size() && bound >= 0; i++) {
    Id<LirBlock> source = lirBlocks(state.optimizer.module, node)[i];
    Id<LirNode> incoming = lirOperand(state.optimizer.module, node, int64_t(i));
    // The branch on the edge itself is asked first, since it is not among the facts at the start
    // of the source block.
    int64_t found = boundFromCompare(state, edgeCompare(state, source, block), incoming, depth);
    if (found < 0) {
      found = upperBound(state, incoming, depth, state.optimizer.blockPosition[source]);
    }
    bound = found < 0 ? -1 : std::max(bound, found);
  }
  // Written by key, because a failed sign of another phi may have cleared the map in the meantime.
  state.bounds[phi] = bound;
  return bound;
}

/// Whether the node selects whichever of two numbers comes first behind a third one, and the first
/// of them lies behind that. So ends a loop that runs as long as there is room.
bool selectsNearer(const FactState& state, Id<LirNode> id) {
  // Matches `x - p < y - p ? x : y`, unsigned, where p < x is known. The result is then never
  // above x. For p = 3 and x = 10, a y of 50 or of 1 selects 10, as 1 - 3 wraps to a huge number,
  // and a y of 8 selects 8.
  const LirNode& node = state.at(id);
  Compare test = compareOf(state, node.a);
  if (!test.a || test.code != UnsignedLess) return false;
  const LirNode& first = state.at(test.a);
  const LirNode& second = state.at(test.b);
  return first.kind == LirOpKind::Subtract && second.kind == LirOpKind::Subtract &&
         first.b == second.b && isSameValue(state, first.a, node.b) &&
         isSameValue(state, second.a, node.c) &&
         anyEntryCompare(state, state.positionOf(id), [&](const Compare& compare) {
           return compare.code == SignedLess && compare.a == first.b &&
                  isSameValue(state, compare.b, node.b);
         });
}

// Turns the highest possible number into an exclusive bound, and gives up where that would pass
// the maximum.
int64_t boundAbove(int64_t highest) { return highest < maximumBound ? highest + 1 : -1; }

// Operands are asked about in the block of the node, since they have their values where it is
// computed. Unlike `upperBound`, this does not look at branches about the result itself.
int64_t boundOfOperation(FactState& state, Id<LirNode> id, int depth) {
  const LirNode& node = state.at(id);
  int block = state.positionOf(id);
  auto boundOf = [&](Id<LirNode> value) { return upperBound(state, value, depth, block); };
  bool hasNumber = node.b && state.isNumber(node.b);
  // Stays 0 when the operand is no constant, so tests such as `number >= 1` reject that case too.
  int64_t number = hasNumber ? state.number(node.b) : 0;
  switch (node.kind) {
    // For a negative constant 0 is above it and is the smallest bound allowed.
    case LirOpKind::IntConstant: return state.number(id) < 0 ? 0 : boundAbove(state.number(id));
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare: return 2;
    case LirOpKind::ZeroExtend: {
      // A non-negative operand keeps its number and so its bound. Another one is read without a
      // sign, so 8 bits give 256.
      int64_t own = isNonNegative(state, node.a, depth) ? boundOf(node.a) : -1;
      int bits = bitsOf(state.at(node.a).type);
      return own >= 0 ? own : bits < 62 ? int64_t(1) << bits : -1;
    }
    // A mask that is not negative limits the result whatever the other operand is: x & 15 gives
    // 16.
    case LirOpKind::And: return hasNumber && number >= 0 ? boundAbove(number) : -1;
    case LirOpKind::SignedRemainder:
    // A negative remainder lies below the divisor as well, so the sign of the dividend does not
    // matter here.
    case LirOpKind::UnsignedRemainder: return number >= 1 ? number : -1;
    case LirOpKind::SignedDivide: {
      int64_t a = number >= 1 ? boundOf(node.a) : -1;
      // A bound of 25 means at most 24, and 24 / 10 is 2, so the result is 3.
      return a < 0 ? a : (a - 1) / number + 1;
    }
    case LirOpKind::Add: {
      int64_t a = boundOf(node.a);
      int64_t b = a < 0 ? -1 : boundOf(node.b);
      // Two negative numbers may give a positive one.
      if (b < 0 || !isNonNegative(state, node.a, depth) || !isNonNegative(state, node.b, depth)) {
        return -1;
      }
      // Bounds 10 and 5 mean at most 9 and 4, so the sum is at most 13 and the bound is 14.
      return a + b - 1;
    }
    case LirOpKind::Multiply: {
      int64_t a = boundOf(node.a);
      // A bound of 0 means that the number is negative, and the formula below needs highest values
      // from 0 on.
      int64_t b = a < 1 ? -1 : boundOf(node.b);
      if (b < 1 || !isNonNegative(state, node.a, depth) || !isNonNegative(state, node.b, depth) ||
          (a > 1 && (maximumBound - 1) / (a - 1) < b - 1)) {
        return -1;
      }
      // Bounds 10 and 5 give 9 * 4 + 1 = 37. The division above has checked the product before it
      // is formed, so it cannot overflow.
      return (a - 1) * (b - 1) + 1;
    }
    case LirOpKind::ShiftLeft: {
      int64_t a = hasNumber && number >= 0 && number < 62 ? boundOf(node.a) : -1;
      // Compares with the maximum shifted right, because shifting the operand left first could
      // lose bits.
      if (a < 1 || a - 1 > (maximumBound - 1) >> number || !isNonNegative(state, node.a, depth)) {
        return -1;
      }
      return ((a - 1) << number) + 1;
    }
    case LirOpKind::Select: {
      int64_t b = boundOf(node.b);
      // When the nearer of two numbers is selected, the first one's bound is enough and the second
      // may have none.
      if (b < 0 || selectsNearer(state, id)) return b;
      int64_t c = boundOf(node.c);
      return c < 0 ? -1 : std::max(b, c);
    }
    case LirOpKind::Phi: return boundOfPhi(state, id, depth);
    default: return -1;
  }
}

// Branches above the block are tried before the operation that computes the value. Block -1 leaves
// the branches about the value itself out.
int64_t upperBound(FactState& state, Id<LirNode> value, int depth, int block) {
  if (const int64_t* proved = state.provedBounds.find(std::pair{value, block})) return *proved;
  if (depth > maximumDepth || state.valuesLeft-- <= 0) return -1;
  int64_t bound = -1;
  if (block >= 0 && !state.isNumber(value)) {
    anyEntryCompare(state, block, [&](const Compare& compare) {
      // Stops at the nearest compare that gives a bound, even if one further up would give a
      // smaller one.
      return (bound = boundFromCompare(state, compare, value, depth + 1)) >= 0;
    });
  }
  if (bound < 0) bound = boundOfOperation(state, value, depth + 1);
  int bits = bitsOf(state.at(value).type);
  // A bound that goes beyond the signed range of the type is dropped, such as one above 128 for 8
  // bits. A bound of a sum of non-negative numbers therefore also shows that the sum did not wrap.
  if (bound > maximumBound || (bits <= 62 && bound > int64_t(1) << (bits - 1))) return -1;
  if (bound >= 0) state.provedBounds.add({value, block}, bound);
  return bound;
}

/// Whether the compare says that the value is less than another one.
bool saysBelow(const Compare& compare, Id<LirNode> value) {
  // Only strict signed compares count: if something is greater than the value, the value has room
  // for one more.
  return (compare.code == SignedLess && compare.a == value) ||
         (compare.code == SignedGreater && compare.b == value);
}

/// Where a value can come from.
struct ValueSource {
  Id<LirNode> value{};
  int block = 0;
  // Belongs to the edge taken, so it is kept apart from the facts at the start of the block.
  Compare onTheWay{};                     // out of the block
  std::vector<Id<LirNode>> companions{};  // all less than some number if control gets there

  friend bool operator==(const ValueSource&, const ValueSource&) = default;
};

/// The phis beside the one of the source that are less than some number behind it.
std::vector<Id<LirNode>> findCompanions(const FactState& state, const ValueSource& source) {
  std::vector<Id<LirNode>> found;
  auto add = [&](Id<LirNode> value) {
    // Only phis of the same block take their values over the same edge, which lets the caller
    // follow them together.
    bool isBeside = state.at(value).kind == LirOpKind::Phi &&
                    state.positionOf(value) == state.positionOf(source.value);
    if (isBeside && std::ranges::find(found, value) == found.end()) found.push_back(value);
  };
  for (Id<LirNode> value : source.companions) add(value);
  anyEntryCompare(state, source.block, [&add](const Compare& compare) {
    if (compare.code == SignedLess) add(compare.a);
    if (compare.code == SignedGreater) add(compare.b);
    // Never answers, so that the walk goes on and collects from further compares too.
    return false;
  });
  return found;
}

/// Whether the value is never the largest number in the block: something above says that it is less
/// than another one, there or where the value comes from.
bool hasNext(const FactState& state, Id<LirNode> value, int block) {
  constexpr size_t maximumSources = 24;
  // A list of work that grows in the loop. For i = phi(0, k) with a back edge taken on k < n, i
  // itself is not settled, but its sources 0 and k are, so i has a next number.
  std::vector<ValueSource> sources{{value, block}};
  for (size_t i = 0; i < sources.size(); i++) {
    // A copy, because adding sources below may move the elements.
    const ValueSource source = sources[i];
    // The same value came in through a neighboring phi that is known to be less than something.
    if (std::ranges::find(source.companions, source.value) != source.companions.end()) continue;
    if (state.isNumber(source.value) && state.number(source.value) < INT64_MAX) continue;
    auto isBelow = [&](const Compare& compare) { return saysBelow(compare, source.value); };
    if (isBelow(source.onTheWay) || anyEntryCompare(state, source.block, isBelow)) continue;
    const LirNode& phi = state.at(source.value);
    const LowIrModule& module = state.optimizer.module;
    std::span<const Id<LirBlock>> blocks = lirBlocks(module, phi);
    // Only a phi can be traced further. One unsettled source, or too many of them, spoils the
    // whole proof.
    if (phi.kind != LirOpKind::Phi || sources.size() + blocks.size() > maximumSources) return false;
    Id<LirBlock> target = state.graph.blocks[size_t(state.positionOf(source.value))];
    std::vector<Id<LirNode>> companions = findCompanions(state, source);
    for (Id<LirBlock> from : blocks) {
      ValueSource next{lirPhiValueFor(module, phi, from), state.optimizer.blockPosition[from],
                       edgeCompare(state, from, target)};
      for (Id<LirNode> other : companions) {
        // Companions follow the same edge as the value, so what is said of them holds on that
        // path.
        next.companions.push_back(lirPhiValueFor(module, state.at(other), from));
      }
      // A source seen before is not added again, which ends the walk around a loop. Facts and
      // companions are compared too, since the same value may arrive with different knowledge.
      if (std::ranges::find(sources, next) == sources.end()) sources.push_back(next);
    }
  }
  return true;
}

/// Whether a branch above the block says that the value is not negative.
bool isFromZeroBehindBranch(const FactState& state, Id<LirNode> value, int block) {
  return anyEntryCompare(state, block, [&](Compare compare) {
    if (compare.b == value) compare = compare.swapped();
    if (compare.a != value || !state.isNumber(compare.b)) return false;
    int64_t limit = state.number(compare.b);
    // x > -1, x >= 0 and x == 4 qualify, but x > -2 does not, as x may be -1.
    return (compare.code == SignedGreater && limit >= -1) ||
           ((compare.code == SignedGreaterOrEqual || compare.code == Equal) && limit >= 0);
  });
}

// Starts from the assumption that the phi is not negative and looks for a contradiction. For i =
// phi(0, i + 1) the second value can be proved only with the help of i itself.
bool isNonNegativePhi(FactState& state, Id<LirNode> phi, int depth) {
  if (const bool* known = state.signs.find(phi)) return *known;
  state.signs.add(phi, true);  // what follows from this must not speak against it
  bool result = true;
  for (Id<LirNode> value : lirOperands(state.optimizer.module, state.at(phi))) {
    result = result && (value == phi || isNonNegative(state, value, depth));
  }
  if (!result) {  // others may have been built on it
    // Proofs made under the assumption may sit in any of these maps, bounds included because they
    // ask for signs. They cannot be told apart from the others, so all four maps are emptied.
    state.signs.clear();
    state.bounds.clear();
    state.provedBounds.clear();
    state.provedSigns.clear();
  }
  // Comes after the clearing, so that the answer for this phi is kept.
  state.signs[phi] = result;
  return result;
}

/// How far the value can lie below 0; -1 when nobody knows, or when it may be large.
int64_t depthBelowZero(FactState& state, Id<LirNode> value, int depth) {
  constexpr int64_t small = int64_t(1) << 31;
  const LirNode& node = state.at(value);
  // Only 64-bit values are followed, where sums of a few small numbers cannot wrap.
  if (depth++ > maximumDepth || state.valuesLeft-- <= 0 || node.type != LirValueType::Int64) {
    return -1;
  }
  if (node.kind == LirOpKind::IntConstant) {
    int64_t number = state.number(value);
    // -5 gives 5 and 7 gives 0. Numbers of a large size are refused on both sides.
    return number > -small && number < small ? std::max<int64_t>(-number, 0) : -1;
  }
  int64_t bound = upperBound(state, value, depth, state.positionOf(value));
  // The bound is needed as well as the sign, since a huge number could overflow when something is
  // added to it.
  if (bound >= 0 && bound <= small && isNonNegative(state, value, depth)) return 0;
  if (node.kind == LirOpKind::Add) {
    int64_t a = depthBelowZero(state, node.a, depth);
    int64_t b = a < 0 ? -1 : depthBelowZero(state, node.b, depth);
    // If the operands reach down to -1 and -2, the sum reaches down to -3.
    return b < 0 || a + b > small ? -1 : a + b;
  }
  // Without an upper bound a counter might run past the largest number and come back negative.
  if (node.kind != LirOpKind::Phi || bound < 0 || bound > small) return -1;
  int64_t deepest = 0;
  for (Id<LirNode> incoming : lirOperands(state.optimizer.module, node)) {
    const LirNode& next = state.at(incoming);
    // A counter only goes up from where it starts.
    if (next.kind == LirOpKind::Add && next.a == value && state.isNumber(next.b) &&
        state.number(next.b) >= 0 && state.number(next.b) < small) {
      continue;
    }
    if (!state.isNumber(incoming)) return -1;
    int64_t start = depthBelowZero(state, incoming, depth);
    if (start < 0) return -1;
    deepest = std::max(deepest, start);
  }
  // For phi(-1, phi + 1) with a known bound this is 1.
  return deepest;
}

// The block matters only for adding 1, where branches above it are asked. Other operands are
// judged where they are computed.
bool isOperationNonNegative(FactState& state, Id<LirNode> value, int depth, int block) {
  const LirNode& node = state.at(value);
  auto isPositive = [&](Id<LirNode> number) {
    return state.isNumber(number) && state.number(number) > 0;
  };
  switch (node.kind) {
    case LirOpKind::IntConstant: return state.number(value) >= 0;
    case LirOpKind::ZeroExtend:
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare: return true;
    case LirOpKind::SignExtend: return isNonNegative(state, node.a, depth);
    // A shift by at least one puts a zero in the sign bit.
    case LirOpKind::LogicalShiftRight: return isPositive(node.b);
    case LirOpKind::And:
      // One operand with a clear sign bit clears it in the result.
      return isNonNegative(state, node.a, depth) || isNonNegative(state, node.b, depth);
    case LirOpKind::Select:
      return isNonNegative(state, node.b, depth) && isNonNegative(state, node.c, depth);
    case LirOpKind::Load: return isCount(state.optimizer, value);
    case LirOpKind::Add:
      // The constant may stand on either side, so both orders are tried.
      for (auto [one, other] : {std::pair{node.b, node.a}, {node.a, node.b}}) {
        // x + 1 is not negative if x is not and has a next number. This needs no upper bound for
        // x, only some larger number.
        if (isConstant(state.optimizer, one, 1) &&
            (isFromZeroBehindBranch(state, other, block) || isNonNegative(state, other, depth)) &&
            hasNext(state, other, block)) {
          return true;
        }
        if (isPositive(one) && state.at(other).kind == LirOpKind::Add) {
          // For (i + -1) + 1, with i small and not negative, the inner sum lies at most 1 below
          // zero and the constant makes up for it.
          int64_t below = depthBelowZero(state, other, depth);
          if (below >= 0 && below <= state.number(one) && state.number(one) < maximumBound) {
            return true;
          }
        }
      }
      // A sum that passes neither test may still have two non-negative operands and a bound, as a
      // product needs.
      [[fallthrough]];
    case LirOpKind::Multiply:
      // The bound must come from the operation, so no block is given. A branch saying that the
      // result is below 10 would also hold for a result that wrapped to a negative number.
      return isNonNegative(state, node.a, depth) && isNonNegative(state, node.b, depth) &&
             upperBound(state, value, depth, -1) >= 0;
    case LirOpKind::ShiftLeft:
      return isNonNegative(state, node.a, depth) && upperBound(state, value, depth, -1) >= 0;
    case LirOpKind::UnsignedRemainder: return isPositive(node.b);
    // Dividing by 2 or more clears the sign bit, while dividing by 1 may leave it set.
    case LirOpKind::UnsignedDivide: return isPositive(node.b) && state.number(node.b) > 1;
    case LirOpKind::SignedRemainder:
    case LirOpKind::SignedDivide:
      // With a positive divisor, quotient and remainder are not negative if the dividend is not.
      return isPositive(node.b) &&
             (hasNonNegativeDividend(node) || isNonNegative(state, node.a, depth));
    case LirOpKind::Phi: return isNonNegativePhi(state, value, depth);
    default: return false;
  }
}

// Without a block the value's own place is used, and the proof is stored under that place.
bool isNonNegative(FactState& state, Id<LirNode> value, int depth, int block) {
  if (block < 0) block = state.positionOf(value);
  if (state.provedSigns.contains(std::pair{value, block})) return true;
  if (depth > maximumDepth || state.valuesLeft-- <= 0) return false;
  if (!isOperationNonNegative(state, value, depth + 1, block)) return false;
  state.provedSigns.add({value, block});
  return true;
}

/// The same for the place of a node, where a branch above may have asked for the sign.
bool isNonNegativeAt(FactState& state, Id<LirNode> value, int block) {
  // Begins a question with a full budget. Nested steps call `isNonNegative` directly, which goes
  // on spending the same one.
  state.valuesLeft = maximumValues;
  return isNonNegative(state, value, 0, block) || isFromZeroBehindBranch(state, value, block);
}

// --- Decided compares ---

/// Whether the first compare says that the second one holds. The second operands are the same.
bool impliesCode(FactState& state, const Compare& known, LirCompareCode code) {
  if (known.code == code) return true;
  // Asks where the value is computed, which holds wherever the compare does.
  auto isFromZero = [&](Id<LirNode> value) { return isNonNegative(state, value); };
  auto isAny = [code](std::initializer_list<LirCompareCode> codes) {
    return std::find(codes.begin(), codes.end(), code) != codes.end();
  };
  switch (known.code) {
    case Equal:
      return isAny(
          {SignedLessOrEqual, SignedGreaterOrEqual, UnsignedLessOrEqual, UnsignedGreaterOrEqual});
    // From 0 <= a < b both are non-negative, so both orders agree. Without the sign, -1 < 5 holds
    // signed but not unsigned.
    case SignedLess:
      return isAny({SignedLessOrEqual, NotEqual}) ||
             (isAny({UnsignedLess, UnsignedLessOrEqual}) && isFromZero(known.a));
    case SignedLessOrEqual: return code == UnsignedLessOrEqual && isFromZero(known.a);
    case SignedGreater:
      return isAny({SignedGreaterOrEqual, NotEqual}) ||
             (isAny({UnsignedGreater, UnsignedGreaterOrEqual}) && isFromZero(known.b));
    // Here the sign of b is enough: an unsigned number below a non-negative b is not negative
    // either.
    case UnsignedLess:
      return isAny({UnsignedLessOrEqual, NotEqual}) ||
             (isAny({SignedLess, SignedLessOrEqual}) && isFromZero(known.b));
    case UnsignedLessOrEqual: return code == SignedLessOrEqual && isFromZero(known.b);
    case UnsignedGreater: return isAny({UnsignedGreaterOrEqual, NotEqual});
    default: return false;
  }
}

/// The same for compares of one value with two numbers. It is at least `low`.
bool impliesNumber(LirCompareCode known, int64_t limit, LirCompareCode asked, int64_t number,
                   int64_t low) {
  // The known compare becomes a range from `low` to `high`, which must lie wholly on the asked
  // side. With x at least 0, x < 8 gives 0 to 7, which answers x < 10 signed and unsigned.
  int64_t high = INT64_MAX;
  switch (known) {
    case Equal: low = high = limit; break;
    // The subtraction is left out for the smallest number, where it would overflow.
    case SignedLess: high = limit - (limit > INT64_MIN); break;
    case SignedLessOrEqual: high = limit; break;
    case SignedGreater: low = limit + (limit < INT64_MAX); break;
    case SignedGreaterOrEqual: low = limit; break;
    case UnsignedLess:
    case UnsignedLessOrEqual:
      // A negative limit is a huge one without a sign and would allow negative numbers too. From 1
      // on, the range starts at 0.
      if (limit < 1) return false;
      low = 0;
      high = limit - (known == UnsignedLess);
      break;
    default: return false;
  }
  // Signed and unsigned order agree only when neither side is negative.
  bool isFromZero = low >= 0 && number >= 0;
  switch (asked) {
    case Equal: return low == number && high == number;
    case NotEqual: return number < low || number > high;
    case SignedLess: return high < number;
    case SignedLessOrEqual: return high <= number;
    case SignedGreater: return low > number;
    case SignedGreaterOrEqual: return low >= number;
    case UnsignedLess: return isFromZero && high < number;
    case UnsignedLessOrEqual: return isFromZero && high <= number;
    case UnsignedGreater: return isFromZero && low > number;
    case UnsignedGreaterOrEqual: return isFromZero && low >= number;
    default: return false;
  }
}

bool implies(FactState& state, const Compare& known, const Compare& asked) {
  if (state.isNumber(known.b) && state.isNumber(asked.b) && isSameValue(state, known.a, asked.a)) {
    bool isLess = known.code == SignedLess || known.code == SignedLessOrEqual;
    // The sign is asked for only where it can help: the other codes set the lower end themselves
    // or give no range.
    int64_t low = isLess && isNonNegative(state, known.a) ? 0 : INT64_MIN;
    return impliesNumber(known.code, state.number(known.b), asked.code, state.number(asked.b), low);
  }
  if (!isSameValue(state, known.b, asked.b)) return false;
  if (isSameValue(state, known.a, asked.a)) return impliesCode(state, known, asked.code);
  // What is above a number is above every smaller one.
  if (!state.isNumber(known.a) || !state.isNumber(asked.a) || state.number(asked.a) < 0 ||
      state.number(asked.a) > state.number(known.a)) {
    return false;
  }
  // 8 < n gives 3 < n. As n is above a non-negative number, the unsigned form follows too.
  if (known.code == SignedLess) return asked.code == SignedLess || asked.code == UnsignedLess;
  // Behind an unsigned compare n may read as negative, so the signed form needs its sign.
  return known.code == UnsignedLess &&
         (asked.code == UnsignedLess ||
          (asked.code == SignedLess && isNonNegative(state, known.b)));
}

/// Whether the value of the compare never reaches its limit, such as an index that is never too
/// large.
bool isAlwaysBelow(FactState& state, const Compare& asked, int block) {
  if ((asked.code != UnsignedLess && asked.code != SignedLess) || !state.isNumber(asked.b)) {
    return false;
  }
  // The bound is exclusive, so x % 10 with a bound of 10 is below 10.
  int64_t bound = upperBound(state, asked.a, 0, block);
  return bound >= 0 && bound <= state.number(asked.b) &&
         (asked.code == SignedLess || isNonNegative(state, asked.a));
}

/// 1 when the compare holds at the start of the block, 0 when it does not, -1 when nobody knows.
int decide(FactState& state, const Compare& asked, int block) {
  int result = -1;
  state.valuesLeft = maximumValues;
  anyEntryCompare(state, block, [&](const Compare& known) {
    // `implies` compares left with left and right with right, so each fact is tried both ways
    // round.
    for (const Compare& fact : {known, known.swapped()}) {
      if (implies(state, fact, asked)) result = 1;
      // If a fact proves the opposite of what is asked, the compare is false.
      if (result < 0 && implies(state, fact, asked.negated())) result = 0;
    }
    return result >= 0;
  });
  // The rules below compare the value with a number on the right and need no branch for it.
  if (result >= 0 || !state.isNumber(asked.b)) return result;
  if (isAlwaysBelow(state, asked, block)) return 1;
  // A number that is not negative is not below 0, nor below what lies there.
  bool isBelowZero = state.number(asked.b) < 0;
  bool asksBelow = asked.code == SignedLess || (asked.code == SignedLessOrEqual && isBelowZero);
  bool asksAbove =
      asked.code == SignedGreaterOrEqual || (asked.code == SignedGreater && isBelowZero);
  // Being non-negative settles x < 0, x <= -1 and x >= 0. It leaves x <= 0 open, since x may be 0,
  // and says nothing about numbers above 0.
  if (state.number(asked.b) > 0 || (!asksBelow && !asksAbove) ||
      !isNonNegativeAt(state, asked.a, block)) {
    return -1;
  }
  return asksAbove ? 1 : 0;
}

// --- Digits ---

bool isDigit(FactState& state, Id<LirNode> value, int block) {
  const LirNode& node = state.at(value);
  Id<LirNode> ten = makeIntConstant(state.optimizer, node.type, 10);
  // One unsigned compare covers 0 to 9. Extending with zeros keeps the number, so a branch that
  // looked at the narrower value counts too.
  return decide(state, {UnsignedLess, value, ten}, block) == 1 ||
         (node.kind == LirOpKind::ZeroExtend && isDigit(state, node.a, block));
}

/// Lets the call append the character of the digit.
void appendDigit(FactState& state, Id<LirNode> call) {
  LirOptimizer& optimizer = state.optimizer;
  LowIrModule& module = optimizer.module;
  std::vector<Id<LirNode>> added;
  NodeWriter writer{optimizer, &added};
  Id<LirNode> digit = lirOperand(module, nodeAt(optimizer, call), 1);
  // The digit 7 becomes the code of '7', since the codes of the digits follow one another.
  Id<LirNode> code = writer.compute(LirOpKind::Add, digit, writer.number('0'));
  Id<LirNode> character = writer.write(LirOpKind::Truncate, LirValueType::Int32, code);
  lirOperands(module, nodeAt(optimizer, call))[1] = character;
  nodeAt(optimizer, call).symbol = module.functions[optimizer.known.stringAppendChar].symbol;
  std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, state.positionOf(call));
  // The new nodes go in front of the call, which uses them.
  nodes.insert(std::ranges::find(nodes, call), added.begin(), added.end());
}

}  // namespace

// Returns whether it changed anything. Candidates are collected before any rewriting, so the node
// lists are not changed while they are walked.
bool applySignFacts(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  FactState state{optimizer, optimizer.graph, computeDominators(optimizer), markPlaces(optimizer)};
  std::vector<Id<LirNode>> divisions;
  std::vector<Id<LirNode>> branches;
  std::vector<Id<LirNode>> numbers;
  for (int block : state.tree.order) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (isSignedDivision(node.kind) && !hasNonNegativeDividend(node) && state.isNumber(node.b) &&
          state.number(node.b) > 0) {
        divisions.push_back(id);
      }
      if (node.kind == LirOpKind::ConditionalBranch && compareOf(state, node.a).a) {
        branches.push_back(id);
      }
      if (optimizer.known.stringAppendChar && appendsNumber(optimizer, id)) numbers.push_back(id);
    }
  }
  // Saves filling the tables when there is nothing to decide.
  if (divisions.empty() && branches.empty() && numbers.empty()) return false;
  findEntryCompares(state);
  numberMemory(state);
  bool changed = false;
  for (Id<LirNode> id : divisions) {
    LirNode& node = nodeAt(optimizer, id);
    // Asks for the block of the division, so that branches above it count.
    if (!isNonNegativeAt(state, node.a, state.positionOf(id))) continue;
    node.code = 1;
    changed = true;
  }
  for (Id<LirNode> id : branches) {
    // Facts at block entries are copies and survive the rewriting. A branch that got a constant
    // merely says nothing more when its edge is looked at again.
    int result = decide(state, compareOf(state, nodeAt(optimizer, id).a), state.positionOf(id));
    if (result < 0) continue;
    // The branch and its edges stay, so the block graph and the dominators remain valid for the
    // candidates that follow.
    nodeAt(optimizer, id).a = makeIntConstant(optimizer, LirValueType::Int8, result);
    changed = true;
  }
  for (Id<LirNode> id : numbers) {
    if (!isDigit(state, lirOperand(optimizer.module, nodeAt(optimizer, id), 1),
                 state.positionOf(id))) {
      continue;
    }
    appendDigit(state, id);
    changed = true;
  }
  // Runs even if nothing changed, because `isDigit` makes a constant just to ask its question.
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
