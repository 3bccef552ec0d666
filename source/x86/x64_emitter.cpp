/*
 * Writes x86-64 instructions as bytes to the end of the object's code. Most functions only choose
 * an opcode and pass it to emitRegOperand or emitMemOperand, which call emitRex for what stands in
 * front and then add the operand bytes; constants follow last. A register is a number from 0 to
 * 15, whose low three bits go into the operand and whose fourth goes into the REX byte. Distances
 * that are not yet known are written as zero: those to symbols become relocations, those within
 * the code are returned as positions for patchRel32.
 */
#include "x86/x64_emitter.h"

#include <algorithm>

namespace rung {
namespace {

/// What stands before the operands of an instruction.
struct Opcode {
  int prefix = 0;  // 0: none
  // Sets the bit for 64-bit operands; without it an instruction works on 32 bits, or on what its
  // prefix or opcode says.
  bool wide = false;
  std::initializer_list<int> bytes;
  int byteRegister = -1;  // the register whose low 8 bits are meant; -1: none
};

void emitRex(X64Emitter& emitter, const Opcode& opcode, int reg, int index, int rm) {
  if (opcode.prefix != 0) emitByte(emitter, opcode.prefix);
  // The order is fixed: prefix, this byte, opcode. A wide instruction with reg 9 and rm 0 gives
  // 0x40 + 8 + 4 = 0x4c. An index of -1 sets no bit.
  int rex = 0x40 | opcode.wide << 3 | (reg >= 8) << 2 | (index >= 8) << 1 | (rm >= 8);
  // Without this byte, 4 to 7 mean the second bytes of the first four registers.
  if (rex != 0x40 || opcode.byteRegister >= 4) emitByte(emitter, rex);
  emitBytes(emitter, opcode.bytes);
}

void emitRegOperand(X64Emitter& emitter, const Opcode& opcode, int reg, int rm) {
  emitRex(emitter, opcode, reg, -1, rm);
  // The two top bits say that rm is a register and not memory: reg 1 and rm 10 give 0xc0 + 8 + 2 =
  // 0xca, with the fourth bit of 10 already in the REX byte.
  emitByte(emitter, 0xc0 | (reg & 7) << 3 | (rm & 7));
}

/// `trailing` counts the bytes of the instruction behind the displacement.
void emitMemOperand(X64Emitter& emitter, const Opcode& opcode, int reg, const X64Memory& memory,
                    int trailing = 0) {
  int regBits = (reg & 7) << 3;
  // An address relative to the next instruction. Base and index are ignored in this form.
  if (memory.symbol) {
    emitRex(emitter, opcode, reg, -1, 0);
    emitByte(emitter, regBits | 5);
    // The processor counts from the end of the instruction, so bytes behind the field are taken
    // off: displacement 8 with a 4-byte constant behind it gives the addend 4.
    addRelocation(emitter.object, {.offset = emitter.position(),
                                   .target = memory.symbol,
                                   .addend = memory.displacement - trailing});
    return emitWord32(emitter, 0);
  }
  emitRex(emitter, opcode, reg, memory.index, memory.base);
  int base = memory.base & 7;
  bool isByte = memory.displacement == int8_t(memory.displacement);
  // Without a displacement the low bits 5 would mean another form of address, so rbp and r13 get a
  // byte of zero instead. Otherwise -128 to 127 take one byte and 200 takes four.
  int mode = memory.displacement == 0 && base != 5 ? 0 : isByte ? 0x40 : 0x80;
  if (memory.index >= 0) {
    emitByte(emitter, mode | regBits | 4);
    // scale is an exponent: 3 multiplies the index by 8. rsp cannot be an index, because its
    // number means that there is none.
    emitByte(emitter, memory.scale << 6 | (memory.index & 7) << 3 | base);
  } else {
    emitByte(emitter, mode | regBits | base);
    // The low bits 4, of rsp and r12, announce a second byte, so one is needed even without an
    // index.
    if (base == 4) emitByte(emitter, 0x24);
  }
  if (mode == 0x40) emitByte(emitter, memory.displacement);
  if (mode == 0x80) emitWord32(emitter, memory.displacement);
}

/// A word at a fixed place in a segment.
void emitSegmentOperand(X64Emitter& emitter, X64Segment segment, int opcode, int reg,
                        int32_t displacement) {
  emitRex(emitter, {int(segment), true, {opcode}}, reg, -1, 0);
  // These bytes mean neither base nor index, only a 32-bit displacement. The shorter form would be
  // relative to the next instruction.
  emitBytes(emitter, {(reg & 7) << 3 | 4, 0x25});
  emitWord32(emitter, displacement);
}

int floatPrefix(int size) { return size == 4 ? 0xf3 : 0xf2; }

void emitRelocatedField(X64Emitter& emitter, Id<LirSymbol> symbol) {
  addRelocation(emitter.object, {.offset = emitter.position(), .target = symbol});
  emitWord32(emitter, 0);
}

// Each jump field is also noted in jumpFixups, so a jump within the code should be emitted through
// here.
int64_t emitJumpField(X64Emitter& emitter) {
  int64_t field = emitter.position();
  emitter.jumpFixups.push_back(field);
  emitWord32(emitter, 0);
  return field;
}

}  // namespace

void emitBytes(X64Emitter& emitter, std::initializer_list<int> bytes) {
  for (int byte : bytes) emitByte(emitter, byte);
}

// Keeps the low 32 bits; callers make sure that the value fits.
void emitWord32(X64Emitter& emitter, int64_t value) {
  appendRecord(emitter.object.code, uint32_t(value));
}

void emitImm64(X64Emitter& emitter, int64_t value) { appendRecord(emitter.object.code, value); }

void patchRel32(X64Emitter& emitter, int64_t position, int64_t target) {
  // Distances count from the end of the 4-byte field, which must therefore end its instruction: a
  // field at 10 and a target at 30 give 16. Backward distances wrap to the two's complement.
  patchU32(emitter.object.code, position, uint32_t(target - (position + 4)));
}

void emitAluRegReg(X64Emitter& emitter, X64Alu operation, int to, int from, bool wide) {
  // This form writes to the rm operand, which is why `from` stands in the place of reg.
  emitRegOperand(emitter, {.wide = wide, .bytes = {int(operation) * 8 + 1}}, from, to);
}

void emitAluImm(X64Emitter& emitter, X64Alu operation, int to, int32_t value, bool wide) {
  // A byte is extended with its sign, so -128 to 127 take the short form and 128 needs four bytes.
  bool isByte = value == int8_t(value);
  emitRegOperand(emitter, {.wide = wide, .bytes = {isByte ? 0x83 : 0x81}}, int(operation), to);
  isByte ? emitByte(emitter, value) : emitWord32(emitter, value);
}

void emitAluRegMem(X64Emitter& emitter, X64Alu operation, int to, const X64Memory& from,
                   bool wide) {
  // The opcode is two higher than between registers because here reg is the target and memory the
  // source.
  emitMemOperand(emitter, {.wide = wide, .bytes = {int(operation) * 8 + 3}}, to, from);
}

void emitAluMemImm(X64Emitter& emitter, X64Alu operation, const X64Memory& to, int32_t value,
                   int size) {
  bool isByte = value == int8_t(value);
  int prefix = size == 2 ? 0x66 : 0;
  int opcode = size == 1 ? 0x80 : isByte ? 0x83 : 0x81;
  // Must be the exact number of constant bytes written below, since a symbol's addend is corrected
  // by it. A two-byte operation with the value 1000 has two.
  int trailing = size == 1 || isByte ? 1 : size == 2 ? 2 : 4;
  emitMemOperand(emitter, {prefix, size == 8, {opcode}}, int(operation), to, trailing);
  for (int i = 0; i < trailing; i++) emitByte(emitter, value >> i * 8);
}

void emitCompareByte(X64Emitter& emitter, int a, int b) {
  // Either register may be one that needs the REX byte, so the larger number decides for both.
  emitRegOperand(emitter, {.bytes = {0x38}, .byteRegister = std::max(a, b)}, b, a);
}

void emitCompareByteImm(X64Emitter& emitter, int reg, int8_t value) {
  emitRegOperand(emitter, {.bytes = {0x80}, .byteRegister = reg}, int(X64Alu::Compare), reg);
  emitByte(emitter, value);
}

void emitTestRegReg(X64Emitter& emitter, int a, int b, bool wide) {
  emitRegOperand(emitter, {.wide = wide, .bytes = {0x85}}, b, a);
}

void emitTestByteReg(X64Emitter& emitter, int reg) {
  emitRegOperand(emitter, {.bytes = {0x84}, .byteRegister = reg}, reg, reg);
}

void emitTestMemReg(X64Emitter& emitter, const X64Memory& a, int b) {
  emitMemOperand(emitter, {.wide = true, .bytes = {0x85}}, b, a);
}

void emitTestImm(X64Emitter& emitter, int reg, int32_t value, bool wide) {
  // Bits above the low eight are zero in such a value, so testing one byte gives the same zero
  // flag. The sign flag then comes from bit 7, so callers can't use it as that of the full value.
  bool isByte = value >= 0 && value < 256;
  emitRegOperand(
      emitter,
      {.wide = wide && !isByte, .bytes = {isByte ? 0xf6 : 0xf7}, .byteRegister = isByte ? reg : -1},
      0, reg);
  isByte ? emitByte(emitter, value) : emitWord32(emitter, value);
}

void emitGroup3(X64Emitter& emitter, X64Group3 operation, int reg, bool wide) {
  emitRegOperand(emitter, {.wide = wide, .bytes = {0xf7}}, int(operation), reg);
}

// Spreads the sign of rax over rdx, as a signed 64-bit divide expects.
void emitCqo(X64Emitter& emitter) { emitBytes(emitter, {0x48, 0x99}); }

void emitShiftImm(X64Emitter& emitter, X64Shift operation, int reg, int count, bool wide) {
  emitRegOperand(emitter, {.wide = wide, .bytes = {0xc1}}, int(operation), reg);
  emitByte(emitter, count);
}

// The processor takes the number of bits from cl, so callers have to put it there first.
void emitShiftCl(X64Emitter& emitter, X64Shift operation, int reg, bool wide) {
  emitRegOperand(emitter, {.wide = wide, .bytes = {0xd3}}, int(operation), reg);
}

void emitImulRegReg(X64Emitter& emitter, int to, int from) {
  emitRegOperand(emitter, {.wide = true, .bytes = {0x0f, 0xaf}}, to, from);
}

void emitImulRegMem(X64Emitter& emitter, int to, const X64Memory& from) {
  emitMemOperand(emitter, {.wide = true, .bytes = {0x0f, 0xaf}}, to, from);
}

void emitImulImm(X64Emitter& emitter, int to, int from, int32_t value) {
  bool isByte = value == int8_t(value);
  emitRegOperand(emitter, {.wide = true, .bytes = {isByte ? 0x6b : 0x69}}, to, from);
  isByte ? emitByte(emitter, value) : emitWord32(emitter, value);
}

void emitMovRegReg(X64Emitter& emitter, int to, int from) {
  // A move to itself is left out. Do not use this to clear the upper half of a register;
  // emitExtendReg with size 4 does that.
  if (to != from) emitRegOperand(emitter, {.wide = true, .bytes = {0x89}}, from, to);
}

// Picks the shortest form that holds the value: 5 takes a 32-bit move that clears the upper half,
// -1 a sign-extended one, and larger values the full eight bytes.
void emitMovImm(X64Emitter& emitter, int to, int64_t value) {
  if (value == 0) {
    // Clearing this way changes the flags, so a zero must not be loaded between a comparison and
    // its user.
    emitRegOperand(emitter, {.bytes = {0x31}}, to, to);
  } else if (value == int64_t(uint32_t(value))) {
    emitRex(emitter, {.bytes = {0xb8 + (to & 7)}}, 0, -1, to);
    emitWord32(emitter, value);
  } else if (value == int32_t(value)) {
    emitRegOperand(emitter, {.wide = true, .bytes = {0xc7}}, 0, to);
    emitWord32(emitter, value);
  } else {
    emitRex(emitter, {.wide = true, .bytes = {0xb8 + (to & 7)}}, 0, -1, to);
    emitImm64(emitter, value);
  }
}

void emitExtendReg(X64Emitter& emitter, int to, int from, int size, bool isSigned) {
  switch (size) {
    case 1:
      // Without a sign the 32-bit form is enough, because writing 32 bits clears the upper half.
      return emitRegOperand(
          emitter,
          {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbe : 0xb6}, .byteRegister = from}, to,
          from);
    case 2:
      return emitRegOperand(emitter, {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbf : 0xb7}},
                            to, from);
    case 4:
      if (isSigned) return emitRegOperand(emitter, {.wide = true, .bytes = {0x63}}, to, from);
      // Emitted even when both registers are the same, since it clears the upper 32 bits.
      return emitRegOperand(emitter, {.bytes = {0x89}}, from, to);
    default: return emitMovRegReg(emitter, to, from);
  }
}

