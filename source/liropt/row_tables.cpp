#include <algorithm>
#include <optional>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

// A list of lists has a header for each row: whoever goes through a column, or from row to row by
// what stands in them, reads it each time for the length of the row and the address of its
// elements. Where all rows are as long, that length is one number, and the addresses fit into a
// small table.
namespace rung {
namespace {

constexpr int maximumLoops = 4;      // in a function
constexpr int maximumSearches = 32;  // for loops with rows: each of them reads the function once
constexpr size_t maximumBlocks = 32;
constexpr size_t maximumBlocksAround = 64;  // of a loop around one with rows
constexpr size_t maximumOthers = 2;         // objects that each row is compared with
constexpr size_t maximumSteadyRows = 16;
constexpr int64_t maximumRows = 1024;
/// A table pays after so many rounds of a loop with an inner one that goes from row to row, when
/// these read twice as many rows as there are; for other loops after as many rounds as rows.
constexpr int64_t roundsForNest = 3;

/// What a loop reads of a row that it finds by an index.
struct RowReads {
  Id<LirNode> row{};      // the load of its address
  Id<LirNode> lengths{};  // the load of its length; none when nobody asks
  Id<LirNode> data{};     // the load of the address of its elements
  bool changes = false;   // it is another row from round to round
};

/// A loop in which the rows of a list stay the same.
struct RowLoop {
  LirOptimizer& optimizer;
  NaturalLoop natural;
  LoopWays ways;
  Id<LirNode> rows{};  // the load of the address of the rows
  std::vector<RowReads> reads{};
  LoopRange range{};
  bool isNest = false;  // an inner loop reads the rows
  /// Of the inner loop, when its rounds are known before the nest.
  std::optional<LoopRange> innerRange{};
  /// In front of the largest loop around this one in which the rows still stay the same, when these
  /// objects are none of them: one table is enough for it.
  Id<LirBlock> home{};
  std::vector<Id<LirNode>> others{};
};

/// Where the address of a row is read; without data for other loads.
BufferPlace placeOf(const LirOptimizer& optimizer, Id<LirNode> row) {
  const LirNode& load = nodeAt(optimizer, row);
  if (load.kind != LirOpKind::Load || load.type != LirValueType::Pointer || isMarked(load))
    return {};
  BufferPlace place = placeInBuffer(optimizer, load.a);
  if (!place.distance) {
    bool isRow = uint64_t(place.offset) < maximumRows * 8 && place.offset % 8 == 0;
    return isRow ? place : BufferPlace{};
  }
  const LirNode& distance = nodeAt(optimizer, place.distance);
  bool isRow = place.offset == 0 && distance.kind == LirOpKind::ShiftLeft &&
               isConstant(optimizer, distance.b, 3);
  return isRow ? place : BufferPlace{};
}

/// The rows that the loop reads, when some of them change from round to round. Others are still in
/// it where not every round reads them.
std::vector<RowReads> findRows(LirOptimizer& optimizer, const NaturalLoop& inner) {
  std::vector<RowReads> found;
  markNodes(optimizer, inner);
  for (int position : inner.blocks) {
    for (Id<LirNode> node : nodesAt(optimizer, position)) {
      BufferPlace place = placeOf(optimizer, node);
      bool changes = place.distance && optimizer.mark[place.distance] == optimizer.lastMark;
      if (changes || (place.data && found.size() < maximumSteadyRows)) {
        found.push_back({.row = node, .changes = changes});
      }
    }
  }
  if (std::ranges::none_of(found, &RowReads::changes)) found.clear();
  return found;
}

/// Adds what is read of the rows, and takes away those of which somebody needs more than the
/// header.
void findReads(LirOptimizer& optimizer, std::vector<RowReads>& found) {
  auto readsOf = [&found](Id<LirNode> row) {
    return std::ranges::find_if(found, [row](const RowReads& reads) { return reads.row == row; });
  };
  Set<Id<LirNode>> others;  // rows with other users
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode> user) {
    auto row = readsOf(value);
    if (row != found.end()) {
      const LirNode& node = nodeAt(optimizer, user);
      if (node.kind != LirOpKind::Offset || !isIntConstant(optimizer, node.b)) others.add(value);
      return;
    }
    SplitAddress address = splitAddress(optimizer, value);
    if (address.base == value || (row = readsOf(address.base)) == found.end()) return;
    if (readsHeader(optimizer, user, ListObject::count) && !row->lengths) {
      row->lengths = user;
    } else if (readsHeader(optimizer, user, ListObject::data) && !row->data) {
      row->data = user;
    } else {
      others.add(address.base);
    }
  });
  std::erase_if(found, [&](const RowReads& row) { return !row.data || others.contains(row.row); });
}

