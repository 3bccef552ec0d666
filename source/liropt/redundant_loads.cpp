#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumKnownMemory = 48;
constexpr size_t maximumJoins = 2000;

/// What a place in memory is known to hold.
struct KnownMemory {
  MemoryAccess access;
  Id<LirNode> value{};
  int join = -1;  // in place of a value: where ways with different ones meet

  bool operator==(const KnownMemory&) const = default;
};

/// Whether this is the entry of a map, which a call has given. The call stands in place of the
/// address.
bool isOfEntry(const MemoryAccess& known) { return known.type == LirValueType::None; }

/// The ways to a block leave different values in the same place, which belongs to the program: for
/// the lengths of lists there are better ways.
struct MemoryJoin {
  int block = 0;
  std::vector<std::pair<int, KnownMemory>> ways{};  // from which block
  Id<LirNode> phi{};                                // when a load needs it
};

struct LoadSearch {
  LirOptimizer& optimizer;
  std::vector<std::vector<KnownMemory>> known{};  // behind each block
  std::vector<MemoryJoin> joins{};
};

Id<LirNode> valueOf(LoadSearch& search, const KnownMemory& memory) {
  if (memory.join < 0) return memory.value;
  LirOptimizer& optimizer = search.optimizer;
  auto join = size_t(memory.join);
  if (search.joins[join].phi) return search.joins[join].phi;
  LirValueType type = memory.access.type;
  if (isOfEntry(memory.access)) type = nodeAt(optimizer, memory.access.address.base).type;
  Id<LirNode> phi = lirAppendNode(optimizer.module, LirOpKind::Phi, type);
  growNodeTables(optimizer);
  search.joins[join].phi = phi;
  for (const auto& [block, left] : search.joins[join].ways) {
    addPhiIncoming(optimizer, phi, optimizer.graph.blocks[size_t(block)], valueOf(search, left));
  }
  return phi;
}

void forgetChanged(const LirOptimizer& optimizer, Id<LirNode> writer,
                   std::vector<KnownMemory>& known) {
  if (!isWriter(optimizer, writer)) return;
  std::erase_if(known, [&](const KnownMemory& memory) {
    return mayChange(optimizer, writer, memory.access);
  });
}

bool givesEntry(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && optimizer.facts[callee].givesEntry;
}

/// Whether both calls give the entry of the same key in the same map.
bool giveSameEntry(const LirOptimizer& optimizer, Id<LirNode> first, Id<LirNode> second) {
  std::span<const Id<LirNode>> a = lirOperands(optimizer.module, nodeAt(optimizer, first));
  std::span<const Id<LirNode>> b = lirOperands(optimizer.module, nodeAt(optimizer, second));
  if (givesEntry(optimizer, first) && givesEntry(optimizer, second))
    return a[0] == b[0] && a[1] == b[1];
  return isMapSearch(optimizer, first) && isMapSearch(optimizer, second) &&
         nodeAt(optimizer, first).symbol == nodeAt(optimizer, second).symbol &&
         std::ranges::equal(a, b);
}

/// What is known of the entry that the call gives.
auto findEntry(const LirOptimizer& optimizer, const std::vector<KnownMemory>& known,
               Id<LirNode> call) {
  return std::ranges::find_if(known, [&](const KnownMemory& memory) {
    return isOfEntry(memory.access) && giveSameEntry(optimizer, memory.access.address.base, call);
  });
}

bool isSamePlace(const LirOptimizer& optimizer, const MemoryAccess& a, const MemoryAccess& b) {
  return a == b ||
         (isOfEntry(a) && isOfEntry(b) && giveSameEntry(optimizer, a.address.base, b.address.base));
}

