/*
 * Rewrites a function so that values used far from where they are made wait in memory, in one
 * stack object that also takes in the function's other stack slots. Positions are noted first,
 * then values with far uses get homes, and only then are the blocks rewritten, with a store after
 * the definition and loads at far uses. Phis become loads from places that the preceding blocks
 * fill before they end. Both passes must judge nearness by the same old positions, or a far use
 * would find no home.
 */
#include <algorithm>

#include "vm/bytecode_compiler.h"

namespace rung {
namespace {

constexpr int64_t nearDistance = 32;  // instructions between a value and a user that reads it there

struct Position {
  Id<LirBlock> block{};
  int64_t index = 0;
};

/// A value that a phi takes when control comes from a block, and where it waits.
struct PhiInput {
  Id<LirNode> value{};
  int64_t home = 0;
};

struct MemoryState {
  LowIrModule& module;
  Id<LirNode> frame{};  // one object for everything
  int64_t frameSize = 0;
  int64_t frameAlignment = 8;
  Map<Id<LirNode>, Position> positions{};
  Map<Id<LirNode>, int64_t> homes{};     // displacements in the frame, also of other objects
  Map<Id<LirNode>, int64_t> phiHomes{};  // where the next value of a phi waits
  // By the block that control comes from, which has to store them before its terminator.
  Map<Id<LirBlock>, std::vector<PhiInput>> phiInputs{};
  std::vector<Id<LirNode>> nodes{};  // of the block that is being written

  Id<LirNode> append(LirOpKind kind, LirValueType type, Id<LirNode> a = {}, Id<LirNode> b = {}) {
    nodes.push_back(lirAppendNode(module, kind, type, a, b));
    return nodes.back();
  }
  Id<LirNode> address(int64_t home) {
    Id<LirNode> distance = append(LirOpKind::IntConstant, LirValueType::Int64);
    module.nodes[distance].immediate = home;
    return append(LirOpKind::Offset, LirValueType::Pointer, frame, distance);
  }
  void store(Id<LirNode> value, int64_t home) {
    append(LirOpKind::Store, module.nodes[value].type, value, address(home));
  }
  // With 8 bytes taken, a size of 20 and an alignment of 16, the home is 16 and the frame then
  // ends at 40, as sizes are rounded up to multiples of 8.
  int64_t newHome(int64_t size, int64_t alignment) {
    frameAlignment = std::max(frameAlignment, alignment);
    int64_t home = (frameSize + alignment - 1) / alignment * alignment;
    frameSize = home + (size + 7) / 8 * 8;
    return home;
  }

