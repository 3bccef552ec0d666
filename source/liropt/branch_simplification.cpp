/*
 * Rewrites conditional branches so that fewer tests and jumps run, and leads control past blocks
 * that merely pass it on. Internal helpers each match one narrow shape around a block; the passes
 * at the end try them over the function and report whether something changed. Blocks are found by
 * their position in `optimizer.graph`, so a helper either moves the edges there by hand or relies
 * on its pass to rebuild the graph. Where an edge moves, the phis at its old and new target must
 * lose or gain an entry with it. `threadConstantPhiBranches`, `mergeBlockChains` and
 * `bypassEmptyBlocks` do not build the graph first and need a current one from their caller.
 */
#include <algorithm>
#include <bit>
#include <optional>

#include "liropt/compare_bounds.h"
#include "liropt/passes.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

/// The conditional branch behind the last node of a block.
struct Choice {
  Id<LirNode> node{};
  // Resolved through the replacements, so two choices on the same value have the same id here.
  Id<LirNode> condition{};
  Id<LirBlock> whenTrue{};
  Id<LirBlock> whenFalse{};

  explicit operator bool() const { return bool(node); }
};

// Gives an empty choice for a block that ends in anything but a conditional branch; callers test
// for that before they use the fields.
Choice choiceOf(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!last) return {};
  const LirNode& node = nodeAt(optimizer, last);
  return {last, resolveValue(optimizer, node.a), node.target, node.falseTarget};
}

// The reference points into the graph itself. Callers that move edges while they go through the
// list have to copy it.
const std::vector<int>& predecessorsOf(const LirOptimizer& optimizer, Id<LirBlock> block) {
  return optimizer.graph.predecessors[size_t(optimizer.blockPosition[block])];
}

/// The second test of a range: a block that holds nothing but a compare with an upper bound.
struct InnerTest {
  Choice choice;
  CompareBound bound;
};

// Matches a block that could run as part of the one before it: constants, then the compare, then
// the branch on it. A failed test must lead to `outside`, where the first test fails to as well.
std::optional<InnerTest> matchInnerTest(LirOptimizer& optimizer, Id<LirBlock> block,
                                        Id<LirBlock> outside, SingleUses& singleUses) {
  const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  Choice choice = choiceOf(optimizer, block);
  if (!choice || nodes.size() < 2 || nodes[nodes.size() - 2] != choice.condition ||
      choice.whenFalse != outside || choice.whenTrue == block) {
    return {};
  }
  // The constants move to the outer block along with the new test; another kind of node would then
  // run even where the first test fails.
  bool onlyConstants = std::all_of(nodes.begin(), nodes.end() - 2, [&](Id<LirNode> node) {
    return isIntConstant(optimizer, node);
  });
  CompareBound bound = upperBoundOf(optimizer, choice.condition);
  // The compare disappears with its block, so nothing but the branch may use it.
  if (!onlyConstants || !bound.value || !singleUses.contains(choice.condition)) return {};
  return InnerTest{choice, bound};
}

// Both bounds must limit the same value in the same signedness, and the range must not be empty.
// Limits are compared as signed numbers, so an unsigned range needs a low end that is not
// negative; the high end, being no smaller, then isn't either.
bool areEndsOfRange(const CompareBound& low, const CompareBound& high) {
  return low.value && high.value == low.value && high.isSigned == low.isSigned &&
         high.limit >= low.limit && (low.isSigned || low.limit >= 0);
}

/// Makes one test of "x >= low" and "x <= high" where both are asked at once.
bool mergeBothTests(LirOptimizer& optimizer, Id<LirNode> id, SingleUses& singleUses) {
  const LirNode& both = nodeAt(optimizer, id);
  // The nodes are rewritten in place, so the operands must be the real nodes and not ones that
  // stand replaced by others.
  if (both.kind != LirOpKind::And || both.type != LirValueType::Int8 ||
      resolveValue(optimizer, both.a) != both.a || resolveValue(optimizer, both.b) != both.b) {
    return false;
  }
  // The two tests may come in either order, so each operand is tried as the lower end.
  for (auto [lower, upper] : {std::pair{both.a, both.b}, {both.b, both.a}}) {
    CompareBound low = lowerBoundOf(optimizer, lower);
    CompareBound high = upperBoundOf(optimizer, upper);
    // The lower compare turns into the subtraction, which would give a wrong value to another user
    // of it. The upper compare stays as it is and may have more uses.
    if (!areEndsOfRange(low, high) || !singleUses.contains(lower)) continue;
    LirValueType type = nodeAt(optimizer, low.value).type;
    Id<LirNode> start = makeIntConstant(optimizer, type, low.limit);
    // For 48 <= x <= 57 the test becomes x - 48 <= 9, unsigned. 50 gives 2 and passes, 58 gives 10
    // and fails, and 47 wraps around to the largest number and fails, too.
    Id<LirNode> width = makeIntConstant(optimizer, type, subtractWrapping(high.limit, low.limit));
    LirNode& distance = nodeAt(optimizer, lower);
    distance = {.kind = LirOpKind::Subtract, .type = type, .a = low.value, .b = start};
    // The node keeps its id and its type, so whoever uses the result of the And needs no change.
    LirNode& test = nodeAt(optimizer, id);
    test.kind = LirOpKind::IntCompare;
    test.code = int32_t(LirCompareCode::UnsignedLessOrEqual);
    test.a = lower;
    test.b = width;
    return true;
  }
  return false;
}

