#include <algorithm>
#include <optional>

#include "liropt/passes.h"

// A letter of a text stands at its index when all letters before it take one byte. What the library
// asks before it reads such a letter, whether the index is below the count of a plain text and
// below 0 otherwise, says all that a program asks first: whether the index is below the count.
namespace rung {
namespace {

constexpr size_t maximumNodes = 12;
constexpr size_t maximumLoopBlocks = 24;
constexpr size_t maximumLoopNodes = 160;
constexpr int maximumLoops = 16;  // in a function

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

/// A test of an index, and behind it the one with which the library reads a letter.
struct TextTests {
  Id<LirBlock> outer{};
  Id<LirBlock> inner{};
  Id<LirNode> choice{};   // the end of the outer block
  Id<LirNode> read{};     // the end of the inner block: reads the letter when it is true
  bool isTrue = false;    // the outcome of the choice that leads to the inner block
  Id<LirBlock> wayOut{};  // where the other one leads
};

/// The tests around this block, if the second one can come first.
std::optional<TextTests> matchTextTests(const LirOptimizer& optimizer, size_t position) {
  const BlockGraph& graph = optimizer.graph;
  if (graph.predecessors[position].size() != 1) return {};
  TextTests tests{.outer = graph.blocks[size_t(graph.predecessors[position][0])],
                  .inner = graph.blocks[position]};
  tests.read = terminatorOf(optimizer, tests.inner, LirOpKind::ConditionalBranch);
  tests.choice = terminatorOf(optimizer, tests.outer, LirOpKind::ConditionalBranch);
  if (!tests.read || !tests.choice || tests.outer == tests.inner) return {};
  const LirNode& fast = nodeAt(optimizer, tests.read);
  const LirNode& slow = nodeAt(optimizer, tests.choice);
  const LirNode& test = nodeAt(optimizer, fast.a);
  if (test.kind != LirOpKind::IntCompare || compareCode(test) != LirCompareCode::UnsignedLess) {
    return {};
  }
  Id<LirNode> count = countOfPlainText(optimizer, test.b);
  tests.isTrue = slow.target == tests.inner;
  tests.wayOut = tests.isTrue ? slow.falseTarget : slow.target;
  bool isApart = tests.wayOut != fast.target && tests.wayOut != fast.falseTarget &&
                 tests.wayOut != tests.inner && fast.target != fast.falseTarget;
  bool fits = count && isApart &&
              onlyComputes(optimizer, optimizer.module.blocks[tests.inner].nodes, count) &&
              followsFromIndex(optimizer, slow.a, tests.isTrue, test.a, count);
  return fits ? std::optional(tests) : std::nullopt;
}

/// Moves the second test to the first block. The old first one follows where its answer is no.
void swapTests(LirOptimizer& optimizer, const TextTests& tests) {
  std::vector<Id<LirNode>>& first = nodesOf(optimizer, tests.outer);
  std::vector<Id<LirNode>>& second = nodesOf(optimizer, tests.inner);
  first.pop_back();
  first.insert(first.end(), second.begin(), second.end());
  second = {tests.choice};
  LirNode& fast = nodeAt(optimizer, tests.read);
  LirNode& slow = nodeAt(optimizer, tests.choice);
  (tests.isTrue ? slow.target : slow.falseTarget) = fast.falseTarget;
  fast.falseTarget = tests.inner;
  slow.isSlowPath = true;
  replacePhiBlocks(optimizer, fast.target, tests.inner, tests.outer);
  replacePhiBlocks(optimizer, tests.wayOut, tests.outer, tests.inner);
  int reader = optimizer.blockPosition[fast.target];
  int wayOut = optimizer.blockPosition[tests.wayOut];
  moveEdge(optimizer.graph, optimizer.blockPosition[tests.outer], wayOut, reader);
  moveEdge(optimizer.graph, optimizer.blockPosition[tests.inner], reader, wayOut);
}

/// What a block computes to test an index against the count of a plain text, and for nothing else.
struct SingleTest {
  Id<LirNode> condition{};  // of the branch at its end
  Id<LirNode> count{};      // chosen: 0 for other texts
  Id<LirNode> isPlain{};
  Id<LirNode> size{};  // read for it; none when others need it, too
};

std::optional<SingleTest> findSingleTest(const LirOptimizer& optimizer, Id<LirBlock> block,
                                         SingleUses& singleUses) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  auto isOwn = [&](Id<LirNode> node) {
    return singleUses.contains(node) && std::ranges::find(nodes, node) != nodes.end();
  };
  Id<LirNode> branch = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!branch) return {};
  SingleTest found{.condition = nodeAt(optimizer, branch).a};
  const LirNode& test = nodeAt(optimizer, found.condition);
  if (test.kind != LirOpKind::IntCompare || compareCode(test) != LirCompareCode::UnsignedLess ||
      !countOfPlainText(optimizer, test.b) || !isOwn(found.condition) || !isOwn(test.b)) {
    return {};
  }
  found.count = test.b;
  found.isPlain = nodeAt(optimizer, test.b).a;
  if (!isOwn(found.isPlain)) return {};
  const LirNode& compare = nodeAt(optimizer, found.isPlain);
  Id<LirNode> size = compare.a == nodeAt(optimizer, test.b).b ? compare.b : compare.a;
  bool canMove = nodeAt(optimizer, size).kind == LirOpKind::Load && isOwn(size) &&
                 std::none_of(std::ranges::find(nodes, size), nodes.end(),
                              [&](Id<LirNode> node) { return isWriter(optimizer, node); });
  if (canMove) found.size = size;
  return found;
}