void emitCmovcc(X64Emitter& emitter, X64Condition condition, int to, int from) {
  emitRegOperand(emitter, {.wide = true, .bytes = {0x0f, 0x40 + int(condition)}}, to, from);
}

void emitCmovccMem(X64Emitter& emitter, X64Condition condition, int to, const X64Memory& from) {
  emitMemOperand(emitter, {.wide = true, .bytes = {0x0f, 0x40 + int(condition)}}, to, from);
}

void emitSetcc(X64Emitter& emitter, X64Condition condition, int reg) {
  // Writes only the low 8 bits; the rest of the register keeps its old value.
  emitRegOperand(emitter, {.bytes = {0x0f, 0x90 + int(condition)}, .byteRegister = reg}, 0, reg);
}

void emitLoad(X64Emitter& emitter, int to, const X64Memory& from, int size, bool isSigned) {
  switch (size) {
    case 1:
      return emitMemOperand(emitter, {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbe : 0xb6}},
                            to, from);
    case 2:
      return emitMemOperand(emitter, {.wide = isSigned, .bytes = {0x0f, isSigned ? 0xbf : 0xb7}},
                            to, from);
    case 4:
      // The unsigned load of 32 bits clears the upper half by itself.
      return emitMemOperand(emitter, {.wide = isSigned, .bytes = {isSigned ? 0x63 : 0x8b}}, to,
                            from);
    default: return emitMemOperand(emitter, {.wide = true, .bytes = {0x8b}}, to, from);
  }
}

