#include <algorithm>
#include <array>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

// Matchers and automata go through a list of rows by what stands in them: each round waits for the
// address of a row, that of its elements, and the element. A loop that has done so for a while gets
// a copy of all rows behind each other, and goes on in a copy of itself that finds the next element
// at once.
namespace rung {
namespace {

constexpr int maximumLoops = 4;  // in a function
constexpr size_t maximumBlocks = 48;
constexpr size_t maximumNodes = 400;
constexpr size_t maximumSteps = 32;  // from an index back to the element that it comes from
constexpr int64_t firstReads = 128;  // before anybody looks at the size of the table

/// Rows that stand in elements of a list.
struct RowsPlace {
  Id<LirNode> list{};
  int64_t size = 0;   // of the elements
  int64_t field = 0;  // distance of the row in its element

  bool operator==(const RowsPlace&) const = default;
};

/// What a loop reads of the rows.
struct TableRead {
  Id<LirNode> element{};
  Id<LirNode> row{};       // the load of its address
  Id<LirNode> rowIndex{};  // none: `fixedRow`
  int64_t fixedRow = 0;
  Id<LirNode> column{};  // none: `fixedColumn`
  int64_t fixedColumn = 0;
  RowsPlace place{};
};

struct TableLoop {
  LirOptimizer& optimizer;
  NaturalLoop natural;
  Id<LirBlock> entry{};                  // from which control comes into the loop
  std::vector<Id<LirBlock>> latches{};   // from which it comes back to the start
  std::vector<TableRead> reads{};        // the first one leads to the next row
  std::array<Id<LirNode>, 2> written{};  // objects that must be none of the rows