/// The objects that must be none of the rows, so that nothing in the loop can change what these
/// loads give; nothing when something may change it anyway. The nodes of the loop have the last
/// mark.
std::optional<std::vector<Id<LirNode>>> findOthers(LirOptimizer& optimizer, const NaturalLoop& loop,
                                                   const std::vector<RowReads>& reads) {
  std::vector<MemoryAccess> accesses;
  for (const RowReads& row : reads) {
    for (Id<LirNode> load : {row.row, row.lengths, row.data}) {
      if (load) accesses.push_back(accessOf(optimizer, nodeAt(optimizer, load)));
    }
  }
  std::vector<Id<LirNode>> others;
  for (int position : loop.blocks) {
    for (Id<LirNode> id : nodesAt(optimizer, position)) {
      auto isChanged = [&](const MemoryAccess& read) { return changes(optimizer, id, read); };
      if (std::ranges::none_of(accesses, isChanged)) continue;
      Id<LirNode> object = writtenObject(optimizer, id);
      if (!object) return {};
      if (optimizer.mark[object] == optimizer.lastMark) {
        // What the loop itself makes is no row, since these stay.
        Id<LirFunction> maker = calleeFunction(optimizer, object);
        if (!maker || !optimizer.facts[maker].makesObject) return {};
      } else if (std::ranges::find(others, object) == others.end()) {
        others.push_back(object);
      }
    }
  }
  return others;
}

/// Whether the loop runs all its rounds, unless the program ends.
bool runsThrough(const LirOptimizer& optimizer, const NaturalLoop& loop,
                 const std::vector<uint8_t>& doomed) {
  std::optional<LoopWays> ways = findLoopWays(optimizer, loop);
  return ways && std::ranges::all_of(loop.blocks, [&](int block) {
           return block == ways->latch ||
                  std::ranges::all_of(optimizer.graph.successors[size_t(block)], [&](int next) {
                    return doomed[size_t(next)] != 0 || isInLoop(loop, next);
                  });
         });
}

/// Needs the marks of the nodes in the whole loop.
std::optional<LoopRange> findInnerRange(const RowLoop& loop, const NaturalLoop& inner) {
  LirOptimizer& optimizer = loop.optimizer;
  std::optional<LoopWays> ways = findLoopWays(optimizer, inner);
  std::optional<LoopRange> range =
      ways ? findLoopRange(optimizer, inner, *ways) : std::optional<LoopRange>{};
  auto isKnown = [&](Id<LirNode> bound) {
    return isIntConstant(optimizer, bound) || optimizer.mark[bound] != optimizer.lastMark;
  };
  return range && isKnown(range->start) && isKnown(range->limit) ? range : std::nullopt;
}

/// `place` is that of the loop in the nest.
void findHome(RowLoop& loop, const FunctionLoops& all, int place) {
  LirOptimizer& optimizer = loop.optimizer;
  const std::vector<int>& parent = all.nest.parent;
  for (int around = parent[size_t(place)]; around >= 0; around = parent[size_t(around)]) {
    const NaturalLoop& natural = all.loops[size_t(around)];
    int entry = findBlockBefore(optimizer, all.tree, natural.header);
    if (natural.blocks.size() > maximumBlocksAround || entry < 0) return;
    markNodes(optimizer, natural);
    if (optimizer.mark[loop.rows] == optimizer.lastMark) return;
    std::optional<std::vector<Id<LirNode>>> others = findOthers(optimizer, natural, loop.reads);
    if (!others || others->size() > maximumOthers) return;
    loop.home = optimizer.graph.blocks[size_t(entry)];
    loop.others = std::move(*others);
  }
}

