#include "liropt/appending_loops.h"

#include <algorithm>

#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "support/arithmetic.h"
#include "support/utf8.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr size_t maximumObjects = 4;  // that a loop appends to
constexpr int maximumAdditions = 16;  // between an object and an address in it
constexpr int maximumWay = 8;         // blocks from where a list is made to the loop that fills it
constexpr size_t maximumBlocks = 40;  // of a loop that appends to a text and makes other calls, too
constexpr int maximumOtherCalls = 3;
constexpr int64_t maximumRoom = 0x100000;  // that is asked for before a loop

// --- Which calls ---

bool isTextAppend(const LirOptimizer& optimizer, Id<LirNode> call) {
  return optimizer.known.stringAppend && !nodeAt(optimizer, call).isSlowPath &&
         calleeFunction(optimizer, call) == optimizer.known.stringAppend;
}

bool isShortTextAppend(const LirOptimizer& optimizer, Id<LirNode> call) {
  return appendsCharacter(optimizer, call) || appendsNumber(optimizer, call) ||
         (isTextAppend(optimizer, call) && !appendedText(optimizer, call).empty());
}

// --- Which loops ---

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

/// Whether a list can be read before a loop that may leave it alone, unless its object is null.
/// What a weak reference leads to may be gone.
bool canReadBefore(const LirOptimizer& optimizer, Id<LirNode> list) {
  switch (nodeAt(optimizer, placeInObject(optimizer, list).base).kind) {
    case LirOpKind::Parameter:
    case LirOpKind::Load:
    case LirOpKind::Call:
    case LirOpKind::CallIndirect:
    case LirOpKind::Phi:
    case LirOpKind::Select:
    case LirOpKind::StackSlot:
    case LirOpKind::SymbolAddress: return true;
    default: return false;
  }
}

