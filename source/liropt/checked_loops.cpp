#include <algorithm>

#include "liropt/passes.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

constexpr size_t maximumBlocks = 40;
constexpr size_t maximumExits = 24;
constexpr size_t maximumTests = 20;   // that the loop can do without
constexpr int maximumIndexSteps = 6;  // from a counter to an index
constexpr size_t maximumChoices = 4;  // where ways meet
constexpr size_t maximumBounds = 6;   // that hold at a place, of those nearest to it
constexpr int maximumLoops = 32;      // in a function: each of them reads it once
constexpr int maximumDepth = 8;  // of the computation of a value that is the same in each round
constexpr int64_t maximumGrowth = 64;
/// In a loop: each load is held against them.
constexpr size_t maximumWriters = 800;
/// Factors and counters below this cannot overflow when they are multiplied.
constexpr int64_t smallNumber = int64_t(1) << 31;
/// Sums of two numbers below this cannot overflow.
constexpr int64_t largestStep = int64_t(1) << 62;

/// What leads from a counter to an index, in turn.
struct IndexStep {
  enum class Kind : uint8_t {
    Add,  // `value`
    Subtract,
    Divide,   // `value` is the quotient by a positive constant
    Compare,  // the index so far compares with `value` like this in the rounds that come here
  };
  Kind kind = Kind::Add;
  LirCompareCode code = LirCompareCode::Equal;
  Id<LirNode> value{};
};

/// An index that grows in step with the counter of the loop: counter * factor, then the steps.
struct SteadyIndex {
  Id<LirNode> counter{};  // of the loop, or another phi that grows by `growth` in each round
  int64_t growth = 0;
  Id<LirNode> factor{};  // none: 1
  // In place of a counter, when the steps do not begin with 0:
  Id<LirNode> highest{};               // any number from 0 to this one
  Id<LirNode> divisor{};               // any number from 0 to below this one, if that is positive
  std::vector<SteadyIndex> choices{};  // what one of these gives
  std::vector<IndexStep> steps{};
};

/// Whether the steps do nothing but add and subtract.
bool isSum(const SteadyIndex& index) {
  return std::ranges::all_of(index.steps, [](const IndexStep& step) {
    return step.kind == IndexStep::Kind::Add || step.kind == IndexStep::Kind::Subtract;
  });
}

template <typename Predicate>
bool anyCounter(const SteadyIndex& index, const Predicate& has) {
  return has(index) || std::ranges::any_of(index.choices, [&has](const SteadyIndex& choice) {
           return anyCounter(choice, has);
         });
}

/// What is known of a value that changes in the loop: how it compares with one that does not.
struct SteadyBound {
  Id<LirNode> value{};
  LirCompareCode code = LirCompareCode::Equal;
  Id<LirNode> limit{};
};

/// A branch out of the loop that a copy can do without when something holds before the loop.
struct LoopTest {
  Id<LirBlock> block{};
  Id<LirBlock> inside{};
  Id<LirNode> condition{};
  bool staysWhenTrue = false;
  bool isRepeated = false;  // the test at the end of the round does the same
  // When the condition is not the same in each round: what says that an index is below a length.
  Id<LirNode> value{};
  LirCompareCode code = LirCompareCode::UnsignedLess;
  SteadyIndex index{};
  Id<LirNode> length{};
  SteadyIndex growingLength{};  // in place of that, when the length grows with the counter
};

/// A loop that counts up in equal steps and leaves at the limit at the latest. The limit may itself
/// come down by 1 in each round.
struct CheckedLoop {
  LirOptimizer& optimizer;
  const NaturalLoop& natural;
  const DominatorTree& tree;
  int entry = 0;
  int latch = 0;
  Id<LirBlock> header{};
  Id<LirBlock> exit{};
  Id<LirNode> counter{};
  Id<LirNode> next{};  // the counter of the next round
  Id<LirNode> step{};  // none: 1
  Id<LirNode> start{};
  Id<LirNode> limit{};
  Id<LirNode> falling{};  // the limit of this round, when it comes down; `limit` is its start then
  std::vector<Id<LirNode>> writers{};    // that may change memory
  Map<Id<LirNode>, bool> steadyLoads{};  // that the first round surely reaches: the same in each
  std::vector<LoopTest> tests{};         // in the order in which the first round comes to them
  std::vector<Id<LirNode>> otherConditions{};  // of all other ways out but the one at the end

  Id<LirBlock> blockAt(int position) const { return optimizer.graph.blocks[size_t(position)]; }
  bool contains(int position) const { return isInLoop(natural, position); }
  bool holds(Id<LirNode> value) const { return optimizer.mark[value] == optimizer.lastMark; }
};

/// Marks the nodes of the loop and finds the one block before it. False when there are more.
bool findEntry(CheckedLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  markNodes(optimizer, loop.natural);
  std::optional<LoopWays> ways = findLoopWays(optimizer, loop.natural);
  if (!ways) return false;
  loop.latch = ways->latch;
  loop.entry = ways->entry;
  loop.header = loop.blockAt(loop.natural.header);
  Id<LirBlock> entry = loop.blockAt(loop.entry);
  return terminatorOf(optimizer, entry, LirOpKind::Branch) ||
         terminatorOf(optimizer, entry, LirOpKind::ConditionalBranch);
}

/// The value that the phi has in the first round, when it has `next` in all others.
Id<LirNode> startOf(const CheckedLoop& loop, Id<LirNode> phi, Id<LirNode> next) {
  const LirOptimizer& optimizer = loop.optimizer;
  const LirNode& node = nodeAt(optimizer, phi);
  if (node.kind != LirOpKind::Phi || !loop.holds(phi) ||
      lirPhiValueFor(optimizer.module, node, loop.blockAt(loop.latch)) != next) {
    return {};
  }
  return lirPhiValueFor(optimizer.module, node, loop.blockAt(loop.entry));
}

