#include <algorithm>
#include <bit>

#include "lir/runtime_layout.h"
#include "liropt/appending_loops.h"
#include "liropt/block_writer.h"
#include "support/arithmetic.h"

// Loops that append to a string or a list call the library only when its buffer is full. Where the
// loop does nothing else with the string or list, its size and the place of its buffer are kept in
// stack slots, which become values, and go back to the object when the loop is left.
namespace rung {
namespace {

using enum LirValueType;

struct Writer : BlockWriter {
  Id<LirBlock> splitBlock{};  // at a call
  Id<LirBlock> splitRest{};

  Id<LirNode> word(Id<LirNode> object, int64_t offset, LirValueType type = Int64) {
    return lirRawLoad(module, type, lirAddOffset(module, object, offset));
  }
  void setWord(Id<LirNode> object, int64_t offset, Id<LirNode> value) {
    lirHeaderStore(module, Int64, value, lirAddOffset(module, object, offset));
  }
  /// Of an address in an object, whether that is there.
  Id<LirNode> isNotNull(Id<LirNode> address) {
    address = placeInObject(optimizer, address).base;
    Id<LirNode> null = lirIntConst(module, nodeAt(optimizer, address).type, 0);
    return compare(LirCompareCode::NotEqual, address, null);
  }
};

/// The stack slots that hold the state of a string or list while a loop runs.
struct KeptState {
  Id<LirNode> size{};      // bytes of the string, elements of the list
  Id<LirNode> capacity{};  // of a string that must not be changed in place: -1
  Id<LirNode> data{};
  Id<LirNode> distance{};  // of a list with room in each round: from the counter to its size
};

/// How a loop goes on that has run for as many rounds as there was room.
struct RoundsWithRoom {
  Id<LirBlock> again{};
  std::vector<Id<LirNode>> phis{};  // there, for those of the loop's header
};

void writeText(Writer& writer, std::string_view text, Id<LirNode> place) {
  for (size_t at = 0; at < text.size();) {
    size_t size = std::bit_floor(text.size() - at);
    int64_t value = 0;
    for (size_t i = size; i > 0; i--) value = value << 8 | uint8_t(text[at + i - 1]);
    LirValueType type = size == 8 ? Int64 : size == 4 ? Int32 : size == 2 ? Int16 : Int8;
    lirStore(writer.module, type, lirIntConst(writer.module, type, value),
             lirAddOffset(writer.module, place, int64_t(at)));
    at += size;
  }
}

Id<LirNode> textCapacity(Writer& writer, Id<LirNode> data) {
  return writer.word(data, -TextObject::capacityBytes);
}

/// Makes the string end behind so many bytes.
void endText(Writer& writer, Id<LirNode> text, Id<LirNode> data, Id<LirNode> size,
             Id<LirNode> characters) {
  lirStore(writer.module, Int8, lirIntConst(writer.module, Int8, 0), writer.behind(data, size));
  auto set = [&](int64_t offset, Id<LirNode> value) {
    writer.setWord(text, offset, value);
    Id<LirNode> store = nodesOf(writer.optimizer, writer.module.currentBlock).back();
    nodeAt(writer.optimizer, store).immediate = ownTextStore;
  };
  set(TextObject::size, size);
  set(TextObject::count, characters);
  set(TextObject::hash, writer.number(0));
}

/// A list that this function makes is never null. Other objects can be while the loop leaves them
/// alone.
bool canBeNull(const LirOptimizer& optimizer, const AppendingLoop& loop) {
  Id<LirFunction> maker = calleeFunction(optimizer, loop.object);
  return !maker || maker != optimizer.known.listNew;
}

/// `isGrown` says that the library has just appended to the text: then it is the variable's own.
void loadState(Writer& writer, const AppendingLoop& loop, const KeptState& kept, bool isGrown) {
  LowIrModule& module = writer.module;
  auto keep = [&](Id<LirNode> slot, Id<LirNode> value, LirValueType type = Int64) {
    lirStore(module, type, value, slot);
  };
  if (!loop.isText) {
    keep(kept.size, loop.allPushes >= 0 ? writer.number(loop.firstCount)
                                        : writer.word(loop.object, ListObject::count));
    keep(kept.capacity, writer.word(loop.object, ListObject::capacity));
    keep(kept.data, writer.word(loop.object, ListObject::data, Pointer), Pointer);
    return;
  }
  Id<LirNode> text = lirLoad(module, Pointer, loop.object);
  Id<LirNode> data = writer.word(text, TextObject::data, Pointer);
  keep(kept.size, writer.word(text, TextObject::size));
  Id<LirNode> capacity = textCapacity(writer, data);
  if (!isGrown) {
    Id<LirNode> isOwn =
        writer.compare(LirCompareCode::Equal, lirLoad(module, Int64, text), writer.number(1));
    Id<LirNode> isFree = writer.compare(LirCompareCode::Equal,
                                        writer.word(text, TextObject::frozen), writer.number(0));
    capacity = lirSelect(module, lirNewNode(module, LirOpKind::And, Int8, isOwn, isFree), capacity,
                         writer.number(-1), Int64);
  }
  keep(kept.capacity, capacity);
  keep(kept.data, data, Pointer);
}

/// Writes the state back to the object and goes on at `next`.
void storeState(Writer& writer, const AppendingLoop& loop, const KeptState& kept,
                Id<LirBlock> next) {
  LowIrModule& module = writer.module;
  Id<LirNode> size = lirLoad(module, Int64, kept.size);
  if (!loop.isText) {
    if (canBeNull(writer.optimizer, loop)) writer.require(writer.isNotNull(loop.object), next);
    writer.setWord(loop.object, ListObject::count, size);
    return lirBranch(module, next);
  }
  Id<LirNode> capacity = lirLoad(module, Int64, kept.capacity);
  writer.require(writer.compare(LirCompareCode::SignedGreaterOrEqual, capacity, writer.number(0)),
                 next);
  // All characters that the loop has added take one byte each.
  Id<LirNode> text = lirLoad(module, Pointer, loop.object);
  Id<LirNode> added = writer.subtract(size, writer.word(text, TextObject::size));
  Id<LirNode> characters = writer.add(writer.word(text, TextObject::count), added);
  endText(writer, text, lirLoad(module, Pointer, kept.data), size, characters);
  lirBranch(module, next);
}

/// A bound of the loop. Constants may stand in no block yet.
Id<LirNode> boundBefore(Writer& writer, Id<LirNode> bound) {
  return isIntConstant(writer.optimizer, bound)
             ? writer.number(signedConstant(writer.optimizer, bound))
             : bound;
}

/// The limit of the counter, outside of the loop.
Id<LirNode> limitOf(Writer& writer, const AppendingLoop& loop) {
  return loop.limitingList ? writer.word(loop.limitingList, ListObject::count)
                           : boundBefore(writer, loop.limit);
}

/// Does all rounds for which the buffers have room at once, and stores with which the loop goes on.
void fillAtOnce(Writer& writer, std::span<const AppendingLoop> loops,
                std::span<const KeptState> kept, Id<LirNode> firstRound) {
  LowIrModule& module = writer.module;
  Id<LirNode> start = boundBefore(writer, loops[0].start);
  Id<LirNode> count = writer.subtract(limitOf(writer, loops[0]), start);
  if (loops[0].isTestedBehind)
    count = writer.subtract(count, writer.number(1));  // the loop does the last
  for (const KeptState& state : kept) {
    Id<LirNode> room =
        writer.subtract(lirLoad(module, Int64, state.capacity), lirLoad(module, Int64, state.size));
    // Taken as unsigned, a difference that overflows is larger than any room.
    Id<LirNode> fits = writer.compare(LirCompareCode::UnsignedLess, count, room);
    count = lirSelect(module, fits, count, room, Int64);
  }
  for (size_t i = 0; i < loops.size(); i++) {
    Id<LirNode> bytes = writer.number(pushedBytes(writer.optimizer, loops[i].calls[0].call));
    Id<LirNode> size = lirLoad(module, Int64, kept[i].size);
    Id<LirNode> place =
        writer.behind(lirLoad(module, Pointer, kept[i].data), writer.multiply(size, bytes));
    lirIntrinsic(module, LirIntrinsicKind::FillMemory, None,
                 {place, writer.number(loops[i].filler), writer.multiply(count, bytes)});
    lirStore(module, Int64, writer.add(size, count), kept[i].size);
  }
  lirStore(module, Int64, writer.add(start, count), firstRound);
}

/// Lets the buffer grow once for all pushes of the loop.
void reserve(Writer& writer, const AppendingLoop& loop) {
  LowIrModule& module = writer.module;
  if (loop.allPushes >= 0) {
    lirCallFunction(module, writer.optimizer.known.listReserve,
                    {loop.object, writer.number(loop.firstCount + loop.allPushes)});
    return;
  }
  if (loop.pushesEachRound == 0 || !writer.optimizer.known.listReserve) return;
  Id<LirNode> rounds = writer.subtract(limitOf(writer, loop), loop.start);
  Id<LirNode> pushes = writer.multiply(rounds, writer.number(loop.pushesEachRound));
  lirCallFunction(module, writer.optimizer.known.listReserve,
                  {loop.object, writer.add(writer.word(loop.object, ListObject::count), pushes)});
}

/// Goes on writing between the block and the loop that it enters. Returns a new block, from which
/// control has to go on into the loop.
Id<LirBlock> beginBefore(Writer& writer, const NaturalLoop& loop, Id<LirBlock> from) {
  LirOptimizer& optimizer = writer.optimizer;
  Id<LirBlock> header = optimizer.graph.blocks[size_t(loop.header)];
  Id<LirBlock> start = writer.block();
  Id<LirBlock> end = writer.block();
  replaceTarget(optimizer, blockTerminator(optimizer, from), header, start);
  replacePhiBlocks(optimizer, header, from, end);
  writer.begin(start);
  return end;
}

/// Lets the buffer of such a list grow before the loop, which control enters from the block. Gives
/// the block from which it now does.
Id<LirBlock> reserveBefore(Writer& writer, const AppendingLoop& loop, Id<LirBlock> from) {
  LirOptimizer& optimizer = writer.optimizer;
  Id<LirBlock> end = beginBefore(writer, *loop.loop, from);
  if (canBeNull(optimizer, loop)) writer.require(writer.isNotNull(loop.object), end);
  reserve(writer, loop);
  lirBranch(writer.module, end);
  writer.begin(end);
  lirBranch(writer.module, optimizer.graph.blocks[size_t(loop.loop->header)]);
  return end;
}

/// At the start of a round, and behind the last one, the counter tells the size of the list.
void writeSize(Writer& writer, const AppendingLoop& loop, const KeptState& kept) {
  Id<LirNode> distance = lirLoad(writer.module, Int64, kept.distance);
  lirStore(writer.module, Int64, writer.add(loop.counter, distance), kept.size);
}

/// Behind the last round, when no push there has stored the size.
void writeLastSize(Writer& writer, const AppendingLoop& loop, const KeptState& kept) {
  if (loop.allPushes >= 0) {
    lirStore(writer.module, Int64, writer.number(loop.firstCount + loop.allPushes), kept.size);
  } else if (loop.hasRoom) {
    writeSize(writer, loop, kept);
  }
}

/// Lets each round begin with what the counter tells.
void startRoundsWithSizes(Writer& writer, std::span<const AppendingLoop> loops,
                          std::span<const KeptState> kept) {
  LirOptimizer& optimizer = writer.optimizer;
  Id<LirBlock> header = optimizer.graph.blocks[size_t(loops[0].loop->header)];
  Id<LirBlock> body = nodeAt(optimizer, blockTerminator(optimizer, header)).target;
  writer.beginBetween(header, body);
  for (size_t i = 0; i < loops.size(); i++) writeSize(writer, loops[i], kept[i]);
  lirBranch(writer.module, body);
}

/// Loads the state of a text before a loop, unless the variable holds none yet.
void loadText(Writer& writer, const AppendingLoop& loop, const KeptState& kept) {
  LowIrModule& module = writer.module;
  // Without a first value, each slot would seem to be in use from the start of the function on.
  lirStore(module, Int64, writer.number(0), kept.size);
  lirStore(module, Int64, writer.number(-1), kept.capacity);
  lirStore(module, Pointer, lirIntConst(module, Pointer, 0), kept.data);
  Id<LirBlock> ready = writer.block();
  writer.require(writer.isNotNull(lirLoad(module, Pointer, loop.object)), ready);
  loadState(writer, loop, kept, false);
  lirBranch(module, ready);
  writer.begin(ready);
}

/// Loads the state of all that a loop appends to before it. Control comes there from one block.
std::vector<KeptState> writeEntry(Writer& writer, std::span<const AppendingLoop> loops,
                                  Id<LirBlock> from) {
  LowIrModule& module = writer.module;
  LirOptimizer& optimizer = writer.optimizer;
  const AppendingLoop& first = loops[0];
  Id<LirBlock> end = beginBefore(writer, *first.loop, from);
  std::vector<KeptState> kept;
  for (size_t i = 0; i < loops.size(); i++) {
    kept.push_back({.size = writer.slot(), .capacity = writer.slot(), .data = writer.slot()});
  }
  if (first.isText) {
    for (size_t i = 0; i < loops.size(); i++) loadText(writer, loops[i], kept[i]);
    lirBranch(module, end);
    writer.begin(end);
    lirBranch(module, optimizer.graph.blocks[size_t(first.loop->header)]);
    return kept;
  }
  Id<LirNode> firstRound = first.filler >= 0 ? writer.slot() : Id<LirNode>{};
  if (firstRound) lirStore(module, Int64, boundBefore(writer, first.start), firstRound);
  if (canBeNull(optimizer, first)) {  // then it is the only one
    // Without a first value, each slot would seem to be in use from the start of the function on.
    lirStore(module, Int64, writer.number(0), kept[0].size);
    lirStore(module, Int64, writer.number(0), kept[0].capacity);
    lirStore(module, Pointer, lirIntConst(module, Pointer, 0), kept[0].data);
    writer.require(writer.isNotNull(first.object), end);
  }
  for (const AppendingLoop& loop : loops) reserve(writer, loop);
  for (size_t i = 0; i < loops.size(); i++) {
    loadState(writer, loops[i], kept[i], false);
    if (!first.hasRoom) continue;
    kept[i].distance = writer.slot();
    int64_t start = signedConstant(optimizer, loops[i].start);
    lirStore(module, Int64, writer.number(subtractWrapping(loops[i].firstCount, start)),
             kept[i].distance);
  }
  if (firstRound) {
    writer.require(writer.compare(LirCompareCode::SignedLess, boundBefore(writer, first.start),
                                  limitOf(writer, first)),
                   end);
    fillAtOnce(writer, loops, kept, firstRound);
  }
  lirBranch(module, end);
  writer.begin(end);
  if (firstRound) {
    removePhiIncoming(optimizer, first.counter, end);
    addPhiIncoming(optimizer, first.counter, end, lirLoad(module, Int64, firstRound));
  }
  lirBranch(module, optimizer.graph.blocks[size_t(first.loop->header)]);
  if (first.hasRoom) startRoundsWithSizes(writer, loops, kept);
  return kept;
}

/// Lets the loop read the header of its list from the slots.
void readKeptState(const AppendState& state, const AppendingLoop& loop, const KeptState& kept) {
  LirOptimizer& optimizer = state.optimizer;
  for (int block : loop.loop->blocks) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      LirNode& load = nodeAt(optimizer, id);
      if (load.kind != LirOpKind::Load) continue;
      SplitAddress place = placeInObject(optimizer, load.a);
      if (place.base != loop.object) continue;
      load.a = place.offset == ListObject::count      ? kept.size
               : place.offset == ListObject::capacity ? kept.capacity
                                                      : kept.data;
      load.code = 0;  // an ordinary load
    }
  }
}

