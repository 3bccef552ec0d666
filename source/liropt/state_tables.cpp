#include <algorithm>
#include <array>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

// Matchers and automata go through a list of rows by what stands in them: each round waits for the
// address of a row, that of its elements, and the element. A loop that has done so for a while gets
// a copy of all rows behind each other, of short numbers, and goes on in a copy of itself that
// finds the next element at once.
namespace rung {
namespace {

constexpr int maximumLoops = 4;  // in a function
constexpr size_t maximumBlocks = 48;
constexpr size_t maximumNodes = 400;
constexpr size_t maximumSteps = 32;  // from an index back to the element that it comes from
constexpr int64_t firstReads = 256;  // before anybody looks at the size of the table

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
  const NaturalLoop& natural;
  LoopWays ways{};
  std::vector<TableRead> reads{};        // the first one leads to the next row
  std::array<Id<LirNode>, 2> written{};  // objects that must be none of the rows

  bool holds(Id<LirNode> value) const { return optimizer.mark[value] == optimizer.lastMark; }
};

/// The object whose header word this loads; none for other values.
Id<LirNode> objectOf(const LirOptimizer& optimizer, Id<LirNode> load, int64_t word) {
  const LirNode& node = nodeAt(optimizer, load);
  if (node.kind != LirOpKind::Load || !isMarked(node)) return {};
  SplitAddress address = splitAddress(optimizer, node.a);
  return address.offset == word ? address.base : Id<LirNode>{};
}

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
  SplitAddress address = splitAddress(optimizer, load.a);
  read.place.list = objectOf(optimizer, address.base, ListObject::data);
  if (read.place.list) {  // a fixed row of a list that has nothing else in its elements
    read.place.size = 8;
    read.fixedRow = address.offset / 8;
    return address.offset >= 0 && address.offset % 8 == 0;
  }
  const LirNode& element = nodeAt(optimizer, address.base);
  if (element.kind != LirOpKind::Offset) return false;
  read.place.list = objectOf(optimizer, element.a, ListObject::data);
  read.place.field = address.offset;
  return read.place.list && readDistance(optimizer, element.b, read.rowIndex, read.place.size) &&
         read.place.field >= 0 && read.place.field < read.place.size;
}