/// For a loop whose two counters meet. False when the limit changes in another way.
bool findFallingLimit(CheckedLoop& loop) {
  const LirNode& next = nodeAt(loop.optimizer, loop.limit);
  if (next.kind != LirOpKind::Add || !isConstant(loop.optimizer, next.b, -1) || loop.step) {
    return false;
  }
  loop.falling = next.a;
  loop.limit = startOf(loop, next.a, loop.limit);
  return bool(loop.limit);
}

/// Reads "next < limit" at the end of the loop, and where the counter comes from.
bool findCounter(CheckedLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirNode> choice =
      terminatorOf(optimizer, loop.blockAt(loop.latch), LirOpKind::ConditionalBranch);
  if (!choice) return false;
  const LirNode& branch = nodeAt(optimizer, choice);
  const LirNode& test = nodeAt(optimizer, branch.a);
  if (test.kind != LirOpKind::IntCompare || compareCode(test) != LirCompareCode::SignedLess ||
      branch.target != loop.header || loop.contains(optimizer.blockPosition[branch.falseTarget])) {
    return false;
  }
  loop.exit = branch.falseTarget;
  loop.next = test.a;
  loop.limit = test.b;
  const LirNode& next = nodeAt(optimizer, loop.next);
  if (next.kind != LirOpKind::Add || next.type != LirValueType::Int64) return false;
  bool isSecondStep = !loop.holds(next.b);
  loop.counter = isSecondStep ? next.a : next.b;
  Id<LirNode> step = isSecondStep ? next.b : next.a;
  if (loop.holds(step)) return false;
  if (!isConstant(optimizer, step, 1)) loop.step = step;
  loop.start = startOf(loop, loop.counter, loop.next);
  return loop.start && (!loop.holds(loop.limit) || findFallingLimit(loop));
}

// --- Values that are the same in each round ---

/// Whether the value can be computed before the loop, once all tests before it hold there.
bool isSteady(const CheckedLoop& loop, Id<LirNode> value, int depth = 0) {
  if (!loop.holds(value)) return true;
  const LirOptimizer& optimizer = loop.optimizer;
  const LirNode& node = nodeAt(optimizer, value);
  if (node.kind == LirOpKind::Load) return loop.steadyLoads.valueOr(value, false);
  if (depth == maximumDepth || !isNumberable(optimizer, value)) return false;
  for (Id<LirNode> operand : lirUsedValues(optimizer.module, node)) {
    if (!isSteady(loop, operand, depth + 1)) return false;
  }
  return true;
}

/// The first round comes to the block, if the tests before it hold.
void noteSteadyLoads(CheckedLoop& loop, int position) {
  const LirOptimizer& optimizer = loop.optimizer;
  for (Id<LirNode> id : nodesOf(loop.optimizer, loop.blockAt(position))) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Load || !isSteady(loop, node.a)) continue;
    MemoryAccess access = accessOf(optimizer, node);
    bool isSame = std::none_of(loop.writers.begin(), loop.writers.end(), [&](Id<LirNode> writer) {
      return mayChange(optimizer, writer, access);
    });
    loop.steadyLoads.add(id, isSame);
  }
}

// --- Indexes ---

/// What the number never exceeds, whatever the round; none when nobody knows. Without a sign.
Id<LirNode> highestValue(CheckedLoop& loop, Id<LirNode> value) {
  LirOptimizer& optimizer = loop.optimizer;
  const LirNode node = nodeAt(optimizer, value);
  auto number = [&](int64_t highest) {
    return makeIntConstant(optimizer, LirValueType::Int64, highest);
  };
  switch (node.kind) {
    case LirOpKind::And: return isSteady(loop, node.b) ? node.b : Id<LirNode>{};
    case LirOpKind::ZeroExtend: {
      int bits = bitsOf(nodeAt(optimizer, node.a).type);
      return number((int64_t(1) << bits) - 1);
    }
    case LirOpKind::UnsignedRemainder:
    case LirOpKind::SignedRemainder: {
      bool isKnown = isIntConstant(optimizer, node.b) && signedConstant(optimizer, node.b) > 0 &&
                     (!isSignedDivision(node.kind) || hasNonNegativeDividend(node));
      return isKnown ? number(signedConstant(optimizer, node.b) - 1) : Id<LirNode>{};
    }
    default: return {};
  }
}

/// Adds what the condition says of a value that changes.
void addBound(const CheckedLoop& loop, Id<LirNode> condition, bool holds,
              std::vector<SteadyBound>& bounds) {
  const LirNode& compare = nodeAt(loop.optimizer, condition);
  if (compare.kind != LirOpKind::IntCompare || isUnsignedCompare(compareCode(compare)) ||
      nodeAt(loop.optimizer, compare.a).type != LirValueType::Int64) {
    return;
  }
  LirCompareCode code = holds ? compareCode(compare) : negatedCompare(compareCode(compare));
  bool isFirstSteady = isSteady(loop, compare.a);
  if (isFirstSteady == isSteady(loop, compare.b)) return;
  if (isFirstSteady) {
    bounds.push_back({compare.b, mirroredCompare(code), compare.a});
  } else {
    bounds.push_back({compare.a, code, compare.b});
  }
}

