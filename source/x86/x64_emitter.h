#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "x86/branch_relaxation.h"

namespace rung {

/// Numbers of the integer registers; those of xmm0 to xmm15 are the same.
enum X64Register : int {
  rax,
  rcx,
  rdx,
  rbx,
  rsp,
  rbp,
  rsi,
  rdi,
  r8,
  r9,
  r10,
  r11,
  r12,
  r13,
  r14,
  r15,
};

/// The last digit of an opcode for a condition. The lowest bit turns one into its opposite.
enum class X64Condition : uint8_t {
  Overflow = 0,
  Below = 2,
  AboveOrEqual = 3,
  Equal = 4,
  NotEqual = 5,
  BelowOrEqual = 6,
  Above = 7,
  Sign = 8,
  Parity = 10,
  NoParity = 11,
  Less = 12,
  GreaterOrEqual = 13,
  LessOrEqual = 14,
  Greater = 15,
};

constexpr X64Condition opposite(X64Condition condition) {
  return X64Condition(uint8_t(condition) ^ 1);
}

/// Operations with two operands: the digit of their opcodes.
enum class X64Alu : uint8_t { Add = 0, Or = 1, And = 4, Subtract = 5, Xor = 6, Compare = 7 };
enum class X64Shift : uint8_t { Left = 4, LogicalRight = 5, ArithmeticRight = 7 };
enum class X64Group3 : uint8_t {
  Not = 2,
  Negate = 3,
  Multiply = 4,
  SignedMultiply = 5,
  Divide = 6,
  SignedDivide = 7
};
enum class X64Sse : uint8_t {
  SquareRoot = 0x51,
  Add = 0x58,
  Multiply = 0x59,
  Convert = 0x5a,
  Subtract = 0x5c,
  Divide = 0x5e
};

/// base + index * 2^scale + displacement, or the address of a symbol + displacement.
struct X64Memory {
  int base = -1;
  int32_t displacement = 0;
  int index = -1;
  int scale = 0;
  Id<LirSymbol> symbol{};
};

/// Which register the system uses for the data of a thread: its prefix.
enum class X64Segment : uint8_t { Fs = 0x64, Gs = 0x65 };

/// Appends instructions to the code section of an object module. Sizes count bytes; `wide` chooses
/// the operation on 64 bits, else on 32.
struct X64Emitter {
  ObjectModule& object;
  std::vector<int64_t> jumpFixups{};  // fields of jumps that may become shorter
  std::vector<AlignmentPoint> alignmentPoints{};

