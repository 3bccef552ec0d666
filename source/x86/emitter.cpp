/*
 * Encodes x86 instructions for 32 and 64 bits and appends their bytes to the code of the emitter's
 * object. A typical function notes the register it changes, describes prefix, width and opcode in
 * an `Opcode`, and hands that to a helper for a register or memory operand; immediates follow
 * last. Symbols leave a field of zeros and a relocation, while jumps inside the code return the
 * position of their field for `patchRel32`. Notes on flags, relocations and jump fields use the
 * current position, so the order of calls is the order of the bytes.
 */
#include "x86/emitter.h"

#include <algorithm>

namespace rung {
namespace {

/// What stands before the operands of an instruction.
struct Opcode {
  int prefix = 0;  // 0: none
  // Asks for operands of 64 bits. It has no effect in 32-bit code, so callers can set it for "the
  // whole register" in both modes.
  bool wide = false;
  std::initializer_list<int> bytes;
  int byteRegister = -1;  // the register whose low 8 bits are meant; -1: none
};

// Writes all that precedes the operand byte. An `index` of -1 means none, and it sets no bit
// because it is below 8.
void emitRex(X86Emitter& emitter, const Opcode& opcode, int reg, int index, int rm) {
  // The prefix has to come first: the processor ignores a REX byte that does not stand directly
  // before the opcode.
  if (opcode.prefix != 0) emitByte(emitter, opcode.prefix);
  if (!emitter.is64) {
    // There is no REX byte in 32-bit code, so registers from 8 on, and the low bytes of registers
    // 4 to 7, cannot be encoded.
    check(reg < 8 && rm < 8 && opcode.byteRegister < 4, "the register exists");
    return emitBytes(emitter, opcode.bytes);
  }
  // Bit 3 is the width; the others are the fourth bits of the register numbers. A wide instruction
  // with reg 9 and rm 3 gets 0x40 | 8 | 4 = 0x4c.
  int rex = 0x40 | opcode.wide << 3 | (reg >= 8) << 2 | (index >= 8) << 1 | (rm >= 8);
  // Without this byte, 4 to 7 mean the second bytes of the first four registers.
  if (rex != 0x40 || opcode.byteRegister >= 4) emitByte(emitter, rex);
  emitBytes(emitter, opcode.bytes);
}

// Mode 3, the 0xc0, says that rm is a register too. With reg 1 and rm 10 the byte is 0xca, and the
// fourth bit of 10 went into the REX byte.
void emitRegOperand(X86Emitter& emitter, const Opcode& opcode, int reg, int rm) {
  emitRex(emitter, opcode, reg, -1, rm);
  emitByte(emitter, 0xc0 | (reg & 7) << 3 | (rm & 7));
}

// The relocation is added before the zeros are written, while the position is still that of the
// field.
void emitAbsoluteField(X86Emitter& emitter, Id<LirSymbol> symbol, int64_t addend = 0) {
  addRelocation(emitter.object, {.offset = emitter.position(),
                                 .kind = RelocationKind::Absolute32,
                                 .target = symbol,
                                 .addend = addend});
  emitWord32(emitter, 0);
}

/// An address of 32 bits, to which registers may be added.
void emitAbsoluteOperand(X86Emitter& emitter, const Opcode& opcode, int regBits,
                         const X86Memory& memory) {
  // Used for 32 bits, where no REX byte is written; the register is already in `regBits`, so zeros
  // do here.
  emitRex(emitter, opcode, 0, -1, 0);
  // Mode 0 with base 5 means no base register, just the displacement. With a base, mode 0x80 is
  // taken even for small displacements, because the relocated field needs four bytes.
  int mode = memory.base < 0 ? 0 : 0x80;
  int base = memory.base < 0 ? 5 : memory.base;
  // The number of esp in the operand byte announces a second byte, so esp as a base needs that
  // byte as well. There, index 4 means no index: base esp alone gives 0x24.
  if (memory.index >= 0 || base == esp) {
    int index = memory.index < 0 ? esp : memory.index;
    emitBytes(emitter, {mode | regBits | 4, memory.scale << 6 | index << 3 | base});
  } else {
    emitByte(emitter, mode | regBits | base);
  }
  if (memory.symbol) return emitAbsoluteField(emitter, memory.symbol, memory.displacement);
  emitWord32(emitter, memory.displacement);
}

/// Whether the base, which cannot stand without a displacement, had better change places with the
/// index: with all three "lea" takes three times as long.
bool isBetterAsIndex(const X86Memory& memory) {
  // Matches rbp and r13, whose low three bits are both 5; in mode 0 these bits mean something else
  // than a base.
  auto needsDisplacement = [](int base) { return (base & 7) == rbp; };
  // A scale of 0 is a factor of 1, so the exchange keeps the sum. The new base needs no
  // displacement, which also ends the recursion in `emitMemOperand` after one step.
  return memory.index >= 0 && memory.scale == 0 && memory.displacement == 0 && !memory.symbol &&
         memory.base >= 0 && needsDisplacement(memory.base) && !needsDisplacement(memory.index);
}

/// `trailing` counts the bytes of the instruction behind the displacement.
void emitMemOperand(X86Emitter& emitter, const Opcode& opcode, int reg, const X86Memory& memory,
                    int trailing = 0) {
  // Without a frame pointer the slot is reached from rsp. A pushed rbp would stand 8 below the rsp
  // of the entry, so 16 from rbp is 8 from rsp. This holds as long as rsp is where it was on
  // entry.
  if (memory.base == rbp && !emitter.hasFramePointer) {
    X86Memory fromStack = memory;
    fromStack.base = rsp;
    fromStack.displacement -= 8;
    return emitMemOperand(emitter, opcode, reg, fromStack, trailing);
  }
  if (isBetterAsIndex(memory)) {
    X86Memory exchanged = memory;
    std::swap(exchanged.base, exchanged.index);
    return emitMemOperand(emitter, opcode, reg, exchanged, trailing);
  }
  int regBits = (reg & 7) << 3;
  // In 32-bit code an address cannot be relative to the instruction, so symbols and bare
  // displacements become absolute.
  if (!emitter.is64 && (memory.symbol || memory.base < 0)) {
    return emitAbsoluteOperand(emitter, opcode, regBits, memory);
  }
  // In 64-bit code mode 0 with rm 5 is relative to the next instruction. No register can be added
  // in this form.
  if (memory.symbol) {
    emitRex(emitter, opcode, reg, -1, 0);
    emitByte(emitter, regBits | 5);
    // The processor counts from the end of the instruction, which lies `trailing` bytes behind the
    // field. An immediate of one byte therefore lowers the addend by 1.
    addRelocation(emitter.object, {.offset = emitter.position(),
                                   .target = memory.symbol,
                                   .addend = memory.displacement - trailing});
    return emitWord32(emitter, 0);
  }
  // From here on a base is required: -1 & 7 would name register 7.
  emitRex(emitter, opcode, reg, memory.index, memory.base);
  int base = memory.base & 7;
  bool isByte = memory.displacement == int8_t(memory.displacement);
  // Takes the shortest displacement: none for 0, one byte for -128 to 127, four bytes for 128.
  // Bases rbp and r13 get a byte of zero, since mode 0 would not mean them.
  int mode = memory.displacement == 0 && base != 5 ? 0 : isByte ? 0x40 : 0x80;
  if (memory.index >= 0) {
    emitByte(emitter, mode | regBits | 4);
    // rsp cannot be an index, as its number stands for "none" here; r12 can, because the REX byte
    // tells them apart.
    emitByte(emitter, memory.scale << 6 | (memory.index & 7) << 3 | base);
  } else {
    emitByte(emitter, mode | regBits | base);
    // rsp and r12 as a base announce a second byte; 0x24 is that byte with no index and base 4.
    if (base == 4) emitByte(emitter, 0x24);
  }
  if (mode == 0x40) emitByte(emitter, memory.displacement);
  if (mode == 0x80) emitWord32(emitter, memory.displacement);
}

/// A word at a fixed place in a segment.
void emitSegmentOperand(X86Emitter& emitter, X86Segment segment, int opcode, int reg,
                        int32_t displacement) {
  emitRex(emitter, {int(segment), true, {opcode}}, reg, -1, 0);
  // The second byte, 0x25, means neither base nor index. The shorter form would be relative to the
  // instruction in 64-bit code.
  emitBytes(emitter, {(reg & 7) << 3 | 4, 0x25});
  emitWord32(emitter, displacement);
}

// These prefixes choose the variant of an SSE instruction: 0xf3 for one float of 4 bytes, 0xf2 for
// one of 8, 0x66 for a pair of 8 bytes each, and none for packed floats of 4 bytes.
int floatPrefix(int size) {
  if (size == allShortFloats) return 0;
  return size == 4 ? 0xf3 : size == 8 ? 0xf2 : 0x66;
}

void emitRelocatedField(X86Emitter& emitter, Id<LirSymbol> symbol) {
  addRelocation(emitter.object, {.offset = emitter.position(), .target = symbol});
  emitWord32(emitter, 0);
}

/// A product or quotient comes in two registers.
void noteGroup3(X86Emitter& emitter, X86Group3 operation) {
  // Relies on the order of the enumeration: operations before `Multiply` change just their
  // operand, which `emitGroup3` notes itself.
  if (operation < X86Group3::Multiply) return;
  noteChange(emitter, rax);
  noteChange(emitter, rdx);
}

// Returns the position of the empty field, not of the jump, as `patchRel32` expects it. The field
// is also listed in `jumpFixups`.
int64_t emitJumpField(X86Emitter& emitter) {
  int64_t field = emitter.position();
  emitter.jumpFixups.push_back(field);
  emitWord32(emitter, 0);
  return field;
}

}  // namespace

// Signed and unsigned orders need different conditions, because the processor reports them in
// different flags. A code without a case of its own, such as one for floats, ends as
// `AboveOrEqual`.
X86Condition conditionOf(LirCompareCode code) {
  switch (code) {
    case LirCompareCode::Equal: return X86Condition::Equal;
    case LirCompareCode::NotEqual: return X86Condition::NotEqual;
    case LirCompareCode::SignedLess: return X86Condition::Less;
    case LirCompareCode::SignedLessOrEqual: return X86Condition::LessOrEqual;
    case LirCompareCode::SignedGreater: return X86Condition::Greater;
    case LirCompareCode::SignedGreaterOrEqual: return X86Condition::GreaterOrEqual;
    case LirCompareCode::UnsignedLess: return X86Condition::Below;
    case LirCompareCode::UnsignedLessOrEqual: return X86Condition::BelowOrEqual;
    case LirCompareCode::UnsignedGreater: return X86Condition::Above;
    default: return X86Condition::AboveOrEqual;
  }
}

void emitBytes(X86Emitter& emitter, std::initializer_list<int> bytes) {
  for (int byte : bytes) emitByte(emitter, byte);
}

// Keeps the low 32 bits, so signed and unsigned values can both be passed: -1 becomes four bytes
// of 0xff.
void emitWord32(X86Emitter& emitter, int64_t value) {
  appendRecord(emitter.object.code, uint32_t(value));
}

void emitImm64(X86Emitter& emitter, int64_t value) { appendRecord(emitter.object.code, value); }

// The distance counts from the end of the field: for a field at 10 and a target at 30 it is 16.
void patchRel32(X86Emitter& emitter, int64_t position, int64_t target) {
  // Code that is the target of a jump can be reached with other flags than those of the
  // instruction before it.
  forgetFlags(emitter);
  patchU32(emitter.object.code, position, uint32_t(target - (position + 4)));
}

// The alignment has to be a power of two. At position 37 with alignment 32, -37 & 31 gives 27
// bytes, up to 64. The point is recorded with the position before the padding.
void emitAlignment(X86Emitter& emitter, int64_t alignment, bool keepsEndWhole) {
  emitter.alignmentPoints.push_back({emitter.position(), alignment, keepsEndWhole});
  emitPadding(emitter.object.code, -emitter.position() & (alignment - 1));
}

namespace {

// Has to be called after the instruction was written, since it records the position behind it. A
// compare leaves no result in a register, so there is nothing to record.
void noteFlags(X86Emitter& emitter, X86Alu operation, int reg, bool wide) {
  if (operation != X86Alu::Compare) emitter.flagged = {reg, wide, emitter.position()};
}

}  // namespace

// An operation owns eight opcodes in a row. The one at +1 writes to the rm operand, so `to` and
// `from` are passed in exchanged order; the one at +3, for memory sources, writes to reg.
void emitAluRegReg(X86Emitter& emitter, X86Alu operation, int to, int from, bool wide) {
  if (operation != X86Alu::Compare) noteChange(emitter, to);
  emitRegOperand(emitter, {.wide = wide, .bytes = {int(operation) * 8 + 1}}, from, to);
  noteFlags(emitter, operation, to, wide);
}

void emitAluImm(X86Emitter& emitter, X86Alu operation, int to, int32_t value, bool wide) {
  if (operation != X86Alu::Compare) noteChange(emitter, to);
  bool isByte = value == int8_t(value);
  // rax has a form without an operand byte, which saves one byte. The form with an immediate of 8
  // bits is shorter still, but it extends the sign: 200 would become -56 and needs four bytes.
  if (to == rax && !isByte) {
    emitRex(emitter, {.wide = wide, .bytes = {int(operation) * 8 + 5}}, 0, -1, 0);
    emitWord32(emitter, value);
  } else {
    // The reg field holds the number of the operation here, not a register.
    emitRegOperand(emitter, {.wide = wide, .bytes = {isByte ? 0x83 : 0x81}}, int(operation), to);
    isByte ? emitByte(emitter, value) : emitWord32(emitter, value);
  }
  noteFlags(emitter, operation, to, wide);
}

void emitAluRegMem(X86Emitter& emitter, X86Alu operation, int to, const X86Memory& from,
                   bool wide) {
  if (operation != X86Alu::Compare) noteChange(emitter, to);
  emitMemOperand(emitter, {.wide = wide, .bytes = {int(operation) * 8 + 3}}, to, from);
  noteFlags(emitter, operation, to, wide);
}

// Makes no note of the flags, because they describe 8 bits and not the register.
void emitAluByteMem(X86Emitter& emitter, X86Alu operation, int to, const X86Memory& from) {
  noteChange(emitter, to);
  emitMemOperand(emitter, {.bytes = {int(operation) * 8 + 2}, .byteRegister = to}, to, from);
}

void emitAluMemReg(X86Emitter& emitter, X86Alu operation, const X86Memory& to, int from, int size) {
  // The even opcode is the one for single bytes, the odd one for larger operands.
  Opcode opcode{.wide = size == 8, .bytes = {int(operation) * 8 + (size > 1)}};
  if (size == 1) opcode.byteRegister = from;
  emitMemOperand(emitter, opcode, from, to);
}

void emitAluMemImm(X86Emitter& emitter, X86Alu operation, const X86Memory& to, int32_t value,
                   int size) {
  bool isByte = value == int8_t(value);
  int prefix = size == 2 ? 0x66 : 0;
  int opcode = size == 1 ? 0x80 : isByte ? 0x83 : 0x81;
  // The length of the immediate has to be known before the operand is written, for addresses
  // relative to the instruction. A value of 300 with size 2 takes opcode 0x81 and the bytes 0x2c,
  // 0x01.
  int trailing = size == 1 || isByte ? 1 : size == 2 ? 2 : 4;
  emitMemOperand(emitter, {prefix, size == 8, {opcode}}, int(operation), to, trailing);
  for (int i = 0; i < trailing; i++) emitByte(emitter, value >> i * 8);
}

void emitCompareByte(X86Emitter& emitter, int a, int b) {
  // One REX byte serves both registers, so the larger number decides whether it is needed.
  emitRegOperand(emitter, {.bytes = {0x38}, .byteRegister = std::max(a, b)}, b, a);
}

void emitCompareByteImm(X86Emitter& emitter, int reg, int8_t value) {
  emitRegOperand(emitter, {.bytes = {0x80}, .byteRegister = reg}, int(X86Alu::Compare), reg);
  emitByte(emitter, value);
}

void emitTestRegReg(X86Emitter& emitter, int a, int b, bool wide) {
  emitRegOperand(emitter, {.wide = wide, .bytes = {0x85}}, b, a);
}

void emitTestByteReg(X86Emitter& emitter, int reg) {
  emitRegOperand(emitter, {.bytes = {0x84}, .byteRegister = reg}, reg, reg);
}

void emitTestMemReg(X86Emitter& emitter, const X86Memory& a, int b, bool wide) {
  emitMemOperand(emitter, {.wide = wide, .bytes = {0x85}}, b, a);
}

void emitTestImm(X86Emitter& emitter, int reg, int32_t value, bool wide) {
  // A value from 0 to 255 leaves no higher bits in the result, so testing the low byte gives the
  // same zero flag with a shorter instruction. In 32-bit code just the first four registers have
  // such a low byte.
  bool isByte = value >= 0 && value < 256 && (emitter.is64 || reg < 4);
  emitRegOperand(
      emitter,
      {.wide = wide && !isByte, .bytes = {isByte ? 0xf6 : 0xf7}, .byteRegister = isByte ? reg : -1},
      0, reg);
  isByte ? emitByte(emitter, value) : emitWord32(emitter, value);
}

void emitGroup3(X86Emitter& emitter, X86Group3 operation, int reg, bool wide) {
  // Multiplication and division only read `reg`; their results go to rax and rdx.
  if (operation < X86Group3::Multiply) noteChange(emitter, reg);
  noteGroup3(emitter, operation);
  emitRegOperand(emitter, {.wide = wide, .bytes = {0xf7}}, int(operation), reg);
}

void emitTestMemImm(X86Emitter& emitter, const X86Memory& memory, int32_t value, int size) {
  emitMemOperand(emitter, {.bytes = {size == 1 ? 0xf6 : 0xf7}}, 0, memory, size);
  size == 1 ? emitByte(emitter, value) : emitWord32(emitter, value);
}

void emitGroup3Mem(X86Emitter& emitter, X86Group3 operation, const X86Memory& memory) {
  noteGroup3(emitter, operation);
  emitMemOperand(emitter, {.wide = true, .bytes = {0xf7}}, int(operation), memory);
}

// For an operand of zero there is no highest bit: the processor sets the zero flag and the result
// is of no use, so callers have to treat zero apart.
void emitBsr(X86Emitter& emitter, int to, int from) {
  noteChange(emitter, to);
  emitRegOperand(emitter, {.wide = true, .bytes = {0x0f, 0xbd}}, to, from);
}

// Fills rdx with the sign of rax, as a signed division expects. In 32-bit code the same opcode
// extends eax into edx.
void emitCqo(X86Emitter& emitter) {
  noteChange(emitter, rdx);
  emitRex(emitter, {.wide = true, .bytes = {0x99}}, 0, -1, 0);
}

void emitShiftImm(X86Emitter& emitter, X86Shift operation, int reg, int count, bool wide) {
  noteChange(emitter, reg);
  emitRegOperand(emitter, {.wide = wide, .bytes = {count == 1 ? 0xd1 : 0xc1}}, int(operation), reg);
  if (count != 1) emitByte(emitter, count);
  // Rotations leave the zero and sign flags alone, and so does a shift whose count is 0 after the
  // processor cut it to 5 or 6 bits. A count of 32 is thus no shift for 32 bits, but a real one
  // for 64.
  bool isRotation = operation == X86Shift::RotateLeft || operation == X86Shift::RotateRight;
  if (count % (wide ? 64 : 32) != 0 && !isRotation)
    emitter.flagged = {reg, wide, emitter.position()};
}

// The count is known only at run time and may be 0, which leaves the flags as they were; so no
// flags are noted.
void emitShiftCl(X86Emitter& emitter, X86Shift operation, int reg, bool wide) {
  noteChange(emitter, reg);
  emitRegOperand(emitter, {.wide = wide, .bytes = {0xd3}}, int(operation), reg);
}

// Shifts `to` and fills the vacated bits from `from`, which stays unchanged.
void emitShiftPairImm(X86Emitter& emitter, bool isLeft, int to, int from, int count) {
  noteChange(emitter, to);
  emitRegOperand(emitter, {.wide = true, .bytes = {0x0f, isLeft ? 0xa4 : 0xac}}, from, to);
  emitByte(emitter, count);
}

void emitShiftPairCl(X86Emitter& emitter, bool isLeft, int to, int from) {
  noteChange(emitter, to);
  emitRegOperand(emitter, {.wide = true, .bytes = {0x0f, isLeft ? 0xa5 : 0xad}}, from, to);
}

void emitImulRegReg(X86Emitter& emitter, int to, int from) {
  noteChange(emitter, to);
  emitRegOperand(emitter, {.wide = true, .bytes = {0x0f, 0xaf}}, to, from);
}

void emitImulRegMem(X86Emitter& emitter, int to, const X86Memory& from) {
  noteChange(emitter, to);
  emitMemOperand(emitter, {.wide = true, .bytes = {0x0f, 0xaf}}, to, from);
}

void emitImulImm(X86Emitter& emitter, int to, int from, int32_t value) {
  noteChange(emitter, to);
  bool isByte = value == int8_t(value);
  emitRegOperand(emitter, {.wide = true, .bytes = {isByte ? 0x6b : 0x69}}, to, from);
  isByte ? emitByte(emitter, value) : emitWord32(emitter, value);
}

void emitMovRegReg(X86Emitter& emitter, int to, int from) {
  // The move would copy the whole register, so leaving it out loses nothing, and no change is
  // noted.
  if (to == from) return;
  noteChange(emitter, to);
  emitRegOperand(emitter, {.wide = true, .bytes = {0x89}}, from, to);
}

// Chooses the shortest encoding for the value. Zero is made with xor, which changes the flags;
// `emitMovImm32` keeps them.
void emitMovImm(X86Emitter& emitter, int to, int64_t value) {
  noteChange(emitter, to);
  // Makes negative values fit the unsigned form below, so 32-bit code never reaches the forms for
  // 64 bits.
  if (!emitter.is64) value = int64_t(uint32_t(value));
  if (value == 0) {
    emitRegOperand(emitter, {.bytes = {0x31}}, to, to);
  } else if (value == int64_t(uint32_t(value))) {
    // Writing 32 bits clears the upper half of a 64-bit register, so no wide form is needed for
    // values up to 0xffffffff.
    emitRex(emitter, {.bytes = {0xb8 + (to & 7)}}, 0, -1, to);
    emitWord32(emitter, value);
  } else if (value == int32_t(value)) {
    // Extends the sign of four bytes: -1 takes 7 bytes this way instead of 10.
    emitRegOperand(emitter, {.wide = true, .bytes = {0xc7}}, 0, to);
    emitWord32(emitter, value);
  } else {
    emitRex(emitter, {.wide = true, .bytes = {0xb8 + (to & 7)}}, 0, -1, to);
    emitImm64(emitter, value);
  }
}

// Even 0 is moved, so the flags survive. The upper half of a 64-bit register becomes zero: -1
// gives 0xffffffff there.
void emitMovImm32(X86Emitter& emitter, int to, int32_t value) {
  noteChange(emitter, to);
  emitRex(emitter, {.bytes = {0xb8 + (to & 7)}}, 0, -1, to);
  emitWord32(emitter, value);
}

// Holds an absolute address of 32 bits and writes no REX byte, so `to` has to be below 8.
void emitMovSymbol(X86Emitter& emitter, int to, Id<LirSymbol> symbol) {
  noteChange(emitter, to);
  emitByte(emitter, 0xb8 + to);
  emitAbsoluteField(emitter, symbol);
}

void emitExtendReg(X86Emitter& emitter, int to, int from, int size, bool isSigned) {
  if (size == 8 || (!emitter.is64 && size == 4)) return emitMovRegReg(emitter, to, from);
  noteChange(emitter, to);
  switch (size) {
    case 1:
      // Only the signed form has to be wide: the unsigned one writes 32 bits, which already clears
      // the rest.
      return emitRegOperand(
          emitter,
          {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbe : 0xb6}, .byteRegister = from}, to,
          from);
    case 2:
      return emitRegOperand(emitter, {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbf : 0xb7}},
                            to, from);
    default:
      if (isSigned) return emitRegOperand(emitter, {.wide = true, .bytes = {0x63}}, to, from);
      // Needed even when `to` and `from` are the same, because it clears the upper half;
      // `emitMovRegReg` would leave it out.
      return emitRegOperand(emitter, {.bytes = {0x89}}, from, to);
  }
}