/// Adds what the branch between two blocks says.
void addEdgeBound(const CheckedLoop& loop, Id<LirBlock> from, Id<LirBlock> to,
                  std::vector<SteadyBound>& bounds) {
  Id<LirNode> choice = terminatorOf(loop.optimizer, from, LirOpKind::ConditionalBranch);
  if (!choice) return;
  const LirNode& branch = nodeAt(loop.optimizer, choice);
  addBound(loop, branch.a, branch.target == to, bounds);
}

/// Adds what the branches say through which each round comes to the block.
void addBoundsAt(const CheckedLoop& loop, Id<LirBlock> block, std::vector<SteadyBound>& bounds) {
  const BlockGraph& graph = loop.optimizer.graph;
  int position = loop.optimizer.blockPosition[block];
  while (position != loop.natural.header && bounds.size() < maximumBounds) {
    const std::vector<int>& before = graph.predecessors[size_t(position)];
    if (before.size() == 1) {
      addEdgeBound(loop, loop.blockAt(before[0]), loop.blockAt(position), bounds);
    }
    position = loop.tree.immediate[size_t(position)];
  }
}

/// Whether the value grows when its first operand does.
bool isConstantQuotient(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& node = nodeAt(optimizer, value);
  if (node.kind != LirOpKind::ArithmeticShiftRight && node.kind != LirOpKind::SignedDivide) {
    return false;
  }
  return isIntConstant(optimizer, node.b) && signedConstant(optimizer, node.b) > 0;
}

/// Reads a number that the loop counts or that has fixed limits. False when it is none.
bool readBase(CheckedLoop& loop, Id<LirNode> value, SteadyIndex& index) {
  LirOptimizer& optimizer = loop.optimizer;
  const LirNode node = nodeAt(optimizer, value);
  index.counter = loop.counter;
  if (value == loop.counter) return true;
  if (node.kind == LirOpKind::Phi) {
    // Another counter beside that of the loop.
    Id<LirNode> next = lirPhiValueFor(optimizer.module, node, loop.blockAt(loop.latch));
    if (!next || !startOf(loop, value, next)) return false;
    const LirNode& sum = nodeAt(optimizer, next);
    bool isCounter =
        sum.kind == LirOpKind::Add && sum.a == value && isIntConstant(optimizer, sum.b);
    index.growth = isCounter ? signedConstant(optimizer, sum.b) : 0;
    index.counter = value;
    return index.growth > 0 && index.growth <= maximumGrowth &&
           (!loop.step || isIntConstant(optimizer, loop.step));
  }
  if (node.kind == LirOpKind::ShiftLeft && node.a == loop.counter &&
      isIntConstant(optimizer, node.b)) {
    int64_t shift = signedConstant(optimizer, node.b);
    if (shift < 0 || shift > 30 || loop.step) return false;
    index.factor = makeIntConstant(optimizer, LirValueType::Int64, int64_t(1) << shift);
    return true;
  }
  if (node.kind == LirOpKind::Multiply && (node.a == loop.counter || node.b == loop.counter)) {
    index.factor = node.a == loop.counter ? node.b : node.a;
    return !loop.step && isSteady(loop, index.factor);
  }
  index.counter = {};
  index.divisor = divisorOfRemainder(optimizer, value);
  if (index.divisor && isSteady(loop, index.divisor)) return true;
  index.divisor = {};
  index.highest = highestValue(loop, value);
  return bool(index.highest);
}

/// The block behind a branch in the loop that gives its phi this value; none for other values.
Id<LirBlock> joinOf(const CheckedLoop& loop, Id<LirNode> value) {
  const LirOptimizer& optimizer = loop.optimizer;
  const LirNode& node = nodeAt(optimizer, value);
  if (node.kind != LirOpKind::Phi) return {};
  Id<LirBlock> source = lirBlocks(optimizer.module, node)[0];
  for (int next : optimizer.graph.successors[size_t(optimizer.blockPosition[source])]) {
    std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, loop.blockAt(next));
    if (next != loop.natural.header && std::ranges::find(phis, value) != phis.end()) {
      return loop.blockAt(next);
    }
  }
  return {};
}

/// Where the loop uses a value.
struct ValueUse {
  std::vector<SteadyBound> bounds{};  // that hold there
  Id<LirNode> kept{};                 // the phi that keeps the value for the next round
  int depth = 0;                      // in the computation of an index
};

bool readIndex(CheckedLoop& loop, Id<LirNode> value, const ValueUse& use, SteadyIndex& index);

/// Reads one of the values among which the loop chooses. The one that the last round has left adds
/// nothing to the others.
bool readChoice(CheckedLoop& loop, Id<LirNode> value, const ValueUse& use, SteadyIndex& index) {
  return value == use.kept || readIndex(loop, value, use, index.choices.emplace_back());
}

/// Reads a value that the loop keeps until it chooses another one.
bool readKept(CheckedLoop& loop, Id<LirNode> phi, int depth, SteadyIndex& index) {
  const LowIrModule& module = loop.optimizer.module;
  const LirNode& node = nodeAt(loop.optimizer, phi);
  if (node.kind != LirOpKind::Phi) return false;
  Id<LirNode> next = lirPhiValueFor(module, node, loop.blockAt(loop.latch));
  if (!next) return false;
  index = {};
  ValueUse use{.kept = phi, .depth = depth};
  return readChoice(loop, lirPhiValueFor(module, node, loop.blockAt(loop.entry)), use, index) &&
         readChoice(loop, next, use, index);
}

