/*
 * Replaces branch conditions, and compares that reach phis, by 0 or 1 where earlier branches
 * settle them. `decideBranches` walks the dominator tree: on the way into a block it adds what the
 * branch before it tells, then tries the block's own branch and the phis of its successors, and on
 * the way out it takes the knowledge back. That knowledge maps a pair of values to the relations
 * still possible between them. `testOf` brings a condition into the form that serves as key,
 * `narrowed` adds a fact and `resultOf` asks for an answer.
 */
#include <utility>

#include "liropt/passes.h"
#include "support/map.h"

namespace rung {
namespace {

// How two numbers can relate. What is known of them holds one set for signed numbers and one for
// unsigned ones, which agree on whether they are equal.
constexpr uint8_t less = 1;
constexpr uint8_t equal = 2;
constexpr uint8_t greater = 4;
constexpr uint8_t anyRelation = less | equal | greater;

// Holds what is still possible, so learning only removes bits. Two sets are needed, as -1 is below
// 1 with a sign and above it without.
struct Relations {
  uint8_t asSigned = anyRelation;
  uint8_t asUnsigned = anyRelation;
};

struct Test {
  std::pair<Id<LirNode>, Id<LirNode>> values;  // the earlier node first. One: compared with 0
  // The relations under which the test holds; under the others it fails.
  uint8_t whenTrue = 0;
  bool isSigned = false;
  bool isUnsigned = false;  // both for a test of equality
};

// Drops the sign, which `Test` keeps apart.
uint8_t relationsOf(LirCompareCode code) {
  switch (code) {
    case LirCompareCode::Equal: return equal;
    case LirCompareCode::SignedLess:
    case LirCompareCode::UnsignedLess: return less;
    case LirCompareCode::SignedLessOrEqual:
    case LirCompareCode::UnsignedLessOrEqual: return less | equal;
    case LirCompareCode::SignedGreater:
    case LirCompareCode::UnsignedGreater: return greater;
    case LirCompareCode::SignedGreaterOrEqual:
    case LirCompareCode::UnsignedGreaterOrEqual: return greater | equal;
    default: return less | greater;
  }
}

// A plain value as condition holds when it is not 0. It gets the same key as its compare with 0,
// so a branch on `x` can decide a later `x == 0`.
Test testOf(const LirOptimizer& optimizer, Id<LirNode> condition) {
  const LirNode& node = nodeAt(optimizer, condition);
  if (node.kind != LirOpKind::IntCompare) return {{condition, {}}, less | greater, true, true};
  LirCompareCode code = compareCode(node);
  bool isEquality = isIntegerEquality(code);
  bool isSigned = !isUnsignedCompare(code);
  // Numbers and addresses have zeros of their own.
  Id<LirNode> other = isConstant(optimizer, node.b, 0) ? Id<LirNode>{} : node.b;
  Test test{{node.a, other}, relationsOf(code), isSigned, isEquality || !isSigned};
  // With the earlier node first, `a < b` and `b > a` share a key. Swapping the values mirrors the
  // set: less or equal, 3, becomes greater or equal, 6.
  if (other && other < node.a) {
    std::swap(test.values.first, test.values.second);
    uint8_t relations = test.whenTrue;
    test.whenTrue = uint8_t((relations & equal) | (relations & less ? greater : 0) |
                            (relations & greater ? less : 0));
  }
  return test;
}

/// What is known behind a branch on the test.
Relations narrowed(Relations known, const Test& test, bool holds) {
  // A failed test leaves the other relations: after a failed `<=`, 7 without 3 is 4.
  uint8_t possible = holds ? test.whenTrue : uint8_t(anyRelation & ~test.whenTrue);
  if (test.isSigned) known.asSigned &= possible;
  if (test.isUnsigned) known.asUnsigned &= possible;
  // Equality does not depend on the sign, so both sets lose it together. When a signed `<=` fails,
  // the unsigned set goes from 7 to 5, which decides a later `==`. The other way round, a signed
  // `<=` and then a `>=` leave 3 & 6 = 2, and both sets become `equal`.
  if (!(known.asSigned & known.asUnsigned & equal)) {
    known.asSigned &= uint8_t(~equal);
    known.asUnsigned &= uint8_t(~equal);
  } else if (known.asSigned == equal || known.asUnsigned == equal) {
    known.asSigned = known.asUnsigned = equal;
  }
  return known;
}

/// What every branch knows: a new object is somewhere.
Relations relationsAtFirst(const LirOptimizer& optimizer, const Test& test) {
  Id<LirFunction> callee = calleeFunction(optimizer, test.values.first);
  bool isObject = callee && !test.values.second && optimizer.facts[callee].makesObject;
  return isObject ? Relations{less | greater, less | greater} : Relations{};
}

/// 1 or 0 when what is known decides the test, else -1.
int resultOf(const Relations& known, const Test& test) {
  // Either set can answer a test of equality, as they agree on that bit. With 5 known, `==` gives
  // 0, `!=` gives 1 and `<` stays open at -1. An empty set comes from branches that contradict
  // each other, on a way that can't be taken, and gives 0.
  uint8_t possible = test.isSigned ? known.asSigned : known.asUnsigned;
  if ((possible & test.whenTrue) == 0) return 0;
  return (possible & ~test.whenTrue) == 0 ? 1 : -1;
}

}  // namespace

// Changes conditions and operands of phis but no edges, so the graph and the tree stay valid
// during the walk.
bool decideBranches(LirOptimizer& optimizer) {
  using Known = Map<std::pair<Id<LirNode>, Id<LirNode>>, Relations>;
  struct Visit {
    std::pair<Id<LirNode>, Id<LirNode>> learnt{};  // on the way into the block
    // What the map held for `learnt`, to be put back on the way out.
    Relations before{};
  };
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  DominatorTree tree = computeDominators(optimizer);
  Known known;
  bool changed = false;
  auto branchOf = [&](int block) {
    return terminatorOf(optimizer, graph.blocks[size_t(block)], LirOpKind::ConditionalBranch);
  };
  auto resultOfValue = [&](Id<LirNode> condition) {
    Test test = testOf(optimizer, condition);
    const Relations* relations = known.find(test.values);
    return resultOf(relations == nullptr ? relationsAtFirst(optimizer, test) : *relations, test);
  };
  // Behind the block, phis may bring along what a compare has found.
  auto decideCarriedCompares = [&](int block) {
    // Bounds the search through the ways of a phi, which is repeated for the blocks that lead to
    // it.
    constexpr int32_t maximumWays = 64;
    Id<LirBlock> from = graph.blocks[size_t(block)];
    for (int successor : graph.successors[size_t(block)]) {
      for (Id<LirNode> phi : lirBlockPhis(optimizer.module, graph.blocks[size_t(successor)])) {
        const LirNode& node = nodeAt(optimizer, phi);
        if (node.type != LirValueType::Int8 || node.operands.count > maximumWays) continue;
        std::span<const Id<LirBlock>> ways = lirBlocks(optimizer.module, node);
        // The knowledge holds at the end of `block` and not behind the phi, so just the operand
        // that comes from there may change.
        Id<LirNode>& value = lirOperands(
            optimizer.module, node)[size_t(std::ranges::find(ways, from) - ways.begin())];
        if (nodeAt(optimizer, value).kind != LirOpKind::IntCompare) continue;
        int result = resultOfValue(value);
        if (result < 0) continue;
        value = makeIntConstant(optimizer, LirValueType::Int8, result);
        changed = true;
      }
    }
  };
  auto enter = [&](int block) {
    Visit visit;
    int entry = findBlockBefore(optimizer, tree, block);
    Id<LirNode> before = entry >= 0 ? branchOf(entry) : Id<LirNode>{};
    // A branch whose two ways lead to the same block says nothing.
    if (before && nodeAt(optimizer, before).target != nodeAt(optimizer, before).falseTarget) {
      const LirNode& branch = nodeAt(optimizer, before);
      Test test = testOf(optimizer, branch.a);
      visit.learnt = test.values;
      // A new pair starts with every relation possible.
      Relations& relations = known[test.values];
      visit.before = relations;
      relations = narrowed(relations, test, branch.target == graph.blocks[size_t(block)]);
    }
    if (Id<LirNode> last = branchOf(block)) {
      int result = resultOfValue(nodeAt(optimizer, last).a);
      // A condition that is constant already is left alone, else a repeated run would report a
      // change again.
      if (result >= 0 && !isIntConstant(optimizer, nodeAt(optimizer, last).a)) {
        Id<LirNode> constant = makeIntConstant(optimizer, LirValueType::Int8, result);
        nodeAt(optimizer, last).a = constant;
        changed = true;
      }
    }
    decideCarriedCompares(block);
    return visit;
  };
  // Siblings in the tree must not see each other's facts. One entry is enough to undo, as a block
  // learns from at most one branch.
  walkDominators(tree, enter, [&known](const Visit& visit) {
    if (visit.learnt.first) known[visit.learnt] = visit.before;
  });
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
