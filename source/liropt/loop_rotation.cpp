#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumComputations = 12;
constexpr int maximumRotations = 4096;
constexpr int maximumRounds = 64;  // each reads the function, and may find only one loop to rotate

/// An operand of a phi behind the loop.
struct PhiUse {
  Id<LirNode> phi{};
  size_t index = 0;
};

/// A node that uses values of a header, and the position of its block.
struct HeaderUser {
  Id<LirNode> node{};
  int block = 0;
};

/// A loop whose header only decides whether to go on. `entry` and `latch` lead to the header;
/// `body` and `exit` follow it. All are positions.
struct Rotation {
  int header = 0;
  int entry = 0;
  int latch = 0;
  int body = 0;
  int exit = 0;
  std::vector<uint8_t> contains;
  std::vector<Id<LirNode>> phis;  // of the header
  std::vector<Id<LirNode>> computations;
  int32_t phiMark = 0;  // of the phis; the computations have the next one
  std::vector<HeaderUser> users;
  bool hasNewUsers = false;              // which are not in the list
  std::vector<Id<LirNode>> usersBehind;  // of phis, behind the loop
  std::vector<PhiUse> phiUsesBehind;
};

void findLoopBlocks(const BlockGraph& graph, Rotation& loop) {
  loop.contains.assign(graph.blocks.size(), 0);
  loop.contains[size_t(loop.header)] = 1;
  std::vector<int> work{loop.latch};
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    if (std::exchange(loop.contains[size_t(block)], 1)) continue;
    for (int predecessor : graph.predecessors[size_t(block)]) work.push_back(predecessor);
  }
}

/// Whether the blocks around the header have the form that can be rotated.
bool findNeighbours(const LirOptimizer& optimizer, const DominatorTree& tree, Rotation& loop) {
  const BlockGraph& graph = optimizer.graph;
  const std::vector<int>& before = graph.predecessors[size_t(loop.header)];
  if (before.size() != 2 || before[0] == before[1]) return false;
  loop.entry = before[0] == loop.latch ? before[1] : before[0];
  auto blockAt = [&graph](int position) { return graph.blocks[size_t(position)]; };
  if (tree.dominates(loop.header, loop.entry) ||
      !terminatorOf(optimizer, blockAt(loop.entry), LirOpKind::Branch) ||
      !terminatorOf(optimizer, blockAt(loop.latch), LirOpKind::Branch) ||
      !terminatorOf(optimizer, blockAt(loop.header), LirOpKind::ConditionalBranch)) {
    return false;
  }
  findLoopBlocks(graph, loop);
  loop.body = loop.exit = -1;
  for (int successor : graph.successors[size_t(loop.header)]) {
    (loop.contains[size_t(successor)] ? loop.body : loop.exit) = successor;
  }
  return loop.body >= 0 && loop.exit >= 0 && loop.body != loop.header &&
         graph.predecessors[size_t(loop.body)].size() == 1;
}

bool sortHeaderNodes(const LirOptimizer& optimizer, Rotation& loop) {
  const auto& nodes = nodesAt(optimizer, loop.header);
  for (size_t i = 0; i + 1 < nodes.size(); i++) {
    LirOpKind kind = nodeAt(optimizer, nodes[i]).kind;
    if (kind != LirOpKind::Phi && kind != LirOpKind::Load && !isNumberable(optimizer, nodes[i])) {
      return false;
    }
    (kind == LirOpKind::Phi ? loop.phis : loop.computations).push_back(nodes[i]);
  }
  return loop.computations.size() <= maximumComputations;
}

