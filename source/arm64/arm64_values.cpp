/*
 * Turns the values of LIR nodes into registers and memory operands for the instructions being
 * emitted. `generator.locations` says where a value lives. The load functions copy it into a given
 * register, the functions ending in `In` return the register it is already in or fall back to a
 * scratch one, and `storeResult` writes a computed result back to its place. `memoryOperand` folds
 * whole chains of address nodes into one operand. Some paths overwrite x16 and x17, so a caller
 * cannot count on them across these calls.
 */
#include "arm64/arm64_generator.h"

namespace rung {
namespace {

/// Loads constants from memory when that takes fewer instructions.
void loadFloatConstant(Arm64Generator& generator, int reg, const LirNode& node) {
  Arm64Emitter& emitter = generator.emitter;
  uint64_t bits = floatConstantBits(node);
  int size = sizeOf(node.type);
  if (isFloatImmediate(bits, size)) return emitFloatImmediate(emitter, reg, bits, size);
  // A 32-bit pattern takes at most two moves, and an 8-byte one goes this way if a single move
  // builds it. 100.0 is 0x4059000000000000, one shifted move; 0.1 is 0x3FB999999999999A and comes
  // from the pool.
  if (size == 4 || movImmediateLength(int64_t(bits)) == 1) {
    emitMovImmediate(emitter, x17, int64_t(bits));
    return emitGeneralToFloat(emitter, reg, x17, size);
  }
  int64_t offset = generator.floatPool.offsetOf(generator.module, bits);
  Id<LirSymbol> pool = generator.floatPool.symbol(generator.module);
  // x16 receives the page, so the load names symbol and offset again to complete the address.
  emitSymbolPage(emitter, x16, pool, offset);
  emitFloatLoad(emitter, reg, {.base = x16, .offset = offset, .symbol = pool}, size);
}

}  // namespace

// What `location.data` means depends on the kind: a register number, or a position in the frame.
// Values without a place of their own fail the check instead of giving a wrong register.
void loadInteger(Arm64Generator& generator, int reg, Id<LirNode> value) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(value);
  ValueLocation location = generator.locations[value];
  switch (location.kind) {
    case LocationKind::Register: return emitMove(emitter, reg, location.data);
    case LocationKind::Result: return emitMove(emitter, reg, x0);
    case LocationKind::Slot:
      // Slots are read with their full 8 bytes whatever the type, which matches how `storeResult`
      // writes them.
      return emitLoad(emitter, reg, frameMemory(generator, location.data), 8);
    // The value of a stack object is its address, so this adds to the base and loads nothing.
    case LocationKind::StackObject: {
      Arm64Memory object = frameMemory(generator, location.data);
      return emitAddImmediate(emitter, reg, object.base, object.offset);
    }
    case LocationKind::Constant:
      if (node.kind == LirOpKind::SymbolAddress) {
        return emitSymbolAddress(emitter, reg, node.symbol);
      }
      return emitMovImmediate(emitter, reg, node.immediate);
    case LocationKind::None:
    case LocationKind::Flags:
    case LocationKind::Address: failCheck("the value has no place");
  }
}

// The result can be the register in which the value lives, so the caller must not write to it.
// `scratch` is written only when the value is in no register.
int integerIn(Arm64Generator& generator, Id<LirNode> value, int scratch) {
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) return location.data;
  if (location.kind == LocationKind::Result) return x0;
  loadInteger(generator, scratch, value);
  return scratch;
}

// Takes a scratch register only when one is needed, so that more are left for other operands. The
// -1 is never used, because the other overload returns before it touches `scratch`.
int integerIn(Arm64Generator& generator, Id<LirNode> value, Arm64Scratch& scratch) {
  ValueLocation location = generator.locations[value];
  bool isInRegister =
      location.kind == LocationKind::Register || location.kind == LocationKind::Result;
  return integerIn(generator, value, isInRegister ? -1 : scratch.take());
}

// Zero needs no move, as xzr reads as zero. This fits only instructions that take register 31 for
// xzr and not for the stack pointer.
int integerOrZeroIn(Arm64Generator& generator, Id<LirNode> value, Arm64Scratch& scratch) {
  const LirNode& node = generator.at(value);
  if (node.kind == LirOpKind::IntConstant && node.immediate == 0) return xzr;
  return integerIn(generator, value, scratch);
}