// `to` keeps its value when the condition fails, but counts as changed, since that is decided at
// run time.
void emitCmovcc(X86Emitter& emitter, X86Condition condition, int to, int from) {
  noteChange(emitter, to);
  emitRegOperand(emitter, {.wide = true, .bytes = {0x0f, 0x40 + int(condition)}}, to, from);
}

void emitCmovccMem(X86Emitter& emitter, X86Condition condition, int to, const X86Memory& from) {
  noteChange(emitter, to);
  emitMemOperand(emitter, {.wide = true, .bytes = {0x0f, 0x40 + int(condition)}}, to, from);
}

// Writes just the low 8 bits; the rest of the register keeps what it had.
void emitSetcc(X86Emitter& emitter, X86Condition condition, int reg) {
  noteChange(emitter, reg);
  emitRegOperand(emitter, {.bytes = {0x0f, 0x90 + int(condition)}, .byteRegister = reg}, 0, reg);
}

void emitLoad(X86Emitter& emitter, int to, const X86Memory& from, int size, bool isSigned) {
  noteChange(emitter, to);
  switch (size) {
    case 1:
      return emitMemOperand(emitter, {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbe : 0xb6}},
                            to, from);
    case 2:
      return emitMemOperand(emitter, {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbf : 0xb7}},
                            to, from);
    case 4:
      // In 32-bit code four bytes fill the register, so there is no sign to extend, and opcode
      // 0x63 is another instruction there.
      isSigned &= emitter.is64;
      return emitMemOperand(emitter, {.wide = isSigned, .bytes = {isSigned ? 0x63 : 0x8b}}, to,
                            from);
    default: return emitMemOperand(emitter, {.wide = true, .bytes = {0x8b}}, to, from);
  }
}

