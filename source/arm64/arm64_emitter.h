#pragma once

#include <cstdint>

#include "object/object_module.h"

namespace rung {

/// Numbers of the integer registers. Number 31 is the stack pointer or reads as zero, depending on
/// the instruction. The float registers v0 to v31 have the same numbers.
enum Arm64Register : int {
  x0,
  x1,
  x2,
  x3,
  x4,
  x5,
  x6,
  x7,
  x8,
  x9,
  x10,
  x11,
  x12,
  x13,
  x14,
  x15,
  x16,
  x17,
  x18,  // belongs to the platform
  x19,
  x20,
  x21,
  x22,
  x23,
  x24,
  x25,
  x26,
  x27,
  x28,
  x29,  // the frame
  x30,  // the return address
  sp,
  xzr = sp,
};

/// The lowest bit turns one into its opposite.
enum class Arm64Condition : uint8_t {
  Equal,
  NotEqual,
  HigherOrSame,  // unsigned, as `Lower`, `Higher` and `LowerOrSame`
  Lower,
  Negative,
  NotNegative,
  Overflow,
  NoOverflow,
  Higher,
  LowerOrSame,
  GreaterOrEqual,
  Less,
  Greater,
  LessOrEqual,
  Last = LessOrEqual,
};

constexpr Arm64Condition opposite(Arm64Condition condition) {
  return Arm64Condition(uint8_t(condition) ^ 1);
}

/// Operations on two registers: the top bits of the instruction.
enum class Arm64Operation : uint32_t {
  Add = 0x0b00'0000,
  Subtract = 0x4b00'0000,
  Compare = 0x6b00'0000,  // a subtraction that sets the flags
  And = 0x0a00'0000,
  AndNot = 0x0a20'0000,
  Or = 0x2a00'0000,
  OrNot = 0x2a20'0000,
  Xor = 0x4a00'0000,
  Test = 0x6a00'0000,  // an "and" that sets the flags
};

enum class Arm64Shift : uint8_t { Left, LogicalRight, ArithmeticRight };

enum class Arm64FloatUnary : uint32_t {
  Move = 0x4000,
  Absolute = 0xc000,
  Negate = 0x1'4000,
  SquareRoot = 0x1'c000,
  Ceiling = 0x4'c000,
  Floor = 0x5'4000,
  Truncate = 0x5'c000,
};

enum class Arm64FloatOperation : uint32_t {
  Multiply = 0x0800,
  Divide = 0x1800,
  Add = 0x2800,
  Subtract = 0x3800,
  NegatedMultiply = 0x8800,
};

/// Loads and stores of two registers: the instruction with a constant offset.
enum class Arm64Pair : uint32_t {
  StoreIntegers = 0xa900'0000,
  LoadIntegers = 0xa940'0000,
  StoreFloats = 0x6d00'0000,  // 8 bytes each
  LoadFloats = 0x6d40'0000,
  StoreVectors = 0xad00'0000,  // 16 bytes each
  LoadVectors = 0xad40'0000,
};

/// When a load or store changes its base register.
enum class Arm64Update : uint8_t { Before, After };

/// base + offset, or base + index * 2^shift. The shift is 0 or that of the access size. With a
/// symbol the base holds the page of symbol + offset, which is a multiple of the access size.
struct Arm64Memory {
  int base = -1;
  int64_t offset = 0;
  int index = -1;
  int shift = 0;
  Id<LirSymbol> symbol{};
};

/// Appends instructions to the code section of an object module. Sizes count bytes; `wide` chooses
/// the operation on 64 bits, else on 32, whose result has zeros above. x16 and x17 are the only
/// registers that instructions with large constants or offsets change besides their result.
struct Arm64Emitter {
  ObjectModule& object;

