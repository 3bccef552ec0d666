#include <algorithm>

#include "liropt/passes.h"

// What a call may change has to be read again behind it. In a loop that calls something only in
// some of its rounds, the others go round a loop of their own, which keeps in values what it reads.
namespace rung {
namespace {

constexpr size_t maximumCopied = 12;

/// A loop whose rounds end in one block. `quiet` are the blocks before it to which control comes
/// without a call in the round; the others stay.
struct SplitLoop {
  int header = 0;
  int latch = 0;
  std::vector<int> quiet;
};

/// Blocks are marked with the header of the loop that was looked at last.
struct LoopMarks {
  std::vector<int> inLoop;
  std::vector<int> behindCall;  // something may have written memory by other means than stores
};

bool isQuiet(const LirOptimizer& optimizer, Id<LirNode> node) {
  return fillsOwnSlot(optimizer, node) || !mayWriteMemory(optimizer, node);
}

bool isQuiet(const LirOptimizer& optimizer, const std::vector<Id<LirNode>>& nodes) {
  return std::all_of(nodes.begin(), nodes.end(),
                     [&](Id<LirNode> node) { return isQuiet(optimizer, node); });
}

void markLoop(const LirOptimizer& optimizer, const NaturalLoop& loop, LoopMarks& marks) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<int> work;
  for (int block : loop.blocks) {
    marks.inLoop[size_t(block)] = loop.header;
    Id<LirBlock> id = graph.blocks[size_t(block)];
    if (!isQuiet(optimizer, optimizer.module.blocks[id].nodes)) work.push_back(block);
  }
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    if (std::exchange(marks.behindCall[size_t(block)], loop.header) == loop.header) continue;
    for (int next : graph.successors[size_t(block)]) {
      if (next != loop.header && marks.inLoop[size_t(next)] == loop.header) work.push_back(next);
    }
  }
}

/// Whether the quiet rounds read something at an address that is older than the loop.
bool readsFixedPlace(LirOptimizer& optimizer, const NaturalLoop& loop, const LoopMarks& marks) {
  int32_t inLoop = ++optimizer.lastMark;
  for (int block : loop.blocks) {
    for (Id<LirNode> node : nodesOf(optimizer, optimizer.graph.blocks[size_t(block)])) {
      optimizer.mark[node] = inLoop;
    }
  }
  return std::any_of(loop.blocks.begin(), loop.blocks.end(), [&](int block) {
    const auto& nodes = nodesOf(optimizer, optimizer.graph.blocks[size_t(block)]);
    return marks.behindCall[size_t(block)] != loop.header &&
           std::any_of(nodes.begin(), nodes.end(), [&](Id<LirNode> id) {
             const LirNode& node = nodeAt(optimizer, id);
             return node.kind == LirOpKind::Load &&
                    optimizer.mark[splitAddress(optimizer, node.a).base] != inLoop;
           });
  });
}

/// Whether all that uses values of the latch behind it are phis, which learn of each way there.
bool endsInPhis(LirOptimizer& optimizer, Id<LirBlock> latch) {
  int32_t ofLatch = ++optimizer.lastMark;
  for (Id<LirNode> node : nodesOf(optimizer, latch)) optimizer.mark[node] = ofLatch;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    if (block == latch) continue;
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Phi && lirPhiValueFor(optimizer.module, node, latch)) continue;
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        if (value && optimizer.mark[value] == ofLatch) return false;
      }
    }
  }
  return true;
}

/// Without quiet blocks when the loop stays as it is.
SplitLoop examineLoop(LirOptimizer& optimizer, const NaturalLoop& loop, LoopMarks& marks) {
  const BlockGraph& graph = optimizer.graph;
  SplitLoop split{.header = loop.header, .latch = -1};
  for (int block : loop.blocks) {
    const std::vector<int>& next = graph.successors[size_t(block)];
    if (std::find(next.begin(), next.end(), loop.header) == next.end()) continue;
    if (split.latch >= 0) return {};
    split.latch = block;
  }
  const auto& nodes = nodesOf(optimizer, graph.blocks[size_t(split.latch)]);
  const std::vector<int>& before = graph.predecessors[size_t(split.latch)];
  if (split.latch == loop.header || before.size() < 2 || nodes.size() > maximumCopied ||
      nodeAt(optimizer, nodes.back()).kind == LirOpKind::Switch) {
    return {};
  }
  if (!isQuiet(optimizer, nodes)) return {};
  markLoop(optimizer, loop, marks);
  if (marks.behindCall[size_t(loop.header)] == loop.header) return {};
  std::copy_if(before.begin(), before.end(), std::back_inserter(split.quiet),
               [&](int block) { return marks.behindCall[size_t(block)] != loop.header; });
  if (split.quiet.size() == before.size() || split.quiet.empty() ||
      !readsFixedPlace(optimizer, loop, marks) ||
      !endsInPhis(optimizer, graph.blocks[size_t(split.latch)])) {
    return {};
  }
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
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  auto size = optimizer.graph.blocks.size();
  LoopMarks marks{std::vector(size, -1), std::vector(size, -1)};
  std::vector<SplitLoop> found;
  for (const NaturalLoop& loop : findLoops(optimizer, computeDominators(optimizer))) {
    SplitLoop split = examineLoop(optimizer, loop, marks);
    if (!split.quiet.empty()) found.push_back(std::move(split));
  }
  // The graph stays good for the other loops: no block is the header or the latch of two.
  for (const SplitLoop& loop : found) splitLoop(optimizer, loop);
  return !found.empty();
}

}  // namespace rung