std::optional<TableRead> matchRead(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& load = nodeAt(optimizer, id);
  if (load.kind != LirOpKind::Load || load.type != LirValueType::Int64 || !isTyped(load)) return {};
  TableRead read{.element = id};
  SplitAddress address = splitAddress(optimizer, load.a);
  Id<LirNode> data = address.base;
  read.fixedColumn = address.offset / 8;
  const LirNode& place = nodeAt(optimizer, data);
  if (place.kind == LirOpKind::Offset) {
    int64_t size = 0;
    if (address.offset != 0 || !readDistance(optimizer, place.b, read.column, size) || size != 8)
      return {};
    data = place.a;
  }
  read.row = objectOf(optimizer, data, ListObject::data);
  bool isWhole = address.offset >= 0 && address.offset % 8 == 0;
  return read.row && isWhole && readRowPlace(optimizer, read) ? std::optional(read) : std::nullopt;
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

/// The list in whose elements the address lies; none when that is not known.
Id<LirNode> listAround(const LirOptimizer& optimizer, Id<LirNode> address, int depth = 0) {
  constexpr int maximumDepth = 3;
  while (nodeAt(optimizer, address).kind == LirOpKind::Offset)
    address = nodeAt(optimizer, address).a;
  const LirNode& node = nodeAt(optimizer, address);
  if (node.kind != LirOpKind::Phi) return objectOf(optimizer, address, ListObject::data);
  if (depth == maximumDepth) return {};
  Id<LirNode> found;
  for (Id<LirNode> value : lirOperands(optimizer.module, node)) {
    if (value == address) continue;
    Id<LirNode> list = listAround(optimizer, value, depth + 1);
    if (!list || (found && found != list)) return {};
    found = list;
  }
  return found;
}

/// The object to whose header or elements the node writes, and to nothing else; none when that is
/// not known.
Id<LirNode> writtenObject(const LirOptimizer& optimizer, Id<LirNode> writer) {
  const LirNode& node = nodeAt(optimizer, writer);
  if (optimizer.known.loopChunk) return {};
  if (changesOnlyList(optimizer, writer)) return lirOperand(optimizer.module, node, 0);
  if (node.kind != LirOpKind::Store) return {};
  if (!isMarked(node)) return listAround(optimizer, node.b);
  SplitAddress address = splitAddress(optimizer, node.b);
  return address.offset == ListObject::count ? address.base : Id<LirNode>{};
}

/// Whether nothing in the loop changes the rows, given that `written` are none of them.
bool rowsStay(TableLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  std::vector<MemoryAccess> accesses;
  for (const TableRead& read : loop.reads) {
    Id<LirNode> data = splitAddress(optimizer, nodeAt(optimizer, read.element).a).base;
    if (nodeAt(optimizer, data).kind == LirOpKind::Offset) data = nodeAt(optimizer, data).a;
    Id<LirNode> rows = splitAddress(optimizer, nodeAt(optimizer, read.row).a).base;
    if (nodeAt(optimizer, rows).kind == LirOpKind::Offset) rows = nodeAt(optimizer, rows).a;
    for (Id<LirNode> load : {read.element, data, read.row, rows}) {
      accesses.push_back(accessOf(optimizer, nodeAt(optimizer, load)));
    }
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

bool findReads(TableLoop& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  std::vector<TableRead> found;
  size_t nodes = 0;
  for (int block : loop.natural.blocks) {
    nodes += nodesAt(optimizer, block).size();
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (std::optional<TableRead> read = matchRead(optimizer, id)) found.push_back(*read);
    }
  }
  if (nodes > maximumNodes) return false;
  auto first = std::ranges::find_if(
      found, [&](const TableRead& read) { return leadsToNextRow(loop, read); });
  if (first == found.end() || loop.holds(first->place.list)) return false;
  std::swap(*first, found.front());
  RowsPlace place = found.front().place;
  std::erase_if(found, [&](const TableRead& read) { return read.place != place; });
  loop.reads = std::move(found);
  return rowsStay(loop);
}

/// Writes the blocks between the two loops.
struct StepWriter {
  LirOptimizer& optimizer;
  Id<LirBlock> block{};

  Id<LirNode> write(LirOpKind kind, LirValueType type, Id<LirNode> a, Id<LirNode> b = {}) {
    Id<LirNode> node = lirAppendNode(optimizer.module, kind, type, a, b);
    nodesOf(optimizer, block).push_back(node);
    return node;
  }
  Id<LirNode> number(int64_t value) {
    return makeIntConstant(optimizer, LirValueType::Int64, value);
  }
  void choose(LirCompareCode code, Id<LirNode> a, Id<LirNode> b, Id<LirBlock> whenTrue,
              Id<LirBlock> whenFalse) {
    Id<LirNode> test = newCompare(optimizer, code, a, b);
    nodesOf(optimizer, block).push_back(test);
    nodesOf(optimizer, block).push_back(newChoice(optimizer, test, whenTrue, whenFalse));
  }
};

/// What the copy of the loop finds in place of the list.
struct FlatTable {
  Id<LirNode> elements{};  // the address of the first
  Id<LirNode> rowShift{};  // 1 shifted by this: the distance between two rows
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
    StepWriter writer{optimizer, copy};
    for (Id<LirNode> id : old) {
      nodesOf(optimizer, copy).push_back(id);
      if (rows.contains(objectOf(optimizer, id, ListObject::count))) {
        optimizer.replacement[id] = table.width;
      }
      const TableRead* const* found = readOf.find(id);
      if (found == nullptr) continue;
      const TableRead& read = **found;
      Id<LirNode> index =
          read.rowIndex ? mapped(copies.values, read.rowIndex) : writer.number(read.fixedRow);
      Id<LirNode> column =
          read.column ? mapped(copies.values, read.column) : writer.number(read.fixedColumn);
      column = writer.write(LirOpKind::ShiftLeft, word, column, writer.number(1));
      Id<LirNode> place = writer.write(LirOpKind::Offset, pointer, table.elements, column);
      index = writer.write(LirOpKind::ShiftLeft, word, index, table.rowShift);
      place = writer.write(LirOpKind::Offset, pointer, place, index);
      Id<LirNode> element = writer.write(LirOpKind::Load, LirValueType::Int16, place);
      element = writer.write(LirOpKind::SignExtend, word, element);
      growNodeTables(optimizer);
      optimizer.replacement[id] = element;
    }
  }
}

/// Counts what the loop reads of the rows, and lets it go on in its copy when that pays.
void splitLoop(TableLoop& loop, Id<LirNode> table) {
  LirOptimizer& optimizer = loop.optimizer;
  LowIrModule& module = optimizer.module;
  const BlockGraph& graph = optimizer.graph;
  constexpr LirValueType word = LirValueType::Int64;
  constexpr LirValueType pointer = LirValueType::Pointer;
  Id<LirBlock> header = graph.blocks[size_t(loop.natural.header)];
  Id<LirBlock> entry = graph.blocks[size_t(loop.ways.entry)];
  Id<LirBlock> latch = graph.blocks[size_t(loop.ways.latch)];
  std::vector<Id<LirBlock>> originals;
  for (int position : loop.natural.blocks) originals.push_back(graph.blocks[size_t(position)]);
  BlockCopies copies = copyBlocks(optimizer, originals);
  Id<LirBlock> copiedHeader = *copies.blocks.find(header);

  Id<LirNode> left = newSlot(optimizer, 8, 8);  // reads before the next look
  Id<LirBlock> count = newBlock(optimizer, {});
  Id<LirBlock> look = newBlock(optimizer, {});
  Id<LirBlock> wait = newBlock(optimizer, {});
  Id<LirBlock> change = newBlock(optimizer, {});
  Id<LirBlock> back = newForwardingBlock(optimizer, header);

  StepWriter writer{optimizer, count};
  writer.choose(LirCompareCode::SignedGreater, writer.write(LirOpKind::Load, word, left),
                writer.number(0), back, look);
  writer.block = look;
  const RowsPlace& place = loop.reads[0].place;
  Id<LirNode> none = makeIntConstant(optimizer, pointer, 0);
  auto written = [&](size_t i) { return loop.written[i] ? loop.written[i] : none; };
  module.currentBlock = look;
  Id<LirNode> size = writer.number(place.size);
  Id<LirNode> field = writer.number(place.field);
  Id<LirNode> result = lirCallFunction(module, optimizer.known.flattenRows,
                                       {place.list, size, field, written(0), written(1), table});
  nodeAt(optimizer, result).isSlowPath = true;
  growNodeTables(optimizer);
  writer.choose(LirCompareCode::SignedLess, result, writer.number(0), wait, change);
  writer.block = wait;
  Id<LirNode> more = writer.write(LirOpKind::Subtract, word, writer.number(0), result);
  writer.write(LirOpKind::Store, word, more, left);
  nodesOf(optimizer, wait).push_back(newBranch(optimizer, back));
  writer.block = change;
  FlatTable flat{.rowShift = result};
  Id<LirNode> width =
      writer.write(LirOpKind::Offset, pointer, table, writer.number(FlatRows::width));
  flat.width = writer.write(LirOpKind::Load, word, width);
  flat.elements = table;
  nodesOf(optimizer, change).push_back(newBranch(optimizer, copiedHeader));
  for (Id<LirBlock> block : {look, wait, change})
    nodeAt(optimizer, blockTerminator(optimizer, block)).isSlowPath = true;
  growNodeTables(optimizer);

  for (Id<LirNode> phi : lirBlockPhis(module, header)) {
    Id<LirNode> copy = *copies.values.find(phi);
    Id<LirNode> next = lirPhiValueFor(module, nodeAt(optimizer, phi), latch);
    removePhiIncoming(optimizer, copy, entry);
    addPhiIncoming(optimizer, copy, change, next);
  }
  replaceTarget(optimizer, blockTerminator(optimizer, latch), header, count);
  replacePhiBlocks(optimizer, header, latch, back);
  readTable(loop, copies, flat);

  // The element has been read for sure when it is counted.
  for (Id<LirBlock> block : originals) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    if (std::ranges::find(nodes, loop.reads[0].element) == nodes.end()) continue;
    Id<LirNode> old = lirAppendNode(module, LirOpKind::Load, word, left);
    Id<LirNode> next = lirAppendNode(module, LirOpKind::Add, word, old, writer.number(-1));
    Id<LirNode> store = lirAppendNode(module, LirOpKind::Store, word, next, left);
    insertBeforeTerminator(optimizer, block, std::vector{old, next, store});
    break;
  }
  Id<LirNode> start =
      lirAppendNode(module, LirOpKind::Store, word, writer.number(firstReads), left);
  Id<LirNode> reads =
      lirAppendNode(module, LirOpKind::Offset, pointer, table, writer.number(FlatRows::reads));
  Id<LirNode> sure =
      lirAppendNode(module, LirOpKind::Store, word, writer.number(firstReads), reads);
  insertBeforeTerminator(optimizer, entry, std::vector{start, reads, sure});
  growNodeTables(optimizer);
  addBlocks(optimizer, {count, look, wait, change, back});
  mergeBehindCopies(optimizer, copies);
  insertAtEntry(optimizer, std::vector{left});
  placeNewConstants(optimizer);
  growNodeTables(optimizer);
  applyReplacements(optimizer);
}

}  // namespace

