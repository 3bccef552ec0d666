#include <algorithm>

#include "liropt/passes.h"

// A loop that reads a word again which it stores, such as the length of a list that it takes from
// and pushes to, would wait for the memory in each round. It keeps the word in a value besides, and
// reads that. Stores stay, so that the memory is right wherever somebody else looks at it.
namespace rung {
namespace {

constexpr size_t maximumWords = 6;  // of a loop
constexpr int maximumLoops = 64;    // of a function
constexpr int maximumDominators = 16;

/// A word at a fixed address that a loop stores and reads.
struct CarriedWord {
  MemoryAccess access;
  bool isBuffer = false;  // of a list
  bool isRead = false;
  bool mayBeMissing = false;           // the object may be null while the loop leaves it alone
  std::vector<Id<LirNode>> reloads{};  // rare calls that may change it, as they stand in the loop
};

struct CarryState {
  LirOptimizer& optimizer;
  DominatorTree tree{};
  std::vector<NaturalLoop> loops{};
  LoopNest nest{};
  int32_t firstMark = 0;  // the mark of a node is this and the position of its block

  int positionOf(Id<LirNode> node) const { return optimizer.mark[node] - firstMark; }
  bool isInLoop(Id<LirNode> node, int loop) const {
    int position = positionOf(node);
    return position >= 0 && nest.isInLoop(position, loop);
  }
};

/// Bytes at a distance from an address.
struct ByteRange {
  Id<LirNode> base{};
  int64_t start = 0;
  int64_t end = 0;
};

/// A number below which the index surely is in the block; 0 when none is known.
int64_t findLimit(const CarryState& state, Id<LirNode> index, int block) {
  const LirOptimizer& optimizer = state.optimizer;
  const LirNode& node = nodeAt(optimizer, index);
  if (node.kind == LirOpKind::And && isIntConstant(optimizer, node.b)) {
    int64_t mask = signedConstant(optimizer, node.b);
    if (mask >= 0) return mask + 1;
  }
  for (int step = 0; step < maximumDominators && block != 0; step++) {
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
    Id<LirBlock> target = optimizer.graph.blocks[size_t(block)];
    block = state.tree.immediate[size_t(block)];
    Id<LirNode> last = terminatorOf(optimizer, optimizer.graph.blocks[size_t(block)],
                                    LirOpKind::ConditionalBranch);
    if (!last || before.size() != 1 || nodeAt(optimizer, last).target != target) continue;
    const LirNode& compare = nodeAt(optimizer, nodeAt(optimizer, last).a);
    if (compare.kind == LirOpKind::IntCompare && compare.a == index &&
        compareCode(compare) == LirCompareCode::UnsignedLess &&
        isIntConstant(optimizer, compare.b)) {
      return signedConstant(optimizer, compare.b);
    }
  }
  return 0;
}

/// What the store may write, counted from where an array or record with the place stands.
ByteRange writtenRange(const CarryState& state, const MemoryAccess& store, int block) {
  const LirOptimizer& optimizer = state.optimizer;
  auto [base, offset] = store.address;
  const LirNode& sum = nodeAt(optimizer, base);
  if (sum.kind != LirOpKind::Offset) return {base, offset, offset + sizeOf(store.type)};
  const LirNode& scaled = nodeAt(optimizer, sum.b);
  bool isScaled = scaled.kind == LirOpKind::ShiftLeft && isIntConstant(optimizer, scaled.b);
  int64_t shift = isScaled ? signedConstant(optimizer, scaled.b) : 0;
  int64_t limit = findLimit(state, isScaled ? scaled.a : sum.b, block);
  if (limit <= 0 || limit > INT32_MAX || shift > 16) return {};
  SplitAddress array = splitAddress(optimizer, sum.a);
  int64_t start = array.offset + offset;
  return {array.base, start, start + ((limit - 1) << shift) + sizeOf(store.type)};
}

bool mayStoreTo(const CarryState& state, const MemoryAccess& store, int block,
                const MemoryAccess& word) {
  if (!mayChange(state.optimizer, store, word)) return false;
  ByteRange range = writtenRange(state, store, block);
  return range.base != word.address.base ||
         (range.start < word.address.offset + sizeOf(word.type) && word.address.offset < range.end);
}

bool isSameWord(const MemoryAccess& a, const MemoryAccess& b) {
  return a.address == b.address && a.type == b.type;
}

/// The words that the loop stores at addresses from before it, and where the buffers of lists stand
/// to which it pushes.
std::vector<CarriedWord> findStoredWords(const CarryState& state, int loop) {
  const LirOptimizer& optimizer = state.optimizer;
  std::vector<CarriedWord> words;
  for (int block : state.loops[size_t(loop)].blocks) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      bool isBuffer =
          node.kind == LirOpKind::Load && isMarked(node) && node.type == LirValueType::Pointer;
      if (!isBuffer &&
          (node.kind != LirOpKind::Store || nodeAt(optimizer, node.a).type != node.type)) {
        continue;
      }
      MemoryAccess store = accessOf(optimizer, node);
      // Words that a larger loop keeps stand in new slots.
      if (state.positionOf(store.address.base) < 0 || state.isInLoop(store.address.base, loop) ||
          std::any_of(words.begin(), words.end(), [&store](const CarriedWord& word) {
            return isSameWord(word.access, store);
          })) {
        continue;
      }
      if (words.size() == maximumWords) return words;
      words.push_back({store, isBuffer});
    }
  }
  return words;
}