/// Gives the header's values that come from `from` phis of their own in the current block, where
/// control also comes back from behind the loop.
void writeOuterPhis(Writer& writer, Id<LirBlock> header, Id<LirBlock> from, Id<LirBlock> end,
                    RoundsWithRoom& rounds) {
  LirOptimizer& optimizer = writer.optimizer;
  rounds.again = writer.module.currentBlock;
  for (Id<LirNode> phi : lirBlockPhis(writer.module, header)) {
    Id<LirNode> value = lirPhiValueFor(writer.module, nodeAt(optimizer, phi), end);
    Id<LirNode> outer = lirNewNode(writer.module, LirOpKind::Phi, nodeAt(optimizer, phi).type);
    setPhiIncoming(optimizer, outer, {from}, {value});
    removePhiIncoming(optimizer, phi, end);
    addPhiIncoming(optimizer, phi, end, outer);
    rounds.phis.push_back(outer);
  }
}

/// Lets the list grow, and `lastRound` come down to the round for which it then has no room.
void makeRoom(Writer& writer, const AppendingLoop& loop, const KeptState& kept, Id<LirNode> counter,
              Id<LirNode> lastRound) {
  LowIrModule& module = writer.module;
  Id<LirNode> distance = lirLoad(module, Int64, kept.distance);
  // The next round needs room also where no number can say how many there are.
  Id<LirNode> count = writer.add(counter, distance);
  Id<LirNode> needed = writer.add(limitOf(writer, loop), distance);
  needed = lirSelect(module, writer.compare(LirCompareCode::SignedLess, count, needed), needed,
                     writer.add(count, writer.number(1)), Int64);
  lirCallFunction(module, writer.optimizer.known.listReserve, {loop.object, needed});
  Id<LirNode> full = writer.subtract(writer.word(loop.object, ListObject::capacity), distance);
  Id<LirNode> last = lirLoad(module, Int64, lastRound);
  // As distances from the counter, which cannot overflow.
  Id<LirNode> fits = writer.compare(LirCompareCode::UnsignedLess, writer.subtract(last, counter),
                                    writer.subtract(full, counter));
  lirStore(module, Int64, lirSelect(module, fits, last, full, Int64), lastRound);
}

