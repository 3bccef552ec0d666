#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumBlocks = 64;  // behind the first test

/// From a number to an index behind it: no sum overflows between two of them that are in a list.
constexpr int64_t maximumDistance = int64_t(1) << 30;

/// A branch that goes on when the length is above an index, and else ends the program.
struct IndexTest {
  Id<LirBlock> block{};
  Id<LirNode> length{};
  Id<LirNode> number{};  // to which `index` is added; none when that is the whole index
  int64_t index = 0;
};

/// The way of the branch that does not end the program; none unless only the other one does.
Id<LirBlock> wayOn(const LirOptimizer& optimizer, const LirNode& branch) {
  bool failsWhenTrue = isPlainFailure(optimizer, branch.target);
  if (failsWhenTrue == isPlainFailure(optimizer, branch.falseTarget)) return {};
  return failsWhenTrue ? branch.falseTarget : branch.target;
}

/// Without a length for blocks that end in another way.
IndexTest readTest(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!last) return {};
  const LirNode& branch = nodeAt(optimizer, last);
  const LirNode& compare = nodeAt(optimizer, branch.a);
  Id<LirBlock> next = wayOn(optimizer, branch);
  if (!next || compare.kind != LirOpKind::IntCompare ||
      nodeAt(optimizer, compare.a).type != LirValueType::Int64) {
    return {};
  }
  LirCompareCode code = compareCode(compare);
  if (branch.target != next) code = negatedCompare(code);
  Id<LirNode> length = compare.a;
  Id<LirNode> number = compare.b;
  if (code == LirCompareCode::UnsignedLess || isIntConstant(optimizer, length)) {
    std::swap(length, number);
    code = mirroredCompare(code);
  }
  if (isIntConstant(optimizer, number)) {
    int64_t index = signedConstant(optimizer, number);
    bool isTest = (code == LirCompareCode::UnsignedGreater && index >= 0) ||
                  (code == LirCompareCode::NotEqual && index == 0);
    return isTest ? IndexTest{.block = block, .length = length, .index = index} : IndexTest{};
  }
  auto [start, index] = splitSum(optimizer, number);
  bool isTest = code == LirCompareCode::UnsignedGreater && isCount(optimizer, length) &&
                index >= -maximumDistance && index <= maximumDistance;
  return isTest ? IndexTest{block, length, start, index} : IndexTest{};
}

/// Whether it does not matter if the program ends before or behind the block. Nobody reads its
/// values then, unless something is called at the end.
bool canEndBefore(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return std::all_of(nodes.begin(), nodes.end() - 1, [&optimizer](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    bool isValue =
        node.kind == LirOpKind::Store && isTyped(node) && !optimizer.module.isCalledAtEnd;
    return isValue || node.kind == LirOpKind::Load || isNumberable(optimizer, id);
  });
}

/// Where control surely goes from the block, if the program does not end; none when that has other
/// entries.
Id<LirBlock> onlyNext(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const LirNode& end = nodeAt(optimizer, blockTerminator(optimizer, block));
  Id<LirBlock> next = end.kind == LirOpKind::Branch              ? end.target
                      : end.kind == LirOpKind::ConditionalBranch ? wayOn(optimizer, end)
                                                                 : Id<LirBlock>{};
  bool isOnly =
      next && optimizer.graph.predecessors[size_t(optimizer.blockPosition[next])].size() == 1;
  return isOnly ? next : Id<LirBlock>{};
}

void goOn(LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode>& last = nodesOf(optimizer, block).back();
  Id<LirNode> branch = newBranch(optimizer, wayOn(optimizer, nodeAt(optimizer, last)));
  last = branch;
  growNodeTables(optimizer);
}

/// The test and those like it of the same length and number to which control surely comes behind
/// it.
template <typename Test>
std::vector<Test> findTests(const LirOptimizer& optimizer, const Test& first,
                            Test (&read)(const LirOptimizer&, Id<LirBlock>)) {
  std::vector<Test> tests{first};
  Id<LirBlock> block = onlyNext(optimizer, first.block);
  for (size_t i = 0; block && i < maximumBlocks && canEndBefore(optimizer, block); i++) {
    Test test = read(optimizer, block);
    if (test.length == first.length && test.number == first.number) tests.push_back(test);
    block = onlyNext(optimizer, block);
  }
  return tests;
}

