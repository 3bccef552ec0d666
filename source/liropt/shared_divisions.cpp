/*
 * Saves a division where the quotient and the remainder of the same two numbers are both needed.
 * All divisions are collected first, then each remainder is paired with a quotient that comes
 * before or after it on every path. The new order of nodes is only noted in `parts` and put into
 * the blocks at the very end, so the positions found at the start stay valid while pairs are made.
 */
#include <algorithm>
#include <bit>
#include <cstdlib>

#include "liropt/passes.h"

namespace rung {
namespace {

/// A division and where it stands.
struct Division {
  Id<LirNode> node{};
  int block = 0;  // its position
  size_t index = 0;
  bool hasRemainder = false;  // right behind it
};

/// The numbers, and whether they have signs.
using DivisionKey = std::tuple<Id<LirNode>, Id<LirNode>, bool>;
// The sign belongs to the key because the same bits give different results: as 64-bit numbers, -1
// / 2 is 0 with signs, but 2^63 - 1 without.
DivisionKey keyOf(const LirNode& division) {
  return {division.a, division.b, isSignedDivision(division.kind)};
}

/// Remainders by these need no division.
bool isPowerOfTwo(const LirOptimizer& optimizer, Id<LirNode> divisor) {
  if (!isIntConstant(optimizer, divisor)) return false;
  int64_t value = signedConstant(optimizer, divisor);
  // Negating as unsigned also works for the lowest number, which becomes 2^63 and passes. -8
  // passes as 8, while 0 and 6 do not.
  return std::has_single_bit(value < 0 ? -uint64_t(value) : uint64_t(value));
}

struct DivisionState {
  LirOptimizer& optimizer;
  Map<DivisionKey, std::vector<Division>> quotients{};
  std::vector<Division> remainders{};
  Map<Id<LirNode>, Id<LirNode>> corrections{};  // by the quotient: see `divisorOfQuotient`
  /// What takes the place of a division.
  Map<Id<LirNode>, std::vector<Id<LirNode>>> parts{};
};

void findDivisions(DivisionState& state) {
  const LirOptimizer& optimizer = state.optimizer;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    for (size_t i = 0; i < nodes.size(); i++) {
      const LirNode& node = nodeAt(optimizer, nodes[i]);
      // Operand `c` is the quotient that is corrected, so the correction can be found again if the
      // quotient moves.
      if (divisorOfQuotient(optimizer, nodes[i])) state.corrections[node.c] = nodes[i];
      if (!isDivision(node.kind) || isPowerOfTwo(optimizer, node.b)) continue;
      (isRemainder(node.kind) ? state.remainders : state.quotients[keyOf(node)])
          .push_back({nodes[i], block, i});
    }
  }
}

/// A copy that stands for the node, to be put elsewhere.
Id<LirNode> moveNode(LirOptimizer& optimizer, Id<LirNode> node) {
  // The tables must grow before `replacement` is written. The old node stays in its block until
  // `removeReplacedNodes`.
  Id<LirNode> moved = copyNode(optimizer, node);
  growNodeTables(optimizer);
  optimizer.replacement[node] = moved;
  return moved;
}

/// Appends what corrects the quotient: beside the remainder, both can take a short way where
/// neither number is negative.
void moveCorrection(LirOptimizer& optimizer, Id<LirNode> correction, Id<LirNode> quotient,
                    std::vector<Id<LirNode>>& nodes) {
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> dividend = nodeAt(optimizer, quotient).a;
  Id<LirNode> divisor = divisorOfQuotient(optimizer, correction);
  Id<LirNode> turned = writer.compute(LirOpKind::Subtract, writer.number(0), dividend);
  // For the divisor -1 the result is the negated dividend, otherwise the quotient: 7 and -1 give
  // -7, 7 and 2 give 3.
  Id<LirNode> result =
      writer.select(LirCompareCode::Equal, divisor, writer.number(-1), turned, quotient);
  growNodeTables(optimizer);
  optimizer.replacement[correction] = result;
}

/// Lets the remainder use the quotient, which comes before it or else moves there.
void shareQuotient(DivisionState& state, Division& quotient, const Division& remainder,
                   bool moves) {
  LirOptimizer& optimizer = state.optimizer;
  // One instruction gives both when they are neighbours.
  bool areNeighbours = (moves || quotient.block == remainder.block) && !quotient.hasRemainder &&
                       !isIntConstant(optimizer, nodeAt(optimizer, quotient.node).b);
  // The remainder moves up right behind the quotient, where its operands are known already. There
  // is room for one only: `hasRemainder` sends further ones to the multiplication below.
  if (areNeighbours && !moves) {
    quotient.hasRemainder = true;
    state.parts.add(quotient.node, {quotient.node, moveNode(optimizer, remainder.node)});
    return;
  }
  // A choice may use one of them for some dividends only.
  bool isNeverNegative = hasNonNegativeDividend(nodeAt(optimizer, quotient.node)) &&
                         hasNonNegativeDividend(nodeAt(optimizer, remainder.node));
  std::vector<Id<LirNode>> nodes;
  Id<LirNode> correction;  // when it moves, too
  if (moves) {
    if (quotient.block != remainder.block) {
      // Within one block the correction can stay, since the quotient only moves up and still comes
      // before it.
      correction = state.corrections.valueOr(quotient.node, {});
    }
    // This changes the entry in `quotients`, so later remainders of the same numbers find the new
    // place.
    quotient = {moveNode(optimizer, quotient.node), remainder.block, remainder.index, true};
    nodes.push_back(quotient.node);
  }
  // The quotient serves both now, so it may keep this mark only if both dividends had it.
  nodeAt(optimizer, quotient.node).code = isNeverNegative;
  if (!areNeighbours && !correction) {
    // Turns the remainder into dividend - quotient * divisor: for 17 % 5 the quotient is 3, and 17
    // - 15 gives 2.
    LirNode& rest = nodeAt(optimizer, remainder.node);
    nodes.push_back(
        lirAppendNode(optimizer.module, LirOpKind::Multiply, rest.type, quotient.node, rest.b));
    rest.kind = LirOpKind::Subtract;
    rest.b = nodes.back();
    rest.code = 0;
  }
  nodes.push_back(remainder.node);
  if (correction) moveCorrection(optimizer, correction, quotient.node, nodes);
  state.parts.add(remainder.node, std::move(nodes));
}

void placeParts(DivisionState& state) {
  LirOptimizer& optimizer = state.optimizer;
  growNodeTables(optimizer);
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      // The list usually contains the node itself, next to what was put before or behind it.
      if (const std::vector<Id<LirNode>>* found = state.parts.find(node)) {
        nodes.insert(nodes.end(), found->begin(), found->end());
      } else {
        nodes.push_back(node);
      }
    }
    nodesOf(optimizer, block) = std::move(nodes);
  }
  removeReplacedNodes(optimizer);
  placeNewConstants(optimizer);
}

}  // namespace

bool shareDivisions(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  DivisionState state{optimizer};
  findDivisions(state);
  if (state.remainders.empty() || state.quotients.empty()) return false;
  DominatorTree tree = computeDominators(optimizer);
  // Within a block the index decides, otherwise dominance. Divisions in two separate branches are
  // not related either way and cannot share.
  auto comesBefore = [&tree](const Division& a, const Division& b) {
    return a.block == b.block ? a.index <= b.index : tree.dominates(a.block, b.block);
  };
  for (const Division& remainder : state.remainders) {
    std::vector<Division>* found = state.quotients.find(keyOf(nodeAt(optimizer, remainder.node)));
    if (found == nullptr) continue;
    // Takes the first match in block order. If only the remainder comes first, the quotient has to
    // move up to it.
    auto quotient = std::ranges::find_if(*found, [&](const Division& other) {
      return comesBefore(other, remainder) || comesBefore(remainder, other);
    });
    if (quotient == found->end()) continue;
    shareQuotient(state, *quotient, remainder, !comesBefore(*quotient, remainder));
  }
  if (state.parts.empty()) return false;
  placeParts(state);
  return true;
}

}  // namespace rung