  bool holds(Id<LirNode> value) const { return optimizer.mark[value] == optimizer.lastMark; }
};

/// Reads "index * size".
bool readDistance(const LirOptimizer& optimizer, Id<LirNode> distance, Id<LirNode>& index,
                  int64_t& size) {
  const LirNode& node = nodeAt(optimizer, distance);
  if ((node.kind != LirOpKind::ShiftLeft && node.kind != LirOpKind::Multiply) ||
      !isIntConstant(optimizer, node.b)) {
    return false;
  }
  int64_t number = nodeAt(optimizer, node.b).immediate;
  index = node.a;
  size = node.kind == LirOpKind::Multiply ? number : int64_t(1) << (number & 63);
  return size > 0;
}

bool readRowPlace(const LirOptimizer& optimizer, TableRead& read) {
  const LirNode& load = nodeAt(optimizer, read.row);
  if (load.kind != LirOpKind::Load || load.type != LirValueType::Pointer || isMarked(load))
    return false;
  BufferPlace place = placeInBuffer(optimizer, load.a);
  if (!place.data) return false;
  read.place.list = headerOwner(optimizer, place.data, ListObject::data);
  if (!place.distance) {  // a fixed row of a list that has nothing else in its elements
    read.place.size = 8;
    read.fixedRow = place.offset / 8;
    return place.offset >= 0 && place.offset % 8 == 0;
  }
  read.place.field = place.offset;
  return readDistance(optimizer, place.distance, read.rowIndex, read.place.size) &&
         read.place.field >= 0 && read.place.field < read.place.size;
}

std::optional<TableRead> matchRead(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& load = nodeAt(optimizer, id);
  if (load.kind != LirOpKind::Load || load.type != LirValueType::Int64 || !isTyped(load)) return {};
  TableRead read{.element = id};
  BufferPlace place = placeInBuffer(optimizer, load.a);
  if (!place.data || place.offset < 0 || place.offset % 8 != 0) return {};
  read.row = headerOwner(optimizer, place.data, ListObject::data);
  read.fixedColumn = place.offset / 8;
  if (place.distance) {
    int64_t size = 0;
    if (place.offset != 0 || !readDistance(optimizer, place.distance, read.column, size) ||
        size != 8) {
      return {};
    }
  }
  return readRowPlace(optimizer, read) ? std::optional(read) : std::nullopt;
}

/// Whether the index of the row comes from an element that an earlier round has read.
bool leadsToNextRow(const TableLoop& loop, const TableRead& read) {
  const LirOptimizer& optimizer = loop.optimizer;
  std::vector<Id<LirNode>> values{read.rowIndex};
  for (size_t i = 0; i < values.size() && i < maximumSteps; i++) {
    if (!values[i] || !loop.holds(values[i])) continue;
    if (values[i] == read.element) return true;
    const LirNode& node = nodeAt(optimizer, values[i]);
    if (node.kind != LirOpKind::Phi && !isComputed(node.kind)) continue;
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      if (std::ranges::find(values, value) == values.end()) values.push_back(value);
    }
  }
  return false;
}

/// Whether nothing in the loop changes the rows, given that `written` are none of them.
bool rowsStay(TableLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  std::vector<MemoryAccess> accesses;
  for (const TableRead& read : loop.reads) {
    Id<LirNode> data = addressRoot(optimizer, nodeAt(optimizer, read.element).a);
    Id<LirNode> rows = addressRoot(optimizer, nodeAt(optimizer, read.row).a);
    for (Id<LirNode> load : {read.element, data, read.row, rows}) {
      accesses.push_back(accessOf(optimizer, nodeAt(optimizer, load)));
    }
    MemoryAccess width = accessOf(optimizer, nodeAt(optimizer, data));
    width.address.offset = ListObject::count;
    width.type = LirValueType::Int64;
    accesses.push_back(width);
  }
  auto isKnown = [&](Id<LirNode> list) {
    if (!list || loop.holds(list)) return false;
    for (Id<LirNode>& known : loop.written) {
      if (!known) known = list;
      if (known == list) return true;
    }
    return false;
  };
  return std::ranges::all_of(loop.natural.blocks, [&](int block) {
    return std::ranges::all_of(nodesAt(optimizer, block), [&](Id<LirNode> id) {
      return !isWriter(optimizer, id) ||
             std::ranges::none_of(
                 accesses,
                 [&](const MemoryAccess& access) { return mayChange(optimizer, id, access); }) ||
             isKnown(writtenObject(optimizer, id));
    });
  });
}

/// Whether the rows that the loop goes through stay the same. With `element`: those in which this
/// one stands.
std::optional<TableLoop> findTableLoop(LirOptimizer& optimizer, const NaturalLoop& natural,
                                       Id<LirNode> element = {}) {
  if (natural.blocks.size() > maximumBlocks) return {};
  markNodes(optimizer, natural);
  TableLoop loop{.optimizer = optimizer, .natural = natural};
  for (int before : optimizer.graph.predecessors[size_t(natural.header)]) {
    Id<LirBlock> block = optimizer.graph.blocks[size_t(before)];
    if (isInLoop(natural, before)) {
      loop.latches.push_back(block);
    } else if (std::exchange(loop.entry, block)) {
      return {};
    }
  }
  size_t nodes = 0;
  for (int block : natural.blocks) {
    nodes += nodesAt(optimizer, block).size();
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (std::optional<TableRead> read = matchRead(optimizer, id)) loop.reads.push_back(*read);
    }
  }
  if (nodes > maximumNodes) return {};
  auto first = std::ranges::find_if(loop.reads, [&](const TableRead& read) {
    return element ? read.element == element : leadsToNextRow(loop, read);
  });
  if (first == loop.reads.end() || loop.holds(first->place.list)) return {};
  std::swap(*first, loop.reads.front());
  RowsPlace place = loop.reads.front().place;
  std::erase_if(loop.reads, [&](const TableRead& read) { return read.place != place; });
  return rowsStay(loop) ? std::optional(loop) : std::nullopt;
}

/// What the copy of the loop finds in place of the list.
struct FlatTable {
  Id<LirNode> block{};
  Id<LirNode> elements{};  // the address of the first
  Id<LirNode> rowShift{};  // moves an index to the distance of its row
  Id<LirNode> width{};     // the length of the rows
};

