#include <algorithm>
#include <bit>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"
#include "support/arithmetic.h"

// Loops that append to a string or a list call the library only when its buffer is full. Where the
// loop does nothing else with the string or list, its size and the place of its buffer are kept in
// stack slots, which become values, and go back to the object when the loop is left.
namespace rung {
namespace {

using enum LirValueType;

constexpr size_t maximumTextSize = 8;
constexpr size_t maximumAppends = 16;  // in a loop; outside of such loops, in a function
constexpr size_t maximumObjects = 4;   // that a loop appends to
constexpr int maximumAdditions = 16;   // between an object and an address in it
constexpr int maximumWay = 8;          // blocks from where a list is made to the loop that fills it

struct AppendCall {
  Id<LirBlock> block{};
  Id<LirNode> call{};
};

/// What a loop does with a string variable or list that it appends to and leaves alone otherwise.
struct AppendingLoop {
  const NaturalLoop* loop = nullptr;
  Id<LirNode> object{};  // the address of the variable, or the list
  bool isText = false;
  std::vector<AppendCall> calls;
  // Of a loop that pushes so often in each of its rounds, from `start` up to `limit`.
  int64_t pushesEachRound = 0;
  Id<LirNode> counter{};
  Id<LirNode> start{};
  Id<LirNode> limit{};
  bool isTestedBehind = false;  // the first round comes without a test
  int filler = -1;              // the byte that makes up what it pushes, when it does nothing else
  bool hasRoom = false;         // each round finds room for its push; see `writeRounds`
  int64_t firstCount = -1;      // how many elements the list has before the loop; -1: unknown
};

struct AppendState {
  LirOptimizer& optimizer;
  LowIrModule& module;
  DominatorTree tree;
  std::vector<NaturalLoop> loops;
  LoopNest nest{};
  std::vector<uint8_t> doomed{};  // blocks from which the program ends
  int32_t firstMark = 0;          // the mark of a node is this and the position of its block
  /// For lists that this function makes: the blocks where others may learn of them.
  Map<Id<LirNode>, std::vector<int>> sharedIn{};
  std::vector<uint8_t> isKept{};  // loops around which the state of what they append to is kept

  int positionOf(Id<LirNode> node) const { return optimizer.mark[node] - firstMark; }
  bool isInLoop(int block, int loop) const { return nest.isInLoop(block, loop); }
  bool isInKeptLoop(int loop) const {
    while (loop >= 0 && !isKept[size_t(loop)]) loop = nest.parent[size_t(loop)];
    return loop >= 0;
  }
};

// --- Which calls ---

bool isTextAppend(const LirOptimizer& optimizer, Id<LirNode> call) {
  return optimizer.known.stringAppend && !nodeAt(optimizer, call).isSlowPath &&
         calleeFunction(optimizer, call) == optimizer.known.stringAppend;
}

/// The bytes of the element that the call pushes; 0 for other nodes.
int pushedBytes(const LirOptimizer& optimizer, Id<LirNode> call) {
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  return callee && !nodeAt(optimizer, call).isSlowPath ? optimizer.facts[callee].pushedBytes : 0;
}

Id<LirNode> argumentOf(const LirOptimizer& optimizer, Id<LirNode> call, int64_t index) {
  return lirOperand(optimizer.module, nodeAt(optimizer, call), index);
}

/// The short text that the call appends, all ASCII; empty when it is none.
std::string_view appendedText(const LirOptimizer& optimizer, Id<LirNode> call) {
  const LirNode& text = nodeAt(optimizer, argumentOf(optimizer, call, 1));
  if (text.kind != LirOpKind::SymbolAddress) return {};
  const Text* known = optimizer.module.stringObjects.find(text.symbol);
  if (known == nullptr || known->view().size() > maximumTextSize) return {};
  std::string_view bytes = known->view();
  bool isAscii = std::all_of(bytes.begin(), bytes.end(), [](char c) { return uint8_t(c) < 0x80; });
  return isAscii ? bytes : std::string_view{};
}

bool isShortTextAppend(const LirOptimizer& optimizer, Id<LirNode> call) {
  return isTextAppend(optimizer, call) && !appendedText(optimizer, call).empty();
}

// --- Which loops ---

/// Takes constants off an address, also where it was computed as a number.
SplitAddress placeInObject(const LirOptimizer& optimizer, Id<LirNode> address) {
  SplitAddress result{address, 0};
  for (int i = 0; i < maximumAdditions; i++) {
    const LirNode& node = nodeAt(optimizer, result.base);
    bool isSum = node.kind == LirOpKind::Offset || node.kind == LirOpKind::Add;
    if (!isSum || !isIntConstant(optimizer, node.b)) break;
    result.offset = addWrapping(result.offset, signedConstant(optimizer, node.b));
    result.base = node.a;
  }
  return result;
}

/// Finds the lists that this function makes, and where others may learn of them: wherever their
/// addresses are used but at loads, stores to their own words, compares, returns and pushes.
void findSharedLists(AppendState& state) {
  LirOptimizer& optimizer = state.optimizer;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    Id<LirFunction> callee = calleeFunction(optimizer, id);
    if (callee && callee == optimizer.known.listNew) state.sharedIn.add(id, {});
  });
  if (state.sharedIn.empty()) return;
  auto share = [&](Id<LirNode> value, int block) {
    if (!value) return;
    std::vector<int>* blocks = state.sharedIn.find(placeInObject(optimizer, value).base);
    if (blocks == nullptr || (!blocks->empty() && blocks->back() == block)) return;
    blocks->push_back(block);
  };
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    switch (node.kind) {
      case LirOpKind::Load:
      case LirOpKind::IntCompare:
      case LirOpKind::Return: return;
      case LirOpKind::Store: return share(node.a, state.positionOf(id));
      case LirOpKind::Offset:
      case LirOpKind::Add:
        if (isIntConstant(optimizer, node.b)) return;  // the uses of the sum count
        break;
      case LirOpKind::Phi: {
        std::span<const Id<LirBlock>> blocks = lirBlocks(optimizer.module, node);
        for (size_t i = 0; i < blocks.size(); i++) {
          share(lirOperand(optimizer.module, node, int64_t(i)), optimizer.blockPosition[blocks[i]]);
        }
        return;
      }
      case LirOpKind::Call:
        if (Id<LirFunction> callee = calleeFunction(optimizer, id);
            callee && optimizer.facts[callee].pushedBytes > 0) {
          return share(lirOperand(optimizer.module, node, 1), state.positionOf(id));
        }
        break;
      default: break;
    }
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      share(value, state.positionOf(id));
    }
  });
}