/// Sorts the users of the header's values. False when a use forbids the rotation.
bool sortUsers(LirOptimizer& optimizer, const DominatorTree& tree, Rotation& loop) {
  for (auto [id, block] : loop.users) {
    const LirNode& node = nodeAt(optimizer, id);
    bool isPhi = node.kind == LirOpKind::Phi;
    bool usesPhi = false;
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      bool isComputation = optimizer.mark[value] == loop.phiMark + 1;
      if (isComputation && (block != loop.header || isPhi)) return false;
      usesPhi |= optimizer.mark[value] == loop.phiMark;
    }
    if (loop.contains[size_t(block)] || !usesPhi) continue;
    // The phis move to the body, and stay what they are wherever control comes through it.
    if (!isPhi) {
      if (tree.dominates(loop.body, block)) continue;
      if (!tree.dominates(loop.exit, block)) return false;
      loop.usersBehind.push_back(id);
      continue;
    }
    std::span<const Id<LirNode>> values = lirOperands(optimizer.module, node);
    for (size_t i = 0; i < values.size(); i++) {
      int source = optimizer.blockPosition[lirBlocks(optimizer.module, node)[i]];
      if (optimizer.mark[values[i]] != loop.phiMark || loop.contains[size_t(source)] ||
          tree.dominates(loop.body, source)) {
        continue;
      }
      if (!tree.dominates(loop.exit, source)) return false;
      loop.phiUsesBehind.push_back({id, i});
    }
  }
  return true;
}

/// What the values of the header are when control comes from the block.
ValueMap incomingValues(const LirOptimizer& optimizer, const Rotation& loop, int from) {
  ValueMap values;
  Id<LirBlock> source = optimizer.graph.blocks[size_t(from)];
  for (Id<LirNode> phi : loop.phis) {
    values.add(phi, lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), source));
  }
  return values;
}

/// Copies the test of the header to the end of the block.
void copyTest(LirOptimizer& optimizer, const Rotation& loop, int to, ValueMap& values) {
  std::vector<Id<LirNode>> copies;
  for (Id<LirNode> node : loop.computations) {
    Id<LirNode> copy = copyNode(optimizer, node);
    mapOperands(optimizer, copy, values);
    values.add(node, copy);
    copies.push_back(copy);
  }
  const BlockGraph& graph = optimizer.graph;
  Id<LirBlock> block = graph.blocks[size_t(to)];
  insertBeforeTerminator(optimizer, block, copies);
  LirNode choice = nodeAt(optimizer, blockTerminator(optimizer, graph.blocks[size_t(loop.header)]));
  choice.a = mapped(values, choice.a);
  nodeAt(optimizer, blockTerminator(optimizer, block)) = choice;
}

/// Phis at the exit for values of the loop that are used behind it.
void mergeAtExit(LirOptimizer& optimizer, const Rotation& loop, const ValueMap& first,
                 const ValueMap& later) {
  Id<LirBlock> entry = optimizer.graph.blocks[size_t(loop.entry)];
  Id<LirBlock> latch = optimizer.graph.blocks[size_t(loop.latch)];
  ValueMap merged;
  std::vector<Id<LirNode>> added;
  auto merge = [&](Id<LirNode> value) {
    const Id<LirNode>* initial = value ? first.find(value) : nullptr;
    if (initial == nullptr || merged.contains(value)) return;
    Id<LirNode> phi =
        lirAppendNode(optimizer.module, LirOpKind::Phi, nodeAt(optimizer, value).type);
    setPhiIncoming(optimizer, phi, {entry, latch}, {*initial, *later.find(value)});
    merged.add(value, phi);
    added.push_back(phi);
  };
  for (Id<LirNode> user : loop.usersBehind) {
    for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, user))) merge(value);
  }
  auto operandOf = [&optimizer](const PhiUse& use) -> Id<LirNode>& {
    return lirOperands(optimizer.module, nodeAt(optimizer, use.phi))[use.index];
  };
  for (const PhiUse& use : loop.phiUsesBehind) merge(operandOf(use));
  for (Id<LirNode> user : loop.usersBehind) mapOperands(optimizer, user, merged);
  for (const PhiUse& use : loop.phiUsesBehind) operandOf(use) = mapped(merged, operandOf(use));
  std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, loop.exit);
  nodes.insert(nodes.begin(), added.begin(), added.end());
}

struct BackEdge {
  int latch = 0;
  int header = 0;
};

std::vector<BackEdge> findBackEdges(const LirOptimizer& optimizer, const DominatorTree& tree) {
  std::vector<BackEdge> edges;
  for (int latch : tree.order) {
    for (int header : optimizer.graph.successors[size_t(latch)]) {
      if (header != latch && tree.dominates(header, latch)) edges.push_back({latch, header});
    }
  }
  return edges;
}