void askInTwoSteps(LirOptimizer& optimizer, Id<LirBlock> block, const SingleTest& test) {
  LirNode& branch = nodeAt(optimizer, nodesOf(optimizer, block).back());
  Id<LirNode> inRange =
      newCompare(optimizer, LirCompareCode::UnsignedLess, nodeAt(optimizer, test.condition).a,
                 nodeAt(optimizer, test.count).b);
  std::vector<Id<LirNode>> moved{test.isPlain};
  if (test.size) moved.insert(moved.begin(), test.size);
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
  std::erase_if(nodes, [&](Id<LirNode> node) {
    return node == test.condition || node == test.count || std::ranges::count(moved, node) > 0;
  });
  nodes.insert(nodes.end() - 1, inRange);
  moved.push_back(newChoice(optimizer, test.isPlain, branch.target, branch.falseTarget));
  Id<LirBlock> second = newBlock(optimizer, std::move(moved));
  addPhiIncomingLike(optimizer, branch.falseTarget, block, second);
  replacePhiBlocks(optimizer, branch.target, block, second);
  branch.a = inRange;
  branch.target = second;
  addBlocks(optimizer, {second});
}

/// A loop over the letters of a text: its header tests whether the next one can be read at once.
struct PlainLoop {
  std::vector<Id<LirBlock>> blocks{};
  Id<LirBlock> header{};
  Id<LirBlock> entry{};
  Id<LirBlock> slow{};  // follows the header for letters that take a call; leads back to the loop
};

/// Whether the header can run twice in one round: the copy of the loop begins with it once more.
bool canRepeat(const LirOptimizer& optimizer, Id<LirBlock> header) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[header].nodes;
  return std::all_of(nodes.begin(), nodes.end() - 1, [&](Id<LirNode> id) {
    LirOpKind kind = nodeAt(optimizer, id).kind;
    return kind == LirOpKind::Phi || kind == LirOpKind::Load || isNumberable(optimizer, id);
  });
}

