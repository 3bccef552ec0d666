#include <algorithm>

#include "liropt/passes.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

constexpr int maximumRounds = 8;
constexpr int maximumFloatRounds = 4;  // more of them need too many registers
constexpr int64_t maximumNodes = 320;  // behind the change
constexpr int maximumReads = 400'000;  // of blocks: each loop reads all of the function twice

/// A loop that always goes the same few rounds.
struct ShortLoop {
  std::vector<Id<LirBlock>> blocks{};
  Id<LirBlock> header{};
  Id<LirBlock> latch{};
  Id<LirBlock> entry{};
  Id<LirBlock> test{};  // the latch, or the header: that starts one round more, which goes nowhere
  Id<LirBlock> exit{};  // behind the test
  int rounds = 0;

  bool testsFirst() const { return test != latch; }
};

/// How often the test lets the loop go on with its counter; -1 when that is not known, or too
/// often.
int countRounds(const LirOptimizer& optimizer, const ShortLoop& loop) {
  const LirNode& branch = nodeAt(optimizer, blockTerminator(optimizer, loop.test));
  const LirNode& test = nodeAt(optimizer, branch.a);
  if (test.kind != LirOpKind::IntCompare || !isIntConstant(optimizer, test.b)) return -1;
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, loop.header);
  auto counter = std::find_if(phis.begin(), phis.end(), [&](Id<LirNode> phi) {
    Id<LirNode> next = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), loop.latch);
    return test.a == (loop.testsFirst() ? phi : next);
  });
  if (counter == phis.end()) return -1;
  const LirNode& phi = nodeAt(optimizer, *counter);
  Id<LirNode> start = lirPhiValueFor(optimizer.module, phi, loop.entry);
  const LirNode& next = nodeAt(optimizer, lirPhiValueFor(optimizer.module, phi, loop.latch));
  if (next.kind != LirOpKind::Add || next.a != *counter || !isIntConstant(optimizer, next.b) ||
      !isIntConstant(optimizer, start)) {
    return -1;
  }
  int64_t value = signedConstant(optimizer, start);
  int64_t step = signedConstant(optimizer, next.b);
  int64_t limit = signedConstant(optimizer, test.b);
  bool leavesWhenTrue = branch.target == loop.exit;
  if (!loop.testsFirst()) value = addWrapping(value, step);
  for (int rounds = 0; rounds < maximumRounds + loop.testsFirst(); rounds++) {
    if (compareNumbers(compareCode(test), value, limit, bitsOf(phi.type)) == leavesWhenTrue) {
      return rounds;
    }
    value = addWrapping(value, step);
  }
  return -1;
}

/// Whether the blocks call nothing, and are few enough to stand there once for each round.
bool isWorthwhile(const LirOptimizer& optimizer, const ShortLoop& loop) {
  int64_t nodes = 0;
  bool hasFloats = false;
  for (Id<LirBlock> block : loop.blocks) {
    for (Id<LirNode> id : optimizer.module.blocks[block].nodes) {
      const LirNode& node = nodeAt(optimizer, id);
      if ((isCall(node.kind) && !isLetterRead(optimizer, id)) ||
          node.kind == LirOpKind::Intrinsic || node.kind == LirOpKind::Switch) {
        return false;
      }
      hasFloats |= isFloat(node.type) && node.kind != LirOpKind::FloatConstant;
      nodes += hasPlaceInBlock(node.kind) && node.kind != LirOpKind::Phi;
    }
  }
  int rounds = loop.rounds - loop.testsFirst();
  return rounds <= (hasFloats ? maximumFloatRounds : maximumRounds) &&
         nodes * loop.rounds <= maximumNodes;
}

/// Whether the values of the loop are used behind its end only, or by phis right behind it: other
/// ways out may leave it in any round.
bool staysInside(LirOptimizer& optimizer, const ShortLoop& loop, const NaturalLoop& natural,
                 const DominatorTree& tree) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<uint8_t> contains = markBlocks(optimizer, natural);
  markNodes(optimizer, natural);
  int exit = optimizer.blockPosition[loop.exit];
  bool hasOwnExit = graph.predecessors[size_t(exit)].size() == 1;
  auto isFine = [&](Id<LirNode> value, int user) {
    return !value || optimizer.mark[value] != optimizer.lastMark || contains[size_t(user)] ||
           (hasOwnExit && tree.dominates(exit, user));
  };
  for (int block = 0; block < graph.size(); block++) {
    if (contains[size_t(block)]) continue;
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind != LirOpKind::Phi) {
        for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
          if (!isFine(value, block)) return false;
        }
        continue;
      }
      std::span<const Id<LirBlock>> sources = lirBlocks(optimizer.module, node);
      for (size_t i = 0; i < sources.size(); i++) {
        if (!isFine(lirOperands(optimizer.module, node)[i], optimizer.blockPosition[sources[i]])) {
          return false;
        }
      }
    }
  }
  return true;
}