/// Whether nobody but this function knows the list while the loop runs.
bool isPrivateList(const AppendState& state, int loop, Id<LirNode> list) {
  const std::vector<int>* shared = state.sharedIn.find(list);
  if (shared == nullptr) return false;
  // Control comes back from behind the largest loop that keeps the list only with a new one.
  int outer = loop;
  int made = state.positionOf(list);
  while (state.nest.parent[size_t(outer)] >= 0 &&
         !state.isInLoop(made, state.nest.parent[size_t(outer)])) {
    outer = state.nest.parent[size_t(outer)];
  }
  return std::all_of(shared->begin(), shared->end(), [&](int block) {
    return state.tree.dominates(state.loops[size_t(outer)].header, block) &&
           !state.isInLoop(block, outer);
  });
}

/// What a loop does besides appending.
struct OtherUses {
  bool readsHeaders = false;  // of objects that may be any list
  bool refuse = false;
};

/// Whether a load at this offset in a list reads what the loop can keep of it.
bool readsKeptWord(const LirNode& load, int64_t offset) {
  if (offset == ListObject::data) return load.type == Pointer;
  return load.type == Int64 && (offset == ListObject::count || offset == ListObject::capacity);
}

void noteLoad(const AppendState& state, const AppendingLoop& found, const LirNode& load,
              OtherUses& uses) {
  const LirOptimizer& optimizer = state.optimizer;
  SplitAddress place = placeInObject(optimizer, load.a);
  if (place.base == found.object) {
    uses.refuse |= found.isText || !readsKeptWord(load, place.offset);
    return;
  }
  LirOpKind kind = nodeAt(optimizer, place.base).kind;
  if (found.isText || kind == LirOpKind::StackSlot || kind == LirOpKind::SymbolAddress) return;
  // The library itself reads headers by ordinary loads.
  uses.readsHeaders |=
      isMarked(load) || (place.offset >= ListObject::count && place.offset <= ListObject::data);
}

/// Whether the node is an append, which may name its object first.
bool noteAppend(const LirOptimizer& optimizer, const NaturalLoop& loop,
                std::vector<AppendingLoop>& found, Id<LirBlock> block, Id<LirNode> id) {
  bool isText = isShortTextAppend(optimizer, id);
  if (!isText && pushedBytes(optimizer, id) == 0) return false;
  Id<LirNode> object = argumentOf(optimizer, id, 0);
  auto same = std::find_if(found.begin(), found.end(),
                           [object](const AppendingLoop& other) { return other.object == object; });
  if (same == found.end()) {
    same = found.insert(same, {.loop = &loop, .object = object, .isText = isText});
  }
  same->calls.push_back({block, id});
  return isText == same->isText && same->calls.size() <= maximumAppends &&
         found.size() <= maximumObjects;
}

/// Whether the loop can keep the state of the object.
bool canKeepState(const AppendState& state, int index, const AppendingLoop& found) {
  const LirOptimizer& optimizer = state.optimizer;
  bool isVariable = nodeAt(optimizer, found.object).kind == LirOpKind::StackSlot;
  if (found.isText ? !isVariable : state.isInLoop(state.positionOf(found.object), index)) {
    return false;
  }
  OtherUses uses;
  for (int block : found.loop->blocks) {
    for (Id<LirNode> id : optimizer.module.blocks[optimizer.graph.blocks[size_t(block)]].nodes) {
      const LirNode& node = nodeAt(optimizer, id);
      switch (node.kind) {
        case LirOpKind::Call:  // an append, perhaps of the object itself
          if (argumentOf(optimizer, id, 1) == found.object) return false;
          continue;
        case LirOpKind::Load: noteLoad(state, found, node, uses); continue;
        case LirOpKind::Store:
          uses.refuse |= isMarked(node) || placeInObject(optimizer, node.b).base == found.object;
          break;
        case LirOpKind::Copy:
        case LirOpKind::Fill:
        case LirOpKind::CallIndirect:
        case LirOpKind::Intrinsic:
        case LirOpKind::Switch: return false;
        default: break;
      }
      if (placeInObject(optimizer, id).base != id) continue;  // the uses of the address count
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        uses.refuse |= placeInObject(optimizer, value).base == found.object;
      }
    }
    if (uses.refuse) return false;
  }
  return !uses.readsHeaders || isPrivateList(state, index, found.object);
}