/// Makes one test of "x >= low" and, behind it, "x <= high".
bool mergeRangeCheck(LirOptimizer& optimizer, Id<LirBlock> block, SingleUses& singleUses) {
  LowIrModule& module = optimizer.module;
  Choice outer = choiceOf(optimizer, block);
  if (!outer || outer.whenTrue == block || outer.whenTrue == outer.whenFalse) return false;
  CompareBound low = lowerBoundOf(optimizer, outer.condition);
  // The inner block gets emptied, so no other block may lead to it.
  if (!low.value || predecessorsOf(optimizer, outer.whenTrue).size() != 1) return false;
  std::optional<InnerTest> inner =
      matchInnerTest(optimizer, outer.whenTrue, outer.whenFalse, singleUses);
  if (!inner) return false;
  const CompareBound& high = inner->bound;
  if (!areEndsOfRange(low, high)) return false;
  // Two edges into the outside block become one, which can carry just one value for each phi. Both
  // must therefore bring the same.
  for (Id<LirNode> phi : lirBlockPhis(module, outer.whenFalse)) {
    const LirNode& node = nodeAt(optimizer, phi);
    if (resolveValue(optimizer, lirPhiValueFor(module, node, block)) !=
        resolveValue(optimizer, lirPhiValueFor(module, node, outer.whenTrue))) {
      return false;
    }
  }
  LirValueType type = nodeAt(optimizer, low.value).type;
  Id<LirNode> start = makeIntConstant(optimizer, type, low.limit);
  Id<LirNode> width = makeIntConstant(optimizer, type, subtractWrapping(high.limit, low.limit));
  Id<LirNode> distance = lirAppendNode(module, LirOpKind::Subtract, type, low.value, start);
  Id<LirNode> compare = newCompare(optimizer, LirCompareCode::UnsignedLessOrEqual, distance, width);

  // All but the compare and the branch of the inner block moves; matchInnerTest has made sure that
  // these are constants. They come first, ahead of the new subtraction and compare.
  std::vector<Id<LirNode>>& innerNodes = nodesOf(optimizer, outer.whenTrue);
  std::vector<Id<LirNode>> moved(innerNodes.begin(), innerNodes.end() - 2);
  moved.push_back(distance);
  moved.push_back(compare);
  insertBeforeTerminator(optimizer, block, moved);
  LirNode& branch = nodeAt(optimizer, outer.node);
  branch.a = compare;
  branch.target = inner->choice.whenTrue;
  // The true side is now entered from this block, while the outside block has kept its entry for
  // this block and loses the one for the inner block.
  replacePhiBlocks(optimizer, branch.target, outer.whenTrue, block);
  dropPhiIncoming(optimizer, outer.whenFalse, outer.whenTrue);
  // Without nodes the inner block has no terminator either, so the pass finds no choice in it when
  // it gets there. It is removed at the end of the pass.
  innerNodes.clear();
  growNodeTables(optimizer);
  // The pass goes on with this graph, so its edges are corrected here: the inner block loses those
  // that lead out of it, and the edge to it now leads to where its true side went.
  BlockGraph& graph = optimizer.graph;
  int innerPosition = optimizer.blockPosition[outer.whenTrue];
  for (int successor : std::exchange(graph.successors[size_t(innerPosition)], {})) {
    std::erase(graph.predecessors[size_t(successor)], innerPosition);
  }
  moveEdge(graph, optimizer.blockPosition[block], innerPosition,
           optimizer.blockPosition[branch.target]);
  return true;
}