void emitStore(X64Emitter& emitter, int from, const X64Memory& to, int size) {
  if (size == 1) {
    // The stored register is the one whose low byte is meant, so its number decides about the REX
    // byte.
    emitMemOperand(emitter, {.bytes = {0x88}, .byteRegister = from}, from, to);
  } else {
    emitMemOperand(emitter, {size == 2 ? 0x66 : 0, size == 8, {0x89}}, from, to);
  }
}

void emitStoreImm(X64Emitter& emitter, const X64Memory& to, int size, int32_t value) {
  // There is no 8-byte constant here: four bytes are written and the processor extends their sign,
  // so -1 with size 8 fills the whole word.
  int trailing = std::min(size, 4);
  emitMemOperand(emitter, {size == 2 ? 0x66 : 0, size == 8, {size == 1 ? 0xc6 : 0xc7}}, 0, to,
                 trailing);
  for (int i = 0; i < trailing; i++) emitByte(emitter, value >> i * 8);
}

void emitLea(X64Emitter& emitter, int to, const X64Memory& address) {
  // Computes the address without reading memory and leaves the flags alone.
  emitMemOperand(emitter, {.wide = true, .bytes = {0x8d}}, to, address);
}

void emitPush(X64Emitter& emitter, int reg) {
  // Pushes are 64 bits wide by default, so the REX byte appears only from r8 on.
  emitRex(emitter, {.bytes = {0x50 + (reg & 7)}}, 0, -1, reg);
}

