#include <algorithm>

#include "vm/bytecode_compiler.h"

namespace rung {
namespace {

/// A value that needs a slot, from its definition to its last use.
struct SlotValue {
  Id<LirNode> node{};
  int32_t start = 0;
  int32_t end = 0;
  int32_t global = -1;  // its number among the values that live in more than one block
};

struct BlockPositions {
  int32_t start = 0;
  int32_t end = 0;
};

/// Sets of global values, one bit each, one row for each block.
struct LiveSets {
  size_t wordCount = 0;
  std::vector<uint64_t> words;

  LiveSets(size_t blocks, size_t values)
      : wordCount((values + 63) / 64), words(blocks * wordCount) {}
  uint64_t& word(size_t block, size_t index) { return words[block * wordCount + index]; }
  bool has(size_t block, int32_t value) {
    return word(block, size_t(value) / 64) >> (value % 64) & 1;
  }
  void add(size_t block, int32_t value) {
    word(block, size_t(value) / 64) |= uint64_t(1) << (value % 64);
  }
};

struct AssignmentState {
  BytecodeCompiler& compiler;
  const LowIrModule& module;
  const LirFunction& function;
  std::vector<SlotValue> values;
  std::vector<BlockPositions> positions;  // for each block of the function
  int32_t globalCount = 0;