bool readChoices(CheckedLoop& loop, Id<LirNode> value, const ValueUse& use, SteadyIndex& index) {
  const LirOptimizer& optimizer = loop.optimizer;
  const LirNode node = nodeAt(optimizer, value);
  if (node.kind == LirOpKind::Select) {
    for (bool holds : {true, false}) {
      ValueUse choice = use;
      addBound(loop, node.a, holds, choice.bounds);
      if (!readChoice(loop, holds ? node.b : node.c, choice, index)) return false;
    }
  } else {
    Id<LirBlock> join = joinOf(loop, value);
    if (!join || lirBlocks(optimizer.module, node).size() > maximumChoices) return false;
    for (Id<LirBlock> from : lirBlocks(optimizer.module, node)) {
      ValueUse choice = use;
      addEdgeBound(loop, from, join, choice.bounds);
      addBoundsAt(loop, from, choice.bounds);
      Id<LirNode> chosen = lirPhiValueFor(optimizer.module, node, from);
      if (!readChoice(loop, chosen, choice, index)) return false;
    }
  }
  return !index.choices.empty();
}

/// Reads how the loop computes the value. False when nobody knows how large it becomes.
bool readIndex(CheckedLoop& loop, Id<LirNode> value, const ValueUse& use, SteadyIndex& index) {
  LirOptimizer& optimizer = loop.optimizer;
  if (isSteady(loop, value)) {
    index.steps.push_back({.value = value});
    return true;
  }
  if (use.depth == maximumIndexSteps) return false;
  const LirNode node = nodeAt(optimizer, value);
  const ValueUse operand{.bounds = use.bounds, .depth = use.depth + 1};
  if (node.kind == LirOpKind::Add) {
    bool isSecondSteady = isSteady(loop, node.b);
    if ((!isSecondSteady && !isSteady(loop, node.a)) ||
        !readIndex(loop, isSecondSteady ? node.a : node.b, operand, index)) {
      return false;
    }
    index.steps.push_back({.value = isSecondSteady ? node.b : node.a});
  } else if (node.kind == LirOpKind::Subtract && isSteady(loop, node.b)) {
    if (!readIndex(loop, node.a, operand, index)) return false;
    index.steps.push_back({.kind = IndexStep::Kind::Subtract, .value = node.b});
  } else if (isConstantQuotient(optimizer, value)) {
    if (!readIndex(loop, node.a, operand, index)) return false;
    index.steps.push_back({.kind = IndexStep::Kind::Divide, .value = value});
  } else if (node.kind == LirOpKind::Select || joinOf(loop, value)) {
    if (!readChoices(loop, value, {use.bounds, use.kept, operand.depth}, index)) return false;
  } else if (!readBase(loop, value, index) && !readKept(loop, value, operand.depth, index)) {
    return false;
  }
  for (const SteadyBound& bound : use.bounds) {
    if (bound.value == value) {
      index.steps.push_back({IndexStep::Kind::Compare, bound.code, bound.limit});
    }
  }
  return true;
}

/// Reads what the test compares. False when nobody knows how large it becomes.
bool readIndex(CheckedLoop& loop, LoopTest& test) {
  if (loop.falling) return test.value == loop.counter || test.value == loop.falling;
  ValueUse use;
  addBoundsAt(loop, test.block, use.bounds);
  return readIndex(loop, test.value, use, test.index);
}

// --- Ways out ---

/// Whether what runs there does the work of something faster.
bool isSlowPath(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return std::any_of(nodes.begin(), nodes.end(), [&optimizer](Id<LirNode> node) {
    return isCall(nodeAt(optimizer, node).kind) && nodeAt(optimizer, node).isSlowPath;
  });
}

/// Reads the test of an index in a list to which the loop pushes in each round. Both grow by 1.
bool readGrowingTest(CheckedLoop& loop, LoopTest& test) {
  auto growsWithCounter = [&loop](Id<LirNode> value, SteadyIndex& index) {
    return readIndex(loop, value, {}, index) && index.counter == loop.counter && isSum(index) &&
           !index.factor;
  };
  return test.code == LirCompareCode::UnsignedLess && !loop.step && !loop.falling &&
         growsWithCounter(test.value, test.index) &&
         growsWithCounter(test.length, test.growingLength);
}

/// Reads the branch as a test that the loop can do without. False when it is none.
bool readTest(CheckedLoop& loop, Id<LirBlock> outside, LoopTest& test) {
  const LirOptimizer& optimizer = loop.optimizer;
  if (isSteady(loop, test.condition)) return true;
  const LirNode& compare = nodeAt(optimizer, test.condition);
  if (!test.staysWhenTrue || compare.kind != LirOpKind::IntCompare ||
      nodeAt(optimizer, compare.a).type != LirValueType::Int64) {
    return false;
  }
  test.value = compare.a;
  test.length = compare.b;
  test.code = compareCode(compare);
  if (!isSteady(loop, test.length)) return readGrowingTest(loop, test);
  bool isSpace = test.code == LirCompareCode::SignedLess && isSlowPath(optimizer, outside);
  return (test.code == LirCompareCode::UnsignedLess || isSpace) && readIndex(loop, test);
}

/// A way out of the loop, through blocks that do nothing but merge values.
struct ExitWay {
  Id<LirBlock> from{};
  Id<LirBlock> to{};
  ValueMap values{};  // of the phis that it has passed
};

/// False when the next block does something.
bool advance(const LirOptimizer& optimizer, ExitWay& way) {
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, way.to);
  Id<LirNode> branch = terminatorOf(optimizer, way.to, LirOpKind::Branch);
  if (!branch || optimizer.module.blocks[way.to].nodes.size() != phis.size() + 1) return false;
  for (Id<LirNode> phi : phis) {
    Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), way.from);
    way.values.add(phi, mapped(way.values, value));
  }
  way.from = std::exchange(way.to, nodeAt(optimizer, branch).target);
  return true;
}