/// Whether a word can be carried whose object may be null. Null has no header words, and behind a
/// call they can be read only when it worked on this very list. A list inside of an object has an
/// address even where the object is null.
bool canBeMissing(const LirOptimizer& optimizer, const CarriedWord& word) {
  const LirNode& base = nodeAt(optimizer, word.access.address.base);
  bool isInside = base.kind == LirOpKind::Add || base.kind == LirOpKind::Offset;
  return word.access.isMarked && !isInside &&
         std::ranges::all_of(word.reloads, [&](Id<LirNode> call) {
           return changesOnlyList(optimizer, call) &&
                  lirOperand(optimizer.module, nodeAt(optimizer, call), 0) ==
                      word.access.address.base;
         });
}

/// Leaves the words that nothing else in the loop changes, but for rare calls.
void keepSteadyWords(const CarryState& state, int loop, std::vector<CarriedWord>& words) {
  const LirOptimizer& optimizer = state.optimizer;
  for (int block : state.loops[size_t(loop)].blocks) {
    bool isRare = false;
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (words.empty()) return;
      const LirNode& node = nodeAt(optimizer, id);
      isRare |= node.isSlowPath;
      if (node.kind == LirOpKind::Load) {
        MemoryAccess load = accessOf(optimizer, node);
        for (CarriedWord& word : words) word.isRead |= !isRare && isSameWord(word.access, load);
      } else if (node.kind == LirOpKind::Store) {
        MemoryAccess store = accessOf(optimizer, node);
        bool hasValue = nodeAt(optimizer, node.a).type == node.type;
        std::erase_if(words, [&](const CarriedWord& word) {
          return isSameWord(word.access, store) ? !hasValue
                                                : mayStoreTo(state, store, block, word.access);
        });
      } else if (mayWriteMemory(optimizer, id)) {
        std::erase_if(words, [&](CarriedWord& word) {
          if (!mayChange(optimizer, id, word.access)) return false;
          word.reloads.push_back(id);
          return !node.isSlowPath;
        });
      }
    }
  }
  std::erase_if(words, [&](CarriedWord& word) {
    word.mayBeMissing =
        !isAlwaysReadable(optimizer, word.access) &&
        !isReadableBefore(optimizer, state.tree, state.loops[size_t(loop)].header, word.access);
    // What never changes stays where it is: not each run of the loop may need it.
    return !word.isRead || (word.isBuffer && word.reloads.empty()) ||
           (word.mayBeMissing && !canBeMissing(optimizer, word));
  });
}