/// Lets the copy of the loop read the table.
void readTable(TableLoop& loop, const BlockCopies& copies, const FlatTable& table) {
  LirOptimizer& optimizer = loop.optimizer;
  constexpr LirValueType word = LirValueType::Int64;
  constexpr LirValueType pointer = LirValueType::Pointer;
  Map<Id<LirNode>, const TableRead*> readOf;
  Set<Id<LirNode>> rows;
  for (const TableRead& read : loop.reads) {
    readOf.add(*copies.values.find(read.element), &read);
    rows.add(mapped(copies.values, read.row));
  }
  for (auto [original, copy] : copies.blocks) {
    std::vector<Id<LirNode>> old = std::exchange(nodesOf(optimizer, copy), {});
    NodeWriter writer{optimizer, &nodesOf(optimizer, copy)};
    for (Id<LirNode> id : old) {
      writer.nodes->push_back(id);
      if (rows.contains(headerOwner(optimizer, id, ListObject::count))) {
        optimizer.replacement[id] = table.width;
      }
      const TableRead* const* found = readOf.find(id);
      if (found == nullptr) continue;
      const TableRead& read = **found;
      Id<LirNode> index =
          read.rowIndex ? mapped(copies.values, read.rowIndex) : writer.number(read.fixedRow);
      Id<LirNode> column =
          read.column ? mapped(copies.values, read.column) : writer.number(read.fixedColumn);
      column = writer.compute(LirOpKind::ShiftLeft, column, writer.number(3));
      Id<LirNode> place = writer.write(LirOpKind::Offset, pointer, table.elements, column);
      index = writer.compute(LirOpKind::ShiftLeft, index, table.rowShift);
      place = writer.write(LirOpKind::Offset, pointer, place, index);
      Id<LirNode> element = writer.write(LirOpKind::Load, word, place);
      growNodeTables(optimizer);
      optimizer.replacement[id] = element;
    }
  }
}

/// Ends the block of the table where control leaves the copy, unless the program ends there.
void endTable(LirOptimizer& optimizer, const BlockCopies& copies, Id<LirNode> table) {
  std::vector<uint8_t> doomed = findDoomedBlocks(optimizer);
  Set<Id<LirBlock>> isCopy;
  for (auto [original, copy] : copies.blocks) isCopy.add(copy);
  std::vector<Id<LirBlock>> added;
  for (auto [original, copy] : copies.blocks) {
    for (int target : optimizer.graph.successors[size_t(optimizer.blockPosition[copy])]) {
      Id<LirBlock> behind = optimizer.graph.blocks[size_t(target)];
      if (isCopy.contains(behind) || doomed[size_t(target)]) continue;
      Id<LirBlock> between = splitEdge(optimizer, copy, behind);
      std::vector<Id<LirNode>> branch = std::exchange(nodesOf(optimizer, between), {});
      optimizer.module.currentBlock = between;
      Id<LirNode> call = lirCallFunction(optimizer.module, optimizer.known.memoryFree, {table});
      nodeAt(optimizer, call).isSlowPath = true;
      nodesOf(optimizer, between).push_back(branch.front());
      added.push_back(between);
    }
  }
  addBlocks(optimizer, added);
  growNodeTables(optimizer);
  buildBlockGraph(optimizer);
}

/// What counts the reads of a loop.
struct ReadCounter {
  Id<LirNode> reads{};  // a slot: how many there have been at the next look at the rows
  Id<LirNode> left{};   // a slot: how many there are until then
};

