/*
 * Turns stack slots of the entry block into values, so that their loads, stores and zero fills
 * disappear or become casts. forwardMemoryValues marks the slots, lets checkUse refuse those whose
 * address is used in other ways, and places phis where writes meet before a read. A walk down the
 * dominator tree then carries the current value of a slot from its writes to its reads. The steps
 * share PromotionState, which finds a slot by its mark. The block graph in the optimizer has to be
 * current before the call, since nothing here builds it.
 */
#include <algorithm>

#include "lir/liveness.h"
#include "liropt/passes.h"

namespace rung {
namespace {

/// A stack slot that may become values.
struct SlotCandidate {
  Id<LirNode> node{};
  LirValueType type = LirValueType::None;  // at which it is read and written first
  bool holdsPointers = false;
  bool holdsFloats = false;
  // Starts as true and can only be lost. From then on `find` no longer returns the slot, so its
  // remaining accesses are left alone.
  bool promotable = true;
  // This list and the next one rise without duplicates, because findUses visits the blocks by
  // number and compares with the last entry.
  std::vector<int> usedIn;  // blocks that read it before they write it
  std::vector<int> writtenIn;
  std::vector<Id<LirNode>>
      values;          // what it holds on the way to the current place; the last counts
  Id<LirNode> zero{};  // what it holds before anything is written
};

// A phi that is in no block yet. `blocks` and `incoming` grow in step while the predecessors are
// renamed.
struct PromotedPhi {
  Id<LirNode> node{};
  size_t slot = 0;
  std::vector<Id<LirBlock>> blocks;
  std::vector<Id<LirNode>> incoming;
};

struct PromotionState {
  LirOptimizer& optimizer;
  const BlockGraph& graph;
  std::vector<SlotCandidate> slots;
  int32_t firstMark = 0;  // of the node of the first slot
  std::vector<PromotedPhi> phis;
  std::vector<std::vector<size_t>> phisOfBlock;
  std::vector<uint8_t> isReached{};  // blocks, by the writes of one slot