  int64_t position() const { return int64_t(object.code.size()); }
};

void emitWord32(Arm64Emitter& emitter, uint32_t word);

// --- Integers ---

/// Instructions that `emitMovImmediate` needs.
int movImmediateLength(int64_t value);
void emitMovImmediate(Arm64Emitter& emitter, int to, int64_t value);
/// Takes the stack pointer on both sides. Changes x17 for constants of 2^24 and more.
void emitAddImmediate(Arm64Emitter& emitter, int to, int from, int64_t value);
/// Whether the value or its negative fits into additions and compares.
bool isAddImmediate(int64_t value);
/// Sets the flags for a value that `isAddImmediate` accepts.
void emitCompareImmediate(Arm64Emitter& emitter, int a, int64_t value, bool wide);
/// Whether And, Or, Xor and Test can hold the value.
bool isLogicalImmediate(int64_t value, bool wide);
void emitLogicalImmediate(Arm64Emitter& emitter, Arm64Operation operation, int to, int a,
                          int64_t value, bool wide);
/// a OP (b << leftShift). Number 31 is zero.
void emitRegisterOp(Arm64Emitter& emitter, Arm64Operation operation, int to, int a, int b,
                    bool wide = true, int leftShift = 0);
/// a OP b, where b is shifted first. On 64 bits.
void emitShiftedOp(Arm64Emitter& emitter, Arm64Operation operation, int to, int a, int b,
                   Arm64Shift shift, int count);
/// Adds, subtracts or compares, where the result and a may be the stack pointer.
void emitStackOp(Arm64Emitter& emitter, Arm64Operation operation, int to, int a, int b);
void emitMove(Arm64Emitter& emitter, int to, int from);
void emitMoveWithSp(Arm64Emitter& emitter, int to, int from);
void emitMultiply(Arm64Emitter& emitter, int to, int a, int b);
/// sum + a * b
void emitMultiplyAdd(Arm64Emitter& emitter, int to, int a, int b, int sum);
/// from - a * b
void emitMultiplySubtract(Arm64Emitter& emitter, int to, int a, int b, int from);
/// The upper 64 bits of the product.
void emitMultiplyHigh(Arm64Emitter& emitter, int to, int a, int b, bool isSigned);
void emitDivide(Arm64Emitter& emitter, int to, int a, int b, bool isSigned, bool wide);
void emitVariableShift(Arm64Emitter& emitter, Arm64Shift shift, int to, int a, int b);
/// Shifts a value of `size` bytes, whatever stands above it, as a number of 64 bits.
void emitShiftImmediate(Arm64Emitter& emitter, Arm64Shift shift, int to, int a, int count,
                        int size = 8);
void emitExtend(Arm64Emitter& emitter, int to, int from, int size, bool isSigned);
void emitCondSet(Arm64Emitter& emitter, int to, Arm64Condition condition);
/// `whenTrue` or `whenFalse`.
void emitCondSelect(Arm64Emitter& emitter, int to, Arm64Condition condition, int whenTrue,
                    int whenFalse);
/// Sets the flags for a truth value.
void emitTestByte(Arm64Emitter& emitter, int from);

// --- Memory ---

void emitLoad(Arm64Emitter& emitter, int to, const Arm64Memory& from, int size,
              bool isSigned = false);
void emitStore(Arm64Emitter& emitter, int from, const Arm64Memory& to, int size);
/// Sizes are 4, 8 and 16.
void emitFloatLoad(Arm64Emitter& emitter, int to, const Arm64Memory& from, int size);
void emitFloatStore(Arm64Emitter& emitter, int from, const Arm64Memory& to, int size);
/// Loads or stores 1 or 8 bytes and moves the base.
void emitUpdatingLoad(Arm64Emitter& emitter, Arm64Update update, int to, int base, int step,
                      int size);
void emitUpdatingStore(Arm64Emitter& emitter, Arm64Update update, int from, int base, int step,
                       int size);
/// Whether a pair can stand at the offset.
bool isPairOffset(int64_t offset, int size);
void emitLoadStorePair(Arm64Emitter& emitter, Arm64Pair pair, int first, int second, int base,
                       int64_t offset);
void emitUpdatingPair(Arm64Emitter& emitter, Arm64Pair pair, Arm64Update update, int first,
                      int second, int base, int64_t step);

// --- Floats ---

void emitFloatMove(Arm64Emitter& emitter, int to, int from);
void emitFloatUnary(Arm64Emitter& emitter, Arm64FloatUnary operation, int to, int from, int size);
void emitFloatOp(Arm64Emitter& emitter, Arm64FloatOperation operation, int to, int a, int b,
                 int size);
void emitFloatCompare(Arm64Emitter& emitter, int a, int b, int size);
void emitFloatCompareZero(Arm64Emitter& emitter, int a, int size);
void emitFloatSelect(Arm64Emitter& emitter, int to, Arm64Condition condition, int whenTrue,
                     int whenFalse, int size);
/// Whether a single instruction makes the float with these bits.
bool isFloatImmediate(uint64_t bits, int size);
void emitFloatImmediate(Arm64Emitter& emitter, int to, uint64_t bits, int size);
void emitGeneralToFloat(Arm64Emitter& emitter, int to, int from, int size);
void emitFloatToGeneral(Arm64Emitter& emitter, int to, int from, int size);
/// From the width `size` to the other one.
void emitFloatConvert(Arm64Emitter& emitter, int to, int from, int size);
/// `size` is that of the float; integers have 64 bits.
void emitFloatToInt(Arm64Emitter& emitter, int to, int from, int size, bool isSigned);
void emitIntToFloat(Arm64Emitter& emitter, int to, int from, int size, bool isSigned);

// --- Branches: placeholders return their position for `patchBranch` ---

int64_t emitBranchPlaceholder(Arm64Emitter& emitter);
int64_t emitCondBranchPlaceholder(Arm64Emitter& emitter, Arm64Condition condition);
/// Leads on when the register is not zero, or when it is.
int64_t emitCompareBranchPlaceholder(Arm64Emitter& emitter, int reg, bool whenNotZero,
                                     bool wide = true);
/// The same for one bit of the register. Reaches only 32 KiB.
int64_t emitBitBranchPlaceholder(Arm64Emitter& emitter, int reg, int bit, bool whenNotZero);
/// Loads the address of a place within 1 MiB.
int64_t emitAddressPlaceholder(Arm64Emitter& emitter, int to);
void patchBranch(Arm64Emitter& emitter, int64_t position, int64_t target);
void emitJumpRegister(Arm64Emitter& emitter, int reg);
void emitCallRegister(Arm64Emitter& emitter, int reg);
void emitReturn(Arm64Emitter& emitter);

// --- Symbols ---

void emitCallSymbol(Arm64Emitter& emitter, Id<LirSymbol> symbol);
void emitJumpSymbol(Arm64Emitter& emitter, Id<LirSymbol> symbol);
void emitSymbolPage(Arm64Emitter& emitter, int to, Id<LirSymbol> symbol, int64_t addend);
void emitSymbolAddress(Arm64Emitter& emitter, int to, Id<LirSymbol> symbol, int64_t addend = 0);
/// Loads 8 bytes at the symbol, which stand at a multiple of 8.
void emitLoadSymbolSlot(Arm64Emitter& emitter, int to, Id<LirSymbol> symbol, int64_t addend = 0);

// --- Threads and the system ---

void emitTrap(Arm64Emitter& emitter);
/// An instruction between functions.
inline void emitPadding(Arm64Emitter& emitter) { emitTrap(emitter); }
void emitSystemCall(Arm64Emitter& emitter);
/// Orders all memory accesses of this thread for the others.
void emitFence(Arm64Emitter& emitter);
void emitYield(Arm64Emitter& emitter);
void emitLoadThreadPointer(Arm64Emitter& emitter, int to);
/// Loads 8 bytes and watches them until the exclusive store.
void emitLoadExclusive(Arm64Emitter& emitter, int to, int address);
/// `failed` becomes 0 when nobody else has written there.
void emitStoreExclusive(Arm64Emitter& emitter, int failed, int from, int address);
void emitClearExclusive(Arm64Emitter& emitter);

}  // namespace rung
