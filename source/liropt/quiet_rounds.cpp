#include <algorithm>

#include "liropt/appending_loops.h"

// What a call may change has to be read again behind it. In a loop that calls something only in
// some of its rounds, the others go round a loop of their own, which keeps in values what it reads.
namespace rung {
namespace {

constexpr size_t maximumCopied = 12;
constexpr int maximumLoops = 32;  // in a function: each of them reads it once

/// A loop whose rounds end in one block. `quiet` are the blocks before it to which control comes
/// without a call in the round; the others stay.
struct SplitLoop {
  int header = 0;
  int latch = 0;
  std::vector<int> quiet;
};

/// What one reading of the function finds. Blocks are named by their positions.
struct FunctionRounds {
  LirOptimizer& optimizer;
  int32_t firstMark = 0;              // the mark of a node is this and the position of its block
  std::vector<uint8_t> isUsedBehind;  // by more than phis that follow the block
  std::vector<int> inLoop;            // the header of the loop that was looked at last
  std::vector<int> behindCall;        // the same, behind a call in the round

  int positionOf(Id<LirNode> node) const { return optimizer.mark[node] - firstMark; }
};

FunctionRounds readFunction(LirOptimizer& optimizer) {
  auto size = optimizer.graph.blocks.size();
  FunctionRounds rounds{optimizer, markPlaces(optimizer), std::vector<uint8_t>(size),
                        std::vector(size, -1), std::vector(size, -1)};
  auto use = [&](Id<LirNode> value, int user) {
    int block = value ? rounds.positionOf(value) : -1;
    if (block >= 0 && block != user) rounds.isUsedBehind[size_t(block)] = 1;
  };
  for (int block = 0; block < int(size); block++) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind != LirOpKind::Phi) {
        for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) use(value, block);
        continue;
      }
      std::span<const Id<LirBlock>> blocks = lirBlocks(optimizer.module, node);
      for (size_t i = 0; i < blocks.size(); i++) {
        use(lirOperand(optimizer.module, node, int64_t(i)), optimizer.blockPosition[blocks[i]]);
      }
    }
  }
  return rounds;
}

/// Whether nothing there may write to memory that the program reads, but for stores.
bool isQuiet(const FunctionRounds& rounds, int block) {
  const std::vector<Id<LirNode>>& nodes = nodesAt(rounds.optimizer, block);
  // This will become a few stores, and a call on a way of its own.
  auto isShortAppend = [&](Id<LirNode> node) {
    return (changesOnlyList(rounds.optimizer, node) &&
            !nodeAt(rounds.optimizer, node).isSlowPath) ||
           appendsCharacter(rounds.optimizer, node);
  };
  return std::all_of(nodes.begin(), nodes.end(), [&](Id<LirNode> node) {
    return fillsOwnSlot(rounds.optimizer, node) || isShortAppend(node) ||
           !mayWriteMemory(rounds.optimizer, node);
  });
}

void markLoop(FunctionRounds& rounds, const NaturalLoop& loop) {
  std::vector<int> work;
  for (int block : loop.blocks) {
    rounds.inLoop[size_t(block)] = loop.header;
    if (!isQuiet(rounds, block)) work.push_back(block);
  }
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    if (std::exchange(rounds.behindCall[size_t(block)], loop.header) == loop.header) continue;
    for (int next : rounds.optimizer.graph.successors[size_t(block)]) {
      if (next != loop.header && rounds.inLoop[size_t(next)] == loop.header) work.push_back(next);
    }
  }
}

/// Whether the quiet rounds read something at an address that is older than the loop.
bool readsFixedPlace(const FunctionRounds& rounds, const NaturalLoop& loop) {
  auto isFixedLoad = [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(rounds.optimizer, id);
    if (node.kind != LirOpKind::Load) return false;
    int base = rounds.positionOf(splitAddress(rounds.optimizer, node.a).base);
    return base < 0 || rounds.inLoop[size_t(base)] != loop.header;
  };
  return std::any_of(loop.blocks.begin(), loop.blocks.end(), [&](int block) {
    const std::vector<Id<LirNode>>& nodes = nodesAt(rounds.optimizer, block);
    return rounds.behindCall[size_t(block)] != loop.header &&
           std::any_of(nodes.begin(), nodes.end(), isFixedLoad);
  });
}