  int64_t position() const { return int64_t(object.code.size()); }
};

// --- Bytes ---

inline void emitByte(X64Emitter& emitter, int64_t value) {
  emitter.object.code.push_back(uint8_t(value));
}
void emitBytes(X64Emitter& emitter, std::initializer_list<int> bytes);
void emitWord32(X64Emitter& emitter, int64_t value);
void emitImm64(X64Emitter& emitter, int64_t value);
/// Lets the 32-bit field of a jump or call at `position` lead to `target`.
void patchRel32(X64Emitter& emitter, int64_t position, int64_t target);

// --- Integers ---

void emitAluRegReg(X64Emitter& emitter, X64Alu operation, int to, int from, bool wide);
void emitAluImm(X64Emitter& emitter, X64Alu operation, int to, int32_t value, bool wide);
void emitAluRegMem(X64Emitter& emitter, X64Alu operation, int to, const X64Memory& from, bool wide);
void emitAluMemImm(X64Emitter& emitter, X64Alu operation, const X64Memory& to, int32_t value,
                   int size);
void emitCompareByte(X64Emitter& emitter, int a, int b);
void emitCompareByteImm(X64Emitter& emitter, int reg, int8_t value);
void emitTestRegReg(X64Emitter& emitter, int a, int b, bool wide);
void emitTestByteReg(X64Emitter& emitter, int reg);
void emitTestMemReg(X64Emitter& emitter, const X64Memory& a, int b);
void emitTestImm(X64Emitter& emitter, int reg, int32_t value, bool wide);
void emitGroup3(X64Emitter& emitter, X64Group3 operation, int reg, bool wide);
/// Fills rdx with the sign of rax.
void emitCqo(X64Emitter& emitter);
void emitShiftImm(X64Emitter& emitter, X64Shift operation, int reg, int count, bool wide = true);
/// By the low bits of rcx.
void emitShiftCl(X64Emitter& emitter, X64Shift operation, int reg, bool wide);
void emitImulRegReg(X64Emitter& emitter, int to, int from);
void emitImulRegMem(X64Emitter& emitter, int to, const X64Memory& from);
void emitImulImm(X64Emitter& emitter, int to, int from, int32_t value);
void emitMovRegReg(X64Emitter& emitter, int to, int from);
void emitMovImm(X64Emitter& emitter, int to, int64_t value);
/// Extends the low `size` bytes of `from`.
void emitExtendReg(X64Emitter& emitter, int to, int from, int size, bool isSigned);
void emitCmovcc(X64Emitter& emitter, X64Condition condition, int to, int from);
void emitCmovccMem(X64Emitter& emitter, X64Condition condition, int to, const X64Memory& from);
void emitSetcc(X64Emitter& emitter, X64Condition condition, int reg);

void emitLoad(X64Emitter& emitter, int to, const X64Memory& from, int size, bool isSigned = false);
void emitStore(X64Emitter& emitter, int from, const X64Memory& to, int size);
void emitStoreImm(X64Emitter& emitter, const X64Memory& to, int size, int32_t value);
void emitLea(X64Emitter& emitter, int to, const X64Memory& address);
void emitPush(X64Emitter& emitter, int reg);
void emitPop(X64Emitter& emitter, int reg);
void emitPushImm(X64Emitter& emitter, int8_t value);
/// A word of the thread, at a displacement from the start of its segment.
void emitSegmentLoad(X64Emitter& emitter, int to, X64Segment segment, int32_t displacement);
void emitSegmentStore(X64Emitter& emitter, int from, X64Segment segment, int32_t displacement);
/// Copies or fills rcx bytes at rdi, from rsi or with al.
void emitRepMovsb(X64Emitter& emitter);
void emitRepStosb(X64Emitter& emitter);

// --- Threads and the system ---

/// These two leave the value before in a register: `reg`, or rax, which also holds the value that
/// memory has to have for the exchange.
void emitLockXadd(X64Emitter& emitter, const X64Memory& to, int reg);
void emitLockCmpxchg(X64Emitter& emitter, const X64Memory& to, int reg);
void emitMfence(X64Emitter& emitter);
void emitPause(X64Emitter& emitter);
/// Changes rcx and r11.
void emitSyscall(X64Emitter& emitter);

// --- Calls and jumps ---

void emitCallRel32(X64Emitter& emitter, Id<LirSymbol> symbol);
/// Through the address that stands at the symbol.
void emitCallMemRip(X64Emitter& emitter, Id<LirSymbol> symbol);
void emitCallReg(X64Emitter& emitter, int reg);
void emitJmpSymbol(X64Emitter& emitter, Id<LirSymbol> symbol);
void emitJmpReg(X64Emitter& emitter, int reg);
void emitRet(X64Emitter& emitter);
/// The address of a place in this code. Returns its field, for `patchRel32`.
int64_t emitLeaRel32(X64Emitter& emitter, int to);
/// These two return the place of their field, for `patchRel32`. They may become shorter.
int64_t emitJmpRel32(X64Emitter& emitter);
int64_t emitJccRel32(X64Emitter& emitter, X64Condition condition);
void emitUd2(X64Emitter& emitter);

// --- Floats, of 4 or 8 bytes ---

void emitSseLoad(X64Emitter& emitter, int to, const X64Memory& from, int size);
void emitSseStore(X64Emitter& emitter, int from, const X64Memory& to, int size);
void emitSseArith(X64Emitter& emitter, X64Sse operation, int to, int from, int size);
void emitSseArithMem(X64Emitter& emitter, X64Sse operation, int to, const X64Memory& from,
                     int size);
void emitUcomis(X64Emitter& emitter, int a, int b, int size);
void emitCvtIntToFloat(X64Emitter& emitter, int to, int from, int size);
void emitCvttFloatToInt(X64Emitter& emitter, int to, int from, int size);
void emitMovaps(X64Emitter& emitter, int to, int from);
void emitXorps(X64Emitter& emitter, int to, int from);
/// Sets every bit when both are the same register.
void emitPcmpeqd(X64Emitter& emitter, int to, int from);
/// Shifts each piece of `size` bytes to the left.
void emitShiftXmm(X64Emitter& emitter, int xmm, int count, int size);
void emitMovGprToXmm(X64Emitter& emitter, int xmm, int reg, int size);
void emitMovXmmToGpr(X64Emitter& emitter, int reg, int xmm, int size);
/// Rounds downwards (9), upwards (10) or towards zero (11).
void emitRound(X64Emitter& emitter, int to, int from, int size, int mode);
/// All 16 bytes of a register.
void emitMovupsLoad(X64Emitter& emitter, int to, const X64Memory& from);
void emitMovupsStore(X64Emitter& emitter, int from, const X64Memory& to);

}  // namespace rung