/// The largest loop around the inner one in which its rows stay the same.
std::optional<RowLoop> findRowLoop(LirOptimizer& optimizer, const FunctionLoops& all, int innermost,
                                   std::vector<RowReads> reads) {
  findReads(optimizer, reads);
  auto changing = std::ranges::find_if(reads, &RowReads::changes);
  if (changing == reads.end()) return {};
  Id<LirNode> rows = placeOf(optimizer, changing->row).data;
  std::erase_if(reads,
                [&](const RowReads& row) { return placeOf(optimizer, row.row).data != rows; });
  std::vector<uint8_t> doomed = findDoomedBlocks(optimizer);
  int found = -1;
  for (int loop = innermost; loop >= 0; loop = all.nest.parent[size_t(loop)]) {
    const NaturalLoop& natural = all.loops[size_t(loop)];
    if (natural.blocks.size() > maximumBlocks || !runsThrough(optimizer, natural, doomed)) break;
    markNodes(optimizer, natural);
    if (optimizer.mark[rows] == optimizer.lastMark) break;
    std::optional<std::vector<Id<LirNode>>> others = findOthers(optimizer, natural, reads);
    if (!others || !others->empty()) break;
    found = loop;
  }
  if (found < 0) return {};
  std::optional<LoopWays> ways = findLoopWays(optimizer, all.loops[size_t(found)]);
  if (!ways) return {};
  RowLoop loop{.optimizer = optimizer,
               .natural = all.loops[size_t(found)],
               .ways = *ways,
               .rows = rows,
               .reads = std::move(reads),
               .isNest = found != innermost};
  findHome(loop, all, found);
  markNodes(optimizer, loop.natural);
  auto isInside = [&](Id<LirNode> load) {
    return !load || optimizer.mark[load] == optimizer.lastMark;
  };
  // What is read of a row behind the loop needs the row itself.
  if (!std::ranges::all_of(loop.reads, [&](const RowReads& row) {
        return isInside(row.lengths) && isInside(row.data);
      })) {
    return {};
  }
  std::optional<LoopRange> range = findLoopRange(optimizer, loop.natural, *ways);
  if (!range) return {};
  loop.range = *range;
  if (loop.isNest) loop.innerRange = findInnerRange(loop, all.loops[size_t(innermost)]);
  return loop;
}

Id<LirNode> writeHeaderRead(NodeWriter& writer, Id<LirNode> list, int64_t word, LirValueType type) {
  Id<LirNode> address =
      writer.write(LirOpKind::Offset, LirValueType::Pointer, list, writer.number(word));
  Id<LirNode> load = writer.write(LirOpKind::Load, type, address);
  nodeAt(writer.optimizer, load).code = 1;
  return load;
}