/// Without quiet blocks when the loop stays as it is.
SplitLoop examineLoop(FunctionRounds& rounds, const NaturalLoop& loop) {
  const BlockGraph& graph = rounds.optimizer.graph;
  SplitLoop split{.header = loop.header, .latch = -1};
  for (int block : loop.blocks) {
    const std::vector<int>& next = graph.successors[size_t(block)];
    if (std::find(next.begin(), next.end(), loop.header) == next.end()) continue;
    if (split.latch >= 0) return {};
    split.latch = block;
  }
  const std::vector<Id<LirNode>>& nodes = nodesAt(rounds.optimizer, split.latch);
  const std::vector<int>& before = graph.predecessors[size_t(split.latch)];
  if (split.latch == loop.header || before.size() < 2 || nodes.size() > maximumCopied ||
      nodeAt(rounds.optimizer, nodes.back()).kind == LirOpKind::Switch ||
      rounds.isUsedBehind[size_t(split.latch)] || !isQuiet(rounds, split.latch)) {
    return {};
  }
  markLoop(rounds, loop);
  if (rounds.behindCall[size_t(loop.header)] == loop.header) return {};
  std::copy_if(before.begin(), before.end(), std::back_inserter(split.quiet),
               [&](int block) { return rounds.behindCall[size_t(block)] != loop.header; });
  if (split.quiet.size() == before.size() || !readsFixedPlace(rounds, loop)) return {};
  return split;
}

/// Ends the quiet rounds in a copy of the latch, which goes back to the header. All others come
/// there through a new block.
void splitLoop(LirOptimizer& optimizer, const SplitLoop& loop) {
  const BlockGraph& graph = optimizer.graph;
  Id<LirBlock> header = graph.blocks[size_t(loop.header)];
  Id<LirBlock> latch = graph.blocks[size_t(loop.latch)];
  Id<LirBlock> quietLatch = newBlock(optimizer, {});
  Id<LirBlock> outer = newBlock(optimizer, {});
  std::vector<Id<LirBlock>> quiet;
  for (int block : loop.quiet) {
    quiet.push_back(graph.blocks[size_t(block)]);
    replaceTarget(optimizer, blockTerminator(optimizer, quiet.back()), latch, quietLatch);
  }
  auto isQuiet = [&quiet](Id<LirBlock> block) {
    return std::find(quiet.begin(), quiet.end(), block) != quiet.end();
  };

  ValueMap copies;
  std::vector<Id<LirNode>> copied;
  for (Id<LirNode> node : std::vector(nodesOf(optimizer, latch))) {
    Id<LirNode> copy = copyNode(optimizer, node);
    if (nodeAt(optimizer, node).kind == LirOpKind::Phi) {
      removePhiIncomingIf(optimizer, copy, [&](Id<LirBlock> from) { return !isQuiet(from); });
      removePhiIncomingIf(optimizer, node, isQuiet);
    } else {
      mapOperands(optimizer, copy, copies);
    }
    copies.add(node, copy);
    copied.push_back(copy);
  }
  nodesOf(optimizer, quietLatch) = std::move(copied);
  for (int exit : graph.successors[size_t(loop.latch)]) {
    if (exit == loop.header) continue;
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, graph.blocks[size_t(exit)])) {
      Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), latch);
      addPhiIncoming(optimizer, phi, quietLatch, mapped(copies, value));
    }
  }

  std::vector<Id<LirNode>> merged;
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, header)) {
    Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), latch);
    merged.push_back(copyNode(optimizer, phi));
    setPhiIncoming(optimizer, phi, {outer, quietLatch}, {merged.back(), mapped(copies, value)});
  }
  merged.push_back(newBranch(optimizer, header));
  nodesOf(optimizer, outer) = std::move(merged);
  for (int block : graph.predecessors[size_t(loop.header)]) {
    replaceTarget(optimizer, blockTerminator(optimizer, graph.blocks[size_t(block)]), header,
                  outer);
  }
  std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
  blocks.insert(std::find(blocks.begin(), blocks.end(), header), outer);
  blocks.insert(std::find(blocks.begin(), blocks.end(), latch), quietLatch);
  setBlocks(optimizer, std::move(blocks));
}

}  // namespace

bool separateQuietRounds(LirOptimizer& optimizer) {
  return changeLoops(optimizer, maximumLoops, [&optimizer] {
    FunctionRounds rounds = readFunction(optimizer);
    for (const NaturalLoop& loop : findLoops(optimizer, computeDominators(optimizer))) {
      SplitLoop split = examineLoop(rounds, loop);
      if (split.quiet.empty()) continue;
      splitLoop(optimizer, split);
      return true;
    }
    return false;
  });
}

}  // namespace rung