void emitStore(X86Emitter& emitter, int from, const X86Memory& to, int size) {
  if (size == 1) {
    emitMemOperand(emitter, {.bytes = {0x88}, .byteRegister = from}, from, to);
  } else {
    emitMemOperand(emitter, {size == 2 ? 0x66 : 0, size == 8, {0x89}}, from, to);
  }
}

void emitStoreImm(X86Emitter& emitter, const X86Memory& to, int size, int32_t value) {
  // There is no immediate of 8 bytes here: for size 8 the processor extends the sign of four.
  int trailing = std::min(size, 4);
  emitMemOperand(emitter, {size == 2 ? 0x66 : 0, size == 8, {size == 1 ? 0xc6 : 0xc7}}, 0, to,
                 trailing);
  for (int i = 0; i < trailing; i++) emitByte(emitter, value >> i * 8);
}

void emitLea(X86Emitter& emitter, int to, const X86Memory& address) {
  noteChange(emitter, to);
  emitMemOperand(emitter, {.wide = true, .bytes = {0x8d}}, to, address);
}

void emitPush(X86Emitter& emitter, int reg) {
  // A push has 64 bits in 64-bit code without the wide bit; a REX byte appears just for registers
  // from 8 on.
  emitRex(emitter, {.bytes = {0x50 + (reg & 7)}}, 0, -1, reg);
}