/// Lets the lists grow before a loop that pushes to each of them once in each round, and the loop
/// run only as long as there is room: then it comes back here. So it needs no tests for room.
std::vector<KeptState> writeRounds(Writer& writer, std::span<const AppendingLoop> loops,
                                   Id<LirBlock> from, RoundsWithRoom& rounds) {
  LowIrModule& module = writer.module;
  LirOptimizer& optimizer = writer.optimizer;
  const AppendingLoop& first = loops[0];
  Id<LirBlock> header = optimizer.graph.blocks[size_t(first.loop->header)];
  Id<LirBlock> end = beginBefore(writer, *first.loop, from);
  std::vector<KeptState> kept;
  for (size_t i = 0; i < loops.size(); i++) {
    kept.push_back({.size = writer.slot(), .data = writer.slot(), .distance = writer.slot()});
  }
  Id<LirNode> lastRound = writer.slot();

  // The counter and the size of a list grow together, so that their distance stays the same.
  Id<LirNode> isThere;  // none when that is known
  Id<LirBlock> again = writer.block();
  Id<LirBlock> before = writer.block();
  auto storeDistance = [&](const AppendingLoop& loop, const KeptState& state, Id<LirNode> count) {
    lirStore(module, Int64, writer.subtract(count, boundBefore(writer, loop.start)),
             state.distance);
  };
  if (canBeNull(optimizer, first)) {  // then it is the only one
    storeDistance(first, kept[0], writer.number(0));
    isThere = writer.isNotNull(first.object);
    writer.require(isThere, before);
  }
  for (size_t i = 0; i < loops.size(); i++) {
    storeDistance(loops[i], kept[i],
                  loops[i].firstCount >= 0 ? writer.number(loops[i].firstCount)
                                           : writer.word(loops[i].object, ListObject::count));
  }
  lirBranch(module, before);
  writer.begin(before);
  lirBranch(module, again);

  writer.begin(again);
  writeOuterPhis(writer, header, before, end, rounds);
  std::span<const Id<LirNode>> phis = lirBlockPhis(module, header);
  auto place = std::find(phis.begin(), phis.end(), first.counter) - phis.begin();
  Id<LirNode> counter = rounds.phis[size_t(place)];
  Id<LirNode> limit = limitOf(writer, first);
  lirStore(module, Int64, limit, lastRound);
  if (isThere) {
    lirStore(module, Pointer, lirIntConst(module, Pointer, 0), kept[0].data);
    writer.require(isThere, end);
  }
  Id<LirBlock> ready = writer.block();
  writer.require(writer.compare(LirCompareCode::SignedLess, counter, limit), ready);
  for (size_t i = 0; i < loops.size(); i++) makeRoom(writer, loops[i], kept[i], counter, lastRound);
  lirBranch(module, ready);
  writer.begin(ready);
  for (size_t i = 0; i < loops.size(); i++) {
    lirStore(module, Pointer, writer.word(loops[i].object, ListObject::data, Pointer),
             kept[i].data);
  }
  lirBranch(module, end);
  writer.begin(end);
  lirBranch(module, header);

  // The header only tests whether to go on, so that the loop can be rotated.
  Id<LirNode> choice = blockTerminator(optimizer, header);
  nodesOf(optimizer, header).pop_back();
  writer.begin(header);
  nodeAt(optimizer, choice).a =
      writer.compare(LirCompareCode::SignedLess, first.counter, lirLoad(module, Int64, lastRound));
  nodesOf(optimizer, header).push_back(choice);
  startRoundsWithSizes(writer, loops, kept);
  return kept;
}