/// The end of a block that asks whether a value is a constant.
struct EqualTest {
  Choice choice;
  Id<LirNode> value{};
  // Cut to the width of the value, without a sign, so that the numbers of two tests can be
  // compared bit by bit.
  uint64_t constant = 0;
  // Where control goes when the value is the constant, no matter whether the branch asks for equal
  // or for not equal.
  Id<LirBlock> same{};
  Id<LirBlock> other{};

  explicit operator bool() const { return bool(value); }
};

EqualTest equalTestOf(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Choice choice = choiceOf(optimizer, block);
  if (!choice || choice.whenTrue == choice.whenFalse) return {};
  const LirNode& compare = nodeAt(optimizer, choice.condition);
  // Recognizes the constant as the second operand only.
  if (compare.kind != LirOpKind::IntCompare || !isIntConstant(optimizer, compare.b)) return {};
  LirCompareCode code = compareCode(compare);
  bool asksForOther = code == LirCompareCode::NotEqual;
  if ((code != LirCompareCode::Equal && !asksForOther) ||
      nodeAt(optimizer, compare.a).type == LirValueType::Pointer) {
    return {};
  }
  EqualTest test{.choice = choice,
                 .value = compare.a,
                 .constant = truncateUnsigned(uint64_t(signedConstant(optimizer, compare.b)),
                                              bitsOf(nodeAt(optimizer, compare.a).type)),
                 .same = choice.whenTrue,
                 .other = choice.whenFalse};
  if (asksForOther) std::swap(test.same, test.other);
  return test;
}

/// Makes one test of "x == 97 or x == 65", whose numbers differ in one bit. Longer chains are left
/// to those who find a table for them.
bool joinEqualTests(LirOptimizer& optimizer, Id<LirBlock> block, SingleUses& singleUses) {
  // 97 is 0x61 and 65 is 0x41; they differ in 0x20 alone. With that bit cleared, x equals 0x41 for
  // exactly these two numbers, so one And and one compare replace two branches.
  EqualTest first = equalTestOf(optimizer, block);
  if (!first || first.other == block || predecessorsOf(optimizer, first.other).size() != 1) {
    return false;
  }
  Id<LirBlock> inner = first.other;
  EqualTest second = equalTestOf(optimizer, inner);
  const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, inner);
  // Tells a longer chain: when the block behind the pair or one before it asks about the same
  // value as well, the pair is left alone.
  auto asksAgain = [&](Id<LirBlock> near) {
    return equalTestOf(optimizer, near).value == first.value;
  };
  // The second test must lead to the same block on a match, hold nothing but constants besides its
  // compare and branch, and not lead back into the pair.
  bool isPair = second && second.value == first.value && second.same == first.same &&
                second.other != inner && second.other != block && nodes.size() >= 2 &&
                nodes[nodes.size() - 2] == second.choice.condition &&
                singleUses.contains(second.choice.condition) &&
                std::all_of(nodes.begin(), nodes.end() - 2,
                            [&](Id<LirNode> node) { return isIntConstant(optimizer, node); }) &&
                !asksAgain(second.other) &&
                std::ranges::none_of(predecessorsOf(optimizer, block), [&](int before) {
                  return asksAgain(optimizer.graph.blocks[size_t(before)]);
                });
  uint64_t difference = first.constant ^ second.constant;
  // Equal constants differ in no bit, which is not a single one either, so such a pair is refused
  // here.
  if (!isPair || !std::has_single_bit(difference)) return false;
  LowIrModule& module = optimizer.module;
  // Both matches arrive over one edge afterwards, so the phis there may not tell the two apart.
  for (Id<LirNode> phi : lirBlockPhis(module, first.same)) {
    const LirNode& node = nodeAt(optimizer, phi);
    if (resolveValue(optimizer, lirPhiValueFor(module, node, block)) !=
        resolveValue(optimizer, lirPhiValueFor(module, node, inner))) {
      return false;
    }
  }
  LirValueType type = nodeAt(optimizer, first.value).type;
  auto number = [&](uint64_t bits) {
    // The complement of the difference has every bit above the width of the type set; this cuts it
    // to the type.
    return makeIntConstant(optimizer, type, truncateSigned(int64_t(bits), bitsOf(type)));
  };
  Id<LirNode> rest = lirAppendNode(module, LirOpKind::And, type, first.value, number(~difference));
  Id<LirNode> compare =
      newCompare(optimizer, LirCompareCode::Equal, rest, number(first.constant & ~difference));
  std::vector<Id<LirNode>> moved(nodes.begin(), nodes.end() - 2);
  moved.insert(moved.end(), {rest, compare});
  insertBeforeTerminator(optimizer, block, moved);
  LirNode& branch = nodeAt(optimizer, first.choice.node);
  branch.a = compare;
  // The new compare asks for equal, so the matching side becomes the true target even if the old
  // branch asked for not equal.
  branch.target = first.same;
  branch.falseTarget = second.other;
  replacePhiBlocks(optimizer, second.other, inner, block);
  dropPhiIncoming(optimizer, first.same, inner);
  // The inner block has lost its only predecessor. Removing it can change the positions of others,
  // which is why the pass goes through a copy of the block list.
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

