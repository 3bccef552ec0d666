/*
 * Finds out where values are and moves them between their locations and the working registers.
 * lowerHalf and upperHalf describe a value as a register, a place in memory or a constant of 32
 * bits, which the load functions and emitAlu then turn into the matching instruction form.
 * storeLow and storePair do the way back. memoryOperand folds a chain of address nodes into one
 * x86 operand.
 */
#include "x86/x86_generator.h"

namespace rung {
namespace {

// Keeps the lower 32 bits: 0x100000005 gives 5, and upperHalf passes in the 1 after shifting.
X86Half constantHalf(int64_t value) { return {.data = int32_t(value)}; }
X86Half registerHalf(int reg) { return {X86Half::Register, reg}; }
X86Half memoryHalf(int32_t displacement, bool isUpper) {
  return {X86Half::Memory, 0, frameHalf(displacement, isUpper)};
}

/// Loads the address of a symbol or an object.
void loadAddress(X86Generator& generator, int reg, Id<LirNode> value) {
  // Expects a value for which isAddress holds. Anything that is not a symbol is taken as an object
  // in the frame.
  const LirNode& node = generator.at(value);
  if (node.kind == LirOpKind::SymbolAddress) {
    return emitMovSymbol(generator.emitter, reg, node.symbol);
  }
  emitLea(generator.emitter, reg, frameHalf(generator.locations[value].data));
}

bool isAddress(const X86Generator& generator, Id<LirNode> value) {
  return generator.locations[value].kind == LocationKind::StackObject ||
         generator.at(value).kind == LirOpKind::SymbolAddress;
}

}  // namespace

X86Half lowerHalf(X86Generator& generator, Id<LirNode> value) {
  // This may emit code: an address is loaded into ecx, whose earlier content is lost. Callers that
  // need ecx have to take this into account.
  ValueLocation location = generator.locations[value];
  switch (location.kind) {
    case LocationKind::Register:
      return registerHalf(operandRegister(generator.emitter, location.data));
    case LocationKind::Result: return registerHalf(operandRegister(generator.emitter, eax));
    case LocationKind::Slot: return memoryHalf(location.data, false);
    case LocationKind::Constant:
    case LocationKind::StackObject:
      if (!isAddress(generator, value)) return constantHalf(generator.at(value).immediate);
      loadAddress(generator, ecx, value);
      return registerHalf(ecx);
    case LocationKind::None:
    case LocationKind::Flags:
    case LocationKind::Address: break;
  }
  failCheck("the value has no place");
}

X86Half upperHalf(const X86Generator& generator, Id<LirNode> value) {
  ValueLocation location = generator.locations[value];
  // Narrow values and addresses have no upper half of their own and count as extended with 0.
  if (!isWide(generator.at(value)) || isAddress(generator, value)) return constantHalf(0);
  if (location.kind == LocationKind::Result) {
    return registerHalf(operandRegister(generator.emitter, edx));
  }
  if (location.kind == LocationKind::Slot) return memoryHalf(location.data, true);
  // A wide value is expected in the result pair, a slot or a constant, and not in a single
  // register.
  check(location.kind == LocationKind::Constant, "the value has an upper half");
  return constantHalf(generator.at(value).immediate >> 32);
}

void loadHalf(X86Generator& generator, int reg, const X86Half& half) {
  switch (half.kind) {
    case X86Half::Register: return emitMovRegReg(generator.emitter, reg, half.data);
    case X86Half::Memory: return emitLoad(generator.emitter, reg, half.memory, 4);
    case X86Half::Constant: return emitMovImm(generator.emitter, reg, half.data);
  }
}

void loadLow(X86Generator& generator, int reg, Id<LirNode> value) {
  // Goes straight to `reg` and leaves ecx alone, unlike lowerHalf. A shift count waiting there
  // survives.
  if (isAddress(generator, value)) return loadAddress(generator, reg, value);
  loadHalf(generator, reg, lowerHalf(generator, value));
}

void loadPair(X86Generator& generator, Id<LirNode> value) {
  loadLow(generator, eax, value);
  loadHalf(generator, edx, upperHalf(generator, value));
}

void loadExtended(X86Generator& generator, int reg, Id<LirNode> value, bool isSigned) {
  X86Emitter& emitter = generator.emitter;
  int size = std::min(sizeOf(generator.at(value).type), 4);
  X86Half half = lowerHalf(generator, value);
  // In memory only the bytes of the type are read and extended at once: the byte 0xff gives -1 if
  // signed and 255 if not. Values in registers are moved first and extended after.
  if (half.kind == X86Half::Memory) return emitLoad(emitter, reg, half.memory, size, isSigned);
  loadHalf(generator, reg, half);
  if (size < 4) emitExtendReg(emitter, reg, reg, size, isSigned);
}

void storePair(X86Generator& generator, Id<LirNode> value) {
  ValueLocation location = generator.locations[value];
  storeLow(generator, value, eax);
  // For a value in the result registers edx already holds the upper half, so only a slot needs a
  // second store.
  if (location.kind == LocationKind::Slot && isWide(generator.at(value))) {
    emitStore(generator.emitter, edx, frameHalf(location.data, true), 4);
  }
}

void storeLow(X86Generator& generator, Id<LirNode> value, int reg) {
  // Values with another kind of location emit nothing. A slot gets 4 bytes even for narrower
  // types.
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) {
    emitMovRegReg(generator.emitter, location.data, reg);
  } else if (location.kind == LocationKind::Result) {
    emitMovRegReg(generator.emitter, eax, reg);
  } else if (location.kind == LocationKind::Slot) {
    emitStore(generator.emitter, reg, frameHalf(location.data), 4);
  }
}