/// Behind the loop, goes back to `writeRounds` when rounds are left. The current block holds what
/// is done there before; it leads to `target`.
void writeReturn(Writer& writer, const AppendingLoop& loop, const RoundsWithRoom& rounds,
                 Id<LirBlock> target) {
  LirOptimizer& optimizer = writer.optimizer;
  Id<LirBlock> header = optimizer.graph.blocks[size_t(loop.loop->header)];
  std::span<const Id<LirNode>> phis = lirBlockPhis(writer.module, header);
  for (size_t i = 0; i < phis.size(); i++) {
    addPhiIncoming(optimizer, rounds.phis[i], writer.module.currentBlock, phis[i]);
  }
  Id<LirNode> isLeft =
      writer.compare(LirCompareCode::SignedLess, loop.counter, limitOf(writer, loop));
  lirCondBranch(writer.module, isLeft, rounds.again, target);
}

/// Writes the state back on every way out of the loop. `rounds` is given for the first object of a
/// loop that runs as long as there is room.
void writeExits(Writer& writer, const AppendState& state, const AppendingLoop& loop,
                const KeptState& kept, const RoundsWithRoom* rounds) {
  LirOptimizer& optimizer = writer.optimizer;
  int index = int(loop.loop - state.loops.data());
  for (int position : loop.loop->blocks) {
    Id<LirBlock> block = optimizer.graph.blocks[size_t(position)];
    Id<LirNode> last = blockTerminator(optimizer, block);
    const LirNode node = nodeAt(optimizer, last);
    bool countsRounds = loop.hasRoom && position == loop.loop->header;
    for (Id<LirBlock> target : {node.target, node.falseTarget}) {
      if (!target || (countsRounds && target == node.target)) continue;
      bool isNew = target.index >= optimizer.blockPosition.size();
      int next = isNew ? -1 : optimizer.blockPosition[target];
      bool isUnseen = !writer.module.isCalledAtEnd && isPlainFailure(optimizer, target);
      if (next >= 0 && (state.isInLoop(next, index) || isUnseen)) continue;
      Id<LirBlock> exit = writer.block();
      Id<LirBlock> end = writer.block();
      replaceTarget(optimizer, last, target, exit);
      replacePhiBlocks(optimizer, target, block, end);
      writer.begin(exit);
      if (position == loop.loop->header) writeLastSize(writer, loop, kept);
      storeState(writer, loop, kept, end);
      writer.begin(end);
      if (rounds != nullptr && countsRounds) {
        writeReturn(writer, loop, *rounds, target);
      } else {
        lirBranch(writer.module, target);
      }
    }
  }
}

