#include <algorithm>

#include "liropt/passes.h"

// A loop that moves a position which an object keeps, as in `self.at += 1`, reads in each round
// what it has stored in the last one. Such reads take the stored values in place of the memory.
namespace rung {
namespace {

constexpr int maximumBlocks = 48;   // for each read
constexpr int maximumNodes = 1000;  // the same

/// What a place in memory holds at some point. Nothing when nobody knows.
struct Content {
  Id<LirNode> value{};
  int meeting = -1;          // in place of a value: what comes together there
  bool isReadFirst = false;  // in place of both: only memory tells, before the loop

  explicit operator bool() const { return value || meeting >= 0 || isReadFirst; }
  bool operator==(const Content&) const = default;
};

/// Contents that come to the start of a block.
struct Meeting {
  int block = 0;
  std::vector<Content> ways{};  // by predecessor
  Id<LirNode> phi{};
};

struct LoadSearch {
  const LirOptimizer& optimizer;
  const DominatorTree& tree;
  MemoryAccess access{};
  int home = 0;              // the block of the load
  bool canReadFirst = true;  // whether nothing in the block can end the program before the load
  int blocksLeft = maximumBlocks;
  int nodesLeft = maximumNodes;
  std::vector<Meeting> meetings{};
};

Content contentAtStart(LoadSearch& search, int block);

/// What the place holds in front of the node with this index.
Content contentBefore(LoadSearch& search, int block, size_t index) {
  const LirOptimizer& optimizer = search.optimizer;
  const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
  const MemoryAccess& access = search.access;
  while (index-- > 0) {
    Id<LirNode> id = nodes[index];
    const LirNode& node = nodeAt(optimizer, id);
    if (id == access.address.base || --search.nodesLeft < 0) return {};
    bool isStore = node.kind == LirOpKind::Store;
    if (isStore || node.kind == LirOpKind::Load) {
      MemoryAccess other = accessOf(optimizer, node);
      if (other.address == access.address && other.type == access.type) {
        Id<LirNode> value = isStore ? node.a : id;
        return nodeAt(optimizer, value).type == access.type ? Content{.value = value} : Content{};
      }
    }
    if (changes(optimizer, id, access)) return {};
    if (search.meetings.empty()) search.canReadFirst &= !isCall(node.kind);
  }
  return contentAtStart(search, block);
}

Content contentAtStart(LoadSearch& search, int block) {
  const std::vector<int>& before = search.optimizer.graph.predecessors[size_t(block)];
  if (before.empty() || --search.blocksLeft < 0) return {};
  auto atEnd = [&search](int from) {
    return contentBefore(search, from, nodesAt(search.optimizer, from).size());
  };
  if (before.size() == 1) return atEnd(before[0]);
  auto same = std::ranges::find(search.meetings, block, &Meeting::block);
  if (same != search.meetings.end()) return {.meeting = int(same - search.meetings.begin())};
  auto isFromRound = [&](int from) { return search.tree.dominates(block, from); };
  bool canReadFirst = block == search.home && search.meetings.empty() && search.canReadFirst &&
                      std::ranges::any_of(before, isFromRound);
  int meeting = int(search.meetings.size());
  search.meetings.push_back({.block = block});
  std::vector<Content> ways;
  for (int from : before) {
    size_t known = search.meetings.size();
    ways.push_back(atEnd(from));
    if (ways.back()) continue;
    if (!canReadFirst || isFromRound(from)) return {};
    search.meetings.resize(known);
    ways.back().isReadFirst = true;
  }
  bool isSame = ways[0].value && std::ranges::count(ways, ways[0]) == ptrdiff_t(ways.size());
  if (isSame && meeting + 1 == int(search.meetings.size())) {
    search.meetings.pop_back();
    return ways[0];
  }
  search.meetings[size_t(meeting)].ways = std::move(ways);
  return {.meeting = meeting};
}

/// A way into a loop on which a place is read.
struct FirstRead {
  Id<LirBlock> from{};
  Id<LirBlock> to{};
  std::vector<Id<LirNode>> nodes{};
};

/// Puts phis where contents meet.
void writeMeetings(LirOptimizer& optimizer, LoadSearch& search, Id<LirNode> load,
                   std::vector<FirstRead>& reads) {
  for (Meeting& meeting : search.meetings) {
    meeting.phi = lirAppendNode(optimizer.module, LirOpKind::Phi, search.access.type);
  }
  for (const Meeting& meeting : search.meetings) {
    Id<LirBlock> block = optimizer.graph.blocks[size_t(meeting.block)];
    std::vector<Id<LirBlock>> blocks;
    std::vector<Id<LirNode>> values;
    for (size_t i = 0; i < meeting.ways.size(); i++) {
      const Content& way = meeting.ways[i];
      int from = optimizer.graph.predecessors[size_t(meeting.block)][i];
      blocks.push_back(optimizer.graph.blocks[size_t(from)]);
      if (way.isReadFirst) {
        reads.push_back({blocks.back(), block});
        values.push_back(copyLoad(optimizer, load, search.access.address.base, reads.back().nodes));
      } else {
        values.push_back(way.value ? way.value : search.meetings[size_t(way.meeting)].phi);
      }
    }
    growNodeTables(optimizer);
    setPhiIncoming(optimizer, meeting.phi, blocks, values);
    insertPhi(optimizer, block, meeting.phi);
  }
}

void placeFirstReads(LirOptimizer& optimizer, const std::vector<FirstRead>& reads) {
  Map<std::pair<Id<LirBlock>, Id<LirBlock>>, Id<LirBlock>> places;
  std::vector<Id<LirBlock>> added;
  for (const FirstRead& read : reads) {
    Id<LirBlock>& place = places[{read.from, read.to}];
    if (!place) {
      place = read.from;
      if (!terminatorOf(optimizer, read.from, LirOpKind::Branch)) {
        place = splitEdge(optimizer, read.from, read.to);
        added.push_back(place);
      }
    }
    insertBeforeTerminator(optimizer, place, read.nodes);
  }
  if (!added.empty()) addBlocks(optimizer, added);
}

/// Of fields and elements.
Set<std::pair<Id<LirNode>, int64_t>> findStoredPlaces(LirOptimizer& optimizer) {
  Set<std::pair<Id<LirNode>, int64_t>> stored;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Store || isMarked(node)) return;
    SplitAddress address = splitAddress(optimizer, node.b);
    stored.add({address.base, address.offset});
  });
  return stored;
}