/// All that the loop appends to; empty when it cannot keep the state of all of it.
std::vector<AppendingLoop> examineLoop(const AppendState& state, int index) {
  const LirOptimizer& optimizer = state.optimizer;
  const NaturalLoop& loop = state.loops[size_t(index)];
  std::vector<AppendingLoop> found;
  auto nodesAt = [&](int block) -> const std::vector<Id<LirNode>>& {
    return optimizer.module.blocks[optimizer.graph.blocks[size_t(block)]].nodes;
  };
  for (int block : loop.blocks) {
    for (Id<LirNode> id : nodesAt(block)) {
      if (nodeAt(optimizer, id).kind == LirOpKind::Call &&
          !noteAppend(optimizer, loop, found, optimizer.graph.blocks[size_t(block)], id)) {
        return {};
      }
    }
  }
  bool canKeepAll = std::all_of(found.begin(), found.end(), [&](const AppendingLoop& object) {
    // Several of them must be different ones, as lists are that this function makes.
    return (found.size() == 1 || state.sharedIn.contains(object.object)) &&
           canKeepState(state, index, object);
  });
  return canKeepAll ? std::move(found) : std::vector<AppendingLoop>{};
}

/// The byte that the constant repeats in all its bytes; -1 when there is none.
int repeatedByte(const LirOptimizer& optimizer, Id<LirNode> constant, int size) {
  const LirNode* node = &nodeAt(optimizer, constant);
  if (node->kind == LirOpKind::BitCast) node = &nodeAt(optimizer, node->a);
  bool isZero = node->kind == LirOpKind::FloatConstant && node->immediate == 0;
  if (node->kind != LirOpKind::IntConstant && !isZero) return -1;
  auto byte = uint8_t(node->immediate);
  uint64_t repeated = byte * UINT64_C(0x0101010101010101);
  bool isRepeated =
      truncateUnsigned(uint64_t(node->immediate), size * 8) == truncateUnsigned(repeated, size * 8);
  return isRepeated ? byte : -1;
}

/// Whether the loop, which leaves at its header, only counts and pushes the same in each round.
bool onlyRepeatsPushes(const AppendState& state, int index, std::span<const AppendingLoop> found) {
  const LirOptimizer& optimizer = state.optimizer;
  auto isAllowed = [&](Id<LirNode> id) {
    switch (nodeAt(optimizer, id).kind) {
      case LirOpKind::Phi: return id == found[0].counter;
      case LirOpKind::Call:
      case LirOpKind::IntConstant:
      case LirOpKind::FloatConstant:
      case LirOpKind::BitCast:
      case LirOpKind::Add:
      case LirOpKind::IntCompare:
      case LirOpKind::Branch:
      case LirOpKind::ConditionalBranch: return true;
      default: return false;
    }
  };
  const std::vector<int>& blocks = found[0].loop->blocks;
  return std::all_of(found.begin(), found.end(),
                     [](const AppendingLoop& object) {
                       return object.calls.size() == 1 && object.pushesEachRound == 1;
                     }) &&
         std::all_of(blocks.begin(), blocks.end(), [&](int block) {
           const auto& nodes = optimizer.module.blocks[optimizer.graph.blocks[size_t(block)]].nodes;
           // A loop inside would never end.
           return state.nest.innermost[size_t(block)] == index &&
                  std::all_of(nodes.begin(), nodes.end(), isAllowed);
         });
}

/// The block at which the loop is left, but for ways that end the program; -1 when there are
/// several.
int findExit(const AppendState& state, int index) {
  int exit = -1;
  for (int block : state.loops[size_t(index)].blocks) {
    for (int next : state.optimizer.graph.successors[size_t(block)]) {
      if (state.isInLoop(next, index) || state.doomed[size_t(next)]) continue;
      if (exit >= 0 && exit != block) return -1;
      exit = block;
    }
  }
  return exit;
}

/// Fills in how often a loop pushes that counts from one number to another, and tests that at its
/// start or at its end.
void examineCounter(const AppendState& state, int index, std::span<AppendingLoop> found) {
  const LirOptimizer& optimizer = state.optimizer;
  const BlockGraph& graph = optimizer.graph;
  const NaturalLoop& loop = state.loops[size_t(index)];
  const std::vector<int>& entries = graph.predecessors[size_t(loop.header)];
  if (entries.size() != 2) return;
  int latch = state.isInLoop(entries[0], index) ? entries[0] : entries[1];
  int exit = findExit(state, index);
  // The way back may lead through an empty block.
  const std::vector<int>& before = graph.predecessors[size_t(latch)];
  bool isEmpty = optimizer.module.blocks[graph.blocks[size_t(latch)]].nodes.size() == 1;
  bool isTestedBehind =
      exit == latch || (isEmpty && before.size() == 1 && before[0] == exit && exit != loop.header);
  if (exit < 0 || (exit != loop.header && !isTestedBehind)) return;
  Id<LirNode> last =
      terminatorOf(optimizer, graph.blocks[size_t(exit)], LirOpKind::ConditionalBranch);
  if (!last) return;
  const LirNode& branch = nodeAt(optimizer, last);
  const LirNode& compare = nodeAt(optimizer, branch.a);
  if (state.isInLoop(optimizer.blockPosition[branch.falseTarget], index) ||
      compare.kind != LirOpKind::IntCompare || compareCode(compare) != LirCompareCode::SignedLess) {
    return;
  }
  Id<LirNode> number = isTestedBehind ? nodeAt(optimizer, compare.a).a : compare.a;
  if (!number) return;
  const LirNode& counter = nodeAt(optimizer, number);
  if (counter.kind != LirOpKind::Phi || counter.type != Int64 ||
      state.positionOf(number) != loop.header) {
    return;
  }
  Id<LirNode> next = lirPhiValueFor(optimizer.module, counter, graph.blocks[size_t(latch)]);
  const LirNode& sum = nodeAt(optimizer, next);
  bool isStep = sum.kind == LirOpKind::Add && sum.a == number && isConstant(optimizer, sum.b, 1) &&
                (!isTestedBehind || next == compare.a);
  bool isFixed =
      isIntConstant(optimizer, compare.b) || !state.isInLoop(state.positionOf(compare.b), index);
  if (!isStep || !isFixed) return;
  int entry = latch == entries[0] ? entries[1] : entries[0];
  for (AppendingLoop& object : found) {
    object.start = lirPhiValueFor(optimizer.module, counter, graph.blocks[size_t(entry)]);
    object.limit = compare.b;
    object.counter = number;
    object.isTestedBehind = isTestedBehind;
    for (auto [block, call] : object.calls) {
      object.pushesEachRound += state.tree.dominates(optimizer.blockPosition[block], latch);
    }
  }
  if (!onlyRepeatsPushes(state, index, found)) return;
  std::vector<int> fillers;
  for (const AppendingLoop& object : found) {
    Id<LirNode> call = object.calls[0].call;
    fillers.push_back(
        repeatedByte(optimizer, argumentOf(optimizer, call, 1), pushedBytes(optimizer, call)));
    if (fillers.back() < 0) return;
  }
  for (size_t i = 0; i < found.size(); i++) found[i].filler = fillers[i];
}