/// Whether both ways lead to the same place with the same values.
bool leadsToSameEnd(const LirOptimizer& optimizer, ExitWay way, const ExitWay& other) {
  constexpr int maximumSteps = 4;
  for (int step = 0; step <= maximumSteps; step++) {
    ExitWay second = other;
    for (int otherStep = 0; otherStep <= maximumSteps; otherStep++) {
      if (way.to == second.to) {
        std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, way.to);
        return std::all_of(phis.begin(), phis.end(), [&](Id<LirNode> phi) {
          const LirNode& node = nodeAt(optimizer, phi);
          return mapped(way.values, lirPhiValueFor(optimizer.module, node, way.from)) ==
                 mapped(second.values, lirPhiValueFor(optimizer.module, node, second.from));
        });
      }
      if (!advance(optimizer, second)) break;
    }
    if (!advance(optimizer, way)) return false;
  }
  return false;
}

/// Whether the branch leaves the loop when the next step would reach the limit, right before the
/// test at the end asks the same. Only a counter that overflows tells the two apart.
bool isRepeatedAtEnd(const CheckedLoop& loop, Id<LirBlock> outside, const LoopTest& test) {
  const LirOptimizer& optimizer = loop.optimizer;
  const LirNode& compare = nodeAt(optimizer, test.condition);
  if (!loop.step || loop.falling || test.staysWhenTrue || compare.kind != LirOpKind::IntCompare ||
      compareCode(compare) != LirCompareCode::UnsignedLessOrEqual) {
    return false;
  }
  bool isStep = compare.b == loop.step ||
                (isIntConstant(optimizer, compare.b) && isIntConstant(optimizer, loop.step) &&
                 signedConstant(optimizer, compare.b) == signedConstant(optimizer, loop.step));
  const LirNode& distance = nodeAt(optimizer, compare.a);
  Id<LirBlock> latch = loop.blockAt(loop.latch);
  const std::vector<Id<LirNode>>& last = optimizer.module.blocks[latch].nodes;
  return isStep && distance.kind == LirOpKind::Subtract && distance.a == loop.limit &&
         distance.b == loop.counter && test.inside == latch &&
         std::all_of(last.begin(), last.end() - 1,
                     [&](Id<LirNode> node) { return isNumberable(optimizer, node); }) &&
         leadsToSameEnd(optimizer, {test.block, outside}, {latch, loop.exit});
}

/// Sorts the ways out of the block but the one at the end of the loop. False when there are too
/// many.
bool sortExits(CheckedLoop& loop, int position) {
  const LirOptimizer& optimizer = loop.optimizer;
  for (int successor : optimizer.graph.successors[size_t(position)]) {
    Id<LirBlock> outside = loop.blockAt(successor);
    if (loop.contains(successor) || (position == loop.latch && outside == loop.exit)) {
      continue;
    }
    Id<LirBlock> block = loop.blockAt(position);
    Id<LirNode> choice = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
    if (!choice || loop.tests.size() == maximumTests ||
        loop.tests.size() + loop.otherConditions.size() == maximumExits) {
      return false;
    }
    const LirNode& branch = nodeAt(optimizer, choice);
    bool staysWhenTrue = branch.falseTarget == outside;
    LoopTest test{block, staysWhenTrue ? branch.target : branch.falseTarget, branch.a,
                  staysWhenTrue};
    test.isRepeated = isRepeatedAtEnd(loop, outside, test);
    if (test.isRepeated || readTest(loop, outside, test)) {
      loop.tests.push_back(std::move(test));
    } else {
      loop.otherConditions.push_back(branch.a);
    }
  }
  return true;
}

/// Whether the copy leaves out enough of its work. It always does when it then checks no index.
bool isWorthCopy(const CheckedLoop& loop) {
  constexpr size_t nodesForTest = 20;
  const LirOptimizer& optimizer = loop.optimizer;
  auto isIndexTest = [](const LoopTest& test) { return bool(test.value); };
  auto tests = size_t(std::count_if(loop.tests.begin(), loop.tests.end(), isIndexTest));
  bool isComplete =
      std::none_of(loop.otherConditions.begin(), loop.otherConditions.end(), [&](Id<LirNode> id) {
        const LirNode& test = nodeAt(optimizer, id);
        return test.kind == LirOpKind::IntCompare &&
               compareCode(test) == LirCompareCode::UnsignedLess;
      });
  size_t nodes = 0;
  for (int block : loop.natural.blocks)
    nodes += optimizer.module.blocks[loop.blockAt(block)].nodes.size();
  return tests > 0 && (isComplete || nodes <= nodesForTest * tests);
}

/// False when the loop checks no index that it need not.
bool findTests(CheckedLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  for (int position : loop.natural.blocks) {
    for (Id<LirNode> id : nodesOf(optimizer, loop.blockAt(position))) {
      if (isWriter(optimizer, id)) loop.writers.push_back(id);
    }
  }
  if (loop.writers.size() > maximumWriters) return false;
  for (int position : loop.natural.blocks) {
    // As long as nothing but these tests can end the first round, what it always loads can be
    // loaded before.
    if (loop.otherConditions.empty() && loop.tree.dominates(position, loop.latch)) {
      noteSteadyLoads(loop, position);
    }
    if (!sortExits(loop, position)) return false;
  }
  return isWorthCopy(loop);
}

// --- The tests before the loop ---

struct TestWriter : PathWriter {
  CheckedLoop& loop;
  ValueMap early{};  // copies of what the loop computes in the same way in each round