void emitPop(X86Emitter& emitter, int reg) {
  noteChange(emitter, reg);
  emitRex(emitter, {.bytes = {0x58 + (reg & 7)}}, 0, -1, reg);
}

void emitPushImm(X86Emitter& emitter, int32_t value) {
  bool isByte = value == int8_t(value);
  emitByte(emitter, isByte ? 0x6a : 0x68);
  isByte ? emitByte(emitter, value) : emitWord32(emitter, value);
}

void emitPushSymbol(X86Emitter& emitter, Id<LirSymbol> symbol) {
  emitByte(emitter, 0x68);
  emitAbsoluteField(emitter, symbol);
}

void emitPushMem(X86Emitter& emitter, const X86Memory& from) {
  emitMemOperand(emitter, {.bytes = {0xff}}, 6, from);
}

// If the address is based on rsp, the processor computes it after the pop has raised rsp.
void emitPopMem(X86Emitter& emitter, const X86Memory& to) {
  emitMemOperand(emitter, {.bytes = {0x8f}}, 0, to);
}

void emitSegmentLoad(X86Emitter& emitter, int to, X86Segment segment, int32_t displacement) {
  noteChange(emitter, to);
  emitSegmentOperand(emitter, segment, 0x8b, to, displacement);
}

void emitSegmentStore(X86Emitter& emitter, int from, X86Segment segment, int32_t displacement) {
  emitSegmentOperand(emitter, segment, 0x89, from, displacement);
}