/// Whether the loop can keep the state of the object.
bool canKeepState(const AppendState& state, int index, const AppendingLoop& found) {
  const LirOptimizer& optimizer = state.optimizer;
  LirOpKind kind = nodeAt(optimizer, found.object).kind;
  bool isOfCaller = found.isText && kind == LirOpKind::Parameter;
  bool isVariable = kind == LirOpKind::StackSlot || isOfCaller;
  if (found.isText ? !isVariable
                   : state.isInLoop(state.positionOf(found.object), index) ||
                         !canReadBefore(optimizer, found.object)) {
    return false;
  }
  // Other memory than that of this function may be the variable of the caller, or its text.
  auto mayBeShared = [&](Id<LirNode> address) {
    LirOpKind base = nodeAt(optimizer, placeInObject(optimizer, address).base).kind;
    return isOfCaller && base != LirOpKind::StackSlot && base != LirOpKind::SymbolAddress;
  };
  OtherUses uses;
  for (int block : found.loop->blocks) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      switch (node.kind) {
        case LirOpKind::Call: {  // an append, perhaps of the object itself
          bool isAppend = pushedBytes(optimizer, id) > 0 || isShortTextAppend(optimizer, id);
          std::span<const Id<LirNode>> arguments = lirOperands(optimizer.module, node);
          for (Id<LirNode> argument : arguments.subspan(isAppend ? 1 : 0)) {
            if (placeInObject(optimizer, argument).base == found.object) return false;
          }
          continue;
        }
        case LirOpKind::Load:
          noteLoad(state, found, node, uses);
          uses.refuse |= mayBeShared(node.a);
          continue;
        case LirOpKind::Store:
          uses.refuse |= isMarked(node) || mayBeShared(node.b) ||
                         placeInObject(optimizer, node.b).base == found.object;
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

/// Whether the object is a text that only a variable of this function holds.
bool isOwnText(const AppendState& state, const AppendingLoop& found) {
  return found.isText && nodeAt(state.optimizer, found.object).kind == LirOpKind::StackSlot &&
         !state.sharedSlots.contains(found.object);
}

/// The calls of a loop that append nothing.
struct OtherCalls {
  int usual = 0;
  int rare = 0;
};

/// Other functions cannot tell how far a text has grown that only a variable of this one holds.
bool mayCallOthers(const AppendState& state, int index, std::span<const AppendingLoop> found,
                   OtherCalls calls) {
  bool isOwn =
      std::ranges::all_of(found, [&](const auto& object) { return isOwnText(state, object); });
  if (calls.usual == 0) return calls.rare == 0 || isOwn;
  const NaturalLoop& loop = state.loops[size_t(index)];
  return isOwn && calls.usual <= maximumOtherCalls && loop.blocks.size() <= maximumBlocks &&
         std::ranges::all_of(
             loop.blocks, [&](int block) { return state.nest.innermost[size_t(block)] == index; });
}

/// All that the loop appends to; empty when it cannot keep the state of all of it.
std::vector<AppendingLoop> examineLoop(const AppendState& state, int index) {
  const LirOptimizer& optimizer = state.optimizer;
  const NaturalLoop& loop = state.loops[size_t(index)];
  std::vector<AppendingLoop> found;
  OtherCalls otherCalls;
  for (int block : loop.blocks) {
    bool isRare = nodeAt(optimizer, nodesAt(optimizer, block).back()).isSlowPath;
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (nodeAt(optimizer, id).kind != LirOpKind::Call) continue;
      if (pushedBytes(optimizer, id) == 0 && !isShortTextAppend(optimizer, id)) {
        (isRare || nodeAt(optimizer, id).isSlowPath ? otherCalls.rare : otherCalls.usual)++;
      } else if (!noteAppend(optimizer, loop, found, optimizer.graph.blocks[size_t(block)], id)) {
        return {};
      }
    }
  }
  if (!mayCallOthers(state, index, found, otherCalls)) return {};
  bool canKeepAll = std::all_of(found.begin(), found.end(), [&](const AppendingLoop& object) {
    // Several of them must be different ones, as lists are that this function makes, and texts that
    // can be changed in place.
    bool isApart = object.isText ? isOwnText(state, object) && found[0].isText
                                 : state.sharedIn.contains(object.object) && !found[0].isText;
    return (found.size() == 1 || isApart) && canKeepState(state, index, object);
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
           const auto& nodes = nodesAt(optimizer, block);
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

/// The list from before the loop whose length the value is; none for others.
Id<LirNode> limitingList(const AppendState& state, int index, Id<LirNode> value) {
  const LirNode& load = nodeAt(state.optimizer, value);
  if (load.kind != LirOpKind::Load || !isMarked(load) || load.type != Int64) return {};
  SplitAddress place = placeInObject(state.optimizer, load.a);
  bool isLength = place.offset == ListObject::count && place.base;
  return isLength && !state.isInLoop(state.positionOf(place.base), index) ? place.base
                                                                          : Id<LirNode>{};
}

/// Fills in how often a loop pushes that counts from one number to another, and tests that at its
/// start or at its end. `isKept` says that the loop changes no other lists.
void examineCounter(const AppendState& state, int index, std::span<AppendingLoop> found,
                    bool isKept) {
  const LirOptimizer& optimizer = state.optimizer;
  const BlockGraph& graph = optimizer.graph;
  const NaturalLoop& loop = state.loops[size_t(index)];
  std::optional<LoopWays> ways = findLoopWays(optimizer, loop);
  if (!ways) return;
  auto [entry, latch] = *ways;
  int exit = findExit(state, index);
  // The way back may lead through an empty block.
  const std::vector<int>& before = graph.predecessors[size_t(latch)];
  bool isEmpty = nodesAt(optimizer, latch).size() == 1;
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
  Id<LirNode> list = isFixed || !isKept ? Id<LirNode>{} : limitingList(state, index, compare.b);
  bool isPushed = std::any_of(found.begin(), found.end(), [list](const AppendingLoop& object) {
    return object.object == list;
  });
  if (!isStep || (!isFixed && (!list || isPushed))) return;
  for (AppendingLoop& object : found) {
    object.start = lirPhiValueFor(optimizer.module, counter, graph.blocks[size_t(entry)]);
    object.limit = compare.b;
    object.limitingList = list;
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

/// How many elements a list has before the loop that was made a short way before it; -1 when that
/// is not known.
int64_t countBefore(const AppendState& state, int index, Id<LirNode> list) {
  const LirOptimizer& optimizer = state.optimizer;
  if (!isPrivateList(state, index, list)) return -1;
  int64_t count = 0;
  int block = state.loops[size_t(index)].header;
  for (int i = 0; i < maximumWay; i++) {
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
    block = i == 0 ? state.entryOf(index) : before.size() == 1 ? before[0] : -1;
    if (block < 0) return -1;
    const auto& nodes = nodesAt(optimizer, block);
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
    int place = optimizer.blockPosition[object.calls[0].block];
    // What stands before the test runs once more.
    return object.pushesEachRound == 1 && object.calls.size() == 1 &&
           state.nest.innermost[size_t(place)] == index && place != found[0].loop->header;
  });
  if (!isOnce) return false;
  const NaturalLoop& loop = *found[0].loop;
  return std::none_of(loop.blocks.begin(), loop.blocks.end(), [&](int block) {
    const auto& nodes = nodesAt(optimizer, block);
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

FixedRounds findFixedRounds(const AppendState& state, int index) {
  const LirOptimizer& optimizer = state.optimizer;
  AppendingLoop loop{.loop = &state.loops[size_t(index)]};
  examineCounter(state, index, {&loop, 1}, false);
  if (!loop.start || loop.isTestedBehind || !isIntConstant(optimizer, loop.start) ||
      !isIntConstant(optimizer, loop.limit)) {
    return {};
  }
  int64_t start = signedConstant(optimizer, loop.start);
  int64_t limit = signedConstant(optimizer, loop.limit);
  uint64_t count = limit > start ? uint64_t(limit) - uint64_t(start) : 0;
  if (count > uint64_t(maximumRoom)) return {};
  return {int64_t(count), findLoopWays(optimizer, *loop.loop)->latch};
}

/// How often the loop and those in it push to the list; -1 when that is unknown or too often.
int64_t countPushes(const AppendState& state, int index, const AppendingLoop& list) {
  int64_t pushes = 0;
  for (auto [block, call] : list.calls) {
    int place = state.optimizer.blockPosition[block];
    int64_t count = 1;
    for (int loop = state.nest.innermost[size_t(place)];; loop = state.nest.parent[size_t(loop)]) {
      const FixedRounds& rounds = state.rounds[size_t(loop)];
      // What stands before the test runs once more.
      if (rounds.count < 0 || place == state.loops[size_t(loop)].header ||
          !state.tree.dominates(place, rounds.latch)) {
        return -1;
      }
      count *= rounds.count;
      if (count > maximumRoom) return -1;
      if (loop == index) break;
      place = state.loops[size_t(loop)].header;
    }
    pushes += count;
  }
  return pushes <= maximumRoom ? pushes : -1;
}

/// Finds out how much room new lists need for all that the loop and those in it push. False when
/// that is not known of each.
bool findAllPushes(const AppendState& state, int index, std::span<AppendingLoop> lists) {
  if (!state.optimizer.known.listReserve) return false;
  std::vector<int64_t> pushes;
  for (AppendingLoop& list : lists) {
    pushes.push_back(countPushes(state, index, list));
    if (pushes.back() < 0 || list.filler >= 0) return false;
    list.firstCount = countBefore(state, index, list.object);
    if (list.firstCount < 0) return false;
  }
  for (size_t i = 0; i < lists.size(); i++) lists[i].allPushes = pushes[i];
  return true;
}

/// Whether an append stands in the loop, but in no other one inside.
bool appendsItself(const AppendState& state, int index, std::span<const AppendingLoop> objects) {
  return std::any_of(objects.begin(), objects.end(), [&](const AppendingLoop& object) {
    return std::any_of(object.calls.begin(), object.calls.end(), [&](const AppendCall& append) {
      return state.nest.innermost[size_t(state.optimizer.blockPosition[append.block])] == index;
    });
  });
}

/// The loops in which the calls stand, each with its size, from the largest to the smallest. Loops
/// around them come along where they may know how much room all rounds need.
std::vector<std::pair<size_t, int>> orderLoops(const AppendState& state,
                                               std::span<const AppendCall> calls) {
  std::vector<std::pair<size_t, int>> order;
  auto add = [&](int loop) {
    if (loop >= 0) order.emplace_back(state.loops[size_t(loop)].blocks.size(), loop);
  };
  for (auto [block, call] : calls) {
    int loop = state.nest.innermost[size_t(state.optimizer.blockPosition[block])];
    add(loop);
    while (loop >= 0 && state.rounds[size_t(loop)].count >= 0) {
      loop = state.nest.parent[size_t(loop)];
      add(loop);
    }
  }
  std::sort(order.rbegin(), order.rend());
  order.erase(std::unique(order.begin(), order.end()), order.end());
  return order;
}

/// Whether the list was made here for numbers of this type. Nobody reads them as another one.
bool isNewListOf(const LirOptimizer& optimizer, Id<LirNode> list, LirValueType type) {
  std::string_view name = type == Int64 ? "i64" : type == LirValueType::Float64 ? "f64" : "";
  Id<LirFunction> maker = calleeFunction(optimizer, list);
  if (name.empty() || !maker || maker != optimizer.known.listNew) return false;
  const LirNode& element = nodeAt(optimizer, argumentOf(optimizer, list, 0));
  return element.kind == LirOpKind::SymbolAddress &&
         optimizer.module.symbols[element.symbol].name.view() ==
             joinTexts(typeDescriptorPrefix, name);
}

}  // namespace

int pushedBytes(const LirOptimizer& optimizer, Id<LirNode> call) {
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  return callee && !nodeAt(optimizer, call).isSlowPath ? optimizer.facts[callee].pushedBytes : 0;
}

Id<LirNode> argumentOf(const LirOptimizer& optimizer, Id<LirNode> call, int64_t index) {
  return lirOperand(optimizer.module, nodeAt(optimizer, call), index);
}

void storePushed(LirOptimizer& optimizer, Id<LirNode> call, Id<LirNode> place) {
  LowIrModule& module = optimizer.module;
  int size = pushedBytes(optimizer, call);
  Id<LirNode> element = argumentOf(optimizer, call, 1);
  LirValueType type = size == 1 ? Int8 : size == 4 ? Int32 : Int64;
  if (const LirNode& cast = nodeAt(optimizer, element); cast.kind == LirOpKind::BitCast) {
    element = cast.a;
    type = nodeAt(optimizer, element).type;
  }
  if (isNewListOf(optimizer, argumentOf(optimizer, call, 0), type)) {
    lirTypedStore(module, type, element, place, LirHome::Element);
  } else {
    lirStore(module, type, element, place);
  }
  nodeAt(optimizer, nodesOf(optimizer, module.currentBlock).back()).immediate = 1;
}

bool appendsCharacter(const LirOptimizer& optimizer, Id<LirNode> call) {
  return optimizer.known.stringAppendChar && !nodeAt(optimizer, call).isSlowPath &&
         calleeFunction(optimizer, call) == optimizer.known.stringAppendChar;
}

bool appendsNumber(const LirOptimizer& optimizer, Id<LirNode> call) {
  const KnownFunctions& known = optimizer.known;
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  return callee && known.numberLetters && !nodeAt(optimizer, call).isSlowPath &&
         (callee == known.stringAppendInt || callee == known.stringAppendUint);
}

std::string_view appendedText(const LirOptimizer& optimizer, Id<LirNode> call) {
  const Text* text = findShortText(optimizer, argumentOf(optimizer, call, 1));
  if (text == nullptr) return {};
  return isAscii(text->view()) ? text->view() : std::string_view{};
}

int appendedLetter(const LirOptimizer& optimizer, Id<LirNode> call) {
  if (!isTextAppend(optimizer, call)) return -1;
  std::string_view text = appendedText(optimizer, call);
  return text.size() == 1 ? text[0] : -1;
}

bool keepsPrivate(const LirOptimizer& optimizer, Id<LirNode> id, Id<LirNode> slot) {
  const LirNode& node = nodeAt(optimizer, id);
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return node.kind == LirOpKind::Load || (node.kind == LirOpKind::Store && node.a != slot) ||
         (callee && optimizer.module.functions[callee].text.empty());
}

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

void findSharedSlots(AppendState& state) {
  LirOptimizer& optimizer = state.optimizer;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, id))) {
      bool isSlot = nodeAt(optimizer, value).kind == LirOpKind::StackSlot;
      if (isSlot && !keepsPrivate(optimizer, id, value)) state.sharedSlots.add(value);
    }
  });
}

std::vector<AppendingLoop> findGrowingLists(const AppendState& state,
                                            std::span<const AppendCall> calls) {
  const LirOptimizer& optimizer = state.optimizer;
  std::vector<AppendingLoop> lists;
  for (auto [block, call] : calls) {
    int index = state.nest.innermost[size_t(optimizer.blockPosition[block])];
    Id<LirNode> list = argumentOf(optimizer, call, 0);
    if (index < 0 || pushedBytes(optimizer, call) == 0 || state.entryOf(index) < 0 ||
        state.isInLoop(state.positionOf(list), index) || !canReadBefore(optimizer, list)) {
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
    examineCounter(state, int(list.loop - state.loops.data()), {&list, 1}, false);
  }
  std::erase_if(lists, [](const AppendingLoop& list) { return list.pushesEachRound == 0; });
  return lists;
}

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

std::vector<std::vector<AppendingLoop>> chooseLoops(AppendState& state,
                                                    std::span<const AppendCall> calls) {
  for (size_t i = 0; i < state.loops.size(); i++) {
    state.rounds.push_back(findFixedRounds(state, int(i)));
  }
  std::vector<std::vector<AppendingLoop>> found;
  state.isKept.resize(state.loops.size());
  for (auto [size, loop] : orderLoops(state, calls)) {
    if (state.isInKeptLoop(loop) || state.entryOf(loop) < 0) continue;
    std::vector<AppendingLoop> appending = examineLoop(state, loop);
    if (appending.empty()) continue;
    if (!appending[0].isText) {
      examineCounter(state, loop, appending, true);
      bool isKnown = findAllPushes(state, loop, appending);
      if (!isKnown && !appendsItself(state, loop, appending)) continue;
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

}  // namespace rung