/// Fills the table and gives the length that all rows have.
Id<LirNode> writeTable(PathWriter& writer, const RowLoop& loop, Id<LirNode> table) {
  LirOptimizer& optimizer = writer.optimizer;
  constexpr LirValueType word = LirValueType::Int64;
  constexpr LirValueType pointer = LirValueType::Pointer;
  Id<LirNode> none = makeIntConstant(optimizer, pointer, 0);
  Id<LirNode> list = splitAddress(optimizer, nodeAt(optimizer, loop.rows).a).base;
  // They may as well stand in an array in the first one of a list of records.
  Id<LirNode> element = writeHeaderRead(writer, list, ListObject::element, pointer);
  Id<LirNode> size = writeHeaderRead(writer, element, TypeDescription::size, word);
  writer.require(LirCompareCode::Equal, size, writer.number(8));
  Id<LirNode> count = writeHeaderRead(writer, list, ListObject::count, word);
  Id<LirNode> last = writer.compute(LirOpKind::Add, count, writer.number(-1));
  writer.require(LirCompareCode::UnsignedLess, last, writer.number(maximumRows));
  auto roundsOf = [&](const LoopRange& range) {
    auto bound = [&](Id<LirNode> value) {
      return isIntConstant(optimizer, value) ? writer.number(signedConstant(optimizer, value))
                                             : value;
    };
    return writer.compute(LirOpKind::Subtract, bound(range.limit), bound(range.start));
  };
  Id<LirNode> rounds = roundsOf(loop.range);
  writer.require(LirCompareCode::SignedLess, loop.isNest ? writer.number(roundsForNest) : count,
                 rounds);
  if (loop.innerRange) {
    Id<LirNode> all = writer.compute(LirOpKind::Multiply, rounds, roundsOf(*loop.innerRange));
    Id<LirNode> enough = writer.compute(LirOpKind::Add, count, count);
    writer.require(LirCompareCode::SignedLess, enough, all);
  }
  Id<LirNode> first = writer.write(LirOpKind::Load, pointer, loop.rows);
  writer.require(LirCompareCode::NotEqual, first, none);
  for (Id<LirNode> other : loop.others) writer.require(LirCompareCode::NotEqual, list, other);
  Id<LirNode> length = writeHeaderRead(writer, first, ListObject::count, word);

  Id<LirBlock> before = writer.block;
  Id<LirBlock> header = newBlock(optimizer, {});
  writer.nodes->push_back(newBranch(optimizer, header));
  writer.begin(header);
  Id<LirNode> index = writer.write(LirOpKind::Phi, word, {});
  Id<LirNode> distance = writer.compute(LirOpKind::ShiftLeft, index, writer.number(3));
  Id<LirNode> place = writer.write(LirOpKind::Offset, pointer, loop.rows, distance);
  Id<LirNode> row = writer.write(LirOpKind::Load, pointer, place);
  writer.require(LirCompareCode::NotEqual, row, none);
  for (Id<LirNode> other : loop.others) writer.require(LirCompareCode::NotEqual, row, other);
  Id<LirNode> own = writeHeaderRead(writer, row, ListObject::count, word);
  writer.require(LirCompareCode::Equal, own, length);
  Id<LirNode> data = writeHeaderRead(writer, row, ListObject::data, pointer);
  Id<LirNode> entry = writer.write(LirOpKind::Offset, pointer, table, distance);
  writer.write(LirOpKind::Store, pointer, data, entry);
  Id<LirNode> next = writer.compute(LirOpKind::Add, index, writer.number(1));
  Id<LirBlock> behind = newBlock(optimizer, {});
  writer.choose(LirCompareCode::SignedLess, next, count, header, behind);
  setPhiIncoming(optimizer, index, {before, writer.block}, {writer.number(0), next});
  writer.begin(behind);
  return length;
}

/// The same, but only where no earlier round of a loop around this one has done so. The length then
/// waits in the slot `knownLength`.
Id<LirNode> writeTableOnce(PathWriter& writer, const RowLoop& loop, Id<LirNode> table,
                           Id<LirNode> knownLength) {
  LirOptimizer& optimizer = loop.optimizer;
  constexpr LirValueType word = LirValueType::Int64;
  Id<LirNode> noTable = writer.number(-1);
  std::vector<Id<LirNode>> start;
  NodeWriter{optimizer, &start}.write(LirOpKind::Store, word, noTable, knownLength);
  insertBeforeTerminator(optimizer, loop.home, start);

  Id<LirBlock> before = writer.block;
  Id<LirBlock> empty = newBlock(optimizer, {});
  Id<LirBlock> ready = newBlock(optimizer, {});
  Id<LirNode> known = writer.write(LirOpKind::Load, word, knownLength);
  writer.choose(LirCompareCode::SignedLess, known, writer.number(0), empty, ready);
  writer.begin(empty);
  Id<LirNode> length = writeTable(writer, loop, table);
  writer.write(LirOpKind::Store, word, length, knownLength);
  writer.nodes->push_back(newBranch(optimizer, ready));
  Id<LirBlock> behind = writer.block;
  writer.begin(ready);
  Id<LirNode> result = writer.write(LirOpKind::Phi, word, {});
  setPhiIncoming(optimizer, result, {before, behind}, {known, length});
  return result;
}