/// The loads with several users. The only user of a load can take its value from memory itself.
Set<Id<LirNode>> findSharedLoads(LirOptimizer& optimizer) {
  Set<Id<LirNode>> used;
  Set<Id<LirNode>> shared;
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode>) {
    if (nodeAt(optimizer, value).kind == LirOpKind::Load && !used.add(value)) shared.add(value);
  });
  return shared;
}

}  // namespace

bool mergeStoredValues(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  Set<std::pair<Id<LirNode>, int64_t>> stored = findStoredPlaces(optimizer);
  if (stored.empty()) return false;
  Set<Id<LirNode>> shared = findSharedLoads(optimizer);
  findPrivateSlots(optimizer);
  DominatorTree tree = computeDominators(optimizer);
  std::vector<uint8_t> inLoop = findLoopBlocks(optimizer);
  std::vector<FirstRead> reads;
  bool changed = false;
  for (int block = 0; block < optimizer.graph.size(); block++) {
    if (!inLoop[size_t(block)]) continue;
    const std::vector<Id<LirNode>> nodes = nodesAt(optimizer, block);
    for (size_t index = 0; index < nodes.size(); index++) {
      const LirNode& load = nodeAt(optimizer, nodes[index]);
      if (!shared.contains(nodes[index]) || isMarked(load)) continue;
      LoadSearch search{
          .optimizer = optimizer, .tree = tree, .access = accessOf(optimizer, load), .home = block};
      const SplitAddress& address = search.access.address;
      if (!stored.contains(std::pair{address.base, address.offset})) continue;
      size_t added = nodesAt(optimizer, block).size() - nodes.size();  // phis before it
      Content content = contentBefore(search, block, index + added);
      if (!content) continue;
      writeMeetings(optimizer, search, nodes[index], reads);
      optimizer.replacement[nodes[index]] =
          content.value ? content.value : search.meetings[size_t(content.meeting)].phi;
      changed = true;
    }
  }
  placeFirstReads(optimizer, reads);
  placeNewConstants(optimizer);
  if (changed) removeReplacedNodes(optimizer);
  return changed;
}

}  // namespace rung