void emitPop(X64Emitter& emitter, int reg) {
  emitRex(emitter, {.bytes = {0x58 + (reg & 7)}}, 0, -1, reg);
}

void emitPushImm(X64Emitter& emitter, int8_t value) { emitBytes(emitter, {0x6a, value}); }

void emitSegmentLoad(X64Emitter& emitter, int to, X64Segment segment, int32_t displacement) {
  emitSegmentOperand(emitter, segment, 0x8b, to, displacement);
}

void emitSegmentStore(X64Emitter& emitter, int from, X64Segment segment, int32_t displacement) {
  emitSegmentOperand(emitter, segment, 0x89, from, displacement);
}

// Copies rcx bytes from rsi to rdi and changes all three registers; emitRepStosb writes al to rdi
// in the same way.
void emitRepMovsb(X64Emitter& emitter) { emitBytes(emitter, {0xf3, 0xa4}); }
void emitRepStosb(X64Emitter& emitter) { emitBytes(emitter, {0xf3, 0xaa}); }

// Afterwards `reg` holds the value that memory had before the addition.
void emitLockXadd(X64Emitter& emitter, const X64Memory& to, int reg) {
  emitMemOperand(emitter, {0xf0, true, {0x0f, 0xc1}}, reg, to);
}

// Compares memory with rax and stores `reg` if they are equal; otherwise rax receives what was
// found.
void emitLockCmpxchg(X64Emitter& emitter, const X64Memory& to, int reg) {
  emitMemOperand(emitter, {0xf0, true, {0x0f, 0xb1}}, reg, to);
}