namespace {

/// How many operations on bits are looked through. Both operands can lead to the same values, so
/// that without an end the time would double with each of them.
constexpr int maximumBitOperations = 4;

// Whether the register has zeros above the bits of the value's type. False merely costs an
// extension in `extendedIn`; a wrong true would let stray upper bits into a 64-bit use.
bool hasZerosAbove(const Arm64Generator& generator, Id<LirNode> value, int depth) {
  const LirNode& node = generator.at(value);
  // The node asked for has depth 0. At depth 4 a node still answers by its kind, but its operands
  // are not visited, so at most 16 paths reach that depth.
  auto holdsFor = [&](Id<LirNode> operand) {
    return depth < maximumBitOperations && hasZerosAbove(generator, operand, depth + 1);
  };
  switch (node.kind) {
    case LirOpKind::Load: return !generator.extendsSign[value];
    case LirOpKind::ZeroExtend:
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare:
    case LirOpKind::LogicalShiftRight: return true;
    // A negative immediate is moved as 64 bits and sets the upper ones.
    case LirOpKind::IntConstant: return node.immediate >= 0;
    // One operand with zeros above is enough to clear those bits in the result; for Or and Xor
    // below, both must have them.
    case LirOpKind::And: return holdsFor(node.b) || holdsFor(node.a);
    case LirOpKind::Xor:
    case LirOpKind::Or: return holdsFor(node.b) && holdsFor(node.a);
    default: return false;
  }
}

}  // namespace

bool hasZerosAbove(const Arm64Generator& generator, Id<LirNode> value) {
  return hasZerosAbove(generator, value, 0);
}

// Returns a register with the value widened to 64 bits. The extension goes to `scratch`, since the
// value's own register may have other uses. A byte 0x80 becomes 0xFFFFFFFFFFFFFF80 when signed and
// 0x80 when not.
int extendedIn(Arm64Generator& generator, Id<LirNode> value, int scratch, bool isSigned) {
  int size = sizeOf(generator.at(value).type);
  const LirNode& node = generator.at(value);
  if (node.kind == LirOpKind::IntConstant) {
    emitMovImmediate(generator.emitter, scratch, integerConstant(generator, value, isSigned));
    return scratch;
  }
  int reg = integerIn(generator, value, scratch);
  // For signed values only a load that extended the sign itself counts as done. Everything else
  // narrower than 8 bytes is extended again.
  bool isExtended = isSigned ? node.kind == LirOpKind::Load && generator.extendsSign[value]
                             : hasZerosAbove(generator, value);
  if (size == 8 || isExtended) return reg;
  emitExtend(generator.emitter, scratch, reg, size, isSigned);
  return scratch;
}

void loadFloat(Arm64Generator& generator, int reg, Id<LirNode> value) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(value);
  ValueLocation location = generator.locations[value];
  switch (location.kind) {
    case LocationKind::Register: return emitFloatMove(emitter, reg, location.data);
    case LocationKind::Result: return emitFloatMove(emitter, reg, 0);
    case LocationKind::Slot:
      return emitFloatLoad(emitter, reg, frameMemory(generator, location.data), 8);
    case LocationKind::Constant: return loadFloatConstant(generator, reg, node);
    default: failCheck("the float has no place");
  }
}

// Like `integerIn`, but for float registers: 0 is v0 here, where a float result lies.
int floatIn(Arm64Generator& generator, Id<LirNode> value, int scratch) {
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) return location.data;
  if (location.kind == LocationKind::Result) return 0;
  loadFloat(generator, scratch, value);
  return scratch;
}

// The register to compute a value into, before `storeResult`. Results use number 0 for both kinds,
// x0 or v0.
int placeOf(const Arm64Generator& generator, Id<LirNode> value, int scratch) {
  return generator.locations[value].kind == LocationKind::Result
             ? 0
             : resultRegister(generator, value, scratch);
}

void storeResult(Arm64Generator& generator, Id<LirNode> value, int reg) {
  Arm64Emitter& emitter = generator.emitter;
  ValueLocation location = generator.locations[value];
  bool isFloat = isFloatNode(generator.at(value));
  if (location.kind == LocationKind::Register || location.kind == LocationKind::Result) {
    int place = location.kind == LocationKind::Register ? location.data : 0;
    return isFloat ? emitFloatMove(emitter, place, reg) : emitMove(emitter, place, reg);
  }
  // A value in no register and no slot has nothing to be written to.
  if (location.kind != LocationKind::Slot) return;
  Arm64Memory slot = frameMemory(generator, location.data);
  isFloat ? emitFloatStore(emitter, reg, slot, 8) : emitStore(emitter, reg, slot, 8);
}