/// Blocks that no jump may be led around.
std::vector<uint8_t> findFixedBlocks(const LirOptimizer& optimizer) {
  std::vector<uint8_t> fixed(optimizer.graph.blocks.size());
  // Without this option, every block may be passed by. With it, loop headers stay, since an edge
  // led around one could enter the loop at another place.
  if (!optimizer.options.keepLoopHeaders) return fixed;
  DominatorTree tree = computeDominators(optimizer);
  for (size_t i = 0; i < fixed.size(); i++) {
    fixed[i] = isLoopHeader(optimizer, tree, int(i));
  }
  return fixed;
}

/// Where the choice of `block` leads when control comes from `predecessor`, behind a choice with
/// the same condition; none when there was none.
Id<LirBlock> knownTarget(const LirOptimizer& optimizer, const Choice& choice, Id<LirBlock> block,
                         Id<LirBlock> predecessor) {
  // The pair of `block` and `predecessor` climbs together. Say P chooses on c and leads to Q when
  // it holds, and Q just jumps to a block that chooses on c: the first step finds no choice in Q,
  // the second finds that P leads to Q when c holds, so the true side is the answer.
  constexpr int maximumSteps = 6;
  for (int step = 0; step < maximumSteps; step++) {
    Choice earlier = choiceOf(optimizer, predecessor);
    // A choice with the same block on both sides says nothing about the condition.
    if (earlier && earlier.condition == choice.condition && earlier.whenTrue != earlier.whenFalse) {
      return earlier.whenTrue == block ? choice.whenTrue : choice.whenFalse;
    }
    const std::vector<int>& before = predecessorsOf(optimizer, predecessor);
    // With several predecessors control may come from either side of an earlier choice, and the
    // entry has none to look at.
    if (before.size() != 1) return {};
    block = std::exchange(predecessor, optimizer.graph.blocks[size_t(before[0])]);
  }
  return {};
}

/// Leads the predecessors of a block that only branches past it, where they know which way it
/// takes.
bool threadRepeatedConditions(LirOptimizer& optimizer, const std::vector<uint8_t>& fixed) {
  BlockGraph& graph = optimizer.graph;
  bool changed = false;
  // From the end: of many such blocks in a row, the last ones then lead past the others already.
  std::vector<int> order = reversePostOrder(graph.successors);
  std::reverse(order.begin(), order.end());
  for (int position : order) {
    Id<LirBlock> block = graph.blocks[size_t(position)];
    Choice choice = choiceOf(optimizer, block);
    // The block must hold nothing but its branch: what else it computed would be missing on the
    // way around it.
    if (!choice || fixed[size_t(position)] || nodesOf(optimizer, block).size() != 1) continue;
    // A copy, since moving an edge changes this list.
    for (int before : std::vector(graph.predecessors[size_t(position)])) {
      Id<LirBlock> predecessor = graph.blocks[size_t(before)];
      Id<LirBlock> target = knownTarget(optimizer, choice, block, predecessor);
      if (!target || target == block || before == position ||
          !canRedirect(optimizer, predecessor, target)) {
        continue;
      }
      replaceTarget(optimizer, blockTerminator(optimizer, predecessor), block, target);
      // The phis of the target get for the new edge the value that they have for the block passed
      // by. This needs the block's own entry, which stays.
      addPhiIncomingLike(optimizer, target, block, predecessor);
      moveEdge(graph, before, position, optimizer.blockPosition[target]);
      changed = true;
    }
  }
  return changed;
}