/// Lets the test ask for another index behind the same number.
void askFor(LirOptimizer& optimizer, const IndexTest& test, int64_t index) {
  std::vector<Id<LirNode>> nodes;
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> place = writer.number(index);
  if (test.number) place = writer.compute(LirOpKind::Add, test.number, place);
  Id<LirNode> isInside = writer.compare(LirCompareCode::UnsignedGreater, test.length, place);
  Id<LirNode> last = blockTerminator(optimizer, test.block);
  Id<LirBlock> next = wayOn(optimizer, nodeAt(optimizer, last));
  LirNode& branch = nodeAt(optimizer, last);
  if (branch.target != next) std::swap(branch.target, branch.falseTarget);
  branch.a = isInside;
  growNodeTables(optimizer);
  insertBeforeTerminator(optimizer, test.block, nodes);
}

/// Lets the first test that goes further up than those before it ask for the highest index, the
/// first that goes further down for the lowest, and takes out the others.
bool joinTests(LirOptimizer& optimizer, const IndexTest& first) {
  std::vector<IndexTest> tests = findTests(optimizer, first, readTest);
  if (tests.size() == 1) return false;
  auto [lowest, highest] = std::ranges::minmax(tests, {}, &IndexTest::index);
  // What the tests so far allow. A constant index is never below the list.
  int64_t from = first.number ? first.index : 0;
  int64_t to = first.number ? first.index : -1;
  bool changed = false;
  for (const IndexTest& test : std::span(tests).subspan(first.number ? 1 : 0)) {
    if (test.index >= from && test.index <= to) {
      goOn(optimizer, test.block);
      changed = true;
      continue;
    }
    bool isAbove = test.index > to;
    int64_t end = isAbove ? highest.index : lowest.index;
    (isAbove ? to : from) = end;
    if (end == test.index) continue;
    askFor(optimizer, test, end);
    changed = true;
  }
  return changed;
}

// --- Indexes that lie behind several fixed places ---

/// A branch that goes on when the sum of a number and a fixed one is below a length, and else ends
/// the program. Both the length and the second number come from outside the loop.
struct SumTest {
  Id<LirBlock> block{};
  Id<LirNode> length{};
  Id<LirNode> number{};
  Id<LirNode> fixed{};
};

/// Without a length for blocks that end in another way. The nodes of the loop are marked.
SumTest readSumTest(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode> last = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!last) return {};
  const LirNode& branch = nodeAt(optimizer, last);
  const LirNode& compare = nodeAt(optimizer, branch.a);
  auto isFixed = [&optimizer](Id<LirNode> value) {
    return optimizer.mark[value] != optimizer.lastMark;
  };
  if (wayOn(optimizer, branch) != branch.target || compare.kind != LirOpKind::IntCompare ||
      compareCode(compare) != LirCompareCode::UnsignedLess || !isFixed(compare.b)) {
    return {};
  }
  const LirNode& sum = nodeAt(optimizer, compare.a);
  if (sum.kind != LirOpKind::Add || sum.type != LirValueType::Int64 ||
      isFixed(sum.a) == isFixed(sum.b) || isIntConstant(optimizer, sum.b)) {
    return {};
  }
  bool isSecond = isFixed(sum.a);
  return {block, compare.b, isSecond ? sum.b : sum.a, isSecond ? sum.a : sum.b};
}

/// Whether the number is a product or a sum as that leads to a row, or counts from 0 on. Others,
/// such as the distance to a neighbour, may well be negative.
bool isPlaceOfRow(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& node = nodeAt(optimizer, value);
  switch (node.kind) {
    case LirOpKind::Multiply:
    case LirOpKind::ShiftLeft: return !isIntConstant(optimizer, node.a);
    case LirOpKind::Add: return !isIntConstant(optimizer, node.b);
    case LirOpKind::Phi:
      return std::ranges::any_of(lirOperands(optimizer.module, node), [&](Id<LirNode> start) {
        return isConstant(optimizer, start, 0);
      });
    default: return false;
  }
}

/// The smallest of the fixed numbers, and below what its sum stays inside together with the others;
/// none when the limit holds for the number itself, since all fixed ones lead behind it.
struct SumRange {
  Id<LirNode> smallest{};
  Id<LirNode> limit{};
};