void forwardBlockLoads(LoadSearch& search, Id<LirBlock> block, std::vector<KnownMemory>& known) {
  LirOptimizer& optimizer = search.optimizer;
  auto remember = [&known](const MemoryAccess& access, Id<LirNode> value) {
    if (known.size() < maximumKnownMemory) known.push_back({access, value});
  };
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    resolveOperands(optimizer, id);
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Load) {
      MemoryAccess load = accessOf(optimizer, node);
      auto same = std::find_if(known.begin(), known.end(), [&load](const KnownMemory& memory) {
        const SplitAddress& address = memory.access.address;
        return address.base == load.address.base && address.offset == load.address.offset &&
               memory.access.type == load.type;
      });
      if (same != known.end()) {
        Id<LirNode> value = valueOf(search, *same);
        optimizer.replacement[id] = value;
      } else {
        remember(load, id);
      }
    } else if (node.kind == LirOpKind::Store) {
      forgetChanged(optimizer, id, known);
      MemoryAccess store = accessOf(optimizer, node);
      store.isMarked = store.isHeaderStore = false;  // the next ordinary store may write there, too
      store.written = 0;
      store.isAppend = false;
      if (nodeAt(optimizer, node.a).type == node.type) remember(store, node.a);
    } else if (isMapSearch(optimizer, id)) {
      auto same = findEntry(optimizer, known, id);
      if (same != known.end()) {
        Id<LirNode> entry = valueOf(search, *same);
        optimizer.replacement[id] = entry;
      } else {
        // Values of the program and counts of references lie elsewhere than what is searched. A key
        // at an address is such a value.
        bool readsKey = calleeFunction(optimizer, id) == optimizer.known.mapFindWords;
        remember({.address = {id}, .isTyped = !readsKey}, id);
      }
    } else if (givesEntry(optimizer, id)) {
      auto same = findEntry(optimizer, known, id);
      MemoryAccess entry =
          same != known.end() ? same->access : MemoryAccess{.address = {id}, .isTyped = true};
      forgetChanged(optimizer, id, known);
      remember(entry, id);
    } else {
      forgetChanged(optimizer, id, known);
    }
  }
}

/// What is known in the block when control comes from any of the others.
std::vector<KnownMemory> knownBehind(LoadSearch& search, const std::vector<int>& ways, int block,
                                     bool canJoin) {
  std::vector<KnownMemory> known;
  std::vector<const KnownMemory*> left;  // by each way in the same place
  for (const KnownMemory& memory : search.known[size_t(ways[0])]) {
    left.clear();
    for (int way : ways) {
      const std::vector<KnownMemory>& there = search.known[size_t(way)];
      auto found = std::find_if(there.begin(), there.end(), [&](const KnownMemory& same) {
        return isSamePlace(search.optimizer, memory.access, same.access);
      });
      if (found == there.end()) break;
      left.push_back(&*found);
    }
    if (left.size() < ways.size()) continue;
    bool isSame = std::all_of(left.begin(), left.end(),
                              [&memory](const KnownMemory* other) { return *other == memory; });
    if (isSame) {
      known.push_back(memory);
    } else if (canJoin && memory.access.isTyped && search.joins.size() < maximumJoins) {
      known.push_back({.access = memory.access, .join = int(search.joins.size())});
      search.joins.push_back({.block = block});
      for (size_t i = 0; i < ways.size(); i++) {
        search.joins.back().ways.emplace_back(ways[i], *left[i]);
      }
    }
  }
  return known;
}

/// Leaves only what stays the same in all rounds of the loop.
void keepSteady(const LirOptimizer& optimizer, const NaturalLoop& loop,
                std::vector<KnownMemory>& known) {
  for (int block : loop.blocks) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (known.empty()) return;
      forgetChanged(optimizer, id, known);
    }
  }
}

}  // namespace

bool removeRedundantLoads(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  findPrivateSlots(optimizer);
  const BlockGraph& graph = optimizer.graph;
  DominatorTree tree;
  std::vector<NaturalLoop> loops;
  std::vector<int> loopAt(graph.blocks.size(), -1);  // by its header
  if (hasReturningEdge(graph)) {
    tree = computeDominators(optimizer);
    loops = findLoops(optimizer, tree);
    for (size_t i = 0; i < loops.size(); i++) loopAt[size_t(loops[i].header)] = int(i);
  }
  LoadSearch search{optimizer};
  search.known.resize(graph.blocks.size());
  std::vector<uint8_t> visited(graph.blocks.size());
  for (int block : reversePostOrder(graph.successors)) {
    std::vector<KnownMemory>& here = search.known[size_t(block)];
    int loop = loopAt[size_t(block)];
    bool isKnown = true;
    std::vector<int> ways;
    for (int before : graph.predecessors[size_t(block)]) {
      if (visited[size_t(before)]) {
        ways.push_back(before);
      } else {
        // A way back into a loop, or into the middle of one.
        isKnown &= loop >= 0 && tree.dominates(block, before);
      }
    }
    if (isKnown && !ways.empty()) here = knownBehind(search, ways, block, loop < 0);
    if (loop >= 0) keepSteady(optimizer, loops[size_t(loop)], here);
    forwardBlockLoads(search, graph.blocks[size_t(block)], here);
    visited[size_t(block)] = 1;
  }
  for (const MemoryJoin& join : search.joins) {
    if (join.phi) insertPhi(optimizer, graph.blocks[size_t(join.block)], join.phi);
  }
  return removeReplacedNodes(optimizer);
}

}  // namespace rung