std::optional<PlainLoop> matchPlainLoop(LirOptimizer& optimizer, const NaturalLoop& natural) {
  const BlockGraph& graph = optimizer.graph;
  if (natural.blocks.size() > maximumLoopBlocks) return {};
  PlainLoop loop{.header = graph.blocks[size_t(natural.header)]};
  Id<LirNode> choice = terminatorOf(optimizer, loop.header, LirOpKind::ConditionalBranch);
  std::optional<LoopWays> ways = findLoopWays(optimizer, natural);
  if (!choice || !ways) return {};
  loop.entry = graph.blocks[size_t(ways->entry)];
  loop.slow = nodeAt(optimizer, choice).falseTarget;
  int slow = optimizer.blockPosition[loop.slow];
  const LirNode& test = nodeAt(optimizer, nodeAt(optimizer, choice).a);
  if (test.kind != LirOpKind::IntCompare || compareCode(test) != LirCompareCode::UnsignedLess ||
      !countOfPlainText(optimizer, test.b) || !isInLoop(natural, slow) ||
      graph.predecessors[size_t(slow)].size() != 1 || !canRepeat(optimizer, loop.header)) {
    return {};
  }
  markNodes(optimizer, natural);
  if (optimizer.mark[test.b] == optimizer.lastMark) return {};
  size_t nodes = 0;
  for (int block : natural.blocks) nodes += nodesAt(optimizer, block).size();
  loop.blocks = blocksOf(optimizer, natural);
  return nodes <= maximumLoopNodes ? std::optional(loop) : std::nullopt;
}

/// Lets a copy of the loop go on where the first letter takes a call: it reads all of them so.
void separateSlowLetters(LirOptimizer& optimizer, const PlainLoop& loop) {
  BlockCopies copies = copyBlocks(optimizer, loop.blocks);
  mergeBehindCopies(optimizer, copies);
  Id<LirBlock> copy = *copies.blocks.find(loop.header);
  Id<LirBlock> between = newForwardingBlock(optimizer, copy);
  for (auto [original, copied] : copies.blocks) {
    nodeAt(optimizer, blockTerminator(optimizer, copied)).isSlowPath = true;
  }
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, loop.header)) {
    Id<LirNode> own = *copies.values.find(phi);
    removePhiIncoming(optimizer, own, loop.entry);
    addPhiIncoming(optimizer, own, between, phi);
  }
  LirNode& slowChoice = nodeAt(optimizer, blockTerminator(optimizer, copy));
  dropPhiIncoming(optimizer, slowChoice.target, copy);
  Id<LirBlock> slowCopy = slowChoice.falseTarget;
  nodesOf(optimizer, copy).back() = newBranch(optimizer, slowCopy);
  dropPhiIncoming(optimizer, loop.slow, loop.header);
  replaceTarget(optimizer, blockTerminator(optimizer, loop.header), loop.slow, between);
  addBlocks(optimizer, {between});
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
}

}  // namespace

bool splitPlainTests(LirOptimizer& optimizer) {
  SingleUses singleUses(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : std::vector(currentBlocks(optimizer))) {
    if (std::optional<SingleTest> test = findSingleTest(optimizer, block, singleUses)) {
      askInTwoSteps(optimizer, block, *test);
      changed = true;
    }
  }
  return changed;
}

bool askForPlainTextsFirst(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  bool changed = false;
  for (size_t position = 1; position < optimizer.graph.blocks.size(); position++) {
    if (std::optional<TextTests> tests = matchTextTests(optimizer, position)) {
      swapTests(optimizer, *tests);
      changed = true;
    }
  }
  return changed;
}

bool separatePlainLoops(LirOptimizer& optimizer) {
  if (optimizer.module.functions[optimizer.function].isRare) return false;
  return changeLoops(optimizer, maximumLoops, [&optimizer] {
    for (const NaturalLoop& natural : findLoops(optimizer, computeDominators(optimizer))) {
      if (std::optional<PlainLoop> loop = matchPlainLoop(optimizer, natural)) {
        separateSlowLetters(optimizer, *loop);
        return true;
      }
    }
    return false;
  });
}

}  // namespace rung