/// Appends an element of a list whose state is kept, or read from its header.
void writePush(Writer& writer, const AppendingLoop& loop, const KeptState* kept, Id<LirNode> call,
               Id<LirBlock> slow) {
  LowIrModule& module = writer.module;
  Id<LirNode> list = loop.object;
  Id<LirNode> count =
      kept != nullptr ? lirLoad(module, Int64, kept->size) : writer.word(list, ListObject::count);
  if (loop.testsRoom()) {
    Id<LirNode> capacity = kept != nullptr ? lirLoad(module, Int64, kept->capacity)
                                           : writer.word(list, ListObject::capacity);
    writer.require(writer.compare(LirCompareCode::SignedLess, count, capacity), slow);
  }
  Id<LirNode> data = kept != nullptr ? lirLoad(module, Pointer, kept->data)
                                     : writer.word(list, ListObject::data, Pointer);
  int size = pushedBytes(writer.optimizer, call);
  Id<LirNode> bytes = writer.multiply(count, writer.number(size));
  storePushed(writer.optimizer, call, writer.behind(data, bytes));
  Id<LirNode> newCount = writer.add(count, writer.number(1));
  if (kept != nullptr) {
    lirStore(module, Int64, newCount, kept->size);
  } else {
    writer.setWord(list, ListObject::count, newCount);
  }
}