void emitMfence(X64Emitter& emitter) { emitBytes(emitter, {0x0f, 0xae, 0xf0}); }
void emitPause(X64Emitter& emitter) { emitBytes(emitter, {0xf3, 0x90}); }
// The processor itself overwrites rcx and r11 here.
void emitSyscall(X64Emitter& emitter) { emitBytes(emitter, {0x0f, 0x05}); }

void emitCallRel32(X64Emitter& emitter, Id<LirSymbol> symbol) {
  emitByte(emitter, 0xe8);
  emitRelocatedField(emitter, symbol);
}

void emitCallMemRip(X64Emitter& emitter, Id<LirSymbol> symbol) {
  // The symbol names a place that holds the address of the function, not the function.
  emitMemOperand(emitter, {.bytes = {0xff}}, 2, {.symbol = symbol});
}

void emitCallReg(X64Emitter& emitter, int reg) {
  emitRegOperand(emitter, {.bytes = {0xff}}, 2, reg);
}

void emitJmpSymbol(X64Emitter& emitter, Id<LirSymbol> symbol) {
  emitByte(emitter, 0xe9);
  emitRelocatedField(emitter, symbol);
}

void emitJmpReg(X64Emitter& emitter, int reg) {
  emitRegOperand(emitter, {.bytes = {0xff}}, 4, reg);
}

void emitRet(X64Emitter& emitter) { emitByte(emitter, 0xc3); }

// The returned field is not in jumpFixups, unlike those of jumps. The caller has to fill it with
// patchRel32.
int64_t emitLeaRel32(X64Emitter& emitter, int to) {
  emitRex(emitter, {.wide = true, .bytes = {0x8d}}, to, -1, 0);
  emitByte(emitter, (to & 7) << 3 | 5);
  int64_t field = emitter.position();
  emitWord32(emitter, 0);
  return field;
}

int64_t emitJmpRel32(X64Emitter& emitter) {
  emitByte(emitter, 0xe9);
  return emitJumpField(emitter);
}

int64_t emitJccRel32(X64Emitter& emitter, X64Condition condition) {
  // Always the long form, because the distance is not known yet.
  emitBytes(emitter, {0x0f, 0x80 + int(condition)});
  return emitJumpField(emitter);
}

void emitUd2(X64Emitter& emitter) { emitBytes(emitter, {0x0f, 0x0b}); }

