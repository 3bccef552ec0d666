#include <algorithm>
#include <optional>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumBlocks = 24;
constexpr size_t maximumExits = 16;
constexpr size_t maximumChecks = 12;
constexpr int maximumAddends = 6;
constexpr int maximumLoops = 32;  // in a function: each of them reads it once
/// Factors and counters below this cannot overflow when they are multiplied.
constexpr int64_t smallNumber = int64_t(1) << 31;
/// Sums of two numbers below this cannot overflow.
constexpr int64_t largestStep = int64_t(1) << 62;

/// An index that grows in step with the counter of the loop: counter * factor + the addends.
struct SteadyIndex {
  Id<LirNode> factor{};  // none: 1
  std::vector<Id<LirNode>> addends{};
  int counters = 0;
};

/// A branch that leaves the loop for a failure unless an index is below a length.
struct IndexCheck {
  Id<LirBlock> block{};
  Id<LirBlock> passed{};
  Id<LirNode> value{};
  SteadyIndex index{};
  Id<LirNode> length{};
};

/// A branch out of the loop with the same answer in each round.
struct SteadyTest {
  Id<LirBlock> block{};
  Id<LirBlock> inside{};
  Id<LirNode> condition{};
  bool staysWhenTrue = false;
};

/// Another way out of the loop.
struct SideExit {
  Id<LirBlock> block{};
  Id<LirBlock> target{};
};

/// A loop that counts up in equal steps and leaves at the limit at the latest. The limit may itself
/// come down by 1 in each round.
struct CheckedLoop {
  LirOptimizer& optimizer;
  std::vector<int> blocks{};
  std::vector<uint8_t> contains{};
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
  std::vector<IndexCheck> checks{};
  std::vector<SteadyTest> steadyTests{};
  std::vector<SideExit> sideExits{};

  Id<LirBlock> blockAt(int position) const { return optimizer.graph.blocks[size_t(position)]; }
  bool holds(Id<LirNode> value) const { return optimizer.mark[value] == optimizer.lastMark; }
};

