/*
 * Finds x64 operands for integer values that may stand in a register, in the result register, in a
 * frame slot or only inside the instruction that uses them. The table of locations decides:
 * integerIn loads a value only when no register holds it, memoryOperand folds address arithmetic
 * into one operand, and storeResult writes the places that loadInteger reads. Scratch registers
 * come from one OperandScratch per operation, so the order of the requests matters.
 */
#include "x86/x64_generator.h"

namespace rung {

void loadInteger(X64Generator& generator, int reg, Id<LirNode> value) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(value);
  ValueLocation location = generator.locations[value];
  switch (location.kind) {
    case LocationKind::Register:
      return emitMovRegReg(emitter, reg, operandRegister(emitter, location.data));
    case LocationKind::Result: return emitMovRegReg(emitter, reg, operandRegister(emitter, rax));
    case LocationKind::Slot: return emitLoad(emitter, reg, frameSlot(location.data), 8);
    case LocationKind::StackObject: return emitLea(emitter, reg, frameSlot(location.data));
    case LocationKind::Constant:
      if (node.kind == LirOpKind::SymbolAddress) {
        return emitLea(emitter, reg, {.symbol = node.symbol});
      }
      // A 4-byte -1 is loaded as 0xffffffff, which leaves the upper half of the register zero
      // instead of filling it with the sign.
      return emitMovImm(emitter, reg,
                        sizeOf(node.type) == 4 ? uint32_t(node.immediate) : node.immediate);
    case LocationKind::None:
    case LocationKind::Flags:
    case LocationKind::Address: failCheck("the value has no place");
  }
}

int integerIn(X64Generator& generator, Id<LirNode> value, int scratch) {
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) {
    return operandRegister(generator.emitter, location.data);
  }
  if (location.kind == LocationKind::Result) return operandRegister(generator.emitter, rax);
  loadInteger(generator, scratch, value);
  return scratch;
}

/// A value in rax has to be the first that the operation asks for.
int integerIn(X64Generator& generator, Id<LirNode> value, OperandScratch& scratch) {
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) {
    return operandRegister(generator.emitter, location.data);
  }
  return integerIn(generator, value, scratch.take());
}

// Searches the tied values recursively, so a value counts as read from the register even if just
// one of its ties is there. A float is not compared itself, but its ties are.
bool reads(const X64Generator& generator, Id<LirNode> value, int reg) {
  if (!isFloatNode(generator.at(value)) && isIn(generator, value, reg)) return true;
  for (Id<LirNode> tied : generator.allocator.ties[value]) {
    if (tied && reads(generator, tied, reg)) return true;
  }
  return false;
}

void storeResult(X64Generator& generator, Id<LirNode> value, int reg) {
  X86Emitter& emitter = generator.emitter;
  if (isFloatNode(generator.at(value))) return storeFloat(generator, value, reg);
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) return emitMovRegReg(emitter, location.data, reg);
  if (location.kind == LocationKind::Result) return emitMovRegReg(emitter, rax, reg);
  // Values at Flags, Address or None get no store. A slot is written with all 8 bytes because
  // loadInteger reads 8.
  if (location.kind != LocationKind::Slot) return;
  emitStore(emitter, reg, frameSlot(location.data), 8);
}

std::optional<X86Memory> floatInMemory(X64Generator& generator, Id<LirNode> value) {
  if (!isLoadedByUser(generator, value)) return floatInSlotOrPool(generator, value);
  OperandScratch scratch;
  return memoryOperand(generator, generator.at(value).a, scratch);
}

X86Memory memoryOperand(X64Generator& generator, Id<LirNode> address, OperandScratch& scratch) {
  const LirNode& node = generator.at(address);
  ValueLocation location = generator.locations[address];
  if (location.kind == LocationKind::StackObject) return frameSlot(location.data);
  if (node.kind == LirOpKind::SymbolAddress) return {.symbol = node.symbol};
  if (location.kind != LocationKind::Address) {
    return {.base = integerIn(generator, address, scratch)};
  }
  // The inner address is resolved first and displacements add up: with both additions folded, (p +
  // 16) + 8 ends as base p and displacement 24.
  X86Memory memory = memoryOperand(generator, node.a, scratch);
  if (isImmediate(generator, node.b)) {
    memory.displacement += int32_t(generator.at(node.b).immediate);
    return memory;
  }
  // An operand relative to rip cannot have an index on x64, so the address of the symbol goes into
  // a base register first.
  if (memory.symbol) {
    int base = scratch.take();
    emitLea(generator.emitter, base, memory);
    memory = {.base = base};
  }
  // A scale above 0 means that b is folded, too: its input a becomes the index, and b itself needs
  // no register.
  Id<LirNode> index = location.data > 0 ? generator.at(node.b).a : node.b;
  memory.index = integerIn(generator, index, scratch);
  memory.scale = location.data;
  return memory;
}

}  // namespace rung