/// Computes it before the loop.
SumRange writeRange(LirOptimizer& optimizer, Id<LirBlock> entry,
                    const std::vector<SumTest>& tests) {
  bool areRows = std::ranges::all_of(
      tests, [&](const SumTest& test) { return isPlaceOfRow(optimizer, test.fixed); });
  // Negative ones are above all others without their sign, and above the length.
  LirCompareCode isLarger =
      areRows ? LirCompareCode::UnsignedGreater : LirCompareCode::SignedGreater;
  std::vector<Id<LirNode>> nodes;
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> largest = tests[0].fixed;
  Id<LirNode> smallest = areRows ? Id<LirNode>{} : largest;
  for (const SumTest& test : std::span(tests).subspan(1)) {
    largest = writer.select(isLarger, test.fixed, largest, test.fixed, largest);
    if (smallest) {
      smallest =
          writer.select(LirCompareCode::SignedLess, test.fixed, smallest, test.fixed, smallest);
    }
  }
  Id<LirNode> length = tests[0].length;
  Id<LirNode> spread = smallest ? writer.compute(LirOpKind::Subtract, largest, smallest) : largest;
  Id<LirNode> room = writer.compute(LirOpKind::Subtract, length, spread);
  Id<LirNode> limit =
      writer.select(LirCompareCode::UnsignedLessOrEqual, spread, length, room, writer.number(0));
  growNodeTables(optimizer);
  insertBeforeTerminator(optimizer, entry, nodes);
  return {smallest, limit};
}

/// A block that makes all of the tests.
Id<LirBlock> newTests(LirOptimizer& optimizer, const std::vector<SumTest>& tests,
                      const LirNode& branch) {
  std::vector<Id<LirNode>> nodes;
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> all;
  for (const SumTest& test : tests) {
    Id<LirNode> sum = writer.compute(LirOpKind::Add, test.number, test.fixed);
    Id<LirNode> isInside = writer.compare(LirCompareCode::UnsignedLess, sum, test.length);
    all = all ? writer.write(LirOpKind::And, LirValueType::Int8, all, isInside) : isInside;
  }
  nodes.push_back(newChoice(optimizer, all, branch.target, branch.falseTarget));
  nodeAt(optimizer, nodes.back()).isSlowPath = true;
  return newBlock(optimizer, nodes);
}

/// Compares the smallest of the sums with one limit in place of all sums. Only what leads out of
/// the list takes the tests one by one.
bool joinSumTests(LirOptimizer& optimizer, Id<LirBlock> entry, const SumTest& first,
                  std::vector<Id<LirBlock>>& added) {
  std::vector<SumTest> tests = findTests(optimizer, first, readSumTest);
  if (tests.size() == 1) return false;
  SumRange range = writeRange(optimizer, entry, tests);
  const LirNode branch = nodeAt(optimizer, blockTerminator(optimizer, first.block));
  Id<LirBlock> slow = newTests(optimizer, tests, branch);
  added.push_back(slow);
  for (size_t i = 1; i < tests.size(); i++) goOn(optimizer, tests[i].block);
  addPhiIncomingLike(optimizer, branch.target, first.block, slow);
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, first.block);
  nodes.pop_back();
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> sum =
      range.smallest ? writer.compute(LirOpKind::Add, first.number, range.smallest) : first.number;
  writer.choose(LirCompareCode::UnsignedLess, sum, range.limit, branch.target, slow);
  growNodeTables(optimizer);
  return true;
}

}  // namespace

bool joinIndexTests(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  std::vector<NaturalLoop> loops = findLoops(optimizer, computeDominators(optimizer));
  LoopNest nest = findLoopNest(optimizer, loops);
  std::vector<Id<LirBlock>> added;
  for (size_t i = 0; i < loops.size(); i++) {
    std::optional<LoopWays> ways =
        nest.hasInner[i] ? std::nullopt : findLoopWays(optimizer, loops[i]);
    if (!ways) continue;
    markNodes(optimizer, loops[i]);
    Id<LirBlock> entry = optimizer.graph.blocks[size_t(ways->entry)];
    for (int position : loops[i].blocks) {
      SumTest test = readSumTest(optimizer, optimizer.graph.blocks[size_t(position)]);
      if (test.length) joinSumTests(optimizer, entry, test, added);
    }
  }
  if (!added.empty()) addBlocks(optimizer, added);
  placeNewConstants(optimizer);
  return !added.empty();
}

bool testExtremeIndexesFirst(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    IndexTest test = readTest(optimizer, block);
    if (test.length) changed |= joinTests(optimizer, test);
  }
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