/// Leads the predecessors of a block that only branches on a phi past it, where the phi is a known
/// number.
bool threadPhiBranch(LirOptimizer& optimizer, Id<LirBlock> block, SingleUses& singleUses) {
  const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  Choice choice = choiceOf(optimizer, block);
  // The phi may have no use but the branch, since control that goes around the block never gives
  // it a value.
  if (!choice || nodes.size() != 2 || nodeAt(optimizer, nodes[0]).kind != LirOpKind::Phi ||
      choice.condition != nodes[0] || !singleUses.contains(nodes[0])) {
    return false;
  }
  Id<LirNode> phi = nodes[0];
  bool changed = false;
  for (int before : std::vector(predecessorsOf(optimizer, block))) {
    Id<LirBlock> predecessor = optimizer.graph.blocks[size_t(before)];
    Id<LirNode> value = resolveValue(
        optimizer, lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), predecessor));
    if (!isIntConstant(optimizer, value)) continue;
    // Zero means false, and each other number means true.
    Id<LirBlock> target = isConstant(optimizer, value, 0) ? choice.whenFalse : choice.whenTrue;
    if (target == block || !canRedirect(optimizer, predecessor, target)) continue;
    replaceTarget(optimizer, blockTerminator(optimizer, predecessor), block, target);
    addPhiIncomingLike(optimizer, target, block, predecessor);
    // The predecessor no longer leads here, so its entry in the phi has to go, too.
    removePhiIncoming(optimizer, phi, predecessor);
    moveEdge(optimizer.graph, before, optimizer.blockPosition[block],
             optimizer.blockPosition[target]);
    changed = true;
  }
  return changed;
}

/// Lets the predecessors of a block that only branches on a phi do so themselves, where they have
/// just compared something for it.
bool branchOnComparesOf(LirOptimizer& optimizer, int position, SingleUses& singleUses) {
  Id<LirBlock> block = optimizer.graph.blocks[size_t(position)];
  const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  Choice choice = choiceOf(optimizer, block);
  // The two sides must differ, as each gets a phi entry of its own for the predecessor, and
  // neither may be the block itself.
  if (!choice || nodes.size() != 2 || choice.condition != nodes[0] ||
      nodeAt(optimizer, nodes[0]).kind != LirOpKind::Phi || !singleUses.contains(nodes[0]) ||
      choice.whenTrue == choice.whenFalse || choice.whenTrue == block ||
      choice.whenFalse == block) {
    return false;
  }
  Id<LirNode> phi = nodes[0];
  bool changed = false;
  // The edges in the graph stay as they were during this loop; `branchOnCompares` rebuilds them
  // when something has changed.
  for (int before : optimizer.graph.predecessors[size_t(position)]) {
    Id<LirBlock> predecessor = optimizer.graph.blocks[size_t(before)];
    Id<LirNode> value = resolveValue(
        optimizer, lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), predecessor));
    LirOpKind kind = nodeAt(optimizer, value).kind;
    bool isCompare = kind == LirOpKind::IntCompare || kind == LirOpKind::FloatCompare;
    std::vector<Id<LirNode>>& made = nodesOf(optimizer, predecessor);
    // The predecessor must do nothing but jump here after its compare, and the phi must be the
    // only user of it. Compare and branch then stand next to each other.
    if (!isCompare || !terminatorOf(optimizer, predecessor, LirOpKind::Branch) ||
        !singleUses.contains(value) || made.size() < 2 || made[made.size() - 2] != value) {
      continue;
    }
    // The jump gives way to a copy of the branch, which still asks for the phi until its condition
    // is set to the compare.
    made.back() = copyNode(optimizer, choice.node);
    nodeAt(optimizer, made.back()).a = value;
    growNodeTables(optimizer);
    addPhiIncomingLike(optimizer, choice.whenTrue, block, predecessor);
    addPhiIncomingLike(optimizer, choice.whenFalse, block, predecessor);
    removePhiIncoming(optimizer, phi, predecessor);
    changed = true;
  }
  return changed;
}