/// Marks the nodes of the loop and finds the one block before it. False when there are more.
bool findEntry(CheckedLoop& loop, const NaturalLoop& found) {
  LirOptimizer& optimizer = loop.optimizer;
  const BlockGraph& graph = optimizer.graph;
  loop.blocks = found.blocks;
  loop.contains.assign(graph.blocks.size(), 0);
  optimizer.lastMark++;
  for (int block : found.blocks) {
    loop.contains[size_t(block)] = 1;
    for (Id<LirNode> node : nodesOf(optimizer, loop.blockAt(block))) {
      optimizer.mark[node] = optimizer.lastMark;
    }
  }
  const std::vector<int>& before = graph.predecessors[size_t(found.header)];
  if (before.size() != 2) return false;
  bool isFirstLatch = loop.contains[size_t(before[0])] != 0;
  loop.latch = before[isFirstLatch ? 0 : 1];
  loop.entry = before[isFirstLatch ? 1 : 0];
  loop.header = loop.blockAt(found.header);
  Id<LirBlock> entry = loop.blockAt(loop.entry);
  return loop.contains[size_t(loop.latch)] && !loop.contains[size_t(loop.entry)] &&
         (terminatorOf(optimizer, entry, LirOpKind::Branch) ||
          terminatorOf(optimizer, entry, LirOpKind::ConditionalBranch));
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
      branch.target != loop.header ||
      loop.contains[size_t(optimizer.blockPosition[branch.falseTarget])]) {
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

/// False when the value is no steady index.
bool readIndex(const CheckedLoop& loop, Id<LirNode> value, SteadyIndex& index) {
  LirNode node = nodeAt(loop.optimizer, value);
  if (value == loop.counter) return ++index.counters == 1;
  if (!loop.holds(value)) {
    index.addends.push_back(value);
    return int(index.addends.size()) <= maximumAddends;
  }
  if (node.kind == LirOpKind::Add) {
    return readIndex(loop, node.a, index) && readIndex(loop, node.b, index);
  }
  if (index.counters > 0) return false;
  if (node.kind == LirOpKind::ShiftLeft && node.a == loop.counter &&
      isIntConstant(loop.optimizer, node.b)) {
    int64_t shift = signedConstant(loop.optimizer, node.b);
    if (shift < 0 || shift > 30) return false;
    index.factor = makeIntConstant(loop.optimizer, LirValueType::Int64, int64_t(1) << shift);
    return ++index.counters == 1;
  }
  if (node.kind != LirOpKind::Multiply) return false;
  bool isFirst = node.a == loop.counter;
  index.factor = isFirst ? node.b : node.a;
  index.counters++;
  return (isFirst || node.b == loop.counter) && !loop.holds(index.factor);
}

/// Sorts the ways out but the one at the end. False when there is no check.
bool findChecks(CheckedLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  for (int position : loop.blocks) {
    for (int successor : optimizer.graph.successors[size_t(position)]) {
      if (loop.contains[size_t(successor)] ||
          (position == loop.latch && loop.blockAt(successor) == loop.exit)) {
        continue;
      }
      Id<LirBlock> block = loop.blockAt(position);
      Id<LirNode> choice = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
      size_t exits = loop.checks.size() + loop.steadyTests.size() + loop.sideExits.size();
      if (!choice || exits == maximumExits || loop.checks.size() == maximumChecks) return false;
      const LirNode& branch = nodeAt(optimizer, choice);
      if (!loop.holds(branch.a)) {
        bool staysWhenTrue = branch.falseTarget == loop.blockAt(successor);
        loop.steadyTests.push_back(
            {block, staysWhenTrue ? branch.target : branch.falseTarget, branch.a, staysWhenTrue});
        continue;
      }
      const LirNode& test = nodeAt(optimizer, branch.a);
      if (branch.falseTarget != loop.blockAt(successor) || test.kind != LirOpKind::IntCompare ||
          compareCode(test) != LirCompareCode::UnsignedLess || loop.holds(test.b) ||
          nodeAt(optimizer, test.a).type != LirValueType::Int64) {
        loop.sideExits.push_back({block, loop.blockAt(successor)});
        continue;
      }
      IndexCheck check{.block = block, .passed = branch.target, .value = test.a, .length = test.b};
      if (loop.falling) {
        if (test.a != loop.counter && test.a != loop.falling) return false;
        loop.checks.push_back(std::move(check));
        continue;
      }
      if (!readIndex(loop, test.a, check.index) || check.index.counters != 1) return false;
      if (loop.step && check.index.factor) return false;
      loop.checks.push_back(std::move(check));
    }
  }
  return !loop.checks.empty();
}

/// A use of a value of the loop behind it. Phis use theirs at the end of another block.
struct LaterUse {
  Id<LirNode> node{};
  int operand = -1;  // of a phi
};

/// What is used behind the exit. Nothing when a use could also come from another way out.
std::optional<std::vector<LaterUse>> findLaterUses(CheckedLoop& loop, const DominatorTree& tree) {
  LirOptimizer& optimizer = loop.optimizer;
  const BlockGraph& graph = optimizer.graph;
  int exit = optimizer.blockPosition[loop.exit];
  std::vector<uint8_t> isBehind(graph.blocks.size());
  std::vector<int> work{exit};
  for (const SideExit& side : loop.sideExits) {
    work.push_back(optimizer.blockPosition[side.target]);
  }
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    if (std::exchange(isBehind[size_t(block)], 1)) continue;
    for (int successor : graph.successors[size_t(block)]) work.push_back(successor);
  }
  std::vector<LaterUse> uses;
  bool isClear = true;
  auto note = [&](int block, LaterUse use) {
    if (loop.contains[size_t(block)]) return;  // to a phi at the exit, or in the loop
    if (tree.dominates(exit, block)) {
      uses.push_back(use);
    } else {
      isClear &= !isBehind[size_t(block)];
    }
  };
  for (int block = 0; block < graph.size(); block++) {
    if (loop.contains[size_t(block)]) continue;
    for (Id<LirNode> id : nodesOf(optimizer, loop.blockAt(block))) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Phi) {
        std::span<const Id<LirNode>> values = lirOperands(optimizer.module, node);
        for (size_t i = 0; i < values.size(); i++) {
          int source = optimizer.blockPosition[lirBlocks(optimizer.module, node)[i]];
          if (loop.holds(values[i])) note(source, {id, int(i)});
        }
        continue;
      }
      bool usesLoop = false;
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) usesLoop |= loop.holds(value);
      if (usesLoop) note(block, {id});
    }
  }
  bool hasOtherWay = graph.predecessors[size_t(exit)].size() > 1;
  if (!isClear || (hasOtherWay && !uses.empty())) return {};
  return uses;
}

