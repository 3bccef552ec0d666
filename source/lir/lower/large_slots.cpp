#include "lir/lower/large_slots.h"

#include <algorithm>

#include "lir/lower/runtime_calls.h"
#include "lir/lower/value_access.h"

namespace rung {
namespace {

constexpr int64_t largestStackSlot = 64 * 1024;

bool isLargeSlot(const LirNode& node) {
  return node.kind == LirOpKind::StackSlot && node.immediate > largestStackSlot;
}

/// Takes what stands from the first node on that `matches` out of the block and makes it current,
/// runs `append`, and puts the nodes back behind what that has written.
template <typename Matches, typename Append>
void insertBefore(LowIrModule& module, Id<LirBlock> block, Matches matches, Append append) {
  std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
  auto place = std::find_if(nodes.begin(), nodes.end(),
                            [&](Id<LirNode> id) { return matches(module.nodes[id]); });
  std::vector<Id<LirNode>> rest(place, nodes.end());
  nodes.erase(place, nodes.end());
  module.currentBlock = block;
  append();
  nodes.insert(nodes.end(), rest.begin(), rest.end());
}

}  // namespace

void moveLargeSlotsToHeap(CodegenState& state) {
  LowIrModule& module = state.module;
  const std::vector<Id<LirBlock>> blocks = module.functions[module.currentFunction].blocks;
  std::vector<Id<LirNode>>& entry = module.blocks[blocks[0]].nodes;
  std::vector<Id<LirNode>> slots;
  std::copy_if(entry.begin(), entry.end(), std::back_inserter(slots),
               [&](Id<LirNode> id) { return isLargeSlot(module.nodes[id]); });
  if (slots.empty()) return;

  std::erase_if(entry, [&](Id<LirNode> id) { return isLargeSlot(module.nodes[id]); });
  auto isCode = [](const LirNode& node) {
    return node.kind != LirOpKind::Parameter && node.kind != LirOpKind::StackSlot;
  };
  insertBefore(module, blocks[0], isCode, [&] {
    for (Id<LirNode> slot : slots) {
      Id<LirNode> size = constInt64(state, module.nodes[slot].immediate);
      Id<LirNode> memory = callRuntimeFunction(state, RuntimeFunction::MemoryAlloc, {size});
      // C takes pointers of 4 bytes on some machines, but numbers of 8.
      Id<LirNode> address =
          lirNewNode(module, LirOpKind::Offset, LirValueType::Pointer, nullPointer(state), memory);
      check(entry.back() == address, "the address is the last node");
      module.nodes[slot] = module.nodes[address];  // what refers to the slot stays as it is
      entry.back() = slot;
    }
  });
  for (Id<LirBlock> block : blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    if (nodes.empty() || module.nodes[nodes.back()].kind != LirOpKind::Return) continue;
    auto isReturn = [](const LirNode& node) { return node.kind == LirOpKind::Return; };
    insertBefore(module, block, isReturn, [&] {
      for (Id<LirNode> slot : slots) {
        callRuntimeFunction(state, RuntimeFunction::MemoryFree, {slot});
      }
    });
  }
}

}  // namespace rung