/// "i < length(list)" and, behind it, the test of the index in "list[i]", which holds only when the
/// first does: asked first, it is the only one for all numbers inside.
bool askForIndexFirst(LirOptimizer& optimizer, Id<LirBlock> block, SingleUses& singleUses) {
  // Before, "i < n" leads to the test of the index, and that to the element or the failure. After,
  // the unsigned test comes first, and what fails it goes to the signed one. With n = 5, i = 3
  // reaches the element after one test; i = 5 fails both and leaves as before; i = -1 fails the
  // first but passes the second, which now leads to the failure.
  Choice outer = choiceOf(optimizer, block);
  if (!outer || !singleUses.contains(outer.condition) ||
      predecessorsOf(optimizer, outer.whenTrue).size() != 1) {
    return false;
  }
  const LirNode& below = nodeAt(optimizer, outer.condition);
  Id<LirBlock> behind = outer.whenTrue;
  const std::vector<Id<LirNode>>& inner = nodesOf(optimizer, behind);
  Choice choice = choiceOf(optimizer, behind);
  // An unsigned "below" implies the signed one only when the limit is not negative, so the limit
  // has to be a count.
  if (below.kind != LirOpKind::IntCompare || compareCode(below) != LirCompareCode::SignedLess ||
      !isCount(optimizer, below.b) || !choice || inner.size() != 2 ||
      inner[0] != choice.condition) {
    return false;
  }
  const LirNode& inside = nodeAt(optimizer, choice.condition);
  // Both compares must have the same operands. The targets have to be distinct, or moving an edge
  // would give a block two edges to the same target.
  if (inside.kind != LirOpKind::IntCompare || compareCode(inside) != LirCompareCode::UnsignedLess ||
      inside.a != below.a || inside.b != below.b || choice.whenTrue == outer.whenFalse ||
      choice.whenFalse == outer.whenFalse || choice.whenTrue == choice.whenFalse ||
      choice.whenTrue == behind || choice.whenFalse == behind) {
    return false;
  }
  // The signed compare moves down into the next block. That works only if it stands in this one;
  // otherwise nothing has been changed yet.
  bool isOwnCompare = std::erase(nodesOf(optimizer, block), outer.condition) > 0;
  if (!isOwnCompare) return false;
  // The unsigned compare can move up here because it needs just the operands that the signed one
  // had here already.
  insertBeforeTerminator(optimizer, block, {{choice.condition}});
  nodesOf(optimizer, behind) = {outer.condition, choice.node};
  LirNode& first = nodeAt(optimizer, outer.node);
  first.a = choice.condition;
  first.target = choice.whenTrue;
  first.falseTarget = behind;
  LirNode& second = nodeAt(optimizer, choice.node);
  second.a = outer.condition;
  // Passing the signed test now means that the index is negative, so its true side is the failure
  // and its false side the regular exit.
  second.target = choice.whenFalse;
  second.falseTarget = outer.whenFalse;
  replacePhiBlocks(optimizer, choice.whenTrue, behind, block);
  replacePhiBlocks(optimizer, outer.whenFalse, block, behind);
  // Each block swaps one of its targets with the other; the edge between the two stays.
  auto positionOf = [&](Id<LirBlock> id) { return optimizer.blockPosition[id]; };
  moveEdge(optimizer.graph, positionOf(block), positionOf(outer.whenFalse),
           positionOf(choice.whenTrue));
  moveEdge(optimizer.graph, positionOf(behind), positionOf(choice.whenTrue),
           positionOf(outer.whenFalse));
  return true;
}

// Leads the predecessors of a block that holds only a jump straight to its target. Those that
// cannot be moved stay, and the block with them.
bool bypassEmptyBlock(LirOptimizer& optimizer, int position) {
  BlockGraph& graph = optimizer.graph;
  Id<LirBlock> block = graph.blocks[size_t(position)];
  Id<LirNode> branch = terminatorOf(optimizer, block, LirOpKind::Branch);
  if (!branch || nodesOf(optimizer, block).size() != 1) return false;
  Id<LirBlock> target = nodeAt(optimizer, branch).target;
  int targetPosition = optimizer.blockPosition[target];
  if (targetPosition == position) return false;
  bool hasPhis = startsWithPhis(optimizer, target);
  std::vector<int>& targetPredecessors = graph.predecessors[size_t(targetPosition)];
  auto leadsToTarget = [&targetPredecessors](int predecessor) {
    return std::find(targetPredecessors.begin(), targetPredecessors.end(), predecessor) !=
           targetPredecessors.end();
  };
  std::vector<int> stayed;
  std::vector<int> predecessors = std::exchange(graph.predecessors[size_t(position)], {});
  for (int predecessor : predecessors) {
    // This predecessor leads to the target on its other side as well. The phis there have one
    // entry for each predecessor and could not tell the two edges apart.
    if (hasPhis && leadsToTarget(predecessor)) {
      stayed.push_back(predecessor);
      continue;
    }
    Id<LirBlock> source = graph.blocks[size_t(predecessor)];
    replaceTarget(optimizer, blockTerminator(optimizer, source), block, target);
    addPhiIncomingLike(optimizer, target, block, source);
    std::vector<int>& successors = graph.successors[size_t(predecessor)];
    std::erase(successors, position);
    // A target without phis may have been a successor of this predecessor before; the edge is then
    // listed already and must not be added twice.
    if (!leadsToTarget(predecessor)) {
      successors.push_back(targetPosition);
      targetPredecessors.push_back(predecessor);
    }
  }
  bool changed = stayed.size() < predecessors.size();
  graph.predecessors[size_t(position)] = std::move(stayed);
  return changed;
}