void emitRepMovsb(X86Emitter& emitter) { emitBytes(emitter, {0xf3, 0xa4}); }
void emitRepStosb(X86Emitter& emitter) { emitBytes(emitter, {0xf3, 0xaa}); }

// `reg` brings the number to add and receives what was in memory before. The lock prefix makes the
// exchange atomic.
void emitLockXadd(X86Emitter& emitter, const X86Memory& to, int reg) {
  noteChange(emitter, reg);
  emitMemOperand(emitter, {0xf0, true, {0x0f, 0xc1}}, reg, to);
}

// Compares memory with rax and stores `reg` when they are equal; otherwise rax receives the value
// found. The zero flag tells which happened.
void emitLockCmpxchg(X86Emitter& emitter, const X86Memory& to, int reg) {
  noteChange(emitter, rax);
  emitMemOperand(emitter, {0xf0, true, {0x0f, 0xb1}}, reg, to);
}

void emitMfence(X86Emitter& emitter) { emitBytes(emitter, {0x0f, 0xae, 0xf0}); }
void emitPause(X86Emitter& emitter) { emitBytes(emitter, {0xf3, 0x90}); }
void emitSyscall(X86Emitter& emitter) {
  // The result comes in rax; the instruction itself overwrites rcx with the return address and r11
  // with the flags.
  for (int reg : {rax, rcx, r11}) noteChange(emitter, reg);
  emitBytes(emitter, {0x0f, 0x05});
}
void emitInt80(X86Emitter& emitter) {
  noteChange(emitter, eax);
  emitBytes(emitter, {0xcd, 0x80});
}