/// Asks for a copy of the rows. Control goes on at `found`, or at `missing` with another count.
FlatTable writeLook(const TableLoop& loop, const ReadCounter& counter, Id<LirBlock> block,
                    Id<LirBlock> found, Id<LirBlock> missing) {
  LirOptimizer& optimizer = loop.optimizer;
  constexpr LirValueType word = LirValueType::Int64;
  constexpr LirValueType pointer = LirValueType::Pointer;
  NodeWriter writer{optimizer, &nodesOf(optimizer, block)};
  const RowsPlace& place = loop.reads[0].place;
  Id<LirNode> none = makeIntConstant(optimizer, pointer, 0);
  auto written = [&](size_t i) { return loop.written[i] ? loop.written[i] : none; };
  Id<LirNode> size = writer.number(place.size);
  Id<LirNode> field = writer.number(place.field);
  Id<LirNode> reads = writer.write(LirOpKind::Load, word, counter.reads);
  optimizer.module.currentBlock = block;
  Id<LirNode> result = lirCallFunction(optimizer.module, optimizer.known.flattenRows,
                                       {place.list, size, field, written(0), written(1), reads});
  nodeAt(optimizer, result).isSlowPath = true;
  growNodeTables(optimizer);
  writer.choose(LirCompareCode::SignedLess, result, writer.number(0), missing, found);

  writer.nodes = &nodesOf(optimizer, missing);
  Id<LirNode> more = writer.compute(LirOpKind::Subtract, writer.number(0), result);
  writer.write(LirOpKind::Store, word, more, counter.left);
  reads = writer.compute(LirOpKind::Add, reads, more);
  writer.write(LirOpKind::Store, word, reads, counter.reads);
  writer.nodes = &nodesOf(optimizer, found);
  // The loops around know by this that it pays.
  writer.write(LirOpKind::Store, word, writer.number(-1), counter.left);
  auto read = [&](int64_t offset) {
    Id<LirNode> address = writer.write(LirOpKind::Offset, pointer, result, writer.number(offset));
    return writer.write(LirOpKind::Load, word, address);
  };
  return {.block = result,
          .elements =
              writer.write(LirOpKind::Offset, pointer, result, writer.number(FlatRows::elements)),
          .rowShift = read(FlatRows::shift),
          .width = read(FlatRows::width)};
}

/// Lets the loop go on in a copy, which finds the elements at once, when the number of reads that
/// are left compares with 0 like this.
void splitLoop(TableLoop& loop, const ReadCounter& counter, LirCompareCode code) {
  LirOptimizer& optimizer = loop.optimizer;
  const BlockGraph& graph = optimizer.graph;
  Id<LirBlock> header = graph.blocks[size_t(loop.natural.header)];
  BlockCopies copies = copyBlocks(optimizer, blocksOf(optimizer, loop.natural));

  Id<LirBlock> test = newBlock(optimizer, {});
  Id<LirBlock> look = newBlock(optimizer, {});
  Id<LirBlock> missing = newBlock(optimizer, {});
  Id<LirBlock> found = newBlock(optimizer, {});
  Id<LirBlock> back = newForwardingBlock(optimizer, header);
  NodeWriter writer{optimizer, &nodesOf(optimizer, test)};
  Id<LirNode> left = writer.write(LirOpKind::Load, LirValueType::Int64, counter.left);
  writer.choose(code, left, writer.number(0), look, back);
  FlatTable table = writeLook(loop, counter, look, found, missing);
  readTable(loop, copies, table);
  nodesOf(optimizer, missing).push_back(newBranch(optimizer, back));
  nodesOf(optimizer, found).push_back(newBranch(optimizer, *copies.blocks.find(header)));
  for (Id<LirBlock> block : {look, missing, found})
    nodeAt(optimizer, blockTerminator(optimizer, block)).isSlowPath = true;

  std::vector<Id<LirNode>> phis;  // what the ends of the round bring along
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, header)) {
    Id<LirNode> next = lirAppendNode(optimizer.module, LirOpKind::Phi, nodeAt(optimizer, phi).type);
    for (Id<LirBlock> latch : loop.latches) {
      addPhiIncoming(optimizer, next, latch,
                     lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), latch));
      removePhiIncoming(optimizer, phi, latch);
    }
    phis.push_back(next);
    addPhiIncoming(optimizer, phi, back, next);
    Id<LirNode> copy = *copies.values.find(phi);
    removePhiIncoming(optimizer, copy, loop.entry);
    addPhiIncoming(optimizer, copy, found, next);
  }
  std::vector<Id<LirNode>>& tests = nodesOf(optimizer, test);
  tests.insert(tests.begin(), phis.begin(), phis.end());
  for (Id<LirBlock> latch : loop.latches)
    replaceTarget(optimizer, blockTerminator(optimizer, latch), header, test);
  growNodeTables(optimizer);
  addBlocks(optimizer, {test, look, missing, found, back});
  mergeBehindCopies(optimizer, copies);
  endTable(optimizer, copies, table.block);
  placeNewConstants(optimizer);
  growNodeTables(optimizer);
  applyReplacements(optimizer);
}