  /// A steady value.
  Id<LirNode> before(Id<LirNode> value) {
    bool isNew = value.index >= optimizer.mark.size();
    if (isNew || !loop.holds(value)) return value;
    if (const Id<LirNode>* known = early.find(value)) return *known;
    Id<LirNode> copy = copyNode(optimizer, value);
    std::vector<Id<LirNode>> operands;
    for (Id<LirNode> operand : lirUsedValues(optimizer.module, nodeAt(optimizer, value))) {
      operands.push_back(operand);
    }
    for (Id<LirNode> operand : operands) before(operand);
    mapOperands(optimizer, copy, early);
    nodes->push_back(copy);
    early.add(value, copy);
    return copy;
  }
  /// Whichever of the two lies on that side of the other.
  Id<LirNode> nearer(LirCompareCode side, Id<LirNode> a, Id<LirNode> b) {
    return select(side, a, b, a, b);
  }
};

/// What a number never leaves.
struct NumberRange {
  Id<LirNode> first{};
  Id<LirNode> last{};
  bool isOrdered = false;  // as numbers with a sign. Otherwise it may go through the largest one
};

void orderRange(TestWriter& writer, NumberRange& range) {
  if (range.isOrdered) return;
  writer.require(LirCompareCode::SignedLessOrEqual, range.first, range.last);
  range.isOrdered = true;
}

/// The part of an ordered range that compares with the limit like this.
NumberRange restrictRange(TestWriter& writer, const NumberRange& range, LirCompareCode code,
                          Id<LirNode> limit) {
  using enum LirCompareCode;
  auto next = [&](Id<LirNode> value, int64_t step) {
    return writer.compute(LirOpKind::Add, value, writer.number(step));
  };
  // Both ends move, so that what is left of a range that lies elsewhere still is one.
  auto restrictTo = [&](LirCompareCode side, Id<LirNode> end) {
    return NumberRange{writer.nearer(side, range.first, end), writer.nearer(side, range.last, end),
                       true};
  };
  switch (code) {
    case Equal: return {limit, limit, true};
    case NotEqual:
      return {writer.select(Equal, range.first, limit, next(limit, 1), range.first),
              writer.select(Equal, range.last, limit, next(limit, -1), range.last)};
    case SignedLess: return restrictTo(SignedLess, next(limit, -1));
    case SignedLessOrEqual: return restrictTo(SignedLess, limit);
    case SignedGreater: return restrictTo(SignedGreater, next(limit, 1));
    case SignedGreaterOrEqual: return restrictTo(SignedGreater, limit);
    default: return range;
  }
}

/// The first value of each index that has a factor, by the test.
using FirstValues = std::vector<Id<LirNode>>;

/// What the numbers have in common that all indexes are computed from.
struct CounterRange {
  Id<LirNode> last{};
  Id<LirNode> rounds{};  // behind the first; none unless another counter needs it
};

CounterRange writeCounterRange(TestWriter& writer) {
  const CheckedLoop& loop = writer.loop;
  auto any = [&loop](auto has) {
    return std::ranges::any_of(
        loop.tests, [&has](const LoopTest& test) { return anyCounter(test.index, has); });
  };
  if (loop.step) {
    // The counter cannot pass the limit and come back from below.
    writer.require(LirCompareCode::UnsignedLess, loop.step, writer.number(largestStep));
    writer.require(LirCompareCode::SignedLess, loop.limit, writer.number(largestStep));
  }
  if (any([](const SteadyIndex& index) { return bool(index.factor); })) {
    writer.require(LirCompareCode::SignedGreaterOrEqual, loop.start, writer.number(0));
    writer.require(LirCompareCode::SignedLess, loop.limit, writer.number(smallNumber));
  }
  CounterRange range{writer.compute(LirOpKind::Add, loop.limit, writer.number(-1))};
  if (any([](const SteadyIndex& index) { return index.growth > 0; })) {
    range.rounds = writer.compute(LirOpKind::Subtract, range.last, loop.start);
    if (loop.step)
      range.rounds = writer.compute(LirOpKind::UnsignedDivide, range.rounds, loop.step);
    writer.require(LirCompareCode::UnsignedLess, range.rounds, writer.number(smallNumber));
  }
  return range;
}

NumberRange writeRange(TestWriter& writer, const SteadyIndex& index, const CounterRange& counter);

/// Where the index begins before its steps.
NumberRange writeBaseRange(TestWriter& writer, const SteadyIndex& index,
                           const CounterRange& counter) {
  const CheckedLoop& loop = writer.loop;
  Id<LirNode> zero = writer.number(0);
  if (!index.choices.empty()) {
    NumberRange all;
    for (const SteadyIndex& choice : index.choices) {
      NumberRange range = writeRange(writer, choice, counter);
      orderRange(writer, range);
      if (all.first) {
        range.first = writer.nearer(LirCompareCode::SignedLess, all.first, range.first);
        range.last = writer.nearer(LirCompareCode::SignedGreater, all.last, range.last);
      }
      all = range;
    }
    return all;
  }
  if (index.highest) return {zero, writer.before(index.highest)};
  if (index.divisor) {
    Id<LirNode> divisor = writer.before(index.divisor);
    writer.require(LirCompareCode::SignedGreater, divisor, zero);
    return {zero, writer.compute(LirOpKind::Add, divisor, writer.number(-1)), true};
  }
  if (!index.counter) return {zero, zero, true};
  if (index.factor) {
    Id<LirNode> factor = writer.before(index.factor);
    writer.require(LirCompareCode::UnsignedLess, factor, writer.number(smallNumber));
    return {writer.compute(LirOpKind::Multiply, loop.start, factor),
            writer.compute(LirOpKind::Multiply, counter.last, factor), true};
  }
  if (index.growth == 0) return {loop.start, counter.last, true};
  const LirNode& phi = nodeAt(loop.optimizer, index.counter);
  Id<LirNode> first = lirPhiValueFor(loop.optimizer.module, phi, loop.blockAt(loop.entry));
  Id<LirNode> way =
      writer.compute(LirOpKind::Multiply, counter.rounds, writer.number(index.growth));
  return {first, writer.compute(LirOpKind::Add, first, way)};
}