  SlotCandidate* find(Id<LirNode> address) {
    // Older marks give a negative difference, which becomes a huge index and fails the range
    // check. With a firstMark of 10, mark 12 is slot 2, while mark 7 is no slot.
    auto slot = address ? size_t(int64_t(optimizer.mark[address]) - firstMark) : slots.size();
    return slot >= slots.size() || !slots[slot].promotable ? nullptr : &slots[slot];
  }
};

// The first access sets the type and later ones must match its size. After an Int32 store a
// Float32 load is fine and becomes a cast, but an Int64 load ends the promotion. Integers and
// pointers of one size share a slot without a cast.
void noteAccess(SlotCandidate& slot, LirValueType type) {
  if (slot.type == LirValueType::None) slot.type = type;
  slot.holdsPointers |= type == LirValueType::Pointer;
  slot.holdsFloats |= isFloat(type);
  // Only numbers are cast, and pointers are not as wide everywhere.
  bool fits = sizeOf(slot.type) == sizeOf(type) && !(slot.holdsPointers && slot.holdsFloats);
  if (!fits) slot.promotable = false;
}

/// Whether what the access reads or writes has to be cast.
bool needsCast(const SlotCandidate& slot, const LirNode& access) {
  return isFloat(slot.type) != isFloat(access.type);
}

/// The address of what the node writes, when it is a store or a fill.
Id<LirNode> writtenAddress(const LirNode& node) {
  if (node.kind == LirOpKind::Store) return node.b;
  return node.kind == LirOpKind::Fill ? node.a : Id<LirNode>{};
}

void checkUse(PromotionState& state, Id<LirNode> id) {
  const LirNode& node = nodeAt(state.optimizer, id);
  switch (node.kind) {
    case LirOpKind::StackSlot: return;
    case LirOpKind::Load:
      if (SlotCandidate* slot = state.find(node.a)) {
        noteAccess(*slot, node.type);
        if (nodeAt(state.optimizer, slot->node).immediate < sizeOf(node.type)) {
          slot->promotable = false;
        }
      }
      return;
    case LirOpKind::Store:
      // Here the address itself is stored, so the slot could later be reached through memory.
      if (SlotCandidate* slot = state.find(node.a)) slot->promotable = false;
      if (SlotCandidate* slot = state.find(node.b)) noteAccess(*slot, node.type);
      return;
    case LirOpKind::Fill:
      if (SlotCandidate* slot = state.find(node.a)) {
        // One value can stand for a fill only when it clears the whole slot: 8 zero bytes do for a
        // slot of 8, but 4 do not.
        bool clearsAll =
            node.code == 0 && node.immediate == nodeAt(state.optimizer, slot->node).immediate;
        if (!clearsAll) slot->promotable = false;
      }
      return;
    default:
      // An Offset lands here too, so a slot that is accessed at a distance from its start stays in
      // memory.
      for (Id<LirNode> value : lirUsedValues(state.optimizer.module, node)) {
        if (SlotCandidate* slot = state.find(value)) slot->promotable = false;
      }
  }
}

void findUses(PromotionState& state) {
  auto note = [](std::vector<int>& blocks, int block) {
    if (blocks.empty() || blocks.back() != block) blocks.push_back(block);
  };
  for (int block = 0; block < state.graph.size(); block++) {
    for (Id<LirNode> id : nodesAt(state.optimizer, block)) {
      const LirNode& node = nodeAt(state.optimizer, id);
      if (SlotCandidate* slot = node.kind == LirOpKind::Load ? state.find(node.a) : nullptr) {
        // A read behind a write in the same block needs nothing from outside, so it does not make
        // the slot live on entry.
        bool isWritten = !slot->writtenIn.empty() && slot->writtenIn.back() == block;
        if (!isWritten) note(slot->usedIn, block);
      }
      if (SlotCandidate* slot = state.find(writtenAddress(node))) note(slot->writtenIn, block);
    }
  }
}

/// For each block those where its dominance ends: there its values meet others.
std::vector<std::vector<int>> dominanceFrontiers(const BlockGraph& graph,
                                                 const DominatorTree& tree) {
  std::vector<std::vector<int>> frontiers(graph.blocks.size());
  for (int block = 0; block < graph.size(); block++) {
    if (graph.predecessors[size_t(block)].size() < 2) continue;
    for (int runner : graph.predecessors[size_t(block)]) {
      // Climbs from a predecessor up to the immediate dominator of the meeting block. When block 0
      // branches to 1 and 2, and both go on to 3, then 1 and 2 each get 3 and the climb stops at
      // 0.
      while (runner != tree.immediate[size_t(block)]) {
        std::vector<int>& frontier = frontiers[size_t(runner)];
        if (!frontier.empty() && frontier.back() == block) break;  // so have those above it
        frontier.push_back(block);
        runner = tree.immediate[size_t(runner)];
      }
    }
  }
  return frontiers;
}

/// Puts phis where several writes of a slot meet before a read. `bit` stands for the slot.
void placePhis(PromotionState& state, const std::vector<std::vector<int>>& frontiers,
               const Liveness& live, size_t slotIndex, uint64_t bit) {
  SlotCandidate& slot = state.slots[slotIndex];
  std::vector<int> reached;
  std::vector<int> work = slot.writtenIn;
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    for (int meeting : frontiers[size_t(block)]) {
      if (std::exchange(state.isReached[size_t(meeting)], 1)) continue;
      reached.push_back(meeting);
      // A phi is a write as well, so the frontier of the meeting block has to be followed in turn.
      // This happens even if the slot is not live there and gets no phi.
      work.push_back(meeting);
      if (!(liveBitsOf(live, meeting).in & bit)) continue;
      state.phisOfBlock[size_t(meeting)].push_back(state.phis.size());
      state.phis.push_back(
          {.node = lirAppendNode(state.optimizer.module, LirOpKind::Phi, slot.type),
           .slot = slotIndex});
    }
  }
  // The flags are shared by all slots, so they have to be zero again for the next one.
  for (int block : reached) state.isReached[size_t(block)] = 0;
}

void placeAllPhis(PromotionState& state, const DominatorTree& tree) {
  std::vector<std::vector<int>> frontiers = dominanceFrontiers(state.graph, tree);
  std::vector<size_t> slots;  // that may need phis
  for (size_t i = 0; i < state.slots.size(); i++) {
    const SlotCandidate& slot = state.slots[i];
    bool meetsOthers = std::ranges::any_of(
        slot.writtenIn, [&frontiers](int block) { return !frontiers[size_t(block)].empty(); });
    // Without an entry in usedIn, the slot is written before it is read in whatever block reads
    // it, and needs no value from other blocks.
    if (slot.promotable && !slot.usedIn.empty() && meetsOthers) slots.push_back(i);
  }
  if (slots.empty()) return;
  Liveness live(state.graph.predecessors, tree.order);
  // Within a batch each slot owns one bit: the fourth has the mask 8. The masks have to match
  // those that placePhis is given below.
  for (size_t first = 0; first < slots.size(); first += livenessBatch) {
    size_t count = std::min(slots.size() - first, livenessBatch);
    beginBatch(live);
    for (size_t i = 0; i < count; i++) {
      const SlotCandidate& slot = state.slots[slots[first + i]];
      for (int block : slot.writtenIn) liveBitsAt(live, block).defined |= uint64_t(1) << i;
      for (int block : slot.usedIn) liveBitsAt(live, block).in |= uint64_t(1) << i;
    }
    spreadLiveness(live);
    for (size_t i = 0; i < count; i++) {
      placePhis(state, frontiers, live, slots[first + i], uint64_t(1) << i);
    }
  }
}

// Made at the first need and kept, so that later fills and reads without a write before them share
// one node.
Id<LirNode> zeroValue(PromotionState& state, SlotCandidate& slot) {
  if (slot.zero) return slot.zero;
  slot.zero = makeIntConstant(state.optimizer, slot.type, 0);
  if (isFloat(slot.type)) nodeAt(state.optimizer, slot.zero).kind = LirOpKind::FloatConstant;
  return slot.zero;
}

Id<LirNode> currentValue(PromotionState& state, SlotCandidate& slot) {
  return slot.values.empty() ? zeroValue(state, slot)
                             : resolveValue(state.optimizer, slot.values.back());
}

void makeBitCast(LirOptimizer& optimizer, Id<LirNode> access, LirValueType type,
                 Id<LirNode> value) {
  // The access keeps its id, so users of a load see the cast without a replacement. The location
  // is read before the assignment overwrites it.
  LirNode& node = nodeAt(optimizer, access);
  node = {.kind = LirOpKind::BitCast, .type = type, .a = value, .location = node.location};
}

/// Drops the accesses of a block and records what its loads read. Notes the slots whose value it
/// changed.
void renameBlock(PromotionState& state, int block, std::vector<size_t>& changed) {
  auto write = [&state, &changed](SlotCandidate& slot, Id<LirNode> value) {
    slot.values.push_back(value);
    // One entry for each push, even when a slot repeats, because renameValues pops one value per
    // entry.
    changed.push_back(size_t(&slot - state.slots.data()));
  };
  // Phis count as writes at the very start of the block, before its first read.
  for (size_t phi : state.phisOfBlock[size_t(block)]) {
    write(state.slots[state.phis[phi].slot], state.phis[phi].node);
  }
  std::erase_if(nodesAt(state.optimizer, block), [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(state.optimizer, id);
    if (node.kind == LirOpKind::StackSlot) return state.find(id) != nullptr;
    if (node.kind == LirOpKind::Load) {
      SlotCandidate* slot = state.find(node.a);
      if (slot == nullptr) return false;
      Id<LirNode> value = currentValue(state, *slot);
      if (needsCast(*slot, node)) {
        makeBitCast(state.optimizer, id, node.type, value);
        return false;
      }
      state.optimizer.replacement[id] = value;
      return true;
    }
    SlotCandidate* slot = state.find(writtenAddress(node));
    if (slot == nullptr) return false;
    if (node.kind == LirOpKind::Fill) {
      write(*slot, zeroValue(state, *slot));
      return true;
    }
    // The stored value may be a load that was just dropped; this finds what took its place.
    Id<LirNode> value = resolveValue(state.optimizer, node.a);
    bool isCast = needsCast(*slot, node);
    // A store that needs a cast turns into it and stays in the block, since its id is now the
    // value of the slot.
    if (isCast) makeBitCast(state.optimizer, id, slot->type, value);
    write(*slot, isCast ? id : value);
    return !isCast;
  });
  for (int successor : state.graph.successors[size_t(block)]) {
    for (size_t index : state.phisOfBlock[size_t(successor)]) {
      PromotedPhi& phi = state.phis[index];
      phi.blocks.push_back(state.graph.blocks[size_t(block)]);
      phi.incoming.push_back(currentValue(state, state.slots[phi.slot]));
    }
  }
}

void renameValues(PromotionState& state, const DominatorTree& tree) {
  auto rename = [&state](int block) {
    std::vector<size_t> changed;
    renameBlock(state, block, changed);
    return changed;
  };
  // Leaving a block takes back its writes, so that its siblings in the tree start from what their
  // common dominator left.
  walkDominators(tree, rename, [&state](const std::vector<size_t>& changed) {
    for (size_t slot : changed) state.slots[slot].values.pop_back();
  });
}

}  // namespace

