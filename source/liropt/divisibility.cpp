/*
 * Simplifies compares with constants and joins blocks that end in failure. `lowerBoundOf` and
 * `upperBoundOf` read a compare as a bound that includes its limit. `rewriteDivisibilityTests`
 * turns the question whether a signed remainder is 0 into a mask or a multiplication, so that the
 * test needs no division. `mergeNoReturnCallBlocks` sends branches to one failure block instead of
 * several, and builds the block graph that it needs itself.
 */
#include <bit>

#include "liropt/compare_bounds.h"
#include "liropt/passes.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

/// A compare of a value with a constant; without a value for anything else.
CompareBound constantCompare(const LirOptimizer& optimizer, Id<LirNode> id) {
  // The constant must stand on the right. With constants on both sides there is no value to bound.
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind != LirOpKind::IntCompare || !isIntConstant(optimizer, node.b) ||
      isIntConstant(optimizer, node.a)) {
    return {};
  }
  return {signedConstant(optimizer, node.b), node.a, !isUnsignedCompare(compareCode(node))};
}

/// The number that gives 1 when it is multiplied by an odd one.
int64_t inverseOf(int64_t odd) {
  // An odd number times itself ends in the bits 001, so the start is right in 3 bits, and each
  // step doubles that: 6, 12, 24, 48, then all 64. For 3, the first step gives 3 * (2 - 9) = -21,
  // and 3 * -21 = -63 is 1 in its lowest 6 bits.
  int64_t inverse = odd;
  for (int i = 0; i < 6; i++) {
    inverse = multiplyWrapping(inverse, subtractWrapping(2, multiplyWrapping(odd, inverse)));
  }
  return inverse;
}

/// The remainder whose compare with 0 the node is, when its divisor is above 1 and either odd or a
/// power of two.
Id<LirNode> matchDivisibilityTest(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind != LirOpKind::IntCompare || !isIntegerEquality(compareCode(node))) return {};
  Id<LirNode> remainder = resolveValue(optimizer, node.a);
  const LirNode& division = nodeAt(optimizer, remainder);
  // The inverse and the limit are worked out for 64 bits, so narrower remainders are left as they
  // are.
  if (division.kind != LirOpKind::SignedRemainder || sizeOf(division.type) != 8 ||
      !isConstant(optimizer, resolveValue(optimizer, node.b), 0)) {
    return {};
  }
  Id<LirNode> divisor = resolveValue(optimizer, division.b);
  if (!isIntConstant(optimizer, divisor)) return {};
  int64_t value = signedConstant(optimizer, divisor);
  // 5 and 8 pass. 6 does not: being even it has no inverse, and a mask can't test for its factor
  // 3.
  return value > 1 && (value % 2 == 1 || std::has_single_bit(uint64_t(value))) ? remainder
                                                                               : Id<LirNode>{};
}

}  // namespace

// The limit is part of the range: `x >= 5` gives 5 and `x > 5` gives 6. Compares that give no
// lower bound return one without a value.
CompareBound lowerBoundOf(const LirOptimizer& optimizer, Id<LirNode> compare) {
  CompareBound bound = constantCompare(optimizer, compare);
  if (!bound.value) return {};
  switch (compareCode(nodeAt(optimizer, compare))) {
    case LirCompareCode::SignedGreaterOrEqual:
    case LirCompareCode::UnsignedGreaterOrEqual: return bound;
    case LirCompareCode::SignedGreater:
    case LirCompareCode::UnsignedGreater:
      // Nothing is above the largest number; without a sign, that one reads as -1.
      if (bound.limit == INT64_MAX || (bound.limit == -1 && !bound.isSigned)) return {};
      bound.limit++;
      return bound;
    default: return {};
  }
}