/// A block of its own for the way from the header out of the loop: another copy of what returns
/// there, if that is short.
Id<LirBlock> splitExit(LirOptimizer& optimizer, Id<LirBlock> header, Id<LirBlock> exit) {
  constexpr size_t maximumReturnNodes = 4;
  const std::vector<Id<LirNode>> nodes = nodesOf(optimizer, exit);
  if (!terminatorOf(optimizer, exit, LirOpKind::Return) || nodes.size() > maximumReturnNodes ||
      startsWithPhis(optimizer, exit)) {
    return splitEdge(optimizer, header, exit);
  }
  Id<LirBlock> copy = *copyBlocks(optimizer, std::vector{exit}).blocks.find(exit);
  replaceTarget(optimizer, blockTerminator(optimizer, header), exit, copy);
  return copy;
}

/// Gives the edges that leave the headers blocks of their own, where phis for the exits can stand.
bool splitExitEdges(LirOptimizer& optimizer, const DominatorTree& tree) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<Id<LirBlock>> behind(graph.blocks.size());  // new blocks by the header before them
  bool changed = false;
  for (auto [latch, header] : findBackEdges(optimizer, tree)) {
    Rotation loop{.header = header, .latch = latch};
    if (!findNeighbours(optimizer, tree, loop) ||
        graph.predecessors[size_t(loop.exit)].size() == 1) {
      continue;
    }
    behind[size_t(header)] =
        splitExit(optimizer, graph.blocks[size_t(header)], graph.blocks[size_t(loop.exit)]);
    changed = true;
  }
  if (!changed) return false;
  std::vector<Id<LirBlock>> blocks;
  for (size_t i = 0; i < behind.size(); i++) {
    blocks.push_back(graph.blocks[i]);
    if (behind[i]) blocks.push_back(behind[i]);
  }
  setBlocks(optimizer, std::move(blocks));
  buildBlockGraph(optimizer);
  return true;
}

/// Lets loops begin with the next test when the first one gives the same in each round: it then
/// runs only before the loop.
bool splitSteadyLatches(LirOptimizer& optimizer, const DominatorTree& tree) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<Id<LirBlock>> added;
  for (auto [latch, header] : findBackEdges(optimizer, tree)) {
    Id<LirBlock> first = graph.blocks[size_t(header)];
    Id<LirBlock> last = graph.blocks[size_t(latch)];
    Id<LirNode> choice = terminatorOf(optimizer, first, LirOpKind::ConditionalBranch);
    if (!choice || !terminatorOf(optimizer, last, LirOpKind::ConditionalBranch)) continue;
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, first);
    bool isSteady = std::ranges::find(nodes, nodeAt(optimizer, choice).a) == nodes.end();
    if (isSteady) added.push_back(splitEdge(optimizer, last, first));
  }
  if (added.empty()) return false;
  addBlocks(optimizer, added);
  buildBlockGraph(optimizer);
  return true;
}

/// The loops that one reading of the function finds. They are rotated one after the other with the
/// graph and the tree from before: the blocks that are left still dominate each other in the same
/// way.
struct RotationRound {
  LirOptimizer& optimizer;
  const DominatorTree& tree;
  std::vector<Rotation> loops{};
  int32_t firstMark = 0;

  /// The loop whose header has the value.
  Rotation* loopOf(Id<LirNode> value) {
    int32_t mark = value ? optimizer.mark[value] : 0;
    return mark < firstMark ? nullptr : &loops[size_t(mark - firstMark) / 2];
  }
};

void findLoopsToRotate(RotationRound& round) {
  LirOptimizer& optimizer = round.optimizer;
  round.firstMark = optimizer.lastMark + 1;
  std::vector<BackEdge> edges = findBackEdges(optimizer, round.tree);
  // Rotating a loop lets those wait whose values it takes, so these come first.
  std::ranges::sort(edges, {}, &BackEdge::latch);
  for (auto [latch, header] : edges) {
    Rotation loop{.header = header, .latch = latch, .phiMark = optimizer.lastMark + 1};
    if (!sortHeaderNodes(optimizer, loop)) continue;
    optimizer.lastMark += 2;
    for (Id<LirNode> phi : loop.phis) optimizer.mark[phi] = loop.phiMark;
    for (Id<LirNode> node : loop.computations) optimizer.mark[node] = loop.phiMark + 1;
    round.loops.push_back(std::move(loop));
  }
  if (round.loops.empty()) return;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    for (Id<LirNode> node : nodesAt(optimizer, block)) {
      for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, node))) {
        Rotation* loop = round.loopOf(value);
        if (loop == nullptr) continue;
        bool isKnown = !loop->users.empty() && loop->users.back().node == node;
        if (!isKnown) loop->users.push_back({node, block});
      }
    }
  }
}

