#include "lir/control_flow.h"

#include <algorithm>

#include "lir/low_ir_builder.h"

namespace rung {
namespace {

std::vector<int> reversePostOrder(const BlockEdges& edges) {
  struct Visit {
    int block = 0;
    size_t next = 0;
  };
  std::vector<int> order;
  if (edges.empty()) return order;
  std::vector<uint8_t> visited(edges.size());
  std::vector<Visit> stack{{0, 0}};
  visited[0] = 1;
  while (!stack.empty()) {
    auto& [block, next] = stack.back();
    const std::vector<int>& successors = edges[size_t(block)];
    if (next == successors.size()) {
      order.push_back(block);
      stack.pop_back();
      continue;
    }
    int successor = successors[next++];
    if (!std::exchange(visited[size_t(successor)], 1)) stack.push_back({successor, 0});
  }
  std::reverse(order.begin(), order.end());
  return order;
}

/// Numbers the blocks so that `dominates` need not climb.
void numberDominated(DominatorTree& tree) {
  tree.number.resize(tree.immediate.size());
  tree.dominatedCount.assign(tree.immediate.size(), 1);
  for (size_t i = tree.order.size() - 1; i > 0; i--) {
    auto block = size_t(tree.order[i]);
    tree.dominatedCount[size_t(tree.immediate[block])] += tree.dominatedCount[block];
  }
  std::vector<int> next(tree.immediate.size());  // number of the next block that it dominates
  next[0] = 1;
  for (size_t i = 1; i < tree.order.size(); i++) {
    auto block = size_t(tree.order[i]);
    int& free = next[size_t(tree.immediate[block])];
    tree.number[block] = free;
    next[block] = free + 1;
    free += tree.dominatedCount[block];
  }
}

}  // namespace

BlockEdges blockSuccessors(const LowIrModule& module, Id<LirFunction> function) {
  const std::vector<Id<LirBlock>>& blocks = module.functions[function].blocks;
  Map<Id<LirBlock>, int> positions;
  for (size_t i = 0; i < blocks.size(); i++) positions.add(blocks[i], int(i));
  BlockEdges successors(blocks.size());
  for (size_t i = 0; i < blocks.size(); i++) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[blocks[i]].nodes;
    if (nodes.empty()) continue;
    for (Id<LirBlock> target : lirSuccessors(module, module.nodes[nodes.back()])) {
      int position = *positions.find(target);
      std::vector<int>& known = successors[i];
      if (std::find(known.begin(), known.end(), position) == known.end()) known.push_back(position);
    }
  }
  return successors;
}

BlockEdges reversedEdges(const BlockEdges& edges) {
  BlockEdges reversed(edges.size());
  for (size_t block = 0; block < edges.size(); block++) {
    for (int successor : edges[block]) reversed[size_t(successor)].push_back(int(block));
  }
  return reversed;
}

bool DominatorTree::dominates(int a, int b) const {
  if (a == b) return true;
  if (immediate[size_t(a)] < 0 || immediate[size_t(b)] < 0) return false;
  int distance = number[size_t(b)] - number[size_t(a)];
  return distance > 0 && distance < dominatedCount[size_t(a)];
}

BlockEdges DominatorTree::children() const {
  BlockEdges result(immediate.size());
  for (int block : order) {
    if (block != 0) result[size_t(immediate[size_t(block)])].push_back(block);
  }
  return result;
}

DominatorTree computeDominators(const BlockEdges& successors, const BlockEdges& predecessors) {
  DominatorTree tree{reversePostOrder(successors), std::vector<int>(successors.size(), -1)};
  std::vector<int>& immediate = tree.immediate;
  std::vector<int> number(successors.size());
  if (tree.order.empty()) return tree;
  for (size_t i = 0; i < tree.order.size(); i++) number[size_t(tree.order[i])] = int(i);
  immediate[0] = 0;
  for (bool changed = true; changed;) {
    changed = false;
    for (int block : tree.order) {
      if (block == 0) continue;
      int nearest = -1;
      for (int predecessor : predecessors[size_t(block)]) {
        if (immediate[size_t(predecessor)] < 0) continue;
        int other = nearest < 0 ? predecessor : nearest;
        nearest = predecessor;
        while (nearest != other) {
          while (number[size_t(nearest)] > number[size_t(other)]) {
            nearest = immediate[size_t(nearest)];
          }
          while (number[size_t(other)] > number[size_t(nearest)]) {
            other = immediate[size_t(other)];
          }
        }
      }
      changed |= std::exchange(immediate[size_t(block)], nearest) != nearest;
    }
  }
  numberDominated(tree);
  return tree;
}

std::vector<NaturalLoop> findLoops(const DominatorTree& tree, const BlockEdges& successors,
                                   const BlockEdges& predecessors) {
  std::vector<NaturalLoop> loops;
  std::vector<std::vector<int>> latches;  // of each loop
  std::vector<int> loopOfHeader(successors.size(), -1);
  for (int latch : tree.order) {
    for (int header : successors[size_t(latch)]) {
      if (!tree.dominates(header, latch)) continue;
      int& loop = loopOfHeader[size_t(header)];
      if (loop < 0) {
        loop = int(loops.size());
        loops.push_back({header, {}});
        latches.emplace_back();
      }
      latches[size_t(loop)].push_back(latch);
    }
  }
  std::vector<int> number(successors.size());
  for (size_t i = 0; i < tree.order.size(); i++) number[size_t(tree.order[i])] = int(i);
  std::vector<int> lastLoop(successors.size(), -1);  // in which the block was found
  for (size_t i = 0; i < loops.size(); i++) {
    std::vector<int>& blocks = loops[i].blocks;
    std::vector<int>& work = latches[i];  // blocks that lead to the header without passing it
    lastLoop[size_t(loops[i].header)] = int(i);
    blocks.push_back(loops[i].header);
    while (!work.empty()) {
      int block = work.back();
      work.pop_back();
      bool isKnown = std::exchange(lastLoop[size_t(block)], int(i)) == int(i);
      if (isKnown || tree.immediate[size_t(block)] < 0) continue;
      blocks.push_back(block);
      const std::vector<int>& before = predecessors[size_t(block)];
      work.insert(work.end(), before.begin(), before.end());
    }
    std::sort(blocks.begin(), blocks.end(),
              [&number](int x, int y) { return number[size_t(x)] < number[size_t(y)]; });
  }
  return loops;
}

}  // namespace rung
