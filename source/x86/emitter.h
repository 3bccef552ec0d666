#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "lir/low_ir_module.h"
#include "x86/branch_relaxation.h"

namespace rung {

// Instructions of x86-64 and of its predecessor with 32 bits, which encodes them the same way: it
// lacks the upper registers, operations on 64 bits and addresses relative to the code.
//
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

enum X86Register : int { eax, ecx, edx, ebx, esp, ebp, esi, edi };

/// The last digit of an opcode for a condition. The lowest bit turns one into its opposite.
enum class X86Condition : uint8_t {
  Overflow = 0,
  NoOverflow = 1,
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

constexpr X86Condition opposite(X86Condition condition) {
  return X86Condition(uint8_t(condition) ^ 1);
}

/// The condition that holds after a compare of integers.
X86Condition conditionOf(LirCompareCode code);

/// Operations with two operands: the digit of their opcodes.
enum class X86Alu : uint8_t {
  Add = 0,
  Or = 1,
  AddWithCarry = 2,
  SubtractWithBorrow = 3,
  And = 4,
  Subtract = 5,
  Xor = 6,
  Compare = 7
};
enum class X86Shift : uint8_t {
  RotateLeft = 0,
  RotateRight = 1,
  Left = 4,
  LogicalRight = 5,
  ArithmeticRight = 7
};
enum class X86Group3 : uint8_t {
  Not = 2,
  Negate = 3,
  Multiply = 4,
  SignedMultiply = 5,
  Divide = 6,
  SignedDivide = 7
};
enum class X86Sse : uint8_t {
  SquareRoot = 0x51,
  Add = 0x58,
  Multiply = 0x59,
  Convert = 0x5a,
  Subtract = 0x5c,
  Minimum = 0x5d,  // these two give the second operand when neither is smaller or larger
  Divide = 0x5e,
  Maximum = 0x5f,
};

/// On each of the integers of 32 bits in a register.
enum class X86Packed : uint8_t {
  And = 0xdb,
  Or = 0xeb,
  Xor = 0xef,
  Subtract = 0xfa,
  Add = 0xfe,
};

/// Operations of the old unit for floats: opcode and digit.
enum class X87 : uint16_t {
  Load32 = 0xd900,
  Load64 = 0xdd00,
  LoadInt64 = 0xdf05,
  StorePop32 = 0xd903,
  StorePop64 = 0xdd03,
  TruncatePopInt64 = 0xdd01,
  Add32 = 0xd800,
};

/// base + index * 2^scale + displacement, or the address of a symbol + displacement; with 32 bits
/// the sum of them all.
struct X86Memory {
  int base = -1;
  int32_t displacement = 0;
  int index = -1;
  int scale = 0;
  Id<LirSymbol> symbol{};
};

/// Which register the system uses for the data of a thread: its prefix.
enum class X86Segment : uint8_t { Fs = 0x64, Gs = 0x65 };

/// A register that the last instruction computed, so that the flags tell its sign and whether it is
/// 0.
struct FlaggedRegister {
  int reg = -1;
  bool wide = false;
  int64_t end = -1;  // of the instruction
};

/// Appends instructions to the code section of an object module. Sizes count bytes; `wide` chooses
/// the operation on 64 bits, else on 32.
struct X86Emitter {
  ObjectModule& object;
  bool is64 = true;                   // else nothing is wide
  std::vector<int64_t> jumpFixups{};  // fields of jumps that may become shorter
  std::vector<AlignmentPoint> alignmentPoints{};
  /// Else the frame has no pointer yet: what stands at rbp is reached from rsp, which is 8 bytes
  /// above the place where rbp will point.
  bool hasFramePointer = true;
  uint32_t changed = 0;  // registers since this was cleared; see `integerBit` and `floatBit`
  FlaggedRegister flagged{};