void emitSseLoad(X64Emitter& emitter, int to, const X64Memory& from, int size) {
  // A load from memory clears the rest of the xmm register.
  emitMemOperand(emitter, {floatPrefix(size), false, {0x0f, 0x10}}, to, from);
}

void emitSseStore(X64Emitter& emitter, int from, const X64Memory& to, int size) {
  emitMemOperand(emitter, {floatPrefix(size), false, {0x0f, 0x11}}, from, to);
}

void emitSseArith(X64Emitter& emitter, X64Sse operation, int to, int from, int size) {
  emitRegOperand(emitter, {floatPrefix(size), false, {0x0f, int(operation)}}, to, from);
}

void emitSseArithMem(X64Emitter& emitter, X64Sse operation, int to, const X64Memory& from,
                     int size) {
  emitMemOperand(emitter, {floatPrefix(size), false, {0x0f, int(operation)}}, to, from);
}

void emitUcomis(X64Emitter& emitter, int a, int b, int size) {
  // The prefixes differ from those of floatPrefix: none for 4 bytes, 0x66 for 8. If either value
  // is not a number, the zero, parity and carry flags are all set.
  emitRegOperand(emitter, {size == 8 ? 0x66 : 0, false, {0x0f, 0x2e}}, a, b);
}

void emitCvtIntToFloat(X64Emitter& emitter, int to, int from, int size) {
  // The integer is read with 64 bits whatever the size of the float, so a narrower one must be
  // extended before.
  emitRegOperand(emitter, {floatPrefix(size), true, {0x0f, 0x2a}}, to, from);
}

void emitCvttFloatToInt(X64Emitter& emitter, int to, int from, int size) {
  // Cuts toward zero. A value out of range, or one that is not a number, gives the lowest 64-bit
  // integer.
  emitRegOperand(emitter, {floatPrefix(size), true, {0x0f, 0x2c}}, to, from);
}

void emitMovaps(X64Emitter& emitter, int to, int from) {
  if (to != from) emitRegOperand(emitter, {.bytes = {0x0f, 0x28}}, to, from);
}

void emitXorps(X64Emitter& emitter, int to, int from) {
  emitRegOperand(emitter, {.bytes = {0x0f, 0x57}}, to, from);
}

void emitPcmpeqd(X64Emitter& emitter, int to, int from) {
  // With the same register twice all bits become 1, whatever it held before.
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x76}}, to, from);
}

void emitShiftXmm(X64Emitter& emitter, int xmm, int count, int size) {
  // The 6 selects a shift to the left. Applied to all ones with size 4 and count 31, it leaves
  // only the sign bit of each float.
  emitRegOperand(emitter, {0x66, false, {0x0f, size == 4 ? 0x72 : 0x73}}, 6, xmm);
  emitByte(emitter, count);
}

void emitMovGprToXmm(X64Emitter& emitter, int xmm, int reg, int size) {
  emitRegOperand(emitter, {0x66, size == 8, {0x0f, 0x6e}}, xmm, reg);
}

void emitMovXmmToGpr(X64Emitter& emitter, int reg, int xmm, int size) {
  // The xmm register stays in the place of reg in both directions; the opcode alone tells which
  // way the value goes.
  emitRegOperand(emitter, {0x66, size == 8, {0x0f, 0x7e}}, xmm, reg);
}

void emitRound(X64Emitter& emitter, int to, int from, int size, int mode) {
  // Needs a processor with SSE4.1. The byte behind it chooses the direction of rounding.
  emitRegOperand(emitter, {0x66, false, {0x0f, 0x3a, size == 4 ? 0x0a : 0x0b}}, to, from);
  emitByte(emitter, mode);
}

void emitMovupsLoad(X64Emitter& emitter, int to, const X64Memory& from) {
  // Moves all 16 bytes and asks for no alignment of the address.
  emitMemOperand(emitter, {.bytes = {0x0f, 0x10}}, to, from);
}

void emitMovupsStore(X64Emitter& emitter, int from, const X64Memory& to) {
  emitMemOperand(emitter, {.bytes = {0x0f, 0x11}}, from, to);
}

}  // namespace rung