/// The only block outside of the loop that leads to its header; -1 when there are several.
int entryOf(const AppendState& state, int index) {
  int entry = -1;
  for (int block : state.optimizer.graph.predecessors[size_t(state.loops[size_t(index)].header)]) {
    if (state.isInLoop(block, index)) continue;
    if (entry >= 0) return -1;
    entry = block;
  }
  return entry;
}

/// How many elements a list has before the loop that was made a short way before it; -1 when that
/// is not known.
int64_t countBefore(const AppendState& state, int index, Id<LirNode> list) {
  const LirOptimizer& optimizer = state.optimizer;
  if (!isPrivateList(state, index, list)) return -1;
  int64_t count = 0;
  int block = state.loops[size_t(index)].header;
  for (int i = 0; i < maximumWay; i++) {
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
    block = i == 0 ? entryOf(state, index) : before.size() == 1 ? before[0] : -1;
    if (block < 0) return -1;
    const auto& nodes = optimizer.module.blocks[optimizer.graph.blocks[size_t(block)]].nodes;
    for (size_t at = nodes.size(); at-- > 0;) {
      if (nodes[at] == list) return count;
      const LirNode& node = nodeAt(optimizer, nodes[at]);
      if (node.kind == LirOpKind::Store && placeInObject(optimizer, node.b).base == list) return -1;
      std::span<const Id<LirNode>> arguments = lirOperands(optimizer.module, node);
      if (node.kind != LirOpKind::Call || arguments.empty() || arguments[0] != list) continue;
      if (pushedBytes(optimizer, nodes[at]) == 0) return -1;
      count++;
    }
  }
  return -1;
}

/// Whether all that the loop does with lists is one push to each in each round, so that it can run
/// for as many rounds as there is room.
bool pushesOnceEachRound(const AppendState& state, int index,
                         std::span<const AppendingLoop> found) {
  const LirOptimizer& optimizer = state.optimizer;
  if (!optimizer.known.listReserve || found[0].isTestedBehind || found[0].filler >= 0) return false;
  bool isOnce = std::all_of(found.begin(), found.end(), [&](const AppendingLoop& object) {
    return object.pushesEachRound == 1 && object.calls.size() == 1 &&
           state.nest.innermost[size_t(optimizer.blockPosition[object.calls[0].block])] == index;
  });
  if (!isOnce) return false;
  const NaturalLoop& loop = *found[0].loop;
  return std::none_of(loop.blocks.begin(), loop.blocks.end(), [&](int block) {
    const auto& nodes = optimizer.module.blocks[optimizer.graph.blocks[size_t(block)]].nodes;
    return std::any_of(nodes.begin(), nodes.end(), [&](Id<LirNode> id) {
      const LirNode& load = nodeAt(optimizer, id);
      if (load.kind != LirOpKind::Load) return false;
      SplitAddress place = placeInObject(optimizer, load.a);
      return (block == loop.header || place.offset == ListObject::capacity) &&
             std::any_of(found.begin(), found.end(), [&place](const AppendingLoop& object) {
               return object.object == place.base;
             });
    });
  });
}

// --- New code ---

/// Appends nodes to blocks of the current function.
struct Writer {
  LirOptimizer& optimizer;
  LowIrModule& module;
  Id<LirBlock> splitBlock{};  // at a call
  Id<LirBlock> splitRest{};

  void begin(Id<LirBlock> block) { module.currentBlock = block; }
  Id<LirBlock> block() { return lirNewBlock(module); }
  Id<LirNode> number(int64_t value) { return lirIntConst(module, Int64, value); }
  Id<LirNode> add(Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, LirOpKind::Add, Int64, a, b);
  }
  Id<LirNode> behind(Id<LirNode> address, Id<LirNode> bytes) {
    return lirNewNode(module, LirOpKind::Offset, Pointer, address, bytes);
  }
  Id<LirNode> word(Id<LirNode> object, int64_t offset, LirValueType type = Int64) {
    return lirRawLoad(module, type, lirAddOffset(module, object, offset));
  }
  void setWord(Id<LirNode> object, int64_t offset, Id<LirNode> value) {
    lirHeaderStore(module, Int64, value, lirAddOffset(module, object, offset));
  }
  Id<LirNode> compare(LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
    return lirIntCompare(module, code, a, b);
  }
  /// Goes on in a new block when the condition holds, otherwise in `otherwise`.
  void require(Id<LirNode> condition, Id<LirBlock> otherwise) {
    Id<LirBlock> next = block();
    lirCondBranch(module, condition, next, otherwise);
    begin(next);
  }
  Id<LirNode> slot() { return lirNewStackSlot(module, 8, 8); }
};