/// The same for a loop with this header when one around it has been split.
void splitAgain(LirOptimizer& optimizer, const ReadCounter& counter, Id<LirBlock> header,
                Id<LirNode> element) {
  for (const NaturalLoop& natural : findLoops(optimizer, computeDominators(optimizer))) {
    if (optimizer.graph.blocks[size_t(natural.header)] != header) continue;
    std::optional<TableLoop> loop = findTableLoop(optimizer, natural, element);
    if (loop) splitLoop(*loop, counter, LirCompareCode::Equal);
    return;
  }
}

/// Lets the original loop count its reads from the block before it on.
void countReads(LirOptimizer& optimizer, const ReadCounter& counter, Id<LirBlock> entry,
                Id<LirNode> element) {
  constexpr LirValueType word = LirValueType::Int64;
  std::vector<Id<LirNode>> nodes;
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> first = writer.number(firstReads);
  writer.write(LirOpKind::Store, word, first, counter.left);
  writer.write(LirOpKind::Store, word, first, counter.reads);
  insertBeforeTerminator(optimizer, entry, nodes);
  nodes.clear();
  Id<LirNode> left = writer.write(LirOpKind::Load, word, counter.left);
  Id<LirNode> next = writer.compute(LirOpKind::Add, left, writer.number(-1));
  writer.write(LirOpKind::Store, word, next, counter.left);
  auto reader = std::ranges::find_if(currentBlocks(optimizer), [&](Id<LirBlock> block) {
    return std::ranges::find(nodesOf(optimizer, block), element) != nodesOf(optimizer, block).end();
  });
  insertBeforeTerminator(optimizer, *reader, nodes);
  placeNewConstants(optimizer);
  growNodeTables(optimizer);
}

/// Splits the loop, and first the one around it where that reads the same element.
void splitLoops(LirOptimizer& optimizer, TableLoop& loop, std::optional<TableLoop>& around) {
  Id<LirBlock> header = optimizer.graph.blocks[size_t(loop.natural.header)];
  Id<LirNode> element = loop.reads[0].element;
  Id<LirBlock> entry = around ? around->entry : loop.entry;
  ReadCounter counter{.reads = newSlot(optimizer, 8, 8), .left = newSlot(optimizer, 8, 8)};
  insertAtEntry(optimizer, std::vector{counter.reads, counter.left});
  if (around) {
    splitLoop(*around, counter, LirCompareCode::SignedLessOrEqual);
    splitAgain(optimizer, counter, header, element);
  } else {
    splitLoop(loop, counter, LirCompareCode::Equal);
  }
  countReads(optimizer, counter, entry, element);
}

}  // namespace

bool flattenStateTables(LirOptimizer& optimizer) {
  if (!optimizer.known.flattenRows || !optimizer.known.memoryFree) return false;
  findPrivateSlots(optimizer);
  bool changed =
      changeInnermostLoops(optimizer, maximumLoops, [&](const FunctionLoops& all, int innermost) {
        const NaturalLoop& natural = all.loops[size_t(innermost)];
        std::optional<TableLoop> loop = findTableLoop(optimizer, natural);
        if (!loop) return false;
        int parent = all.nest.parent[size_t(innermost)];
        Id<LirNode> element = loop->reads[0].element;
        std::optional<TableLoop> around =
            parent >= 0 ? findTableLoop(optimizer, all.loops[size_t(parent)], element)
                        : std::nullopt;
        splitLoops(optimizer, *loop, around);
        findPrivateSlots(optimizer);
        return true;
      });
  if (!changed) return false;
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  forwardMemoryValues(optimizer);
  return true;
}

}  // namespace rung
