#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumBlocks = 64;  // behind the first test

/// A branch that goes on when the length is above a constant index, and else ends the program.
struct IndexTest {
  Id<LirBlock> block{};
  Id<LirNode> length{};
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
  if (isIntConstant(optimizer, length)) {
    std::swap(length, number);
    code = mirroredCompare(code);
  }
  if (!isIntConstant(optimizer, number)) return {};
  int64_t index = signedConstant(optimizer, number);
  bool isTest = (code == LirCompareCode::UnsignedGreater && index >= 0) ||
                (code == LirCompareCode::NotEqual && index == 0);
  return isTest ? IndexTest{block, length, index} : IndexTest{};
}

/// Whether it does not matter if the program ends before or behind the block.
bool onlyReads(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return std::all_of(nodes.begin(), nodes.end() - 1, [&optimizer](Id<LirNode> id) {
    return nodeAt(optimizer, id).kind == LirOpKind::Load || isNumberable(optimizer, id);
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

/// Lets the first test ask for the highest index, and takes out the others.
bool joinTests(LirOptimizer& optimizer, const IndexTest& first) {
  std::vector<Id<LirBlock>> others;
  int64_t highest = first.index;
  Id<LirBlock> block = onlyNext(optimizer, first.block);
  for (size_t i = 0; block && i < maximumBlocks && onlyReads(optimizer, block); i++) {
    IndexTest test = readTest(optimizer, block);
    if (test.length == first.length) {
      others.push_back(block);
      highest = std::max(highest, test.index);
    }
    block = onlyNext(optimizer, block);
  }
  if (others.empty()) return false;
  for (Id<LirBlock> other : others) goOn(optimizer, other);
  if (highest == first.index) return true;
  Id<LirNode> isInside = newCompare(optimizer, LirCompareCode::UnsignedGreater, first.length,
                                    makeIntConstant(optimizer, LirValueType::Int64, highest));
  Id<LirNode> last = blockTerminator(optimizer, first.block);
  Id<LirBlock> next = wayOn(optimizer, nodeAt(optimizer, last));
  LirNode& branch = nodeAt(optimizer, last);
  if (branch.target != next) std::swap(branch.target, branch.falseTarget);
  branch.a = isInside;
  growNodeTables(optimizer);
  insertBeforeTerminator(optimizer, first.block, std::vector{isInside});
  return true;
}

}  // namespace

bool testHighestIndexFirst(LirOptimizer& optimizer) {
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