void emitCallRel32(X86Emitter& emitter, Id<LirSymbol> symbol) {
  emitByte(emitter, 0xe8);
  emitRelocatedField(emitter, symbol);
}

void emitCallSlot(X86Emitter& emitter, Id<LirSymbol> symbol) {
  emitMemOperand(emitter, {.bytes = {0xff}}, 2, {.symbol = symbol});
}

void emitCallReg(X86Emitter& emitter, int reg) {
  emitRegOperand(emitter, {.bytes = {0xff}}, 2, reg);
}

void emitJmpSymbol(X86Emitter& emitter, Id<LirSymbol> symbol) {
  emitByte(emitter, 0xe9);
  emitRelocatedField(emitter, symbol);
}

void emitJmpReg(X86Emitter& emitter, int reg) {
  emitRegOperand(emitter, {.bytes = {0xff}}, 4, reg);
}

void emitJmpMem(X86Emitter& emitter, const X86Memory& target) {
  emitMemOperand(emitter, {.bytes = {0xff}}, 4, target);
}

// The second form also drops the caller's arguments from the stack. Its count has 16 bits, low
// byte first: 12 gives 0xc2, 0x0c, 0x00.
void emitRet(X86Emitter& emitter, int argumentBytes) {
  if (argumentBytes == 0) return emitByte(emitter, 0xc3);
  emitBytes(emitter, {0xc2, argumentBytes, argumentBytes >> 8});
}