/// Without rounds when it is not known how many these are, or when copies would not pay off.
ShortLoop examineLoop(const LirOptimizer& optimizer, const NaturalLoop& natural) {
  const BlockGraph& graph = optimizer.graph;
  std::optional<LoopWays> ways = findLoopWays(optimizer, natural);
  if (!ways) return {};
  ShortLoop loop{.blocks = blocksOf(optimizer, natural),
                 .header = graph.blocks[size_t(natural.header)],
                 .latch = graph.blocks[size_t(ways->latch)],
                 .entry = graph.blocks[size_t(ways->entry)]};
  for (Id<LirBlock> test : {loop.latch, loop.header}) {
    Id<LirNode> choice = terminatorOf(optimizer, test, LirOpKind::ConditionalBranch);
    if (!choice) continue;
    const LirNode& branch = nodeAt(optimizer, choice);
    bool leavesWhenTrue = !isInLoop(natural, optimizer.blockPosition[branch.target]);
    if (leavesWhenTrue == !isInLoop(natural, optimizer.blockPosition[branch.falseTarget])) continue;
    loop.test = test;
    // A way out at the end would be lost in the copies.
    if (loop.testsFirst() && !terminatorOf(optimizer, loop.latch, LirOpKind::Branch)) continue;
    loop.exit = leavesWhenTrue ? branch.target : branch.falseTarget;
    int goesOn = countRounds(optimizer, loop);
    if (goesOn < 0) continue;
    loop.rounds = goesOn + 1;
    break;
  }
  return loop.rounds > 0 && isWorthwhile(optimizer, loop) ? loop : ShortLoop{};
}

/// Lets the phis behind the other ways out of the loop know the copy.
void leaveFromCopy(LirOptimizer& optimizer, const ShortLoop& loop, const BlockCopies& copy) {
  for (Id<LirBlock> block : loop.blocks) {
    const LirNode& last = nodeAt(optimizer, blockTerminator(optimizer, block));
    for (Id<LirBlock> target : lirSuccessors(optimizer.module, last)) {
      bool isInside = copy.blocks.contains(target);
      if (isInside || (block == loop.test && target == loop.exit)) continue;
      for (Id<LirNode> phi : lirBlockPhis(optimizer.module, target)) {
        Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), block);
        addPhiIncoming(optimizer, phi, *copy.blocks.find(block), mapped(copy.values, value));
      }
    }
  }
}

/// Puts a copy for each round but the last in front of the loop, which then runs once at most.
void unrollLoop(LirOptimizer& optimizer, const ShortLoop& loop) {
  std::span<const Id<LirNode>> headerPhis = lirBlockPhis(optimizer.module, loop.header);
  std::vector<Id<LirNode>> phis(headerPhis.begin(), headerPhis.end());
  ValueMap incoming;  // of the next round
  for (Id<LirNode> phi : phis) {
    incoming.add(phi, lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), loop.entry));
  }
  std::vector<Id<LirBlock>> added;
  Id<LirNode> toNext = blockTerminator(optimizer, loop.entry);
  for (int round = 1; round < loop.rounds; round++) {
    BlockCopies copy = copyBlocks(optimizer, loop.blocks, {.values = incoming});
    leaveFromCopy(optimizer, loop, copy);
    for (Id<LirNode> phi : phis) {
      Id<LirNode> next = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), loop.latch);
      incoming[phi] = mapped(copy.values, next);
    }
    replaceTarget(optimizer, toNext, loop.header, *copy.blocks.find(loop.header));
    Id<LirBlock> test = *copy.blocks.find(loop.test);
    const LirNode& choice = nodeAt(optimizer, blockTerminator(optimizer, test));
    Id<LirBlock> inside = choice.target == loop.exit ? choice.falseTarget : choice.target;
    nodesOf(optimizer, test).back() = newBranch(optimizer, inside);
    toNext = newBranch(optimizer, loop.header);
    nodesOf(optimizer, *copy.blocks.find(loop.latch)).back() = toNext;
    for (Id<LirBlock> block : loop.blocks) added.push_back(*copy.blocks.find(block));
  }
  nodesOf(optimizer, loop.test).back() = newBranch(optimizer, loop.exit);
  std::vector<Id<LirNode>>& first = nodesOf(optimizer, loop.header);
  first.erase(first.begin(), first.begin() + ptrdiff_t(phis.size()));

  std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
  blocks.insert(std::find(blocks.begin(), blocks.end(), loop.header), added.begin(), added.end());
  setBlocks(optimizer, std::move(blocks));
  for (Id<LirNode> phi : phis) optimizer.replacement[phi] = incoming[phi];
  applyReplacements(optimizer);
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
}

}  // namespace

bool unrollShortLoops(LirOptimizer& optimizer) {
  // The headers of loops that were looked at, and of those around others, which wait until these
  // are simpler.
  Set<Id<LirBlock>> done;
  bool changed = false;
  buildBlockGraph(optimizer);
  for (int reads = 0; reads < maximumReads; reads += optimizer.graph.size()) {
    if (!hasReturningEdge(optimizer.graph)) break;
    DominatorTree tree = computeDominators(optimizer);
    std::vector<NaturalLoop> loops = findLoops(optimizer, tree);
    LoopNest nest = findLoopNest(optimizer, loops);
    ShortLoop found;
    for (size_t i = 0; i < loops.size(); i++) {
      Id<LirBlock> header = optimizer.graph.blocks[size_t(loops[i].header)];
      if (nest.hasInner[i]) done.add(header);
      if (found.rounds > 0 || reads >= maximumReads || !done.add(header)) continue;
      ShortLoop loop = examineLoop(optimizer, loops[i]);
      if (loop.rounds == 0) continue;
      reads += optimizer.graph.size();
      if (staysInside(optimizer, loop, loops[i], tree)) found = std::move(loop);
    }
    if (found.rounds == 0) break;
    unrollLoop(optimizer, found);
    changed = true;
  }
  return changed;
}

}  // namespace rung