/// Writes the tests before the loop.
struct TestWriter {
  CheckedLoop& loop;
  Id<LirBlock> slow{};
  Id<LirBlock> block{};
  std::vector<Id<LirBlock>> added{};
  std::vector<Id<LirNode>> nodes{};

  Id<LirNode> write(LirOpKind kind, Id<LirNode> a, Id<LirNode> b,
                    LirValueType type = LirValueType::Int64) {
    nodes.push_back(lirAppendNode(loop.optimizer.module, kind, type, a, b));
    return nodes.back();
  }
  Id<LirNode> number(int64_t value) {
    return makeIntConstant(loop.optimizer, LirValueType::Int64, value);
  }
  /// The loop keeps its checks unless this holds.
  void require(LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
    LirOptimizer& optimizer = loop.optimizer;
    Id<LirNode> test = write(LirOpKind::IntCompare, a, b, LirValueType::Int8);
    nodeAt(optimizer, test).code = int32_t(code);
    require(test, true);
  }
  void require(Id<LirNode> condition, bool expected) {
    LirOptimizer& optimizer = loop.optimizer;
    Id<LirBlock> next = newBlock(optimizer, {});
    Id<LirNode> choice =
        write(LirOpKind::ConditionalBranch, condition, Id<LirNode>{}, LirValueType::None);
    nodeAt(optimizer, choice).target = expected ? next : slow;
    nodeAt(optimizer, choice).falseTarget = expected ? slow : next;
    finishBlock();
    block = next;
    added.push_back(next);
  }
  void finishBlock() {
    std::vector<Id<LirNode>>& old = nodesOf(loop.optimizer, block);
    old.insert(old.end(), nodes.begin(), nodes.end());
    nodes.clear();
  }
  /// The index when the counter has this value.
  Id<LirNode> indexAt(const SteadyIndex& index, Id<LirNode> counter) {
    Id<LirNode> value = index.factor ? write(LirOpKind::Multiply, counter, index.factor) : counter;
    for (Id<LirNode> addend : index.addends) value = write(LirOpKind::Add, value, addend);
    return value;
  }
};

/// The first value of each index that has a factor, by the check.
using FirstValues = std::vector<Id<LirNode>>;