/// Puts the word into a stack slot for the time of the loop, which then becomes a value.
void carryWord(CarryState& state, int loop, Id<LirBlock>& entry, const CarriedWord& word) {
  LirOptimizer& optimizer = state.optimizer;
  LowIrModule& module = optimizer.module;
  LirValueType type = word.access.type;
  Id<LirNode> slot = newSlot(optimizer, 8, 8);
  auto reload = [&] {
    Id<LirNode> offset = lirAppendNode(module, LirOpKind::IntConstant, LirValueType::Int64);
    module.nodes[offset].immediate = word.access.address.offset;
    Id<LirNode> address = lirAppendNode(module, LirOpKind::Offset, LirValueType::Pointer,
                                        word.access.address.base, offset);
    Id<LirNode> load = lirAppendNode(module, LirOpKind::Load, type, address);
    module.nodes[load].code = word.access.isMarked  ? 1
                              : word.access.isTyped ? codeOfTyped(word.access.home)
                                                    : 0;
    return std::vector<Id<LirNode>>{offset, address, load,
                                    lirAppendNode(module, LirOpKind::Store, type, load, slot)};
  };
  std::vector<Id<LirNode>> first = reload();
  growNodeTables(optimizer);
  insertAtEntry(optimizer, {&slot, 1});
  if (word.mayBeMissing) {
    Id<LirNode> null =
        makeIntConstant(optimizer, nodeAt(optimizer, word.access.address.base).type, 0);
    Id<LirNode> zero = makeIntConstant(optimizer, type, 0);
    Id<LirNode> isThere =
        newCompare(optimizer, LirCompareCode::NotEqual, word.access.address.base, null);
    Id<LirBlock> header = optimizer.graph.blocks[size_t(state.loops[size_t(loop)].header)];
    Id<LirBlock> end = splitEdge(optimizer, entry, header);
    first.push_back(newBranch(optimizer, end));
    Id<LirBlock> reading = newBlock(optimizer, std::move(first));
    nodesOf(optimizer, entry).back() = lirAppendNode(module, LirOpKind::Store, type, zero, slot);
    nodesOf(optimizer, entry).push_back(isThere);
    nodesOf(optimizer, entry).push_back(newChoice(optimizer, isThere, reading, end));
    addBlocks(optimizer, {reading, end});
    entry = end;
  } else {
    insertBeforeTerminator(optimizer, entry, first);
  }
  size_t reloaded = 0;
  for (int block : state.loops[size_t(loop)].blocks) {
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      nodes.push_back(id);
      LirNode& node = nodeAt(optimizer, id);
      if ((node.kind == LirOpKind::Load || node.kind == LirOpKind::Store) &&
          isSameWord(accessOf(optimizer, node), word.access)) {
        if (node.kind == LirOpKind::Load) {
          node.a = slot;
          node.code = 0;
        } else {
          nodes.push_back(lirAppendNode(module, LirOpKind::Store, type, node.a, slot));
        }
      } else if (reloaded < word.reloads.size() && word.reloads[reloaded] == id) {
        reloaded++;
        std::vector<Id<LirNode>> again = reload();
        nodes.insert(nodes.end(), again.begin(), again.end());
      }
    }
    nodesAt(optimizer, block) = std::move(nodes);
  }
  growNodeTables(optimizer);
}

}  // namespace

bool carryStoredWords(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  joinLoopEntries(optimizer);
  CarryState state{optimizer};
  state.tree = computeDominators(optimizer);
  state.loops = findLoops(optimizer, state.tree);
  if (state.loops.empty() || state.loops.size() > maximumLoops) return false;
  findPrivateSlots(optimizer);
  state.nest = findLoopNest(optimizer, state.loops);
  std::vector<std::pair<size_t, int>> order;
  for (size_t i = 0; i < state.loops.size(); i++) {
    order.emplace_back(state.loops[i].blocks.size(), int(i));
  }
  std::sort(order.rbegin(), order.rend());
  state.firstMark = markPlaces(optimizer);
  bool changed = false;
  for (auto [size, loop] : order) {
    std::vector<CarriedWord> words = findStoredWords(state, loop);
    if (words.empty()) continue;
    keepSteadyWords(state, loop, words);
    if (words.empty()) continue;
    int entry = findBlockBefore(optimizer, state.tree, state.loops[size_t(loop)].header);
    if (entry < 0) continue;
    Id<LirBlock> before = optimizer.graph.blocks[size_t(entry)];
    if (!terminatorOf(optimizer, before, LirOpKind::Branch)) continue;
    for (const CarriedWord& word : words) carryWord(state, loop, before, word);
    changed = true;
  }
  if (changed) placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
