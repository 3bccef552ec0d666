#include "liropt/dominators.h"

#include <algorithm>

#include "liropt/editing.h"

namespace rung {
namespace {

std::vector<int> reversePostOrder(const BlockGraph& graph) {
  struct Visit {
    int block = 0;
    size_t next = 0;
  };
  std::vector<int> order;
  std::vector<uint8_t> visited(graph.blocks.size());
  std::vector<Visit> stack{{0, 0}};
  visited[0] = 1;
  while (!stack.empty()) {
    auto& [block, next] = stack.back();
    const std::vector<int>& successors = graph.successors[size_t(block)];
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

/// Marks the blocks from which `latch` can be reached without passing the header.
void addLoopBlocks(const BlockGraph& graph, NaturalLoop& loop, int latch) {
  std::vector<int> work{latch};
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    if (std::exchange(loop.contains[size_t(block)], 1)) continue;
    loop.size++;
    for (int predecessor : graph.predecessors[size_t(block)]) work.push_back(predecessor);
  }
}

}  // namespace

bool DominatorTree::dominates(int a, int b) const {
  while (a != b) {
    if (b == 0 || immediate[size_t(b)] < 0) return false;
    b = immediate[size_t(b)];
  }
  return true;
}

std::vector<std::vector<int>> DominatorTree::children() const {
  std::vector<std::vector<int>> result(immediate.size());
  for (int block : order) {
    if (block != 0) result[size_t(immediate[size_t(block)])].push_back(block);
  }
  return result;
}

DominatorTree computeDominators(const LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  DominatorTree tree{reversePostOrder(graph), std::vector<int>(graph.blocks.size(), -1)};
  std::vector<int>& immediate = tree.immediate;
  std::vector<int> number(graph.blocks.size());
  for (size_t i = 0; i < tree.order.size(); i++) number[size_t(tree.order[i])] = int(i);
  immediate[0] = 0;
  for (bool changed = true; changed;) {
    changed = false;
    for (int block : tree.order) {
      if (block == 0) continue;
      int nearest = -1;
      for (int predecessor : graph.predecessors[size_t(block)]) {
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
  return tree;
}

std::vector<NaturalLoop> findLoops(const LirOptimizer& optimizer, const DominatorTree& tree) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<NaturalLoop> loops;
  for (int latch : tree.order) {
    for (int header : graph.successors[size_t(latch)]) {
      if (!tree.dominates(header, latch)) continue;
      auto loop = std::find_if(loops.begin(), loops.end(),
                               [header](const NaturalLoop& l) { return l.header == header; });
      if (loop == loops.end()) {
        loop = loops.insert(loops.end(), {header, std::vector<uint8_t>(graph.blocks.size()), 1});
        loop->contains[size_t(header)] = 1;
      }
      addLoopBlocks(graph, *loop, latch);
    }
  }
  return loops;
}

std::vector<uint8_t> findDoomedBlocks(const LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<uint8_t> doomed(graph.blocks.size());
  std::vector<int> work;
  for (int block = 0; block < graph.size(); block++) {
    if (!terminatorOf(optimizer, graph.blocks[size_t(block)], LirOpKind::Unreachable)) continue;
    doomed[size_t(block)] = 1;
    work.push_back(block);
  }
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    for (int predecessor : graph.predecessors[size_t(block)]) {
      const std::vector<int>& successors = graph.successors[size_t(predecessor)];
      if (doomed[size_t(predecessor)] ||
          !std::all_of(successors.begin(), successors.end(),
                       [&doomed](int successor) { return doomed[size_t(successor)] != 0; })) {
        continue;
      }
      doomed[size_t(predecessor)] = 1;
      work.push_back(predecessor);
    }
  }
  return doomed;
}

}  // namespace rung