  /// While slots are assigned, `BytecodeValue::slot` of a value is its number here, less than -1.
  SlotValue* find(Id<LirNode> node) {
    int32_t slot = compiler.values[node].slot;
    return slot == -1 ? nullptr : &values[size_t(-2 - slot)];
  }
  size_t indexOf(Id<LirBlock> block) const { return size_t(compiler.blocks[block].index); }
  std::span<const Id<LirNode>> nodesOf(size_t block) const {
    return module.blocks[function.blocks[block]].nodes;
  }
};

bool needsSlot(const AssignmentState& state, Id<LirBlock> block, Id<LirNode> id) {
  BytecodeValueState how = state.compiler.values[id].state;
  return hasValue(state.module.nodes[id]) && how != BytecodeValueState::Immediate &&
         how != BytecodeValueState::FoldedAddress && !isFusedCompare(state.compiler, block, id);
}

/// Positions count in steps of two. Parameters and entry constants stand before the first block,
/// phis at the start of theirs.
void numberValues(AssignmentState& state) {
  int32_t position = 2;
  for (size_t block = 0; block < state.function.blocks.size(); block++) {
    BlockPositions& positions = state.positions[block];
    positions.start = position;
    position += 2;
    positions.end = position;
    for (Id<LirNode> id : state.nodesOf(block)) {
      BytecodeValue& value = state.compiler.values[id];
      LirOpKind kind = state.module.nodes[id].kind;
      if (kind == LirOpKind::Phi) {
        value.position = positions.start;
      } else if (kind == LirOpKind::Parameter) {
        value.position = 0;
      } else if (value.state == BytecodeValueState::EntryConstant) {
        value.position = 1;
      } else {
        value.position = positions.end = position;
        position += 2;
      }
      if (!needsSlot(state, state.function.blocks[block], id)) continue;
      value.slot = -2 - int32_t(state.values.size());
      state.values.push_back(
          {.node = id, .start = value.position, .end = value.position + (kind == LirOpKind::Phi)});
    }
  }
}

/// Calls `use` with each value that the node reads from a slot, for phis with those that come in.
template <typename Use>
void forEachUse(AssignmentState& state, const LirNode& node, Use use) {
  auto visit = [&state, &use](Id<LirNode> id) {
    if (SlotValue* value = state.find(id)) use(*value);
  };
  if (node.kind == LirOpKind::Phi) {
    for (Id<LirNode> id : lirOperands(state.module, node)) visit(id);
  } else {
    forEachSlotOperand(state.compiler, node, visit);
  }
}

/// Extends the values to their uses in their own block, and numbers those that leave it.
void findGlobalValues(AssignmentState& state) {
  for (size_t block = 0; block < state.function.blocks.size(); block++) {
    int32_t blockStart = state.positions[block].start;
    for (Id<LirNode> id : state.nodesOf(block)) {
      const LirNode& node = state.module.nodes[id];
      int32_t position = state.compiler.values[id].position;
      forEachUse(state, node, [&](SlotValue& value) {
        bool isPhi = node.kind == LirOpKind::Phi;
        if (!isPhi) value.end = std::max(value.end, position);
        if (value.global < 0 && (isPhi || value.start < blockStart || value.start > position)) {
          value.global = state.globalCount++;
        }
      });
    }
  }
}

/// Extends the global values through the blocks in which they live.
void extendGlobalValues(AssignmentState& state) {
  size_t blockCount = state.function.blocks.size();
  auto valueCount = size_t(state.globalCount);
  LiveSets used(blockCount, valueCount);
  LiveSets defined(blockCount, valueCount);
  LiveSets liveIn(blockCount, valueCount);
  LiveSets liveOut(blockCount, valueCount);  // at first what the phis of successors take
  std::vector<SlotValue*> globals(valueCount);
  for (SlotValue& value : state.values) {
    if (value.global < 0) continue;
    globals[size_t(value.global)] = &value;
    if (value.start == 1) defined.add(0, value.global);
  }
  for (size_t block = 0; block < blockCount; block++) {
    for (Id<LirNode> id : state.nodesOf(block)) {
      const LirNode& node = state.module.nodes[id];
      if (node.kind == LirOpKind::Phi) {
        std::span<const Id<LirNode>> incoming = lirOperands(state.module, node);
        for (size_t i = 0; i < incoming.size(); i++) {
          SlotValue* value = state.find(incoming[i]);
          if (value != nullptr) {
            liveOut.add(state.indexOf(lirBlocks(state.module, node)[i]), value->global);
          }
        }
      } else {
        forEachUse(state, node, [&](SlotValue& value) {
          if (value.global >= 0 && !defined.has(block, value.global)) used.add(block, value.global);
        });
      }
      SlotValue* own = state.find(id);
      if (own != nullptr && own->global >= 0 && own->start != 1) defined.add(block, own->global);
    }
  }
  for (bool changed = true; changed;) {
    changed = false;
    for (size_t block = blockCount; block-- > 0;) {
      std::span<const Id<LirNode>> nodes = state.nodesOf(block);
      if (!nodes.empty()) {
        for (Id<LirBlock> next : lirSuccessors(state.module, state.module.nodes[nodes.back()])) {
          size_t successor = state.indexOf(next);
          for (size_t i = 0; i < liveOut.wordCount; i++) {
            liveOut.word(block, i) |= liveIn.word(successor, i);
          }
        }
      }
      for (size_t i = 0; i < liveIn.wordCount; i++) {
        uint64_t live = used.word(block, i) | (liveOut.word(block, i) & ~defined.word(block, i));
        changed |= std::exchange(liveIn.word(block, i), live) != live;
      }
    }
  }
  for (size_t block = 0; block < blockCount; block++) {
    auto [start, end] = state.positions[block];
    for (size_t i = 0; i < liveIn.wordCount; i++) {
      for (uint64_t bits = liveIn.word(block, i); bits != 0; bits &= bits - 1) {
        SlotValue& value = *globals[i * 64 + size_t(std::countr_zero(bits))];
        value.start = std::min(value.start, start);
        value.end = std::max(value.end, start + 1);
      }
      for (uint64_t bits = liveOut.word(block, i); bits != 0; bits &= bits - 1) {
        SlotValue& value = *globals[i * 64 + size_t(std::countr_zero(bits))];
        value.end = std::max(value.end, end + 1);
      }
    }
  }
}

/// For each value the values that it should share a slot with, so that no move is needed: a phi and
/// what comes in.
std::vector<std::vector<size_t>> findPhiPartners(AssignmentState& state) {
  std::vector<std::vector<size_t>> partners(state.values.size());
  for (Id<LirBlock> block : state.function.blocks) {
    for (Id<LirNode> id : lirBlockPhis(state.module, block)) {
      const SlotValue* phi = state.find(id);
      forEachUse(state, state.module.nodes[id], [&](const SlotValue& incoming) {
        auto a = size_t(phi - state.values.data());
        auto b = size_t(&incoming - state.values.data());
        partners[a].push_back(b);
        partners[b].push_back(a);
      });
    }
  }
  return partners;
}

/// Values in the order of their starts take the slots of those that have ended.
int64_t scanValues(AssignmentState& state) {
  std::vector<std::vector<size_t>> partners = findPhiPartners(state);
  std::vector<size_t> order(state.values.size());
  for (size_t i = 0; i < order.size(); i++) order[i] = i;
  std::sort(order.begin(), order.end(), [&state](size_t a, size_t b) {
    return std::pair(state.values[a].start, a) < std::pair(state.values[b].start, b);
  });

  auto slotCount = int32_t(state.function.parameterTypes.size());
  constexpr int32_t none = -1;
  std::vector<int32_t> slots(order.size(), none);
  std::vector<int32_t> freeSlots;
  std::vector<std::pair<int32_t, int32_t>> active;  // end and slot, the first end on top
  for (size_t index : order) {
    const SlotValue& value = state.values[index];
    while (!active.empty() && active.front().first <= value.start) {
      freeSlots.push_back(active.front().second);
      std::pop_heap(active.begin(), active.end(), std::greater<>());
      active.pop_back();
    }
    int32_t& slot = slots[index];
    const LirNode& node = state.module.nodes[value.node];
    if (node.kind == LirOpKind::Parameter) slot = int32_t(node.immediate);
    for (size_t partner : partners[index]) {
      if (slot != none) break;
      if (slots[partner] == none) continue;
      auto found = std::find(freeSlots.begin(), freeSlots.end(), slots[partner]);
      if (found == freeSlots.end()) continue;
      slot = *found;
      freeSlots.erase(found);
    }
    if (slot == none && !freeSlots.empty()) {
      slot = freeSlots.back();
      freeSlots.pop_back();
    }
    if (slot == none) slot = slotCount++;
    active.emplace_back(value.end, slot);
    std::push_heap(active.begin(), active.end(), std::greater<>());
  }
  for (size_t i = 0; i < slots.size(); i++) {
    state.compiler.values[state.values[i].node].slot = slots[i] * 8;
  }
  return slotCount;
}

}  // namespace

int64_t assignBytecodeSlots(BytecodeCompiler& compiler) {
  const LirFunction& function = compiler.module.functions[compiler.currentFunction];
  AssignmentState state{compiler, compiler.module, function, {}, {}};
  state.positions.resize(function.blocks.size());
  numberValues(state);
  findGlobalValues(state);
  extendGlobalValues(state);
  return scanValues(state);
}

}  // namespace rung