NumberRange writeRange(TestWriter& writer, const SteadyIndex& index, const CounterRange& counter) {
  NumberRange range = writeBaseRange(writer, index, counter);
  for (const IndexStep& step : index.steps) {
    Id<LirNode> value = step.value;
    switch (step.kind) {
      case IndexStep::Kind::Add:
      case IndexStep::Kind::Subtract: {
        value = writer.before(value);
        LirOpKind kind = step.kind == IndexStep::Kind::Add ? LirOpKind::Add : LirOpKind::Subtract;
        bool isOne = range.first == range.last;
        range.first = writer.compute(kind, range.first, value);
        range.last = isOne ? range.first : writer.compute(kind, range.last, value);
        range.isOrdered = isOne;
        break;
      }
      case IndexStep::Kind::Divide: {
        orderRange(writer, range);
        const LirNode quotient = nodeAt(writer.loop.optimizer, value);
        Id<LirNode> divisor = writer.before(quotient.b);
        range.first = writer.compute(quotient.kind, range.first, divisor);
        range.last = writer.compute(quotient.kind, range.last, divisor);
        break;
      }
      case IndexStep::Kind::Compare:
        orderRange(writer, range);
        range = restrictRange(writer, range, step.code, writer.before(value));
        break;
    }
  }
  return range;
}

/// An index that is always as far from one that an earlier test keeps below the same length. One
/// test in front of the loop is enough for both.
struct Neighbour {
  size_t test = SIZE_MAX;  // none
  int64_t distance = 0;

  explicit operator bool() const { return test != SIZE_MAX; }
};

Neighbour findNeighbour(const CheckedLoop& loop, size_t position) {
  const LirOptimizer& optimizer = loop.optimizer;
  const LoopTest& test = loop.tests[position];
  auto isPlain = [&](const LoopTest& one) {
    return one.value && one.code == LirCompareCode::UnsignedLess && !one.growingLength.counter;
  };
  if (loop.falling || !isPlain(test) || !isSum(test.index)) return {};
  auto [value, offset] = splitSum(optimizer, test.value);
  int block = optimizer.blockPosition[test.block];
  for (size_t i = 0; i < position; i++) {
    const LoopTest& other = loop.tests[i];
    if (!isPlain(other) || other.length != test.length ||
        !loop.tree.dominates(optimizer.blockPosition[other.block], block)) {
      continue;
    }
    auto [otherValue, otherOffset] = splitSum(optimizer, other.value);
    if (otherValue != value) continue;
    int64_t distance = subtractWrapping(offset, otherOffset);
    if (std::max(distance, -distance) < smallNumber) return {i, distance};
  }
  return {};
}

std::vector<Neighbour> findNeighbours(const CheckedLoop& loop) {
  std::vector<Neighbour> neighbours;
  for (size_t i = 0; i < loop.tests.size(); i++) {
    neighbours.push_back(findNeighbour(loop, i));
    // The first one has a test of its own.
    Neighbour& found = neighbours.back();
    if (!found || !neighbours[found.test]) continue;
    found.distance += neighbours[found.test].distance;
    found.test = neighbours[found.test].test;
  }
  return neighbours;
}

/// Whether the index surely takes fewer than `largestStep` values.
bool isShort(const CheckedLoop& loop, const SteadyIndex& index) {
  bool isPositive =
      isIntConstant(loop.optimizer, loop.start) && signedConstant(loop.optimizer, loop.start) >= 0;
  return index.factor || index.growth > 0 || (index.counter && isPositive);
}

/// Also tests the neighbours of the index, which lie up to these distances from it. Gives its first
/// value.
Id<LirNode> writeIndexTest(TestWriter& writer, const LoopTest& test, const CounterRange& counter,
                           int64_t lowest, int64_t highest) {
  Id<LirNode> length = test.growingLength.counter
                           ? writeRange(writer, test.growingLength, counter).last
                           : writer.before(test.length);
  NumberRange range = writeRange(writer, test.index, counter);
  Id<LirNode> first = range.first;
  if (lowest != highest && !isShort(writer.loop, test.index)) {
    writer.require(LirCompareCode::UnsignedLess,
                   writer.compute(LirOpKind::Subtract, range.last, first),
                   writer.number(largestStep));
  }
  if (lowest < 0) range.first = writer.compute(LirOpKind::Add, first, writer.number(lowest));
  if (highest > 0) range.last = writer.compute(LirOpKind::Add, range.last, writer.number(highest));
  // From the first to the last the index takes less than 2^64 steps, so it passes every length that
  // it exceeds.
  writer.require(test.code, range.last, length);
  bool hasSign = test.code == LirCompareCode::SignedLess;
  writer.require(hasSign ? LirCompareCode::SignedLessOrEqual : LirCompareCode::UnsignedLessOrEqual,
                 range.first, range.last);
  return first;
}