namespace {

/// Whether the place lies at a multiple of the access size.
bool isAligned(const LowIrModule& module, Id<LirSymbol> id, int64_t offset, int size) {
  // A load with the low part of a symbol's address encodes it in units of the access size, so it
  // must be a multiple. With alignment 8 and offset 12, an access of 4 bytes passes and one of 8
  // does not.
  const LirSymbol& symbol = module.symbols[id];
  // The alignment is known only for globals with a row; the test of `size` keeps the remainders
  // below from dividing by zero.
  if (symbol.kind != LirSymbolKind::Global || symbol.row < 0 || size <= 0) return false;
  return module.globals[{symbol.row}].alignment % size == 0 && offset % size == 0;
}

/// The address as symbol + offset, when it is one.
Arm64Memory symbolMemory(const Arm64Generator& generator, Id<LirNode> address) {
  // Walks down nested address nodes and adds up their constants: (g + 16) + 8 becomes symbol g
  // with offset 24.
  int64_t offset = 0;
  while (generator.locations[address].kind == LocationKind::Address) {
    const LirNode& node = generator.at(address);
    // An index that is no constant cannot be part of a symbol's offset. The empty operand has no
    // symbol, which sends `memoryOperand` to `registerMemory`.
    if (generator.at(node.b).kind != LirOpKind::IntConstant) return {};
    offset += generator.at(node.b).immediate;
    address = node.a;
  }
  const LirNode& node = generator.at(address);
  bool isSymbol = node.kind == LirOpKind::SymbolAddress &&
                  generator.locations[address].kind == LocationKind::Constant;
  return {.offset = offset, .symbol = isSymbol ? node.symbol : Id<LirSymbol>{}};
}

/// The address with its base in a register.
Arm64Memory registerMemory(Arm64Generator& generator, Id<LirNode> address, int size,
                           Arm64Scratch& scratch) {
  ValueLocation location = generator.locations[address];
  if (location.kind == LocationKind::StackObject) return frameMemory(generator, location.data);
  if (location.kind != LocationKind::Address) {
    return {.base = integerIn(generator, address, scratch)};
  }
  const LirNode& node = generator.at(address);
  Arm64Emitter& emitter = generator.emitter;
  Arm64Memory memory = registerMemory(generator, node.a, size, scratch);
  // An operand has room for one index, so the inner one is added into x16 first. Its offset can be
  // dropped, because an index is returned below only when the offset is 0.
  if (memory.index >= 0) {
    emitRegisterOp(emitter, Arm64Operation::Add, x16, memory.base, memory.index, true,
                   memory.shift);
    memory = {.base = x16};
  }
  if (generator.at(node.b).kind == LirOpKind::IntConstant) {
    memory.offset += generator.at(node.b).immediate;
    return memory;
  }
  int shift = location.data;
  // With a shift, `node.b` is the shifted value and its operand `a` the index itself; the
  // instruction does the shifting.
  int index = integerIn(generator, shift > 0 ? generator.at(node.b).a : node.b, scratch);
  // A register index can be scaled by 1 or by the access size, and leaves no room for an offset.
  // With shift 3, an access of 8 bytes is direct, while one of 4 needs the addition into x16.
  bool isDirect = memory.offset == 0 && (shift == 0 || 1 << shift == size);
  if (isDirect) return {.base = memory.base, .index = index, .shift = shift};
  emitRegisterOp(emitter, Arm64Operation::Add, x16, memory.base, index, true, shift);
  return {.base = x16, .offset = memory.offset};
}

}  // namespace

Arm64Memory memoryOperand(Arm64Generator& generator, Id<LirNode> address, int size,
                          Arm64Scratch& scratch) {
  // An aligned symbol needs just its page in a register, as the access adds the rest. Other
  // symbols get their full address through `loadInteger`.
  if (Arm64Memory memory = symbolMemory(generator, address);
      memory.symbol && isAligned(generator.module, memory.symbol, memory.offset, size)) {
    memory.base = scratch.take();
    emitSymbolPage(generator.emitter, memory.base, memory.symbol, memory.offset);
    return memory;
  }
  return registerMemory(generator, address, size, scratch);
}

}  // namespace rung