// For 64-bit code, where rm 5 is relative to the instruction. The returned field is filled through
// `patchRel32`, but unlike that of a jump it is not put into `jumpFixups`.
int64_t emitLeaRel32(X86Emitter& emitter, int to) {
  noteChange(emitter, to);
  emitRex(emitter, {.wide = true, .bytes = {0x8d}}, to, -1, 0);
  emitByte(emitter, (to & 7) << 3 | 5);
  int64_t field = emitter.position();
  emitWord32(emitter, 0);
  return field;
}

int64_t emitJmpRel32(X86Emitter& emitter) {
  emitByte(emitter, 0xe9);
  return emitJumpField(emitter);
}

int64_t emitJccRel32(X86Emitter& emitter, X86Condition condition) {
  emitBytes(emitter, {0x0f, 0x80 + int(condition)});
  return emitJumpField(emitter);
}

void emitTrap(X86Emitter& emitter) { emitBytes(emitter, {0x0f, 0x0b}); }

// Loading a single float clears the rest of the register. Loads of a whole register in this form
// need no alignment.
void emitSseLoad(X86Emitter& emitter, int to, const X86Memory& from, int size) {
  noteFloatChange(emitter, to);
  emitMemOperand(emitter, {floatPrefix(size), false, {0x0f, 0x10}}, to, from);
}

void emitSseStore(X86Emitter& emitter, int from, const X86Memory& to, int size) {
  emitMemOperand(emitter, {floatPrefix(size), false, {0x0f, 0x11}}, from, to);
}

void emitSseArith(X86Emitter& emitter, X86Sse operation, int to, int from, int size) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {floatPrefix(size), false, {0x0f, int(operation)}}, to, from);
}

// With a packed size the processor demands that the memory is aligned to 16 bytes.
void emitSseArithMem(X86Emitter& emitter, X86Sse operation, int to, const X86Memory& from,
                     int size) {
  noteFloatChange(emitter, to);
  emitMemOperand(emitter, {floatPrefix(size), false, {0x0f, int(operation)}}, to, from);
}

// Here 0x66 marks floats of 8 bytes and no prefix those of 4, so `floatPrefix` does not fit. Only
// the flags change.
void emitUcomis(X86Emitter& emitter, int a, int b, int size) {
  emitRegOperand(emitter, {size == 8 ? 0x66 : 0, false, {0x0f, 0x2e}}, a, b);
}

void emitUcomisMem(X86Emitter& emitter, int a, const X86Memory& b, int size) {
  emitMemOperand(emitter, {size == 8 ? 0x66 : 0, false, {0x0f, 0x2e}}, a, b);
}