/// Copies of the header's test use what the test uses. Other loops to which that belongs wait for
/// the next round.
void noteNewUsers(RotationRound& round, const Rotation& loop) {
  auto note = [&round](Id<LirNode> value) {
    if (Rotation* other = round.loopOf(value)) other->hasNewUsers = true;
  };
  for (const auto* nodes : {&loop.phis, &loop.computations}) {
    for (Id<LirNode> node : *nodes) {
      for (Id<LirNode> value :
           lirUsedValues(round.optimizer.module, nodeAt(round.optimizer, node))) {
        note(value);
      }
    }
  }
  Id<LirBlock> header = round.optimizer.graph.blocks[size_t(loop.header)];
  note(nodeAt(round.optimizer, blockTerminator(round.optimizer, header)).a);
}

bool rotateLoop(RotationRound& round, Rotation& loop) {
  LirOptimizer& optimizer = round.optimizer;
  const BlockGraph& graph = optimizer.graph;
  if (loop.hasNewUsers || !findNeighbours(optimizer, round.tree, loop) ||
      graph.predecessors[size_t(loop.exit)].size() > 1 || !sortUsers(optimizer, round.tree, loop)) {
    return false;
  }
  noteNewUsers(round, loop);
  ValueMap first = incomingValues(optimizer, loop, loop.entry);
  ValueMap later = incomingValues(optimizer, loop, loop.latch);
  copyTest(optimizer, loop, loop.entry, first);
  copyTest(optimizer, loop, loop.latch, later);

  Id<LirBlock> entryBlock = graph.blocks[size_t(loop.entry)];
  Id<LirBlock> latchBlock = graph.blocks[size_t(loop.latch)];
  for (int successor : {loop.body, loop.exit}) {
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, graph.blocks[size_t(successor)])) {
      Id<LirNode> value = lirOperands(optimizer.module, nodeAt(optimizer, phi))[0];
      setPhiIncoming(optimizer, phi, {entryBlock, latchBlock},
                     {mapped(first, value), mapped(later, value)});
    }
  }
  std::vector<Id<LirNode>>& bodyNodes = nodesAt(optimizer, loop.body);
  bodyNodes.insert(bodyNodes.begin(), loop.phis.begin(), loop.phis.end());
  mergeAtExit(optimizer, loop, first, later);
  nodesAt(optimizer, loop.header).clear();
  growNodeTables(optimizer);
  return true;
}

}  // namespace

bool rotateLoops(LirOptimizer& optimizer) {
  int rotations = 0;
  bool changed = false;
  bool again = true;
  for (int i = 0; i < maximumRounds && again && rotations < maximumRotations; i++) {
    again = false;
    buildBlockGraph(optimizer);
    if (!hasReturningEdge(optimizer.graph)) break;
    changed |= splitSteadyLatches(optimizer, computeDominators(optimizer));
    changed |= splitExitEdges(optimizer, computeDominators(optimizer));
    DominatorTree tree = computeDominators(optimizer);
    RotationRound round{optimizer, tree};
    findLoopsToRotate(round);
    for (Rotation& loop : round.loops) {
      bool isRotated = rotateLoop(round, loop);
      loop = {};  // its lists are large when there are many loops
      if (!isRotated) continue;
      again = changed = true;
      if (++rotations == maximumRotations) break;
    }
    std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
    std::erase_if(blocks, [&](Id<LirBlock> block) { return nodesOf(optimizer, block).empty(); });
    setBlocks(optimizer, std::move(blocks));
  }
  return changed;
}

}  // namespace rung