FirstValues writeTests(TestWriter& writer, const std::vector<Neighbour>& neighbours) {
  const CheckedLoop& loop = writer.loop;
  writer.require(LirCompareCode::SignedLess, loop.start, loop.limit);
  if (loop.falling) {  // both counters stay between their first values
    writer.require(LirCompareCode::SignedGreaterOrEqual, loop.start, writer.number(0));
  }
  CounterRange range = loop.falling ? CounterRange{} : writeCounterRange(writer);
  FirstValues firstValues(loop.tests.size());
  for (size_t i = 0; i < loop.tests.size(); i++) {
    const LoopTest& test = loop.tests[i];
    if (test.isRepeated) continue;
    if (!test.value) {
      writer.require(writer.before(test.condition), test.staysWhenTrue);
    } else if (loop.falling) {
      writer.require(test.code, loop.limit, writer.before(test.length));
    } else if (!neighbours[i]) {
      int64_t lowest = 0;
      int64_t highest = 0;
      for (const Neighbour& neighbour : neighbours) {
        if (neighbour.test != i) continue;
        lowest = std::min(lowest, neighbour.distance);
        highest = std::max(highest, neighbour.distance);
      }
      Id<LirNode> first = writeIndexTest(writer, test, range, lowest, highest);
      if (test.index.factor && isSum(test.index)) firstValues[i] = first;
    }
  }
  return firstValues;
}

// --- The loop without tests ---

/// Takes the tests out of the copy, and the products out of its indexes.
void simplifyCopy(TestWriter& writer, const BlockCopies& copies, Id<LirBlock> before,
                  const FirstValues& firstValues, const std::vector<Neighbour>& neighbours) {
  const CheckedLoop& loop = writer.loop;
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirBlock> header = *copies.blocks.find(loop.header);
  Id<LirBlock> latch = *copies.blocks.find(loop.blockAt(loop.latch));
  for (size_t i = 0; i < loop.tests.size(); i++) {
    const LoopTest& test = loop.tests[i];
    nodesOf(optimizer, *copies.blocks.find(test.block)).back() =
        newBranch(optimizer, *copies.blocks.find(test.inside));
    Id<LirNode> index = test.value ? *copies.values.find(test.value) : Id<LirNode>{};
    const Neighbour& neighbour = neighbours[i];
    if (neighbour && firstValues[neighbour.test] && neighbour.distance != 0) {
      Id<LirNode> distance = makeIntConstant(optimizer, LirValueType::Int64, neighbour.distance);
      LirNode& sum = nodeAt(optimizer, index);
      sum = {.kind = LirOpKind::Add, .type = LirValueType::Int64, .b = distance};
      sum.a = *copies.values.find(loop.tests[neighbour.test].value);
      continue;
    }
    if (!firstValues[i] || optimizer.replacement[index]) continue;
    Id<LirNode> phi = lirAppendNode(optimizer.module, LirOpKind::Phi, LirValueType::Int64);
    Id<LirNode> next = lirAppendNode(optimizer.module, LirOpKind::Add, LirValueType::Int64, phi,
                                     writer.before(test.index.factor));
    setPhiIncoming(optimizer, phi, {before, latch}, {firstValues[i], next});
    insertPhi(optimizer, header, phi);
    insertBeforeTerminator(optimizer, latch, std::vector{next});
    growNodeTables(optimizer);
    optimizer.replacement[index] = phi;
  }
}

/// Returns the header of the copy.
Id<LirBlock> splitLoop(CheckedLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirBlock> entry = loop.blockAt(loop.entry);
  Id<LirBlock> beforeSlow = newForwardingBlock(optimizer, loop.header);
  TestWriter writer{{{optimizer}, beforeSlow}, loop};
  Id<LirNode> choice = terminatorOf(optimizer, entry, LirOpKind::ConditionalBranch);
  if (choice) {
    writer.begin(newBlock(optimizer, {}));
  } else {
    writer.enter(entry);
    writer.nodes->pop_back();
  }
  std::vector<Neighbour> neighbours = findNeighbours(loop);
  FirstValues firstValues = writeTests(writer, neighbours);
  if (choice) replaceTarget(optimizer, choice, loop.header, writer.added[0]);
  replacePhiBlocks(optimizer, loop.header, entry, beforeSlow);

  std::vector<Id<LirBlock>> originals = blocksOf(optimizer, loop.natural);
  BlockCopies copies = copyBlocks(optimizer, originals);
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, *copies.blocks.find(loop.header))) {
    replacePhiBlock(optimizer, phi, beforeSlow, writer.block);
  }
  for (Id<LirBlock> block : originals)
    nodeAt(optimizer, nodesOf(optimizer, block).back()).isSlowPath = true;
  simplifyCopy(writer, copies, writer.block, firstValues, neighbours);
  writer.nodes->push_back(newBranch(optimizer, *copies.blocks.find(loop.header)));

  writer.added.push_back(beforeSlow);
  addBlocks(optimizer, writer.added);
  mergeBehindCopies(optimizer, copies);
  placeNewConstants(optimizer);
  applyReplacements(optimizer);
  return *copies.blocks.find(loop.header);
}

}  // namespace

bool checkRangesBeforeLoops(LirOptimizer& optimizer) {
  Set<Id<LirBlock>> copies;  // headers
  return changeInnermostLoops(
      optimizer, maximumLoops, [&](const FunctionLoops& all, int innermost) {
        const NaturalLoop& natural = all.loops[size_t(innermost)];
        if (natural.blocks.size() > maximumBlocks) return false;
        CheckedLoop loop{.optimizer = optimizer, .natural = natural, .tree = all.tree};
        if (copies.contains(loop.blockAt(natural.header))) return false;
        if (!findEntry(loop) || !findCounter(loop) || !findTests(loop)) return false;
        copies.add(splitLoop(loop));
        return true;
      });
}

}  // namespace rung