FirstValues writeTests(TestWriter& writer) {
  const CheckedLoop& loop = writer.loop;
  writer.require(LirCompareCode::SignedLess, loop.start, loop.limit);
  for (const SteadyTest& test : loop.steadyTests) {
    writer.require(test.condition, test.staysWhenTrue);
  }
  if (loop.falling) {
    // Both counters stay between their first values.
    writer.require(LirCompareCode::SignedGreaterOrEqual, loop.start, writer.number(0));
    for (const IndexCheck& check : loop.checks) {
      writer.require(LirCompareCode::UnsignedLess, loop.limit, check.length);
    }
    return FirstValues(loop.checks.size());
  }
  if (loop.step) {
    // The counter cannot pass the limit and come back from below.
    writer.require(LirCompareCode::UnsignedLess, loop.step, writer.number(largestStep));
    writer.require(LirCompareCode::SignedLess, loop.limit, writer.number(largestStep));
  }
  bool hasFactors = std::any_of(loop.checks.begin(), loop.checks.end(),
                                [](const IndexCheck& check) { return bool(check.index.factor); });
  if (hasFactors) {
    writer.require(LirCompareCode::SignedGreaterOrEqual, loop.start, writer.number(0));
    writer.require(LirCompareCode::SignedLess, loop.limit, writer.number(smallNumber));
  }
  Id<LirNode> last = writer.write(LirOpKind::Add, loop.limit, writer.number(-1));
  FirstValues firstValues;
  for (const IndexCheck& check : loop.checks) {
    if (check.index.factor) {
      writer.require(LirCompareCode::UnsignedLess, check.index.factor, writer.number(smallNumber));
    }
    // The index grows by less than 2^62 on its way, so it passes every length that it exceeds.
    Id<LirNode> lastIndex = writer.indexAt(check.index, last);
    writer.require(LirCompareCode::UnsignedLess, lastIndex, check.length);
    Id<LirNode> firstIndex = writer.indexAt(check.index, loop.start);
    writer.require(LirCompareCode::UnsignedLessOrEqual, firstIndex, lastIndex);
    firstValues.push_back(check.index.factor ? firstIndex : Id<LirNode>{});
  }
  return firstValues;
}

/// Takes the checks out of the copy, and the products out of its indexes.
void simplifyCopy(CheckedLoop& loop, const BlockCopies& copy, Id<LirBlock> before,
                  const FirstValues& firstValues) {
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirBlock> header = *copy.blocks.find(loop.header);
  Id<LirBlock> latch = *copy.blocks.find(loop.blockAt(loop.latch));
  for (const SteadyTest& test : loop.steadyTests) {
    nodesOf(optimizer, *copy.blocks.find(test.block)).back() =
        newBranch(optimizer, *copy.blocks.find(test.inside));
  }
  for (size_t i = 0; i < loop.checks.size(); i++) {
    const IndexCheck& check = loop.checks[i];
    nodesOf(optimizer, *copy.blocks.find(check.block)).back() =
        newBranch(optimizer, *copy.blocks.find(check.passed));
    Id<LirNode> index = *copy.values.find(check.value);
    if (!firstValues[i] || optimizer.replacement[index]) continue;
    Id<LirNode> phi = lirAppendNode(optimizer.module, LirOpKind::Phi, LirValueType::Int64);
    Id<LirNode> next = lirAppendNode(optimizer.module, LirOpKind::Add, LirValueType::Int64, phi,
                                     check.index.factor);
    setPhiIncoming(optimizer, phi, {before, latch}, {firstValues[i], next});
    std::vector<Id<LirNode>>& first = nodesOf(optimizer, header);
    first.insert(first.begin(), phi);
    insertBeforeTerminator(optimizer, latch, std::vector{next});
    growNodeTables(optimizer);
    optimizer.replacement[index] = phi;
  }
}

/// Behind the loop the values of whichever copy ran count.
void mergeBehind(CheckedLoop& loop, const BlockCopies& copy, const std::vector<LaterUse>& uses) {
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirBlock> latch = loop.blockAt(loop.latch);
  Id<LirBlock> copiedLatch = *copy.blocks.find(latch);
  ValueMap merged;
  std::vector<Id<LirNode>> added;
  auto merge = [&](Id<LirNode> value) {
    const Id<LirNode>* copied = value ? copy.values.find(value) : nullptr;
    if (copied == nullptr) return value;
    if (const Id<LirNode>* known = merged.find(value)) return *known;
    Id<LirNode> phi =
        lirAppendNode(optimizer.module, LirOpKind::Phi, nodeAt(optimizer, value).type);
    setPhiIncoming(optimizer, phi, {latch, copiedLatch}, {value, *copied});
    merged.add(value, phi);
    added.push_back(phi);
    return phi;
  };
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, loop.exit)) {
    Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), latch);
    addPhiIncoming(optimizer, phi, copiedLatch, mapped(copy.values, value));
  }
  for (auto [block, target] : loop.sideExits) {
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, target)) {
      Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), block);
      addPhiIncoming(optimizer, phi, *copy.blocks.find(block), mapped(copy.values, value));
    }
  }
  for (LaterUse use : uses) {
    if (use.operand >= 0) {
      Id<LirNode> value =
          merge(lirOperands(optimizer.module, nodeAt(optimizer, use.node))[size_t(use.operand)]);
      lirOperands(optimizer.module, nodeAt(optimizer, use.node))[size_t(use.operand)] = value;
    } else {
      for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, use.node))) {
        merge(value);
      }
      mapOperands(optimizer, use.node, merged);
    }
  }
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, loop.exit);
  nodes.insert(nodes.begin(), added.begin(), added.end());
}