/// The stack slots that hold the state of a string or list while a loop runs.
struct KeptState {
  Id<LirNode> size{};        // bytes of the string, elements of the list
  Id<LirNode> characters{};  // of the string
  Id<LirNode> capacity{};    // of a string that must not be changed in place: -1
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
  writer.setWord(text, TextObject::size, size);
  writer.setWord(text, TextObject::count, characters);
  writer.setWord(text, TextObject::hash, writer.number(0));
}

/// A list that this function makes is never null. Other objects can be while the loop leaves them
/// alone.
bool canBeNull(const LirOptimizer& optimizer, const AppendingLoop& loop) {
  Id<LirFunction> maker = calleeFunction(optimizer, loop.object);
  return !maker || maker != optimizer.known.listNew;
}

void loadState(Writer& writer, const AppendingLoop& loop, const KeptState& kept) {
  LowIrModule& module = writer.module;
  auto keep = [&](Id<LirNode> slot, Id<LirNode> value, LirValueType type = Int64) {
    lirStore(module, type, value, slot);
  };
  if (!loop.isText) {
    keep(kept.size, writer.word(loop.object, ListObject::count));
    keep(kept.capacity, writer.word(loop.object, ListObject::capacity));
    keep(kept.data, writer.word(loop.object, ListObject::data, Pointer), Pointer);
    return;
  }
  Id<LirNode> text = lirLoad(module, Pointer, loop.object);
  Id<LirNode> data = writer.word(text, TextObject::data, Pointer);
  Id<LirNode> isOwn =
      writer.compare(LirCompareCode::Equal, lirLoad(module, Int64, text), writer.number(1));
  Id<LirNode> isFree = writer.compare(LirCompareCode::Equal, writer.word(text, TextObject::frozen),
                                      writer.number(0));
  keep(kept.size, writer.word(text, TextObject::size));
  keep(kept.characters, writer.word(text, TextObject::count));
  keep(kept.capacity, lirSelect(module, lirNewNode(module, LirOpKind::And, Int8, isOwn, isFree),
                                textCapacity(writer, data), writer.number(-1), Int64));
  keep(kept.data, data, Pointer);
}

/// Writes the state back to the object and goes on at `next`.
void storeState(Writer& writer, const AppendingLoop& loop, const KeptState& kept,
                Id<LirBlock> next) {
  LowIrModule& module = writer.module;
  Id<LirNode> size = lirLoad(module, Int64, kept.size);
  if (!loop.isText) {
    if (canBeNull(writer.optimizer, loop)) {
      Id<LirNode> null = lirIntConst(module, nodeAt(writer.optimizer, loop.object).type, 0);
      writer.require(writer.compare(LirCompareCode::NotEqual, loop.object, null), next);
    }
    writer.setWord(loop.object, ListObject::count, size);
    return lirBranch(module, next);
  }
  Id<LirNode> capacity = lirLoad(module, Int64, kept.capacity);
  writer.require(writer.compare(LirCompareCode::SignedGreaterOrEqual, capacity, writer.number(0)),
                 next);
  Id<LirNode> text = lirLoad(module, Pointer, loop.object);
  endText(writer, text, lirLoad(module, Pointer, kept.data), size,
          lirLoad(module, Int64, kept.characters));
  lirBranch(module, next);
}

/// A bound of the loop. Constants may stand in no block yet.
Id<LirNode> boundBefore(Writer& writer, Id<LirNode> bound) {
  return isIntConstant(writer.optimizer, bound)
             ? writer.number(signedConstant(writer.optimizer, bound))
             : bound;
}

/// Does all rounds for which the buffers have room at once, and stores with which the loop goes on.
void fillAtOnce(Writer& writer, std::span<const AppendingLoop> loops,
                std::span<const KeptState> kept, Id<LirNode> firstRound) {
  LowIrModule& module = writer.module;
  auto subtract = [&](Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, LirOpKind::Subtract, Int64, a, b);
  };
  Id<LirNode> start = boundBefore(writer, loops[0].start);
  Id<LirNode> count = subtract(boundBefore(writer, loops[0].limit), start);
  if (loops[0].isTestedBehind) count = subtract(count, writer.number(1));  // the loop does the last
  for (const KeptState& state : kept) {
    Id<LirNode> room =
        subtract(lirLoad(module, Int64, state.capacity), lirLoad(module, Int64, state.size));
    // Taken as unsigned, a difference that overflows is larger than any room.
    Id<LirNode> fits = writer.compare(LirCompareCode::UnsignedLess, count, room);
    count = lirSelect(module, fits, count, room, Int64);
  }
  for (size_t i = 0; i < loops.size(); i++) {
    Id<LirNode> bytes = writer.number(pushedBytes(writer.optimizer, loops[i].calls[0].call));
    auto product = [&](Id<LirNode> elements) {
      return lirNewNode(module, LirOpKind::Multiply, Int64, elements, bytes);
    };
    Id<LirNode> size = lirLoad(module, Int64, kept[i].size);
    Id<LirNode> place = writer.behind(lirLoad(module, Pointer, kept[i].data), product(size));
    lirIntrinsic(module, LirIntrinsicKind::FillMemory, None,
                 {place, writer.number(loops[i].filler), product(count)});
    lirStore(module, Int64, writer.add(size, count), kept[i].size);
  }
  lirStore(module, Int64, writer.add(start, count), firstRound);
}

/// Lets the buffer grow once for all pushes of the loop.
void reserve(Writer& writer, const AppendingLoop& loop) {
  if (loop.pushesEachRound == 0 || !writer.optimizer.known.listReserve) return;
  LowIrModule& module = writer.module;
  Id<LirNode> rounds =
      lirNewNode(module, LirOpKind::Subtract, Int64, boundBefore(writer, loop.limit), loop.start);
  Id<LirNode> pushes =
      lirNewNode(module, LirOpKind::Multiply, Int64, rounds, writer.number(loop.pushesEachRound));
  lirCallFunction(module, writer.optimizer.known.listReserve,
                  {loop.object, writer.add(writer.word(loop.object, ListObject::count), pushes)});
}