bool forwardMemoryValues(LirOptimizer& optimizer) {
  growNodeTables(optimizer);
  // firstMark is taken before the loop raises lastMark. The slots then get marks without gaps,
  // which `find` relies on to compute an index.
  PromotionState state{optimizer, optimizer.graph, {}, optimizer.lastMark + 1, {}, {}};
  for (Id<LirNode> node : nodesOf(optimizer, optimizer.graph.blocks[0])) {
    if (nodeAt(optimizer, node).kind != LirOpKind::StackSlot) continue;
    optimizer.mark[node] = ++optimizer.lastMark;
    state.slots.push_back({.node = node});
  }
  if (state.slots.empty()) return false;
  forEachNode(optimizer, [&state](Id<LirNode> node) { checkUse(state, node); });
  bool any = false;
  for (SlotCandidate& slot : state.slots) {
    // A slot that is only filled still needs a type for its zero.
    if (slot.type == LirValueType::None) slot.type = LirValueType::Int64;
    any |= slot.promotable;
  }
  if (!any) return false;

  DominatorTree tree = computeDominators(optimizer);
  state.phisOfBlock.resize(state.graph.blocks.size());
  state.isReached.resize(state.graph.blocks.size());
  findUses(state);
  placeAllPhis(state, tree);
  // The phis are new nodes, and renaming looks nodes up in these tables.
  growNodeTables(optimizer);
  renameValues(state, tree);
  // The value on the back edge of a loop is known only after the head of the loop was renamed, so
  // phis are completed when the walk is over.
  for (int block = 0; block < state.graph.size(); block++) {
    std::vector<Id<LirNode>> phis;
    for (size_t index : state.phisOfBlock[size_t(block)]) {
      const PromotedPhi& phi = state.phis[index];
      setPhiIncoming(optimizer, phi.node, phi.blocks, phi.incoming);
      phis.push_back(phi.node);
    }
    std::vector<Id<LirNode>>& nodes = nodesAt(state.optimizer, block);
    nodes.insert(nodes.begin(), phis.begin(), phis.end());
  }
  placeNewConstants(optimizer);
  return true;
}

}  // namespace rung