// The counterpart of `lowerBoundOf`: a signed `x < 10` gives the limit 9.
CompareBound upperBoundOf(const LirOptimizer& optimizer, Id<LirNode> compare) {
  CompareBound bound = constantCompare(optimizer, compare);
  if (!bound.value) return {};
  switch (compareCode(nodeAt(optimizer, compare))) {
    case LirCompareCode::SignedLessOrEqual:
    case LirCompareCode::UnsignedLessOrEqual: return bound;
    case LirCompareCode::SignedLess:
    case LirCompareCode::UnsignedLess:
      if (bound.limit == INT64_MIN) return {};
      bound.limit--;
      return bound;
    default: return {};
  }
}

// Changes the compare and leaves the remainder in its block, as other nodes may use it.
bool rewriteDivisibilityTests(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      if (Id<LirNode> remainder = matchDivisibilityTest(optimizer, id)) {
        const LirNode& division = nodeAt(optimizer, remainder);
        int64_t divisor = signedConstant(optimizer, resolveValue(optimizer, division.b));
        Id<LirNode> divided = resolveValue(optimizer, division.a);
        LirNode& compare = nodeAt(optimizer, id);
        changed = true;
        if (std::has_single_bit(uint64_t(divisor))) {
          // For 8 the mask is 7. Negative numbers work as well, since the lowest three bits of -16
          // are 0 too. The compare keeps its code and its 0.
          Id<LirNode> mask = makeIntConstant(optimizer, division.type, divisor - 1);
          compare.a = lirAppendNode(module, LirOpKind::And, division.type, divided, mask);
          nodes.insert(nodes.end(), {compare.a, id});
          continue;
        }
        // Multiples of the divisor, and only they, land between -limit and limit.
        int64_t limit = INT64_MAX / divisor;
        // For a multiple this gives the quotient: with 3, -6 becomes -2. Multiplying by an odd
        // number is one to one in 64 bits, and the multiples take up every place from -limit to
        // limit, so other numbers must land outside.
        Id<LirNode> product =
            lirAppendNode(module, LirOpKind::Multiply, division.type, divided,
                          makeIntConstant(optimizer, division.type, inverseOf(divisor)));
        // Moves the range up to start at 0, so that one unsigned compare checks both ends.
        Id<LirNode> sum = lirAppendNode(module, LirOpKind::Add, division.type, product,
                                        makeIntConstant(optimizer, division.type, limit));
        // Operands have to stand before the compare that uses them.
        nodes.push_back(product);
        nodes.push_back(sum);
        bool isEqual = compareCode(compare) == LirCompareCode::Equal;
        compare.a = sum;
        // Can't overflow, as the divisor is at least 3 here; 2 went the way of the mask.
        compare.b = makeIntConstant(optimizer, division.type, 2 * limit);
        compare.code = int32_t(isEqual ? LirCompareCode::UnsignedLessOrEqual
                                       : LirCompareCode::UnsignedGreater);
      }
      nodes.push_back(id);
    }
    nodesOf(optimizer, block) = std::move(nodes);
  }
  growNodeTables(optimizer);
  placeNewConstants(optimizer);
  return changed;
}

// Nothing here compares the blocks with each other. It all rests on `isPlainFailure` accepting
// only blocks that can stand in for one another.
bool mergeNoReturnCallBlocks(LirOptimizer& optimizer) {
  if (!optimizer.module.compactCalls) return false;
  buildBlockGraph(optimizer);
  Id<LirBlock> first;
  bool changed = false;
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    if (!isPlainFailure(optimizer, block)) continue;
    if (!first) {
      first = block;
      continue;
    }
    int position = optimizer.blockPosition[block];
    // The graph stays as it was before the loop. A branch with two failure blocks as targets is
    // therefore found from either of them, and both targets are redirected.
    for (int predecessor : optimizer.graph.predecessors[size_t(position)]) {
      Id<LirBlock> source = optimizer.graph.blocks[size_t(predecessor)];
      replaceTarget(optimizer, blockTerminator(optimizer, source), block, first);
    }
    changed = true;
  }
  if (!changed) return false;
  // The merged blocks have lost their predecessors, which only a new graph shows.
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

}  // namespace rung