/// The lists that loops push to in a known number of rounds, but use otherwise, too.
std::vector<AppendingLoop> findGrowingLists(const AppendState& state,
                                            std::span<const AppendCall> calls) {
  const LirOptimizer& optimizer = state.optimizer;
  std::vector<AppendingLoop> lists;
  for (auto [block, call] : calls) {
    int index = state.nest.innermost[size_t(optimizer.blockPosition[block])];
    Id<LirNode> list = argumentOf(optimizer, call, 0);
    if (pushedBytes(optimizer, call) == 0 || entryOf(state, index) < 0 ||
        state.isInLoop(state.positionOf(list), index)) {
      continue;
    }
    const NaturalLoop* loop = &state.loops[size_t(index)];
    auto same = std::find_if(lists.begin(), lists.end(), [&](const AppendingLoop& other) {
      return other.loop == loop && other.object == list;
    });
    if (same == lists.end()) same = lists.insert(same, {.loop = loop, .object = list});
    same->calls.push_back({block, call});
  }
  for (AppendingLoop& list : lists) {
    examineCounter(state, int(list.loop - state.loops.data()), {&list, 1});
  }
  std::erase_if(lists, [](const AppendingLoop& list) { return list.pushesEachRound == 0; });
  return lists;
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
  if (canBeNull(optimizer, loop)) {
    Id<LirNode> null = lirIntConst(writer.module, nodeAt(optimizer, loop.object).type, 0);
    writer.require(writer.compare(LirCompareCode::NotEqual, loop.object, null), end);
  }
  reserve(writer, loop);
  lirBranch(writer.module, end);
  writer.begin(end);
  lirBranch(writer.module, optimizer.graph.blocks[size_t(loop.loop->header)]);
  return end;
}