bool flattenStateTables(LirOptimizer& optimizer) {
  // Each call of a recursion would need room for a table.
  if (!optimizer.known.flattenRows || countOwnCalls(optimizer) > 0 ||
      optimizer.facts[optimizer.function].isInCircle) {
    return false;
  }
  Set<Id<LirBlock>> seen;  // headers
  Id<LirNode> table{};     // for one loop after the other
  bool changed = changeLoops(optimizer, maximumLoops, [&] {
    joinLoopEntries(optimizer);
    findPrivateSlots(optimizer);
    std::vector<NaturalLoop> loops = findLoops(optimizer, computeDominators(optimizer));
    LoopNest nest = findLoopNest(optimizer, loops);
    for (size_t i = 0; i < loops.size(); i++) {
      Id<LirBlock> header = optimizer.graph.blocks[size_t(loops[i].header)];
      if (!seen.add(header) || nest.hasInner[i] || loops[i].blocks.size() > maximumBlocks) continue;
      std::optional<LoopWays> ways = findLoopWays(optimizer, loops[i]);
      if (!ways) continue;
      markNodes(optimizer, loops[i]);
      TableLoop loop{.optimizer = optimizer, .natural = loops[i], .ways = *ways};
      if (!findReads(loop)) continue;
      if (!table) {
        table = newSlot(optimizer, FlatRows::size, 8);
        insertAtEntry(optimizer, std::vector{table});
      }
      splitLoop(loop, table);
      return true;
    }
    return false;
  });
  if (!changed) return false;
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  forwardMemoryValues(optimizer);
  return true;
}

}  // namespace rung