void writeKeptTextAppend(Writer& writer, const KeptState& kept, std::string_view added,
                         Id<LirBlock> slow) {
  LowIrModule& module = writer.module;
  auto count = int64_t(added.size());
  Id<LirNode> size = lirLoad(module, Int64, kept.size);
  // A single letter needs the old size and the new one at different times, so they share a
  // register.
  writer.require(
      writer.compare(LirCompareCode::SignedLess, writer.add(size, writer.number(count - 1)),
                     lirLoad(module, Int64, kept.capacity)),
      slow);
  writeText(writer, added, writer.behind(lirLoad(module, Pointer, kept.data), size));
  lirStore(module, Int64, writer.add(size, writer.number(count)), kept.size);
}

void writeKeptCharacter(Writer& writer, const KeptState& kept, Id<LirNode> character,
                        Id<LirBlock> slow) {
  LowIrModule& module = writer.module;
  Id<LirNode> size = lirLoad(module, Int64, kept.size);
  writer.requireAscii(character, slow);
  writer.require(
      writer.compare(LirCompareCode::SignedLess, size, lirLoad(module, Int64, kept.capacity)),
      slow);
  writer.storeAscii(character, writer.behind(lirLoad(module, Pointer, kept.data), size));
  lirStore(module, Int64, writer.add(size, writer.number(1)), kept.size);
}

void writeKeptNumber(Writer& writer, const KeptState& kept, Id<LirNode> call, Id<LirBlock> slow) {
  constexpr int64_t wordBytes = 8;
  constexpr int countShift = 56;
  LowIrModule& module = writer.module;
  const KnownFunctions& known = writer.optimizer.known;
  Id<LirNode> size = lirLoad(module, Int64, kept.size);
  writer.require(
      writer.compare(LirCompareCode::SignedLess, writer.add(size, writer.number(wordBytes - 2)),
                     lirLoad(module, Int64, kept.capacity)),
      slow);
  Id<LirNode> value = argumentOf(writer.optimizer, call, 1);
  bool isSigned = calleeFunction(writer.optimizer, call) == known.stringAppendInt;
  Id<LirNode> isNegative = isSigned
                               ? writer.compare(LirCompareCode::SignedLess, value, writer.number(0))
                               : lirIntConst(module, Int8, 0);
  Id<LirNode> letters = lirCallFunction(module, known.numberLetters, {value, isNegative});
  writer.require(writer.compare(LirCompareCode::NotEqual, letters, writer.number(0)), slow);
  lirStore(module, Int64, letters, writer.behind(lirLoad(module, Pointer, kept.data), size));
  Id<LirNode> added =
      lirNewNode(module, LirOpKind::LogicalShiftRight, Int64, letters, writer.number(countShift));
  lirStore(module, Int64, writer.add(size, added), kept.size);
}