void splitLoop(CheckedLoop& loop, const std::vector<LaterUse>& uses) {
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirBlock> entry = loop.blockAt(loop.entry);
  Id<LirBlock> beforeSlow = newForwardingBlock(optimizer, loop.header);
  replacePhiBlocks(optimizer, loop.header, entry, beforeSlow);
  TestWriter writer{.loop = loop, .slow = beforeSlow, .block = entry};
  if (Id<LirNode> choice = terminatorOf(optimizer, entry, LirOpKind::ConditionalBranch)) {
    writer.block = newBlock(optimizer, {});
    writer.added.push_back(writer.block);
    replaceTarget(optimizer, choice, loop.header, writer.block);
  } else {
    nodesOf(optimizer, entry).pop_back();
  }
  FirstValues firstValues = writeTests(writer);
  Id<LirBlock> beforeFast = writer.block;

  std::vector<Id<LirBlock>> loopBlocks;
  for (int position : loop.blocks) loopBlocks.push_back(loop.blockAt(position));
  BlockCopies known;
  known.blocks.add(beforeSlow, beforeFast);
  BlockCopies copy = copyBlocks(optimizer, loopBlocks, std::move(known));
  writer.nodes.push_back(newBranch(optimizer, *copy.blocks.find(loop.header)));
  writer.finishBlock();
  growNodeTables(optimizer);
  for (int position : loop.blocks) {
    nodeAt(optimizer, nodesOf(optimizer, loop.blockAt(position)).back()).isSlowPath = true;
  }
  mergeBehind(loop, copy, uses);
  simplifyCopy(loop, copy, beforeFast, firstValues);

  std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
  blocks.insert(blocks.end(), writer.added.begin(), writer.added.end());
  for (Id<LirBlock> block : loopBlocks) blocks.push_back(*copy.blocks.find(block));
  blocks.push_back(beforeSlow);
  setBlocks(optimizer, std::move(blocks));
  placeNewConstants(optimizer);
  applyReplacements(optimizer);
}

}  // namespace

bool checkRangesBeforeLoops(LirOptimizer& optimizer) {
  Set<Id<LirBlock>> seen;  // headers
  bool changed = false;
  for (int rounds = 0; rounds < maximumLoops; rounds++) {
    buildBlockGraph(optimizer);
    DominatorTree tree = computeDominators(optimizer);
    std::vector<NaturalLoop> loops = findLoops(optimizer, tree);
    std::vector<uint8_t> isHeader(optimizer.graph.blocks.size());
    for (const NaturalLoop& loop : loops) isHeader[size_t(loop.header)] = 1;
    bool found = false;
    for (const NaturalLoop& natural : loops) {
      bool isInnermost =
          std::none_of(natural.blocks.begin() + 1, natural.blocks.end(),
                       [&isHeader](int block) { return isHeader[size_t(block)] != 0; });
      if (!seen.add(optimizer.graph.blocks[size_t(natural.header)]) || !isInnermost ||
          natural.blocks.size() > maximumBlocks) {
        continue;
      }
      CheckedLoop loop{.optimizer = optimizer};
      if (!findEntry(loop, natural) || !findCounter(loop) || !findChecks(loop)) continue;
      std::optional<std::vector<LaterUse>> uses = findLaterUses(loop, tree);
      if (!uses) continue;
      splitLoop(loop, *uses);
      // The copy needs no second look.
      found = changed = true;
      break;
    }
    if (!found) break;
  }
  return changed;
}

}  // namespace rung