void emitAlu(X86Generator& generator, X86Alu operation, int reg, const X86Half& half) {
  X86Emitter& emitter = generator.emitter;
  switch (half.kind) {
    case X86Half::Register: return emitAluRegReg(emitter, operation, reg, half.data, false);
    case X86Half::Memory: return emitAluRegMem(emitter, operation, reg, half.memory, false);
    case X86Half::Constant: return emitAluImm(emitter, operation, reg, half.data, false);
  }
}

// --- Floats ---

void storeX87Result(X86Generator& generator, Id<LirNode> value) {
  // Expects 8 spare bytes at esp and releases them in either case, also for results of 4 bytes.
  // The detour over the stack is needed because x87 registers cannot be moved directly to SSE
  // registers.
  X86Emitter& emitter = generator.emitter;
  int size = sizeOf(generator.at(value).type);
  X87 operation = size == 4 ? X87::StorePop32 : X87::StorePop64;
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Slot) {
    emitX87(emitter, operation, frameHalf(location.data));
  } else {
    emitX87(emitter, operation, {.base = esp});
    emitSseLoad(emitter, resultRegister(generator, value, 0), {.base = esp}, size);
  }
  emitAluImm(emitter, X86Alu::Add, esp, 8, false);
}

// --- Addresses ---

X86Memory memoryOperand(X86Generator& generator, Id<LirNode> address, int scratch) {
  X86Emitter& emitter = generator.emitter;
  X86Memory memory;
  Id<LirNode> index{};
  // Walks from the outermost sum to the base. For p + (i << 2) + 8 the displacement becomes 8,
  // then the scale 2 and the index i, and p is left as the base. There is room for one index only.
  while (generator.locations[address].kind == LocationKind::Address) {
    const LirNode& node = generator.at(address);
    if (isImmediate(generator, node.b)) {
      memory.displacement += int32_t(generator.at(node.b).immediate);
    } else {
      memory.scale = generator.locations[address].data;
      // With a scale, the second operand is the shift, and the index is what it shifts.
      index = memory.scale > 0 ? generator.at(node.b).a : node.b;
    }
    address = node.a;
  }
  const LirNode& node = generator.at(address);
  ValueLocation base = generator.locations[address];
  bool isIndexReady = index && generator.locations[index].kind == LocationKind::Register;
  if (index && !isIndexReady) {
    loadLow(generator, scratch, index);
    memory.index = scratch;
  } else if (index) {
    memory.index = generator.locations[index].data;
  }
  if (base.kind == LocationKind::StackObject) {
    memory.base = ebp;
    memory.displacement += base.data;
  } else if (node.kind == LirOpKind::SymbolAddress) {
    memory.symbol = node.symbol;
  } else if (base.kind == LocationKind::Register) {
    memory.base = base.data;
  } else if (node.kind == LirOpKind::IntConstant) {
    // The unsigned sum wraps at 32 bits as addresses do, where a signed one could overflow.
    memory.displacement = int32_t(uint32_t(memory.displacement) + uint32_t(node.immediate));
  } else if (memory.index == scratch) {
    // One register holds the sum.
    if (memory.scale > 0) emitShiftImm(emitter, X86Shift::Left, scratch, memory.scale, false);
    // Symbols and stack objects were handled above, so lowerHalf does not load an address over the
    // scratch register.
    emitAlu(generator, X86Alu::Add, scratch, lowerHalf(generator, address));
    // Index and scale are dropped because the sum already contains them.
    memory = {.base = scratch, .displacement = memory.displacement};
  } else {
    loadLow(generator, scratch, address);
    memory.base = scratch;
  }
  return memory;
}

}  // namespace rung
