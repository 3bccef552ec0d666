/*
 * Gives each value of a function that needs one a place in the frame. Parameters come first, then
 * the constants set on entry, then the slots that the register allocator lets other values share.
 * The result is the number of slots, while `slot` itself is an offset in bytes.
 */
#include <algorithm>

#include "vm/bytecode_compiler.h"

namespace rung {
namespace {

constexpr int maximumSharedSlots = 512;

bool needsSlot(const BytecodeCompiler& compiler, Id<LirBlock> block, Id<LirNode> id) {
  BytecodeValueState how = compiler.values[id].state;
  return hasValue(compiler.module.nodes[id]) && how != BytecodeValueState::Immediate &&
         how != BytecodeValueState::FoldedAddress && !isFusedCompare(compiler, block, id);
}

}  // namespace

int64_t assignBytecodeSlots(BytecodeCompiler& compiler, const FunctionShape& shape) {
  const LirFunction& function = compiler.module.functions[compiler.currentFunction];
  auto slotCount = int32_t(function.parameterTypes.size());
  std::vector<Id<LirNode>> shared;
  for (Id<LirBlock> block : function.blocks) {
    for (Id<LirNode> id : compiler.module.blocks[block].nodes) {
      const LirNode& node = compiler.module.nodes[id];
      BytecodeValue& value = compiler.values[id];
      if (value.state == BytecodeValueState::FoldedAddress) compiler.allocator.ties[id] = {node.a};
      if (!needsSlot(compiler, block, id)) continue;
      if (node.kind == LirOpKind::Parameter) {
        value.slot = int32_t(node.immediate) * 8;
      } else if (value.state == BytecodeValueState::EntryConstant) {
        value.slot = slotCount++ * 8;
      } else {
        shared.push_back(id);
      }
    }
  }

  RegisterLists slots{.areSlots = true};
  for (int i = 0; i < std::min(int(shared.size()), maximumSharedSlots); i++) {
    slots.savedIntegers.push_back(i);
  }
  std::vector<int> result =
      allocateRegisters(compiler.allocator, compiler.currentFunction, shape, shared, slots);
  int32_t sharedCount = 0;
  for (int slot : result) sharedCount = std::max(sharedCount, slot + 1);
  for (size_t i = 0; i < shared.size(); i++) {
    // A value the allocator found no room for gets a slot of its own behind the shared ones. This
    // loop has to wait until all entry constants are counted, since `slotCount` is where the
    // shared part begins: with 3 slots before it, shared slot 2 lies at (3 + 2) * 8 = 40.
    int32_t slot = result[i] == noRegister ? sharedCount++ : result[i];
    compiler.values[shared[i]].slot = (slotCount + slot) * 8;
  }
  return slotCount + sharedCount;
}

}  // namespace rung
