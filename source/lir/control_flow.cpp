#include "lir/control_flow.h"

#include <algorithm>
#include <iterator>

#include "lir/low_ir_builder.h"

namespace rung {
namespace {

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

// The search for dominators numbers the blocks in the order in which a depth-first search finds
// them. For each block it looks for the earliest one from which a path leads there through later
// blocks only, "skipping" those between. Its nearest dominator is the first block above it in the
// tree of the search that nothing skips.
struct DominatorSearch {
  std::vector<int> blocks;  // by number
  std::vector<int> number;  // by block; -1: never found
  std::vector<int> parent;  // by number, like the rest
  std::vector<int> skip{};
  std::vector<int> best{};  // of a finished path above: the number with the earliest `skip`
  std::vector<int> jump{};  // where that path ends
};

DominatorSearch searchDepthFirst(const BlockEdges& successors) {
  DominatorSearch search;
  search.number.assign(successors.size(), -1);
  std::vector<std::pair<int, int>> stack{{0, 0}};  // a block, and the number that led to it
  while (!stack.empty()) {
    auto [block, parent] = stack.back();
    stack.pop_back();
    if (search.number[size_t(block)] >= 0) continue;
    int number = int(search.blocks.size());
    search.number[size_t(block)] = number;
    search.blocks.push_back(block);
    search.parent.push_back(parent);
    const std::vector<int>& next = successors[size_t(block)];
    for (auto it = next.rbegin(); it != next.rend(); ++it) stack.emplace_back(*it, number);
  }
  return search;
}

/// The number with the earliest `skip` on the path from `from` up to, but without, the first one
/// below `finished`. Shortens the path for the next time.
int earliestAbove(DominatorSearch& search, int from, int finished, std::vector<int>& path) {
  std::vector<int>& jump = search.jump;
  while (jump[size_t(from)] >= finished) {
    path.push_back(from);
    from = jump[size_t(from)];
  }
  int last = from;
  while (!path.empty()) {
    int at = path.back();
    path.pop_back();
    int above = search.best[size_t(last)];
    int& own = search.best[size_t(at)];
    if (search.skip[size_t(above)] < search.skip[size_t(own)]) own = above;
    jump[size_t(at)] = jump[size_t(last)];
    last = at;
  }
  return search.best[size_t(last)];
}

void findEarliestSkips(DominatorSearch& search, const BlockEdges& predecessors) {
  int count = int(search.blocks.size());
  search.jump = search.parent;
  for (int i = 0; i < count; i++) search.best.push_back(i);
  search.skip = search.best;
  std::vector<int> path;
  for (int i = count - 1; i > 0; i--) {
    search.skip[size_t(i)] = search.parent[size_t(i)];
    for (int predecessor : predecessors[size_t(search.blocks[size_t(i)])]) {
      int from = search.number[size_t(predecessor)];
      if (from < 0) continue;
      int earliest = search.skip[size_t(earliestAbove(search, from, i + 1, path))];
      search.skip[size_t(i)] = std::min(search.skip[size_t(i)], earliest);
    }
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

std::vector<std::vector<int>> findCircles(const BlockEdges& successors) {
  BlockEdges predecessors = reversedEdges(successors);
  std::vector<bool> visited(successors.size());
  auto visit = [&visited](int block) {
    bool isNew = !visited[size_t(block)];
    visited[size_t(block)] = true;
    return isNew;
  };
  std::vector<std::vector<int>> circles;
  for (int first : reversePostOrder(successors)) {
    if (!visit(first)) continue;
    // Whatever leads to it and was not visited before can be reached from it, too.
    std::vector<int> circle{first};
    for (size_t i = 0; i < circle.size(); i++) {
      std::ranges::copy_if(predecessors[size_t(circle[i])], std::back_inserter(circle), visit);
    }
    if (circle.size() > 1) circles.push_back(std::move(circle));
  }
  return circles;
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
  if (tree.order.empty()) return tree;
  DominatorSearch search = searchDepthFirst(successors);
  findEarliestSkips(search, predecessors);
  tree.immediate[0] = 0;
  std::vector<int>& nearest = search.parent;  // before a block changes, those above it are right
  for (size_t i = 1; i < search.blocks.size(); i++) {
    while (nearest[i] > search.skip[i]) nearest[i] = nearest[size_t(nearest[i])];
    tree.immediate[size_t(search.blocks[i])] = search.blocks[size_t(nearest[i])];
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