/// Whether the phi gets what it has had a round ago.
bool isKept(const LirOptimizer& optimizer, Id<LirNode> phi, Id<LirNode> value) {
  if (value == phi) return true;
  // Also accepts a phi that merges the old value with others, as behind a condition in the loop
  // that changes it only sometimes.
  const LirNode& node = nodeAt(optimizer, value);
  return node.kind == LirOpKind::Phi &&
         std::ranges::any_of(lirOperands(optimizer.module, node), [&](Id<LirNode> operand) {
           return resolveValue(optimizer, operand) == phi;
         });
}

/// The block has nothing but phis that the next block's phis take over. Control that comes with
/// what these have had a round ago need not pass through it.
bool passKeptValues(LirOptimizer& optimizer, int position, SingleUses& singleUses) {
  BlockGraph& graph = optimizer.graph;
  Id<LirBlock> block = graph.blocks[size_t(position)];
  Id<LirNode> branch = terminatorOf(optimizer, block, LirOpKind::Branch);
  std::span<const Id<LirNode>> own = lirBlockPhis(optimizer.module, block);
  // Counts one node more than the phis, the branch, so the block computes nothing of its own.
  if (!branch || own.empty() || own.size() + 1 != nodesOf(optimizer, block).size()) return false;
  Id<LirBlock> target = nodeAt(optimizer, branch).target;
  int targetPosition = optimizer.blockPosition[target];
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, target);
  auto valueFrom = [&](Id<LirNode> phi, Id<LirBlock> source) {
    return resolveValue(optimizer,
                        lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source));
  };
  // Each phi here must have a phi of the target as its one user; then nobody misses it when
  // control goes around the block.
  bool areTakenOver = std::ranges::all_of(own, [&](Id<LirNode> phi) {
    return singleUses.contains(phi) && std::ranges::any_of(phis, [&](Id<LirNode> next) {
             return valueFrom(next, block) == phi;
           });
  });
  if (!areTakenOver || targetPosition == position) return false;
  bool changed = false;
  for (int predecessor : std::vector(graph.predecessors[size_t(position)])) {
    Id<LirBlock> source = graph.blocks[size_t(predecessor)];
    std::vector<int>& entries = graph.predecessors[size_t(targetPosition)];
    // What the target's phi would get by way of this block: if that is a phi of the block, its
    // value for this source, otherwise the same value for all sources. When x in the target takes
    // m from here, and m is x from one source and y from another, the first source yields x itself
    // and can jump to the target directly.
    auto valueBy = [&](Id<LirNode> phi) {
      Id<LirNode> value = valueFrom(phi, block);
      return std::ranges::find(own, value) == own.end() ? value : valueFrom(value, source);
    };
    // A source that leads to the target already would need two entries in the same phi.
    if (std::ranges::find(entries, predecessor) != entries.end() ||
        !std::ranges::all_of(
            phis, [&](Id<LirNode> phi) { return isKept(optimizer, phi, valueBy(phi)); })) {
      continue;
    }
    // The target's phis come first, because `valueBy` still reads the entries that the next line
    // removes.
    for (Id<LirNode> phi : phis) addPhiIncoming(optimizer, phi, source, valueBy(phi));
    for (Id<LirNode> phi : own) removePhiIncoming(optimizer, phi, source);
    replaceTarget(optimizer, blockTerminator(optimizer, source), block, target);
    std::erase(graph.predecessors[size_t(position)], predecessor);
    std::ranges::replace(graph.successors[size_t(predecessor)], position, targetPosition);
    entries.push_back(predecessor);
    changed = true;
  }
  return changed;
}

}  // namespace

bool mergeRangeChecks(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  bool changed = false;
  SingleUses singleUses(optimizer);
  // No copy is needed here: a merge empties a block and moves edges, but leaves the list of blocks
  // alone until the end.
  for (Id<LirBlock> block : optimizer.graph.blocks) {
    for (Id<LirNode> node : nodesOf(optimizer, block))
      changed |= mergeBothTests(optimizer, node, singleUses);
    changed |= mergeRangeCheck(optimizer, block, singleUses);
  }
  if (changed) removeUnreachableBlocks(optimizer);
  // The helpers put their subtractions and compares into blocks, but not the constants that these
  // use.
  placeNewConstants(optimizer);
  return changed;
}

