#include <algorithm>

#include "liropt/passes.h"

// A letter of a text stands at its index when all letters before it take one byte. What the library
// asks before it reads such a letter, whether the index is below the count of a plain text and
// below 0 otherwise, says all that a program asks first: whether the index is below the count.
namespace rung {
namespace {

constexpr size_t maximumNodes = 12;

/// The count of the text when the value is that for plain texts and 0 for others.
Id<LirNode> countOfPlainText(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& choice = nodeAt(optimizer, value);
  if (choice.kind != LirOpKind::Select || !isConstant(optimizer, choice.c, 0)) return {};
  const LirNode& test = nodeAt(optimizer, choice.a);
  bool isPlainTest =
      test.kind == LirOpKind::IntCompare && compareCode(test) == LirCompareCode::Equal &&
      (test.a == choice.b || test.b == choice.b) &&
      nodeAt(optimizer, choice.b).kind == LirOpKind::Load && isMarked(nodeAt(optimizer, choice.b));
  return isPlainTest ? choice.b : Id<LirNode>{};
}

/// Whether the outcome of the test follows when the index is below the count and not negative.
bool followsFromIndex(const LirOptimizer& optimizer, Id<LirNode> condition, bool outcome,
                      Id<LirNode> index, Id<LirNode> count) {
  const LirNode& test = nodeAt(optimizer, condition);
  if (test.kind != LirOpKind::IntCompare) return false;
  LirCompareCode code = outcome ? compareCode(test) : negatedCompare(compareCode(test));
  if (test.a == count && test.b == index) {
    code = mirroredCompare(code);
  } else if (test.a != index || test.b != count) {
    return false;
  }
  return code == LirCompareCode::SignedLess || code == LirCompareCode::UnsignedLess ||
         code == LirCompareCode::NotEqual;
}

/// Whether the nodes before the terminator can also run when control does not come here: they read
/// nothing but the header of the text whose count is known already.
bool onlyComputes(const LirOptimizer& optimizer, const std::vector<Id<LirNode>>& nodes,
                  Id<LirNode> count) {
  Id<LirNode> text = splitAddress(optimizer, nodeAt(optimizer, count).a).base;
  return nodes.size() <= maximumNodes &&
         std::all_of(nodes.begin(), nodes.end() - 1, [&optimizer, text](Id<LirNode> id) {
           const LirNode& node = nodeAt(optimizer, id);
           bool readsHeader = node.kind == LirOpKind::Load && isMarked(node) &&
                              splitAddress(optimizer, node.a).base == text;
           return readsHeader || isNumberable(optimizer, id);
         });
}

}  // namespace

bool askForPlainTextsFirst(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  BlockGraph& graph = optimizer.graph;
  bool changed = false;
  for (size_t position = 1; position < graph.blocks.size(); position++) {
    Id<LirBlock> inner = graph.blocks[position];
    if (graph.predecessors[position].size() != 1) continue;
    Id<LirBlock> outer = graph.blocks[size_t(graph.predecessors[position][0])];
    Id<LirNode> read = terminatorOf(optimizer, inner, LirOpKind::ConditionalBranch);
    Id<LirNode> choice = terminatorOf(optimizer, outer, LirOpKind::ConditionalBranch);
    if (!read || !choice || outer == inner) continue;
    const LirNode test = nodeAt(optimizer, nodeAt(optimizer, read).a);
    if (test.kind != LirOpKind::IntCompare || compareCode(test) != LirCompareCode::UnsignedLess) {
      continue;
    }
    Id<LirNode> count = countOfPlainText(optimizer, test.b);
    bool isTrue = nodeAt(optimizer, choice).target == inner;
    Id<LirBlock> wayOut =
        isTrue ? nodeAt(optimizer, choice).falseTarget : nodeAt(optimizer, choice).target;
    const LirNode& ways = nodeAt(optimizer, read);
    bool isApart = wayOut != ways.target && wayOut != ways.falseTarget && wayOut != inner &&
                   ways.target != ways.falseTarget;
    if (!count || !isApart || !onlyComputes(optimizer, nodesOf(optimizer, inner), count) ||
        !followsFromIndex(optimizer, nodeAt(optimizer, choice).a, isTrue, test.a, count)) {
      continue;
    }
    // The inner block now asks first, and the old first test follows where the answer is no.
    std::vector<Id<LirNode>>& first = nodesOf(optimizer, outer);
    std::vector<Id<LirNode>>& second = nodesOf(optimizer, inner);
    first.pop_back();
    first.insert(first.end(), second.begin(), second.end());
    second = {choice};
    LirNode& fast = nodeAt(optimizer, read);
    LirNode& slow = nodeAt(optimizer, choice);
    (isTrue ? slow.target : slow.falseTarget) = fast.falseTarget;
    replacePhiBlocks(optimizer, fast.target, inner, outer);
    replacePhiBlocks(optimizer, wayOut, outer, inner);
    fast.falseTarget = inner;
    int readPosition = optimizer.blockPosition[fast.target];
    int outPosition = optimizer.blockPosition[wayOut];
    moveEdge(graph, optimizer.blockPosition[outer], outPosition, readPosition);
    moveEdge(graph, int(position), readPosition, outPosition);
    changed = true;
  }
  return changed;
}

}  // namespace rung