/// Lets the copy of the loop find the row in the table.
void readTable(LirOptimizer& optimizer, const BlockCopies& copies, const RowReads& row,
               Id<LirNode> table, Id<LirNode> length) {
  if (row.lengths) optimizer.replacement[*copies.values.find(row.lengths)] = length;
  // The load of the row now gives the address of its elements.
  Id<LirNode> load = *copies.values.find(row.row);
  BufferPlace rowPlace = placeOf(optimizer, load);
  Id<LirNode> distance = rowPlace.distance
                             ? rowPlace.distance
                             : makeIntConstant(optimizer, LirValueType::Int64, rowPlace.offset);
  Id<LirNode> place =
      lirAppendNode(optimizer.module, LirOpKind::Offset, LirValueType::Pointer, table, distance);
  growNodeTables(optimizer);
  for (auto [original, copy] : copies.blocks) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, copy);
    auto at = std::ranges::find(nodes, load);
    if (at == nodes.end()) continue;
    nodes.insert(at, place);
    break;
  }
  nodeAt(optimizer, load).a = place;
  optimizer.replacement[*copies.values.find(row.data)] = load;
}

/// Gives the loop a copy that finds its rows in a table.
void splitLoop(RowLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  const BlockGraph& graph = optimizer.graph;
  Id<LirBlock> header = graph.blocks[size_t(loop.natural.header)];
  Id<LirBlock> entry = graph.blocks[size_t(loop.ways.entry)];
  Id<LirBlock> beforeSlow = newForwardingBlock(optimizer, header);
  PathWriter writer{{optimizer}, beforeSlow};
  Id<LirBlock> start = newBlock(optimizer, {});
  writer.begin(start);
  Id<LirNode> table = newSlot(optimizer, maximumRows * 8, 8);
  std::vector<Id<LirNode>> slots{table};
  if (loop.home) slots.push_back(newSlot(optimizer, 8, 8));
  Id<LirNode> length = loop.home ? writeTableOnce(writer, loop, table, slots.back())
                                 : writeTable(writer, loop, table);
  replaceTarget(optimizer, blockTerminator(optimizer, entry), header, start);
  replacePhiBlocks(optimizer, header, entry, beforeSlow);

  std::vector<Id<LirBlock>> originals = blocksOf(optimizer, loop.natural);
  BlockCopies copies = copyBlocks(optimizer, originals);
  Id<LirBlock> copiedHeader = *copies.blocks.find(header);
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, copiedHeader)) {
    replacePhiBlock(optimizer, phi, beforeSlow, writer.block);
  }
  for (Id<LirBlock> block : originals)
    nodeAt(optimizer, blockTerminator(optimizer, block)).isSlowPath = true;
  for (const RowReads& row : loop.reads) readTable(optimizer, copies, row, table, length);
  writer.nodes->push_back(newBranch(optimizer, copiedHeader));
  writer.added.push_back(beforeSlow);
  addBlocks(optimizer, writer.added);
  mergeBehindCopies(optimizer, copies);
  insertAtEntry(optimizer, slots);
  placeNewConstants(optimizer);
  growNodeTables(optimizer);
  applyReplacements(optimizer);
}

}  // namespace

bool tabulateRows(LirOptimizer& optimizer) {
  // Each call of a recursion would need room for a table.
  if (countOwnCalls(optimizer) > 0 || optimizer.facts[optimizer.function].isInCircle) return false;
  int searches = 0;
  return changeInnermostLoops(
      optimizer, maximumLoops, [&](const FunctionLoops& all, int innermost) {
        if (searches == maximumSearches) return false;
        std::vector<RowReads> rows = findRows(optimizer, all.loops[size_t(innermost)]);
        if (rows.empty()) return false;
        searches++;
        std::optional<RowLoop> loop = findRowLoop(optimizer, all, innermost, std::move(rows));
        if (loop) splitLoop(*loop);
        return loop.has_value();
      });
}

}  // namespace rung