/// Appends so many ASCII characters, which `write` puts at their place.
template <typename Write>
void writeTextAppend(Writer& writer, Id<LirNode> variable, int64_t added, Id<LirBlock> slow,
                     const Write& write) {
  LowIrModule& module = writer.module;
  Id<LirNode> text = lirLoad(module, Pointer, variable);
  writer.require(
      writer.compare(LirCompareCode::Equal, lirLoad(module, Int64, text), writer.number(1)), slow);
  writer.require(writer.compare(LirCompareCode::Equal, writer.word(text, TextObject::frozen),
                                writer.number(0)),
                 slow);
  Id<LirNode> count = writer.number(added);
  Id<LirNode> size = writer.word(text, TextObject::size);
  Id<LirNode> newSize = writer.add(size, count);
  Id<LirNode> data = writer.word(text, TextObject::data, Pointer);
  writer.require(
      writer.compare(LirCompareCode::SignedLessOrEqual, newSize, textCapacity(writer, data)), slow);
  write(writer.behind(data, size));
  Id<LirNode> characters = writer.word(text, TextObject::count);
  endText(writer, text, data, newSize, writer.add(characters, count));
}

/// Puts a short path beside a call, which is then taken when the buffer is full. `kept` is none
/// when the loop does more with the string or list.
void writeAppend(Writer& writer, const AppendingLoop& loop, const KeptState* kept,
                 Id<LirBlock> block, Id<LirNode> call) {
  LirOptimizer& optimizer = writer.optimizer;
  LowIrModule& module = writer.module;
  Id<LirBlock> current = block == writer.splitBlock ? writer.splitRest : block;
  Id<LirBlock> rest = splitAtCall(optimizer, current, call);
  writer.splitBlock = block;
  writer.splitRest = rest;
  Id<LirBlock> slow = newBlock(optimizer, {});
  writer.begin(current);
  if (!loop.isText) {
    writePush(writer, loop, kept, call, slow);
  } else if (appendsCharacter(optimizer, call)) {
    Id<LirNode> character = argumentOf(optimizer, call, 1);
    if (kept != nullptr) {
      writeKeptCharacter(writer, *kept, character, slow);
    } else {
      writer.requireAscii(character, slow);
      writeTextAppend(writer, loop.object, 1, slow,
                      [&](Id<LirNode> place) { writer.storeAscii(character, place); });
    }
  } else if (appendsNumber(optimizer, call)) {
    writeKeptNumber(writer, *kept, call, slow);
  } else if (std::string_view text = appendedText(optimizer, call); kept != nullptr) {
    writeKeptTextAppend(writer, *kept, text, slow);
  } else {
    writeTextAppend(writer, loop.object, int64_t(text.size()), slow,
                    [&](Id<LirNode> place) { writeText(writer, text, place); });
  }
  lirBranch(module, rest);

  std::vector<Id<LirBlock>>& blocks = module.functions[optimizer.function].blocks;
  blocks.push_back(rest);
  if (!loop.testsRoom()) return;
  blocks.push_back(slow);
  writer.begin(slow);
  if (kept != nullptr) {
    Id<LirBlock> ready = writer.block();
    storeState(writer, loop, *kept, ready);
    writer.begin(ready);
  }
  nodeAt(optimizer, call).isSlowPath = true;
  nodesOf(optimizer, module.currentBlock).push_back(call);
  if (kept != nullptr) loadState(writer, loop, *kept, true);
  lirBranch(module, rest);
}

/// Lets all the lists grow before their loops.
void reserveAll(Writer& writer, const AppendState& state, std::span<const AppendingLoop> lists) {
  const BlockGraph& graph = state.optimizer.graph;
  Map<int, Id<LirBlock>> entries;  // by loop: the block from which control comes into it
  for (const AppendingLoop& list : lists) {
    int index = int(list.loop - state.loops.data());
    Id<LirBlock>& entry = entries[index];
    if (!entry) entry = graph.blocks[size_t(state.entryOf(index))];
    entry = reserveBefore(writer, list, entry);
  }
}