bool joinTestsOfLetters(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  bool changed = false;
  SingleUses singleUses(optimizer);
  // Each join rebuilds the graph and may remove blocks, so this runs over a copy and skips those
  // that no longer have a position.
  for (Id<LirBlock> block : std::vector(optimizer.graph.blocks)) {
    if (optimizer.blockPosition[block] >= 0)
      changed |= joinEqualTests(optimizer, block, singleUses);
  }
  if (changed) placeNewConstants(optimizer);
  return changed;
}

bool threadConstantPhiBranches(LirOptimizer& optimizer) {
  std::vector<uint8_t> fixed = findFixedBlocks(optimizer);
  bool changed = threadRepeatedConditions(optimizer, fixed);
  // Counted after the first step, which has changed phis and with them the uses. That step keeps
  // the positions, so `fixed` still fits.
  SingleUses singleUses(optimizer);
  for (size_t i = 0; i < fixed.size(); i++) {
    if (!fixed[i]) changed |= threadPhiBranch(optimizer, optimizer.graph.blocks[i], singleUses);
  }
  return changed;
}

bool branchOnCompares(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  std::vector<uint8_t> fixed = findFixedBlocks(optimizer);
  SingleUses singleUses(optimizer);
  bool changed = false;
  for (size_t i = 0; i < fixed.size(); i++) {
    if (!fixed[i]) changed |= branchOnComparesOf(optimizer, int(i), singleUses);
  }
  if (!changed) return false;
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

// Removes no blocks afterwards: the exchange only reorders two tests, and what could be reached
// before still can.
bool askForIndicesFirst(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  SingleUses singleUses(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : optimizer.graph.blocks)
    changed |= askForIndexFirst(optimizer, block, singleUses);
  return changed;
}

bool mergeBlockChains(LirOptimizer& optimizer) {
  BlockGraph& graph = optimizer.graph;
  std::vector<uint8_t> merged(graph.blocks.size());
  bool changed = false;
  for (int position = 0; position < graph.size(); position++) {
    if (merged[size_t(position)]) continue;
    Id<LirBlock> block = graph.blocks[size_t(position)];
    // The block takes over the terminator of the one it swallows, so the loop goes on along the
    // whole chain of jumps.
    while (Id<LirNode> branch = terminatorOf(optimizer, block, LirOpKind::Branch)) {
      Id<LirBlock> next = nodeAt(optimizer, branch).target;
      int nextPosition = optimizer.blockPosition[next];
      // Stops at a jump back to the block itself, at the entry, and at blocks that others lead to
      // as well.
      if (nextPosition == position || nextPosition == 0 ||
          graph.predecessors[size_t(nextPosition)].size() != 1) {
        break;
      }
      std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
      nodes.pop_back();
      for (Id<LirNode> node : nodesOf(optimizer, next)) {
        // With a single predecessor the phi has a single value, so it goes away and its users are
        // sent to that value.
        if (nodeAt(optimizer, node).kind == LirOpKind::Phi) {
          optimizer.replacement[node] =
              resolveValue(optimizer, lirOperand(optimizer.module, nodeAt(optimizer, node), 0));
        } else {
          nodes.push_back(node);
        }
      }
      // Phis further on name the block that control comes from, which is now the one that
      // swallowed it.
      replaceSuccessorPhiBlocks(optimizer, next, block);
      for (int successor : graph.successors[size_t(nextPosition)]) {
        std::vector<int>& predecessors = graph.predecessors[size_t(successor)];
        std::replace(predecessors.begin(), predecessors.end(), nextPosition, position);
      }
      graph.successors[size_t(position)] = std::move(graph.successors[size_t(nextPosition)]);
      merged[size_t(nextPosition)] = 1;
      changed = true;
    }
  }
  if (!changed) return false;
  std::vector<Id<LirBlock>> blocks;
  for (size_t i = 0; i < merged.size(); i++) {
    if (!merged[i]) blocks.push_back(graph.blocks[i]);
  }
  setBlocks(optimizer, std::move(blocks));
  buildBlockGraph(optimizer);
  return true;
}

bool bypassEmptyBlocks(LirOptimizer& optimizer) {
  bool changed = false;
  // Begins at 1: control enters the function at position 0 without an edge that could be led
  // elsewhere.
  for (int position = 1; position < optimizer.graph.size(); position++) {
    changed |= bypassEmptyBlock(optimizer, position);
  }
  if (!changed) return false;
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

bool passKeptValues(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  SingleUses singleUses(optimizer);
  bool changed = false;
  // Spares the entry for the same reason as `bypassEmptyBlocks`.
  for (int position = 1; position < optimizer.graph.size(); position++) {
    changed |= passKeptValues(optimizer, position, singleUses);
  }
  if (!changed) return false;
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

}  // namespace rung