  int64_t position() const { return int64_t(object.code.size()); }
};

// --- Changed registers ---

// Each instruction below notes the register that it changes.

constexpr uint32_t integerBit(int reg) { return uint32_t(1) << reg; }
constexpr uint32_t floatBit(int xmm) { return integerBit(16 + xmm); }
inline void noteChange(X86Emitter& emitter, int reg) { emitter.changed |= integerBit(reg); }
inline void noteFloatChange(X86Emitter& emitter, int xmm) { emitter.changed |= floatBit(xmm); }

/// Whether the flags are those of a compare of the register with 0, as far as its sign and
/// equality go.
inline bool isFlagged(const X86Emitter& emitter, int reg, bool wide) {
  const FlaggedRegister& flagged = emitter.flagged;
  return flagged.end == emitter.position() && flagged.reg == reg && flagged.wide == wide;
}
/// Where jumps arrive nobody knows the flags.
inline void forgetFlags(X86Emitter& emitter) { emitter.flagged = {}; }

/// The register of an operand, which the operation must not have changed before.
inline int operandRegister(const X86Emitter& emitter, int reg) {
  check((emitter.changed & integerBit(reg)) == 0, "the operand is still in its register");
  return reg;
}
inline int floatOperandRegister(const X86Emitter& emitter, int xmm) {
  check((emitter.changed & floatBit(xmm)) == 0, "the operand is still in its register");
  return xmm;
}

// --- Bytes ---

inline void emitByte(X86Emitter& emitter, int64_t value) {
  emitter.object.code.push_back(uint8_t(value));
}
/// A byte between functions; running it ends the program.
inline void emitPadding(X86Emitter& emitter) { emitByte(emitter, 0xcc); }
void emitBytes(X86Emitter& emitter, std::initializer_list<int> bytes);
void emitWord32(X86Emitter& emitter, int64_t value);
void emitImm64(X86Emitter& emitter, int64_t value);
/// Lets the 32-bit field of a jump or call at `position` lead to `target`.
void patchRel32(X86Emitter& emitter, int64_t position, int64_t target);

/// Pads the code so that a loop begins here at a multiple of the alignment; see `AlignmentPoint`.
void emitAlignment(X86Emitter& emitter, int64_t alignment, bool keepsEndWhole);

// --- Integers ---

void emitAluRegReg(X86Emitter& emitter, X86Alu operation, int to, int from, bool wide);
void emitAluImm(X86Emitter& emitter, X86Alu operation, int to, int32_t value, bool wide);
void emitAluRegMem(X86Emitter& emitter, X86Alu operation, int to, const X86Memory& from, bool wide);
/// On 8 bits. The others of the register stay.
void emitAluByteMem(X86Emitter& emitter, X86Alu operation, int to, const X86Memory& from);
void emitAluMemReg(X86Emitter& emitter, X86Alu operation, const X86Memory& to, int from, int size);
void emitAluMemImm(X86Emitter& emitter, X86Alu operation, const X86Memory& to, int32_t value,
                   int size);
void emitCompareByte(X86Emitter& emitter, int a, int b);
void emitCompareByteImm(X86Emitter& emitter, int reg, int8_t value);
void emitTestRegReg(X86Emitter& emitter, int a, int b, bool wide);
void emitTestByteReg(X86Emitter& emitter, int reg);
void emitTestMemReg(X86Emitter& emitter, const X86Memory& a, int b, bool wide);
void emitTestImm(X86Emitter& emitter, int reg, int32_t value, bool wide);
void emitTestMemImm(X86Emitter& emitter, const X86Memory& memory, int32_t value, int size);
void emitGroup3(X86Emitter& emitter, X86Group3 operation, int reg, bool wide);
void emitGroup3Mem(X86Emitter& emitter, X86Group3 operation, const X86Memory& memory);
/// The number of the highest bit that is set.
void emitBsr(X86Emitter& emitter, int to, int from);
/// Fills rdx with the sign of rax.
void emitCqo(X86Emitter& emitter);
void emitShiftImm(X86Emitter& emitter, X86Shift operation, int reg, int count, bool wide = true);
/// By the low bits of rcx.
void emitShiftCl(X86Emitter& emitter, X86Shift operation, int reg, bool wide);
/// Shifts `to` and fills it from the other end of `from`.
void emitShiftPairImm(X86Emitter& emitter, bool isLeft, int to, int from, int count);
void emitShiftPairCl(X86Emitter& emitter, bool isLeft, int to, int from);
void emitImulRegReg(X86Emitter& emitter, int to, int from);
void emitImulRegMem(X86Emitter& emitter, int to, const X86Memory& from);
void emitImulImm(X86Emitter& emitter, int to, int from, int32_t value);
void emitMovRegReg(X86Emitter& emitter, int to, int from);
void emitMovImm(X86Emitter& emitter, int to, int64_t value);
/// For 32 bits, and without a change of the flags.
void emitMovImm32(X86Emitter& emitter, int to, int32_t value);
/// The address, where it has 32 bits.
void emitMovSymbol(X86Emitter& emitter, int to, Id<LirSymbol> symbol);
/// Extends the low `size` bytes of `from`.
void emitExtendReg(X86Emitter& emitter, int to, int from, int size, bool isSigned);
void emitCmovcc(X86Emitter& emitter, X86Condition condition, int to, int from);
void emitCmovccMem(X86Emitter& emitter, X86Condition condition, int to, const X86Memory& from);
void emitSetcc(X86Emitter& emitter, X86Condition condition, int reg);

void emitLoad(X86Emitter& emitter, int to, const X86Memory& from, int size, bool isSigned = false);
void emitStore(X86Emitter& emitter, int from, const X86Memory& to, int size);
void emitStoreImm(X86Emitter& emitter, const X86Memory& to, int size, int32_t value);
void emitLea(X86Emitter& emitter, int to, const X86Memory& address);
void emitPush(X86Emitter& emitter, int reg);
void emitPop(X86Emitter& emitter, int reg);
void emitPushImm(X86Emitter& emitter, int32_t value);
void emitPushSymbol(X86Emitter& emitter, Id<LirSymbol> symbol);
void emitPushMem(X86Emitter& emitter, const X86Memory& from);
void emitPopMem(X86Emitter& emitter, const X86Memory& to);
/// A word of the thread, at a displacement from the start of its segment.
void emitSegmentLoad(X86Emitter& emitter, int to, X86Segment segment, int32_t displacement);
void emitSegmentStore(X86Emitter& emitter, int from, X86Segment segment, int32_t displacement);
/// Copies or fills rcx bytes at rdi, from rsi or with al.
void emitRepMovsb(X86Emitter& emitter);
void emitRepStosb(X86Emitter& emitter);

// --- Threads and the system ---

/// These two leave the value before in a register: `reg`, or rax, which also holds the value that
/// memory has to have for the exchange.
void emitLockXadd(X86Emitter& emitter, const X86Memory& to, int reg);
void emitLockCmpxchg(X86Emitter& emitter, const X86Memory& to, int reg);
void emitMfence(X86Emitter& emitter);
void emitPause(X86Emitter& emitter);
/// Changes rcx and r11.
void emitSyscall(X86Emitter& emitter);
void emitInt80(X86Emitter& emitter);  // the same with 32 bits; changes eax only

// --- Calls and jumps ---

void emitCallRel32(X86Emitter& emitter, Id<LirSymbol> symbol);
/// Through the address that stands at the symbol.
void emitCallSlot(X86Emitter& emitter, Id<LirSymbol> symbol);
void emitCallReg(X86Emitter& emitter, int reg);
void emitJmpSymbol(X86Emitter& emitter, Id<LirSymbol> symbol);
void emitJmpReg(X86Emitter& emitter, int reg);
void emitJmpMem(X86Emitter& emitter, const X86Memory& target);
/// Also removes arguments from the stack.
void emitRet(X86Emitter& emitter, int argumentBytes = 0);
/// The address of a place in this code. Returns its field, for `patchRel32`.
int64_t emitLeaRel32(X86Emitter& emitter, int to);
/// These two return the place of their field, for `patchRel32`. They may become shorter.
int64_t emitJmpRel32(X86Emitter& emitter);
int64_t emitJccRel32(X86Emitter& emitter, X86Condition condition);
void emitTrap(X86Emitter& emitter);

// --- Floats, of 4 or 8 bytes, or pairs of 8 bytes each ---

/// In place of a size: all the floats of 4 bytes in the register.
constexpr int allShortFloats = 0;

void emitSseLoad(X86Emitter& emitter, int to, const X86Memory& from, int size);
void emitSseStore(X86Emitter& emitter, int from, const X86Memory& to, int size);
void emitSseArith(X86Emitter& emitter, X86Sse operation, int to, int from, int size);
void emitSseArithMem(X86Emitter& emitter, X86Sse operation, int to, const X86Memory& from,
                     int size);
void emitUcomis(X86Emitter& emitter, int a, int b, int size);
void emitUcomisMem(X86Emitter& emitter, int a, const X86Memory& b, int size);
void emitCvtIntToFloat(X86Emitter& emitter, int to, int from, int size);
void emitCvttFloatToInt(X86Emitter& emitter, int to, int from, int size);
void emitMovaps(X86Emitter& emitter, int to, int from);
void emitXorps(X86Emitter& emitter, int to, int from);
/// These read 16 bytes at an address that is a multiple of 16.
void emitXorpsMem(X86Emitter& emitter, int to, const X86Memory& from);
void emitAndpsMem(X86Emitter& emitter, int to, const X86Memory& from);
void emitMovGprToXmm(X86Emitter& emitter, int xmm, int reg, int size);
void emitMovXmmToGpr(X86Emitter& emitter, int reg, int xmm, int size);
/// Rounds downwards (9), upwards (10) or towards zero (11).
void emitRound(X86Emitter& emitter, int to, int from, int size, int mode);
void emitX87(X86Emitter& emitter, X87 operation, const X86Memory& memory);
/// Puts the lower float of `from` above that of `to`, or the upper float of `from` above that of
/// `to`, which moves down. They have 8 bytes.
void emitUnpcklpd(X86Emitter& emitter, int to, int from);
void emitUnpckhpd(X86Emitter& emitter, int to, int from);
/// Puts the lowest 4 bytes of `from` behind those of `to`, and zeros into the upper half.
void emitInsertps(X86Emitter& emitter, int to, int from);
void emitInsertpsMem(X86Emitter& emitter, int to, const X86Memory& from);
/// Takes the 4 bytes with the number in the lowest two bits of `order` first, then that in the
/// next.
void emitPshufd(X86Emitter& emitter, int to, int from, int order);
void emitPackedInteger(X86Emitter& emitter, X86Packed operation, int to, int from);
void emitPackedMultiply(X86Emitter& emitter, int to, int from);
void emitPackedShift(X86Emitter& emitter, X86Shift shift, int to, int count);
/// The upper float of `to`.
void emitMovhpdLoad(X86Emitter& emitter, int to, const X86Memory& from);
/// All 16 bytes of a register.
void emitMovupsLoad(X86Emitter& emitter, int to, const X86Memory& from);
void emitMovupsStore(X86Emitter& emitter, int from, const X86Memory& to);

}  // namespace rung