/// Shortens the appends of loops around which the state is kept, and lets other lists grow before
/// theirs. The blocks on the ways into and out of the loops come first, while the loops still end
/// as the graph says.
void shortenInLoops(Writer& writer, const AppendState& state, std::span<const AppendCall> calls,
                    std::span<const std::vector<AppendingLoop>> loops,
                    std::span<const AppendingLoop> growing) {
  LirOptimizer& optimizer = writer.optimizer;
  std::vector<std::vector<KeptState>> kept;
  std::vector<RoundsWithRoom> rounds(loops.size());
  for (size_t i = 0; i < loops.size(); i++) {
    const AppendingLoop& first = loops[i][0];
    int entry = state.entryOf(int(first.loop - state.loops.data()));
    Id<LirBlock> from = optimizer.graph.blocks[size_t(entry)];
    kept.push_back(first.stopsForRoom() ? writeRounds(writer, loops[i], from, rounds[i])
                                        : writeEntry(writer, loops[i], from));
  }
  reserveAll(writer, state, growing);
  struct KeptAppend {
    const AppendingLoop* loop = nullptr;
    const KeptState* kept = nullptr;
  };
  Map<Id<LirNode>, KeptAppend> appends;
  for (size_t i = 0; i < loops.size(); i++) {
    for (size_t j = 0; j < loops[i].size(); j++) {
      const AppendingLoop& loop = loops[i][j];
      if (!loop.isText) readKeptState(state, loop, kept[i][j]);
      bool comesBack = loop.stopsForRoom() && j == 0;
      writeExits(writer, state, loop, kept[i][j], comesBack ? &rounds[i] : nullptr);
      for (auto [block, call] : loop.calls) appends.add(call, {&loop, &kept[i][j]});
    }
  }
  // Calls of one block follow each other in their order.
  for (auto [block, call] : calls) {
    if (const KeptAppend* append = appends.find(call)) {
      writeAppend(writer, *append->loop, append->kept, block, call);
    }
  }
}

/// The calls outside of such loops that get a short path, too.
std::vector<AppendCall> findOtherAppends(const AppendState& state,
                                         std::span<const AppendCall> calls,
                                         const Set<Id<LirNode>>& roomy) {
  std::vector<AppendCall> others;
  size_t longer = 0;  // what takes more code than a call
  for (auto [block, call] : calls) {
    int loop = state.nest.innermost[size_t(state.optimizer.blockPosition[block])];
    if (state.isInKeptLoop(loop) || appendsNumber(state.optimizer, call)) continue;
    if (roomy.contains(call) || (loop >= 0 && longer++ < maximumAppends)) {
      others.push_back({block, call});
    }
  }
  return others;
}

}  // namespace

bool shortenAppends(LirOptimizer& optimizer, bool isFinal) {
  std::vector<AppendCall> calls = findAppends(optimizer);
  if (calls.empty()) return false;
  buildBlockGraph(optimizer);
  AppendState state{optimizer, optimizer.module, computeDominators(optimizer), {}};
  state.loops = findLoops(optimizer, state.tree);
  if (state.loops.empty() && !isFinal) return false;
  state.nest = findLoopNest(optimizer, state.loops);
  state.doomed = findDoomedBlocks(optimizer);
  findPrivateSlots(optimizer);
  state.firstMark = markPlaces(optimizer);
  findSharedLists(state);
  findSharedSlots(state);

  std::vector<std::vector<AppendingLoop>> found = chooseLoops(state, calls);
  Set<Id<LirNode>> roomy;  // pushes
  std::vector<AppendCall> others;
  if (isFinal) {
    roomy = findPushesWithRoom(optimizer);
    others = findOtherAppends(state, calls, roomy);
  }
  if (found.empty() && others.empty()) return false;
  std::vector<AppendingLoop> growing = findGrowingLists(state, others);

  LowIrModule& module = optimizer.module;
  Id<LirFunction> currentFunction = std::exchange(module.currentFunction, optimizer.function);
  Id<LirBlock> currentBlock = module.currentBlock;
  Writer writer{{optimizer, module}};
  shortenInLoops(writer, state, calls, found, growing);
  for (auto [block, call] : others) {
    AppendingLoop single{.object = argumentOf(optimizer, call, 0),
                         .isText = pushedBytes(optimizer, call) == 0,
                         .hasRoom = roomy.contains(call)};
    writeAppend(writer, single, nullptr, block, call);
  }
  module.currentFunction = currentFunction;
  module.currentBlock = currentBlock;
  growNodeTables(optimizer);
  return true;
}

}  // namespace rung