  bool isNear(Id<LirNode> value, Position user) {
    const Position* own = positions.find(value);  // none in code that is never reached
    // A use that stands before the definition in the same block is not near.
    return own != nullptr && own->block == user.block && own->index <= user.index &&
           user.index - own->index <= nearDistance;
  }
  void noteUse(Id<LirNode> value, Position user) {
    const LirNode& node = module.nodes[value];
    // Constants are made anew for their uses and parameters are used directly, so neither needs a
    // home.
    if (isConstant(node.kind) || node.kind == LirOpKind::Parameter || homes.contains(value)) return;
    if (node.kind == LirOpKind::StackSlot) {
      // The `code` of a stack slot holds its alignment, which is raised to at least 8.
      homes.add(value, newHome(node.immediate, std::max(node.code, 8)));
    } else if (!isNear(value, user)) {
      homes.add(value, newHome(8, 8));
    }
  }
  /// The value as the next instruction can use it.
  Id<LirNode> fetch(Id<LirNode> value, Position user) {
    const LirNode node = module.nodes[value];
    if (isConstant(node.kind)) {
      Id<LirNode> copy = append(node.kind, node.type);
      module.nodes[copy] = node;
      return copy;
    }
    const int64_t* home = homes.find(value);
    if (home == nullptr) return value;
    // A stack slot stands for its address, so the address is worked out and nothing is loaded.
    if (node.kind == LirOpKind::StackSlot) return address(*home);
    return isNear(value, user) ? value : append(LirOpKind::Load, node.type, address(*home));
  }
};

void findPositions(MemoryState& state, const LirFunction& function) {
  for (Id<LirBlock> block : function.blocks) {
    int64_t index = 0;
    for (Id<LirNode> id : state.module.blocks[block].nodes) {
      state.positions.add(id, {block, index++});
    }
  }
}

void findHomes(MemoryState& state, const LirFunction& function) {
  LowIrModule& module = state.module;
  for (Id<LirBlock> block : function.blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      const LirNode& node = module.nodes[id];
      if (node.kind != LirOpKind::Phi) {
        for (Id<LirNode> value : lirUsedValues(module, node)) {
          state.noteUse(value, *state.positions.find(id));
        }
        continue;
      }
      int64_t home = state.newHome(8, 8);
      state.phiHomes.add(id, home);
      for (size_t i = 0; i < size_t(node.operands.count); i++) {
        Id<LirBlock> source = lirBlocks(module, node)[i];
        Id<LirNode> value = lirOperands(module, node)[i];
        state.phiInputs[source].push_back({value, home});
        // The value is read at the end of the block it comes from, so the index of the last node
        // counts as the user. That is the position the terminator has in `rewriteBlock`.
        state.noteUse(value, {source, int64_t(module.blocks[source].nodes.size()) - 1});
      }
    }
  }
}

void rewriteBlock(MemoryState& state, Id<LirBlock> block) {
  LowIrModule& module = state.module;
  std::vector<Id<LirNode>> old = std::move(module.blocks[block].nodes);
  for (Id<LirNode> id : old) {
    LirNode& node = module.nodes[id];
    Position position = *state.positions.find(id);
    // Left out, because `fetch` writes the constant or the frame address in front of each use.
    if (isConstant(node.kind) || node.kind == LirOpKind::StackSlot) continue;
    if (node.kind == LirOpKind::Phi) {
      Id<LirNode> address = state.address(*state.phiHomes.find(id));
      // The node keeps its id, so users of the phi now read the loaded value.
      node = {.kind = LirOpKind::Load, .type = node.type, .a = address};
    } else {
      if (isTerminator(node.kind)) {
        // The waiting places are apart from the homes, and the phis of this block were already
        // loaded at its start. Two phis that exchange their values in a loop thus both pass on the
        // old ones.
        for (const PhiInput& input : state.phiInputs[block]) {
          state.store(state.fetch(input.value, position), input.home);
        }
      }
      lirReplaceUsedValues(module, id,
                           [&](Id<LirNode> value) { return state.fetch(value, position); });
    }
    state.nodes.push_back(id);
    if (const int64_t* home = state.homes.find(id)) state.store(id, *home);
  }
  module.blocks[block].nodes = std::move(state.nodes);
  state.nodes.clear();
}

}  // namespace

void keepValuesInMemory(LowIrModule& module, Id<LirFunction> id) {
  const LirFunction& function = module.functions[id];
  MemoryState state{module};
  findPositions(state, function);
  findHomes(state, function);
  if (state.frameSize == 0) return;
  state.frame = lirAppendNode(module, LirOpKind::StackSlot, LirValueType::Pointer);
  module.nodes[state.frame].immediate = state.frameSize;
  module.nodes[state.frame].code = int32_t(state.frameAlignment);
  for (Id<LirBlock> block : function.blocks) rewriteBlock(state, block);
  std::vector<Id<LirNode>>& entry = module.blocks[function.blocks[0]].nodes;
  auto isParameter = [&](Id<LirNode> node) {
    return module.nodes[node].kind == LirOpKind::Parameter;
  };
  // Put in only now, as `rewriteBlock` drops stack slots and has no position for this one. It
  // stands behind the parameters and before the first address that uses it.
  entry.insert(std::ranges::find_if_not(entry, isParameter), state.frame);
}

}  // namespace rung