/// Loads the state of all that a loop appends to before it. Control comes there from one block.
std::vector<KeptState> writeEntry(Writer& writer, std::span<const AppendingLoop> loops,
                                  Id<LirBlock> from) {
  LowIrModule& module = writer.module;
  LirOptimizer& optimizer = writer.optimizer;
  const AppendingLoop& first = loops[0];
  Id<LirBlock> end = beginBefore(writer, *first.loop, from);
  std::vector<KeptState> kept;
  for (const AppendingLoop& loop : loops) {
    kept.push_back(
        {writer.slot(), loop.isText ? writer.slot() : Id<LirNode>{}, writer.slot(), writer.slot()});
  }
  Id<LirNode> firstRound = first.filler >= 0 ? writer.slot() : Id<LirNode>{};
  if (firstRound) lirStore(module, Int64, boundBefore(writer, first.start), firstRound);
  if (canBeNull(optimizer, first)) {  // then it is the only one
    // Without a first value, each slot would seem to be in use from the start of the function on.
    lirStore(module, Int64, writer.number(0), kept[0].size);
    if (first.isText) lirStore(module, Int64, writer.number(0), kept[0].characters);
    lirStore(module, Int64, writer.number(first.isText ? -1 : 0), kept[0].capacity);
    lirStore(module, Pointer, lirIntConst(module, Pointer, 0), kept[0].data);
    Id<LirNode> object = first.isText ? lirLoad(module, Pointer, first.object) : first.object;
    Id<LirNode> null = lirIntConst(module, nodeAt(optimizer, object).type, 0);
    writer.require(writer.compare(LirCompareCode::NotEqual, object, null), end);
  }
  for (const AppendingLoop& loop : loops) reserve(writer, loop);
  for (size_t i = 0; i < loops.size(); i++) loadState(writer, loops[i], kept[i]);
  if (firstRound) {
    writer.require(writer.compare(LirCompareCode::SignedLess, boundBefore(writer, first.start),
                                  boundBefore(writer, first.limit)),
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
  return kept;
}

/// Lets the loop read the header of its list from the slots.
void readKeptState(const AppendState& state, const AppendingLoop& loop, const KeptState& kept) {
  LirOptimizer& optimizer = state.optimizer;
  for (int block : loop.loop->blocks) {
    for (Id<LirNode> id : nodesOf(optimizer, optimizer.graph.blocks[size_t(block)])) {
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

/// At the start of a round, and behind the last one, the counter tells the size of the list.
void writeSize(Writer& writer, const AppendingLoop& loop, const KeptState& kept) {
  Id<LirNode> distance = lirLoad(writer.module, Int64, kept.distance);
  lirStore(writer.module, Int64, writer.add(loop.counter, distance), kept.size);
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
  auto subtract = [&](Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, LirOpKind::Subtract, Int64, a, b);
  };
  Id<LirNode> distance = lirLoad(module, Int64, kept.distance);
  Id<LirNode> needed = writer.add(boundBefore(writer, loop.limit), distance);
  lirCallFunction(module, writer.optimizer.known.listReserve, {loop.object, needed});
  Id<LirNode> full = subtract(writer.word(loop.object, ListObject::capacity), distance);
  Id<LirNode> last = lirLoad(module, Int64, lastRound);
  // As distances from the counter, which cannot overflow.
  Id<LirNode> fits = writer.compare(LirCompareCode::UnsignedLess, subtract(last, counter),
                                    subtract(full, counter));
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
    lirStore(module, Int64,
             lirNewNode(module, LirOpKind::Subtract, Int64, count, boundBefore(writer, loop.start)),
             state.distance);
  };
  if (canBeNull(optimizer, first)) {  // then it is the only one
    storeDistance(first, kept[0], writer.number(0));
    Id<LirNode> null = lirIntConst(module, nodeAt(optimizer, first.object).type, 0);
    isThere = writer.compare(LirCompareCode::NotEqual, first.object, null);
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
  Id<LirNode> limit = boundBefore(writer, first.limit);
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
  Id<LirBlock> body = nodeAt(optimizer, choice).target;
  Id<LirBlock> start = writer.block();
  replaceTarget(optimizer, choice, body, start);
  replacePhiBlocks(optimizer, body, header, start);
  writer.begin(start);
  for (size_t i = 0; i < loops.size(); i++) writeSize(writer, loops[i], kept[i]);
  lirBranch(module, body);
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
      writer.compare(LirCompareCode::SignedLess, loop.counter, boundBefore(writer, loop.limit));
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
      if (next >= 0 && (state.isInLoop(next, index) || isPlainFailure(optimizer, target))) continue;
      Id<LirBlock> exit = writer.block();
      Id<LirBlock> end = writer.block();
      replaceTarget(optimizer, last, target, exit);
      replacePhiBlocks(optimizer, target, block, end);
      writer.begin(exit);
      if (countsRounds) writeSize(writer, loop, kept);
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
  if (!loop.hasRoom) {
    Id<LirNode> capacity = kept != nullptr ? lirLoad(module, Int64, kept->capacity)
                                           : writer.word(list, ListObject::capacity);
    writer.require(writer.compare(LirCompareCode::SignedLess, count, capacity), slow);
  }
  Id<LirNode> data = kept != nullptr ? lirLoad(module, Pointer, kept->data)
                                     : writer.word(list, ListObject::data, Pointer);
  int size = pushedBytes(writer.optimizer, call);
  Id<LirNode> bytes = lirNewNode(module, LirOpKind::Multiply, Int64, count, writer.number(size));
  Id<LirNode> element = argumentOf(writer.optimizer, call, 1);
  LirValueType type = size == 1 ? Int8 : size == 4 ? Int32 : Int64;
  if (const LirNode& cast = nodeAt(writer.optimizer, element); cast.kind == LirOpKind::BitCast) {
    element = cast.a;
    type = nodeAt(writer.optimizer, element).type;
  }
  lirStore(module, type, element, writer.behind(data, bytes));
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
  Id<LirNode> count = writer.number(int64_t(added.size()));
  Id<LirNode> size = lirLoad(module, Int64, kept.size);
  Id<LirNode> newSize = writer.add(size, count);
  writer.require(writer.compare(LirCompareCode::SignedLessOrEqual, newSize,
                                lirLoad(module, Int64, kept.capacity)),
                 slow);
  writeText(writer, added, writer.behind(lirLoad(module, Pointer, kept.data), size));
  lirStore(module, Int64, newSize, kept.size);
  Id<LirNode> characters = lirLoad(module, Int64, kept.characters);
  lirStore(module, Int64, writer.add(characters, count), kept.characters);
}

void writeTextAppend(Writer& writer, Id<LirNode> variable, std::string_view added,
                     Id<LirBlock> slow) {
  LowIrModule& module = writer.module;
  Id<LirNode> text = lirLoad(module, Pointer, variable);
  writer.require(
      writer.compare(LirCompareCode::Equal, lirLoad(module, Int64, text), writer.number(1)), slow);
  writer.require(writer.compare(LirCompareCode::Equal, writer.word(text, TextObject::frozen),
                                writer.number(0)),
                 slow);
  Id<LirNode> count = writer.number(int64_t(added.size()));
  Id<LirNode> size = writer.word(text, TextObject::size);
  Id<LirNode> newSize = writer.add(size, count);
  Id<LirNode> data = writer.word(text, TextObject::data, Pointer);
  writer.require(
      writer.compare(LirCompareCode::SignedLessOrEqual, newSize, textCapacity(writer, data)), slow);
  writeText(writer, added, writer.behind(data, size));
  Id<LirNode> characters = writer.word(text, TextObject::count);
  endText(writer, text, data, newSize, writer.add(characters, count));
}

/// Puts a short path beside a call, which is then taken when the buffer is full. `kept` is none
/// when the loop does more with the string or list.
void writeAppend(Writer& writer, const AppendingLoop& loop, const KeptState* kept,
                 Id<LirBlock> block, Id<LirNode> call) {
  LirOptimizer& optimizer = writer.optimizer;
  LowIrModule& module = writer.module;
  Id<LirBlock> place = block == writer.splitBlock ? writer.splitRest : block;
  Id<LirBlock> rest = splitAtCall(optimizer, place, call);
  writer.splitBlock = block;
  writer.splitRest = rest;
  Id<LirBlock> slow = newBlock(optimizer, {});
  writer.begin(place);
  if (!loop.isText) {
    writePush(writer, loop, kept, call, slow);
  } else if (kept != nullptr) {
    writeKeptTextAppend(writer, *kept, appendedText(optimizer, call), slow);
  } else {
    writeTextAppend(writer, loop.object, appendedText(optimizer, call), slow);
  }
  lirBranch(module, rest);

  std::vector<Id<LirBlock>>& blocks = module.functions[optimizer.function].blocks;
  blocks.push_back(rest);
  if (loop.hasRoom) return;
  blocks.push_back(slow);
  writer.begin(slow);
  if (kept != nullptr) {
    Id<LirBlock> ready = writer.block();
    storeState(writer, loop, *kept, ready);
    writer.begin(ready);
  }
  nodeAt(optimizer, call).isSlowPath = true;
  nodesOf(optimizer, module.currentBlock).push_back(call);
  if (kept != nullptr) loadState(writer, loop, *kept);
  lirBranch(module, rest);
}

/// Most functions have none.
std::vector<AppendCall> findAppends(const LirOptimizer& optimizer) {
  std::vector<AppendCall> calls;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> node : optimizer.module.blocks[block].nodes) {
      if (nodeAt(optimizer, node).kind != LirOpKind::Call) continue;
      if (pushedBytes(optimizer, node) > 0 || isShortTextAppend(optimizer, node)) {
        calls.push_back({block, node});
      }
    }
  }
  return calls;
}

/// The loops around which the state is kept, each with all that it appends to. Larger ones come
/// first: they take the calls of those inside them along.
std::vector<std::vector<AppendingLoop>> chooseLoops(AppendState& state,
                                                    std::span<const AppendCall> calls) {
  std::vector<std::pair<size_t, int>> order;
  for (auto [block, call] : calls) {
    int loop = state.nest.innermost[size_t(state.optimizer.blockPosition[block])];
    if (loop >= 0) order.emplace_back(state.loops[size_t(loop)].blocks.size(), loop);
  }
  std::sort(order.rbegin(), order.rend());
  order.erase(std::unique(order.begin(), order.end()), order.end());
  std::vector<std::vector<AppendingLoop>> found;
  state.isKept.resize(state.loops.size());
  for (auto [size, loop] : order) {
    if (state.isInKeptLoop(loop) || entryOf(state, loop) < 0) continue;
    std::vector<AppendingLoop> appending = examineLoop(state, loop);
    if (appending.empty()) continue;
    if (!appending[0].isText) {
      examineCounter(state, loop, appending);
      bool hasRoom = pushesOnceEachRound(state, loop, appending);
      for (AppendingLoop& object : appending) {
        object.hasRoom = hasRoom;
        if (hasRoom) object.firstCount = countBefore(state, loop, object.object);
      }
    }
    state.isKept[size_t(loop)] = 1;
    found.push_back(std::move(appending));
  }
  return found;
}

/// Lets all the lists grow before their loops.
void reserveAll(Writer& writer, const AppendState& state, std::span<const AppendingLoop> lists) {
  const BlockGraph& graph = state.optimizer.graph;
  Map<int, Id<LirBlock>> entries;  // by loop: the block from which control comes into it
  for (const AppendingLoop& list : lists) {
    int index = int(list.loop - state.loops.data());
    Id<LirBlock>& entry = entries[index];
    if (!entry) entry = graph.blocks[size_t(entryOf(state, index))];
    entry = reserveBefore(writer, list, entry);
  }
}

}  // namespace

bool shortenAppends(LirOptimizer& optimizer, bool isFinal) {
  std::vector<AppendCall> calls = findAppends(optimizer);
  if (calls.empty()) return false;
  buildBlockGraph(optimizer);
  AppendState state{optimizer, optimizer.module, computeDominators(optimizer), {}};
  state.loops = findLoops(optimizer, state.tree);
  if (state.loops.empty()) return false;
  state.nest = findLoopNest(optimizer, state.loops);
  state.doomed = findDoomedBlocks(optimizer);
  state.firstMark = markPlaces(optimizer);
  findSharedLists(state);

  std::vector<std::vector<AppendingLoop>> found = chooseLoops(state, calls);
  std::vector<AppendCall> others;
  for (auto [block, call] : calls) {
    int loop = state.nest.innermost[size_t(optimizer.blockPosition[block])];
    if (isFinal && loop >= 0 && !state.isInKeptLoop(loop) && others.size() < maximumAppends) {
      others.push_back({block, call});
    }
  }
  if (found.empty() && others.empty()) return false;
  std::vector<AppendingLoop> growing = findGrowingLists(state, others);

  // The blocks on the ways into and out of the loops come first, while the loops still end as the
  // graph says.
  LowIrModule& module = optimizer.module;
  Id<LirFunction> currentFunction = std::exchange(module.currentFunction, optimizer.function);
  Id<LirBlock> currentBlock = module.currentBlock;
  Writer writer{optimizer, module};
  std::vector<std::vector<KeptState>> kept;
  std::vector<RoundsWithRoom> rounds(found.size());
  for (size_t i = 0; i < found.size(); i++) {
    int entry = entryOf(state, int(found[i][0].loop - state.loops.data()));
    Id<LirBlock> from = optimizer.graph.blocks[size_t(entry)];
    kept.push_back(found[i][0].hasRoom ? writeRounds(writer, found[i], from, rounds[i])
                                       : writeEntry(writer, found[i], from));
  }
  reserveAll(writer, state, growing);
  struct KeptAppend {
    const AppendingLoop* loop = nullptr;
    const KeptState* kept = nullptr;
  };
  Map<Id<LirNode>, KeptAppend> keptAppends;
  for (size_t i = 0; i < found.size(); i++) {
    for (size_t j = 0; j < found[i].size(); j++) {
      if (!found[i][j].isText) readKeptState(state, found[i][j], kept[i][j]);
      bool comesBack = found[i][j].hasRoom && j == 0;
      writeExits(writer, state, found[i][j], kept[i][j], comesBack ? &rounds[i] : nullptr);
      for (auto [block, call] : found[i][j].calls) {
        keptAppends.add(call, {&found[i][j], &kept[i][j]});
      }
    }
  }
  // Calls of one block follow each other in their order.
  for (auto [block, call] : calls) {
    if (const KeptAppend* append = keptAppends.find(call)) {
      writeAppend(writer, *append->loop, append->kept, block, call);
    }
  }
  for (auto [block, call] : others) {
    AppendingLoop single{.object = argumentOf(optimizer, call, 0),
                         .isText = pushedBytes(optimizer, call) == 0};
    writeAppend(writer, single, nullptr, block, call);
  }
  module.currentFunction = currentFunction;
  module.currentBlock = currentBlock;
  growNodeTables(optimizer);
  return true;
}

}  // namespace rung