// `size` is that of the float; the integer is the whole general register.
void emitCvtIntToFloat(X86Emitter& emitter, int to, int from, int size) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {floatPrefix(size), true, {0x0f, 0x2a}}, to, from);
}

void emitCvttFloatToInt(X86Emitter& emitter, int to, int from, int size) {
  noteChange(emitter, to);
  emitRegOperand(emitter, {floatPrefix(size), true, {0x0f, 0x2c}}, to, from);
}

// Copies the whole register whatever type it holds, so a move to itself can be dropped.
void emitMovaps(X86Emitter& emitter, int to, int from) {
  if (to == from) return;
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {.bytes = {0x0f, 0x28}}, to, from);
}

void emitXorps(X86Emitter& emitter, int to, int from) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {.bytes = {0x0f, 0x57}}, to, from);
}

void emitXorpsMem(X86Emitter& emitter, int to, const X86Memory& from) {
  noteFloatChange(emitter, to);
  emitMemOperand(emitter, {.bytes = {0x0f, 0x57}}, to, from);
}

void emitAndpsMem(X86Emitter& emitter, int to, const X86Memory& from) {
  noteFloatChange(emitter, to);
  emitMemOperand(emitter, {.bytes = {0x0f, 0x54}}, to, from);
}

// Keeps the low half of `to` and puts the low half of `from` above it; `emitUnpckhpd` joins the
// two high halves instead.
void emitUnpcklpd(X86Emitter& emitter, int to, int from) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x14}}, to, from);
}

void emitUnpckhpd(X86Emitter& emitter, int to, int from) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x15}}, to, from);
}

void emitInsertps(X86Emitter& emitter, int to, int from) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x3a, 0x21}}, to, from);
  // Takes item 0 of the source, puts it into item 1 of `to` and clears items 2 and 3.
  emitByte(emitter, 0x1c);
}

void emitInsertpsMem(X86Emitter& emitter, int to, const X86Memory& from) {
  noteFloatChange(emitter, to);
  emitMemOperand(emitter, {0x66, false, {0x0f, 0x3a, 0x21}}, to, from, 1);
  emitByte(emitter, 0x1c);
}

// `order` has two bits for each item of the result, lowest first, which name the source item: 0
// repeats the lowest item four times.
void emitPshufd(X86Emitter& emitter, int to, int from, int order) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x70}}, to, from);
  emitByte(emitter, order);
}

void emitPackedInteger(X86Emitter& emitter, X86Packed operation, int to, int from) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {0x66, false, {0x0f, int(operation)}}, to, from);
}

void emitPackedMultiply(X86Emitter& emitter, int to, int from) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x38, 0x40}}, to, from);
}

void emitPackedShift(X86Emitter& emitter, X86Shift shift, int to, int count) {
  noteFloatChange(emitter, to);
  // The number in the reg field chooses the shift, so the register itself is the rm operand.
  // Counts are not cut as for general registers: a logical shift by 32 or more gives zero.
  int digit = shift == X86Shift::Left ? 6 : shift == X86Shift::LogicalRight ? 2 : 4;
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x72}}, digit, to);
  emitByte(emitter, count);
}

// Fills the upper half of the register and keeps the lower one.
void emitMovhpdLoad(X86Emitter& emitter, int to, const X86Memory& from) {
  noteFloatChange(emitter, to);
  emitMemOperand(emitter, {0x66, false, {0x0f, 0x16}}, to, from);
}

void emitMovGprToXmm(X86Emitter& emitter, int xmm, int reg, int size) {
  noteFloatChange(emitter, xmm);
  emitRegOperand(emitter, {0x66, size == 8, {0x0f, 0x6e}}, xmm, reg);
}

// The float register stands in the reg field in both directions and the opcode tells the
// direction, so here the source comes first.
void emitMovXmmToGpr(X86Emitter& emitter, int reg, int xmm, int size) {
  noteChange(emitter, reg);
  emitRegOperand(emitter, {0x66, size == 8, {0x0f, 0x7e}}, xmm, reg);
}

void emitRound(X86Emitter& emitter, int to, int from, int size, int mode) {
  noteFloatChange(emitter, to);
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x3a, size == 4 ? 0x0a : 0x0b}}, to, from);
  emitByte(emitter, mode);
}

void emitX87(X86Emitter& emitter, X87 operation, const X86Memory& memory) {
  // The enumeration packs two things: the opcode byte in the upper bits and, in the low three, the
  // number for the reg field.
  emitMemOperand(emitter, {.bytes = {int(operation) >> 8}}, int(operation) & 7, memory);
}

// Moves 16 bytes and, unlike the memory operands of packed arithmetic, needs no alignment.
void emitMovupsLoad(X86Emitter& emitter, int to, const X86Memory& from) {
  noteFloatChange(emitter, to);
  emitMemOperand(emitter, {.bytes = {0x0f, 0x10}}, to, from);
}

void emitMovupsStore(X86Emitter& emitter, int from, const X86Memory& to) {
  emitMemOperand(emitter, {.bytes = {0x0f, 0x11}}, from, to);
}

}  // namespace rung
