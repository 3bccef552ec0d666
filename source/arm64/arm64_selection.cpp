/*
 * Turns nodes of the low-level representation into AArch64 instructions, with one select function
 * for each group of node kinds. The usual path asks placeOf for a result register, brings the
 * operands into registers, emits the operation and hands the register to storeResult; x9 to x11
 * and the vector registers 16 and 17 serve as scratch. Narrow integers may carry stray upper bits,
 * so operations that depend on these bits extend their operands first. Two pieces of generator
 * state outlive a node: doneNode marks a remainder that its division already produced, and
 * lastAccess lets neighbouring loads or stores merge into a pair.
 */
#include <algorithm>
#include <bit>

#include "arm64/arm64_generator.h"
#include "codegen/constant_division.h"
#include "support/arithmetic.h"

namespace rung {

// --- Integers ---

namespace {

bool isConstant(const Arm64Generator& generator, Id<LirNode> value) {
  return generator.at(value).kind == LirOpKind::IntConstant;
}

// Kinds without a case count as Add, so a caller must pass only kinds that really are one of these
// five operations.
Arm64Operation operationOf(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::Subtract: return Arm64Operation::Subtract;
    case LirOpKind::And: return Arm64Operation::And;
    case LirOpKind::Or: return Arm64Operation::Or;
    case LirOpKind::Xor: return Arm64Operation::Xor;
    default: return Arm64Operation::Add;
  }
}

Arm64Shift shiftOf(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::ShiftLeft: return Arm64Shift::Left;
    case LirOpKind::LogicalShiftRight: return Arm64Shift::LogicalRight;
    default: return Arm64Shift::ArithmeticRight;
  }
}

/// "a OP constant" in one or two instructions; false when that is not possible.
bool emitSumWithConstant(Arm64Generator& generator, Arm64Operation operation, int to, int a,
                         int64_t constant, bool wide) {
  Arm64Emitter& emitter = generator.emitter;
  if (operation == Arm64Operation::Add || operation == Arm64Operation::Subtract) {
    // An add immediate holds 12 bits, optionally shifted left by 12, so two instructions cover 24
    // bits: 0x123456 is 0x123000 plus 0x456. The limit is the same on both sides because a
    // subtraction passes the negated constant.
    constexpr int64_t limit = 1 << 24;
    if (constant <= -limit || constant >= limit) return false;
    emitAddImmediate(emitter, to, a, operation == Arm64Operation::Add ? constant : -constant);
    return true;
  }
  // AArch64 encodes only repeated, rotated runs of ones as logical immediates: 0xff fits, 5 does
  // not. Nothing has been emitted when this returns false, so the caller can still take the
  // register form.
  if (!isLogicalImmediate(constant, wide)) return false;
  emitLogicalImmediate(emitter, operation, to, a, constant, wide);
  return true;
}

/// "a OP b" with a product or a shifted value as b.
void emitSumWithFolded(Arm64Generator& generator, Arm64Operation operation, int to, int a,
                       Id<LirNode> b, Arm64Scratch& scratch) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(b);
  int first = integerIn(generator, node.a, scratch);
  // Gives a + first * second or a - first * second in one instruction. Every operation but Add
  // ends in the subtracting form, so a product may be folded only under Add and Subtract.
  if (node.kind == LirOpKind::Multiply) {
    int second = integerIn(generator, node.b, scratch);
    return operation == Arm64Operation::Add ? emitMultiplyAdd(emitter, to, first, second, a)
                                            : emitMultiplySubtract(emitter, to, first, second, a);
  }
  Arm64Shift shift = shiftOf(node.kind);
  emitShiftedOp(emitter, operation, to, a, first, shift, int(generator.at(node.b).immediate & 63));
}

/// Divides the number in `dividend` into x9. Changes x10. `factor` holds the factor, or -1.
void emitConstantDivision(Arm64Emitter& emitter, int dividend, int64_t divisor, int factor,
                          bool isNeverNegative) {
  if (std::has_single_bit(uint64_t(divisor))) {
    int exponent = std::countr_zero(uint64_t(divisor));
    // An arithmetic shift alone rounds down. With -7 / 4, x10 becomes -1, its upper 2 bits moved
    // down give 3, and (-7 + 3) >> 2 is -1 as wanted. A dividend that is not negative would get 0
    // added, so the two instructions are left out.
    if (!isNeverNegative) {
      // Rounds towards zero: negative numbers first grow by divisor - 1.
      emitShiftImmediate(emitter, Arm64Shift::ArithmeticRight, x10, dividend, 63);
      emitShiftedOp(emitter, Arm64Operation::Add, x10, dividend, x10, Arm64Shift::LogicalRight,
                    64 - exponent);
      dividend = x10;
    }
    return emitShiftImmediate(emitter, Arm64Shift::ArithmeticRight, x9, dividend, exponent);
  }
  DivisionFactor numbers = divisionFactor(divisor);
  // A factor that already stands in a register is used from there; otherwise x10 takes it. The
  // dividend must be in neither x9 nor x10, because it is read again after both have changed.
  if (factor < 0) emitMovImmediate(emitter, factor = x10, numbers.factor);
  emitMultiplyHigh(emitter, x9, dividend, factor, true);
  // The multiplication reads the factor as signed, so a factor with its top bit set counts as 2^64
  // too small. The high half then lacks exactly one dividend, which is added back.
  if (numbers.factor < 0) emitRegisterOp(emitter, Arm64Operation::Add, x9, x9, dividend);
  if (numbers.shift > 0) {
    emitShiftImmediate(emitter, Arm64Shift::ArithmeticRight, x9, x9, numbers.shift);
  }
  // The result so far is rounded down. Adding the sign bit of the dividend corrects it towards
  // zero: -7 / 3 gives -3 up to here, and plus 1 that is -2.
  if (!isNeverNegative) {
    emitShiftedOp(emitter, Arm64Operation::Add, x9, x9, dividend, Arm64Shift::LogicalRight, 63);
  }
}

/// The same for a dividend of 64 bits without a sign.
void emitWideDivision(Arm64Emitter& emitter, int dividend, int64_t divisor, int factor) {
  // Without a sign, rounding down is already rounding towards zero, so one logical shift is
  // enough: a division by 8 shifts by 3.
  if (std::has_single_bit(uint64_t(divisor))) {
    return emitShiftImmediate(emitter, Arm64Shift::LogicalRight, x9, dividend,
                              std::countr_zero(uint64_t(divisor)));
  }
  WideDivisionFactor numbers = wideDivisionFactor(divisor);
  // From here on the shifted value is the dividend. It stands in x9, which the multiplication
  // reads before it writes its result there. The isLarge step needs the dividend after that, so
  // numbers with isLarge must come without shiftBefore.
  if (numbers.shiftBefore > 0) {
    emitShiftImmediate(emitter, Arm64Shift::LogicalRight, x9, dividend, numbers.shiftBefore);
    dividend = x9;
  }
  if (factor < 0) emitMovImmediate(emitter, factor = x10, int64_t(numbers.factor));
  emitMultiplyHigh(emitter, x9, dividend, factor, false);
  if (numbers.isLarge) {
    // The sum with the dividend may take 65 bits: this is half of it.
    emitRegisterOp(emitter, Arm64Operation::Subtract, x10, dividend, x9);
    // Adds half of the difference to the high half h, which gives (dividend + h) / 2 without an
    // overflow: for 10 and 6 it is 6 + (4 >> 1) = 8.
    emitShiftedOp(emitter, Arm64Operation::Add, x9, x9, x10, Arm64Shift::LogicalRight, 1);
  }
  // The halving above has already done one of the shifts when isLarge is set.
  int shift = numbers.shift - numbers.isLarge;
  if (shift > 0) emitShiftImmediate(emitter, Arm64Shift::LogicalRight, x9, x9, shift);
}

// Both division helpers leave the quotient in x9 and use x10, so the dividend gets x11 as its
// scratch register and is still there for the remainder. Nothing is written to place before the
// last instruction, as it may itself be x9.
void selectConstantDivision(Arm64Generator& generator, Id<LirNode> id, int64_t divisor) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  bool isSigned = isSignedDivision(node.kind);
  // An unsigned dividend of fewer than 64 bits is extended with zeros and so is never negative as
  // a 64-bit number. Those of the full 64 bits go to emitWideDivision further down.
  bool isNeverNegative = !isSigned || hasNonNegativeDividend(node);
  bool isPower = std::has_single_bit(uint64_t(divisor));
  int place = placeOf(generator, id, x9);
  int dividend = extendedIn(generator, node.a, x11, isSigned);
  // The low bits are the remainder: 29 % 8 is 29 & 7 = 5. A negative dividend can't take this way,
  // since -7 & 3 is 1 while -7 % 4 is -3.
  if (isRemainder(node.kind) && isPower && isNeverNegative) {
    emitLogicalImmediate(emitter, Arm64Operation::And, place, dividend, divisor - 1, true);
    return storeResult(generator, id, place);
  }
  // When node.c is set it is the node that holds the factor, so the factor need not be built again
  // at each division. A power of two is divided by shifts and needs none.
  int factor = node.c && !isPower ? integerIn(generator, node.c, x10) : -1;
  if (isWideUnsigned(node)) {
    emitWideDivision(emitter, dividend, divisor, factor);
  } else {
    emitConstantDivision(emitter, dividend, divisor, factor, isNeverNegative);
  }
  if (!isRemainder(node.kind)) return storeResult(generator, id, x9);
  // The remainder is the dividend minus quotient * divisor. For a power of two the product is a
  // shift inside the subtraction: -7 % 4 has the quotient -1, and -7 - (-1 << 2) is -3.
  if (isPower) {
    emitShiftedOp(emitter, Arm64Operation::Subtract, place, dividend, x9, Arm64Shift::Left,
                  std::countr_zero(uint64_t(divisor)));
  } else {
    // The factor in x10 is used up by now, so the register can take the divisor.
    emitMovImmediate(emitter, x10, divisor);
    emitMultiplySubtract(emitter, place, x9, x10, dividend);
  }
  storeResult(generator, id, place);
}

}  // namespace

// Tries the shortest form first: a folded product or shift, then an immediate, then two registers.
// The first two accept their special operand only as b, which is why a commutative operation may
// swap its operands.
void selectSum(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  // A folded operand wins over a constant for the second place. So 5 + x becomes x + 5, but 5 + (y
  // << 3) keeps its order and the 5 goes into a register.
  bool isBetterSecond =
      isFoldedOperand(generator, a) || (isConstant(generator, a) && !isFoldedOperand(generator, b));
  if (isCommutative(node.kind) && isBetterSecond) std::swap(a, b);
  Arm64Operation operation = operationOf(node.kind);
  Arm64Scratch scratch;
  int place = placeOf(generator, id, x9);
  int first = integerOrZeroIn(generator, a, scratch);
  if (isFoldedOperand(generator, b)) {
    emitSumWithFolded(generator, operation, place, first, b, scratch);
    return storeResult(generator, id, place);
  }
  // The immediate forms of add and subtract read register number 31 as the stack pointer and not
  // as zero, so a first operand in xzr must use the register form.
  bool isDone = first != xzr && isConstant(generator, b) &&
                emitSumWithConstant(generator, operation, place, first, generator.at(b).immediate,
                                    sizeOf(node.type) == 8);
  if (!isDone) {
    emitRegisterOp(generator.emitter, operation, place, first, integerIn(generator, b, scratch));
  }
  storeResult(generator, id, place);
}

void selectProduct(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  Arm64Scratch scratch;
  int place = placeOf(generator, id, x9);
  int first = integerIn(generator, node.a, scratch);
  // A shift is found when the product equals first + (first << shift). With a shift of 3 this is a
  // multiplication by 9, done by one addition.
  if (std::optional<int> shift = shiftForProduct(generator.at(node.b))) {
    emitShiftedOp(generator.emitter, Arm64Operation::Add, place, first, first, Arm64Shift::Left,
                  *shift);
    return storeResult(generator, id, place);
  }
  emitMultiply(generator.emitter, place, first, integerIn(generator, node.b, scratch));
  storeResult(generator, id, place);
}

// A left shift never moves upper bits down, so stray bits above a narrow value do no harm. A right
// shift would pull them into the result; the immediate form gets the size for this reason, and the
// variable form gets an extended operand.
void selectShift(Arm64Generator& generator, Id<LirNode> id) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int size = sizeOf(node.type);
  Arm64Shift shift = shiftOf(node.kind);
  int place = placeOf(generator, id, x9);
  bool isRight = shift != Arm64Shift::Left;
  if (isConstant(generator, node.b)) {
    auto count = int(generator.at(node.b).immediate & 63);
    // A right shift by the width or more does not fit the form with a size. A 32-bit value shifted
    // by 40 is extended to 64 bits below and shifted there, which leaves only zeros or copies of
    // the sign.
    if (!isRight || count < 8 * size) {
      emitShiftImmediate(emitter, shift, place, integerIn(generator, node.a, x9), count, size);
      return storeResult(generator, id, place);
    }
  }
  int a = isRight ? extendedIn(generator, node.a, x9, shift == Arm64Shift::ArithmeticRight)
                  : integerIn(generator, node.a, x9);
  emitVariableShift(emitter, shift, place, a, integerIn(generator, node.b, x10));
  storeResult(generator, id, place);
}

// Operands are extended to 64 bits, so one 64-bit divide serves all widths. If a remainder of the
// same operands is wanted too, it is derived from this quotient: 17 / 5 gives 3, and 17 - 3 * 5
// gives 2.
void selectDivision(Arm64Generator& generator, Id<LirNode> id) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (std::optional<int64_t> divisor = constantDivisor(generator, node)) {
    return selectConstantDivision(generator, id, *divisor);
  }
  // The division that belongs to this remainder has already computed and stored it.
  if (id == generator.doneNode) return;
  bool isSigned = isSignedDivision(node.kind);
  int a = extendedIn(generator, node.a, x9, isSigned);
  int b = extendedIn(generator, node.b, x10, isSigned);
  Id<LirNode> remainder = isRemainder(node.kind) ? id : remainderOf(generator, node);
  // The multiply-subtract below reads the quotient and both operands, so a quotient that is needed
  // again goes to x11, apart from the scratch registers of a and b.
  int quotient = remainder ? x11 : placeOf(generator, id, x9);
  emitDivide(emitter, quotient, a, b, isSigned, true);
  if (!isRemainder(node.kind)) storeResult(generator, id, quotient);
  if (!remainder) return;
  generator.doneNode = remainder;
  int place = placeOf(generator, remainder, x9);
  emitMultiplySubtract(emitter, place, x11, b, a);
  storeResult(generator, remainder, place);
}

// Both operations take xzr as their first operand: 0 - a negates, and 0 | ~a inverts. Any kind
// other than Negate is inverted.
void selectUnary(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = placeOf(generator, id, x9);
  Arm64Operation operation =
      node.kind == LirOpKind::Negate ? Arm64Operation::Subtract : Arm64Operation::OrNot;
  emitRegisterOp(generator.emitter, operation, place, xzr, integerIn(generator, node.a, x9));
  storeResult(generator, id, place);
}

void selectCompare(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  // The comparison sets the flags and returns the condition to test. Nothing that changes the
  // flags may be emitted between this and emitCondSet.
  Arm64Condition condition = node.kind == LirOpKind::IntCompare
                                 ? emitIntegerCompare(generator, node)
                                 : emitFloatCompare(generator, node);
  int place = placeOf(generator, id, x9);
  emitCondSet(generator.emitter, place, condition);
  storeResult(generator, id, place);
}

// No bits are cleared: the value keeps its upper half, and later users that care about it extend
// the value themselves.
void selectTruncate(Arm64Generator& generator, Id<LirNode> id) {
  storeResult(generator, id, integerIn(generator, generator.at(id).a, x9));
}

void selectExtension(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = placeOf(generator, id, x9);
  // The extended value need not end up in place, so the register that extendedIn returns is the
  // one to store.
  storeResult(generator, id,
              extendedIn(generator, node.a, place, node.kind == LirOpKind::SignExtend));
}

// --- Floats ---

void selectFloatOperation(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  Arm64FloatOperation operation =
      node.kind == LirOpKind::FloatAdd        ? Arm64FloatOperation::Add
      : node.kind == LirOpKind::FloatSubtract ? Arm64FloatOperation::Subtract
      : node.kind == LirOpKind::FloatMultiply ? Arm64FloatOperation::Multiply
                                              : Arm64FloatOperation::Divide;
  // The operands need two different scratch registers because both must be present at once. The
  // result may reuse 16, as the instruction reads its inputs before it writes.
  int a = floatIn(generator, node.a, 16);
  int b = floatIn(generator, node.b, 17);
  int place = placeOf(generator, id, 16);
  emitFloatOp(generator.emitter, operation, place, a, b, sizeOf(node.type));
  storeResult(generator, id, place);
}

void selectFloatNegate(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = placeOf(generator, id, 16);
  // A real negation flips the sign bit. Computing 0 - x instead would turn +0 into +0 and not into
  // -0.
  emitFloatUnary(generator.emitter, Arm64FloatUnary::Negate, place, floatIn(generator, node.a, 16),
                 sizeOf(node.type));
  storeResult(generator, id, place);
}

void selectFloatConversion(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = placeOf(generator, id, 16);
  // The size is that of the source: 4 bytes when a float grows, 8 when a double shrinks.
  emitFloatConvert(generator.emitter, place, floatIn(generator, node.a, 16),
                   node.kind == LirOpKind::FloatExtend ? 4 : 8);
  storeResult(generator, id, place);
}

void selectFloatToInteger(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = placeOf(generator, id, x9);
  // The size comes from the float operand, since the node's own type is the integer result.
  emitFloatToInt(generator.emitter, place, floatIn(generator, node.a, 16),
                 sizeOf(generator.at(node.a).type), node.kind == LirOpKind::FloatToSigned);
  storeResult(generator, id, place);
}

void selectIntegerToFloat(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  bool isSigned = node.kind == LirOpKind::SignedToFloat;
  int place = placeOf(generator, id, 16);
  // The extension gives a narrow integer its true value before the conversion: the byte 0xff
  // becomes -1.0 when signed and 255.0 when not.
  emitIntToFloat(generator.emitter, place, extendedIn(generator, node.a, x9, isSigned),
                 sizeOf(node.type), isSigned);
  storeResult(generator, id, place);
}

void selectBitCast(Arm64Generator& generator, Id<LirNode> id) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  bool fromFloat = isFloatNode(generator.at(node.a));
  bool toFloat = isFloatNode(node);
  int size = sizeOf(node.type);
  int place = placeOf(generator, id, toFloat ? 16 : int(x9));
  // Within one register class the bits are already in the right kind of register, so no
  // instruction for the cast itself is needed. Only a change between the classes needs a move.
  if (fromFloat == toFloat) {
    return storeResult(
        generator, id,
        fromFloat ? floatIn(generator, node.a, place) : integerIn(generator, node.a, place));
  }
  if (toFloat) {
    emitGeneralToFloat(emitter, place, integerIn(generator, node.a, x9), size);
  } else {
    emitFloatToGeneral(emitter, place, floatIn(generator, node.a, 16), size);
  }
  storeResult(generator, id, place);
}

// --- Memory ---

namespace {

/// Joins the access to the one before it, when both are neighbours.
bool joinAccess(Arm64Generator& generator, const Arm64Access& access) {
  // Removes the previous instruction and emits one pair in its place. Loads at offsets 16 and 24
  // from one base become a pair at 16; if 24 came first, the distance is -8 and the registers swap
  // places.
  Arm64Emitter& emitter = generator.emitter;
  const Arm64Access last = generator.lastAccess;
  int64_t distance = access.offset - last.offset;
  int64_t lower = std::min(access.offset, last.offset);
  // An equal end position shows that no instruction was emitted since the last access, so the last
  // four bytes of code are that access.
  if (last.end != emitter.position() || access.isLoad != last.isLoad ||
      access.isFloat != last.isFloat || access.base != last.base || std::abs(distance) != 8 ||
      !isPairOffset(lower, 8)) {
    return false;
  }
  // A load that changed the base, and two loads into one register, stay as they are.
  if (access.isLoad && (access.reg == last.reg || (!last.isFloat && last.reg == last.base))) {
    return false;
  }
  emitter.object.code.resize(emitter.object.code.size() - 4);
  bool isFirst = distance < 0;
  Arm64Pair pair = access.isFloat  ? access.isLoad ? Arm64Pair::LoadFloats : Arm64Pair::StoreFloats
                   : access.isLoad ? Arm64Pair::LoadIntegers
                                   : Arm64Pair::StoreIntegers;
  emitLoadStorePair(emitter, pair, isFirst ? access.reg : last.reg, isFirst ? last.reg : access.reg,
                    access.base, lower);
  // Forgets the access, so that a third neighbour does not cut off the pair just written.
  generator.lastAccess = {};
  return true;
}

/// Loads or stores a value of the program.
void emitAccess(Arm64Generator& generator, bool isLoad, int reg, const Arm64Memory& memory,
                int size, bool isFloat, bool isSigned = false) {
  Arm64Emitter& emitter = generator.emitter;
  // x16 is new for each access.
  bool isPlain = size == 8 && memory.index < 0 && !memory.symbol && memory.base != x16;
  // The end of -1 matches no code position, so this record can't be joined unless the end is set
  // below.
  Arm64Access access{-1, isLoad, isFloat, reg, memory.base, memory.offset};
  if (isPlain && joinAccess(generator, access)) return;
  int64_t start = emitter.position();
  if (isFloat) {
    isLoad ? emitFloatLoad(emitter, reg, memory, size) : emitFloatStore(emitter, reg, memory, size);
  } else {
    isLoad ? emitLoad(emitter, reg, memory, size, isSigned) : emitStore(emitter, reg, memory, size);
  }
  // An access with a far offset may take several instructions. joinAccess removes exactly four
  // bytes, so only a single instruction may be offered to it.
  bool isSingle = emitter.position() == start + 4;
  if (isPlain && isSingle) access.end = emitter.position();
  generator.lastAccess = access;
}

Arm64Memory withOffset(Arm64Memory memory, int64_t offset) {
  memory.offset += offset;
  return memory;
}

/// Loads or stores 32 bytes in v16 and v17.
void emitTwoVectors(Arm64Emitter& emitter, const Arm64Memory& memory, bool isStore) {
  // The pair takes just a base and an offset, so the memory must have no index and no symbol. An
  // offset of 8 is no multiple of 16 and leads to two single accesses, at 8 and 24.
  if (isPairOffset(memory.offset, 16)) {
    return emitLoadStorePair(emitter, isStore ? Arm64Pair::StoreVectors : Arm64Pair::LoadVectors,
                             16, 17, memory.base, memory.offset);
  }
  for (int i : {0, 1}) {
    isStore ? emitFloatStore(emitter, 16 + i, withOffset(memory, 16 * i), 16)
            : emitFloatLoad(emitter, 16 + i, withOffset(memory, 16 * i), 16);
  }
}

}  // namespace

void selectLoad(Arm64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int size = sizeOf(node.type);
  Arm64Scratch scratch;
  Arm64Memory memory = memoryOperand(generator, node.a, size, scratch);
  int place = placeOf(generator, id, isFloatNode(node) ? 16 : int(x9));
  // With extendsSign set, the load itself extends the sign and no separate instruction has to
  // follow.
  emitAccess(generator, true, place, memory, size, isFloatNode(node), generator.extendsSign[id]);
  storeResult(generator, id, place);
}

void selectStore(Arm64Generator& generator, const LirNode& node) {
  int size = sizeOf(node.type);
  const LirNode& value = generator.at(node.a);
  Arm64Scratch scratch;
  // Compares the bits and not the number, so -0.0 with its sign bit is not taken for zero. A true
  // zero is stored from xzr as an integer and needs no float register.
  bool isZeroFloat = value.kind == LirOpKind::FloatConstant && floatConstantBits(value) == 0;
  bool isFloat = isFloatNode(node) && !isZeroFloat;
  // The address comes last, because it may stand in x16.
  int from = isZeroFloat ? int(xzr)
             : isFloat   ? floatIn(generator, node.a, 16)
                         : integerOrZeroIn(generator, node.a, scratch);
  emitAccess(generator, false, from, memoryOperand(generator, node.b, size, scratch), size,
             isFloat);
}

void selectCopy(Arm64Generator& generator, const LirNode& node) {
  Arm64Emitter& emitter = generator.emitter;
  // Above the limit a shared routine does the work, with the target in x9, the source in x10 and
  // the size in x11.
  if (node.immediate > arm64UnrolledBytes) {
    loadInteger(generator, x9, node.a);
    loadInteger(generator, x10, node.b);
    emitMovImmediate(emitter, x11, node.immediate);
    return emitBlockRoutineCall(generator, BlockRoutine::CopyForward);
  }
  Arm64Scratch scratch;
  Arm64Memory to = memoryOperand(generator, node.a, 0, scratch);
  Arm64Memory from = memoryOperand(generator, node.b, 0, scratch);
  // Each piece is loaded completely before it is stored. The data passes through x11 or the vector
  // registers 16 and 17, so neither address may stand in x11.
  forEachPiece(node.immediate, 32, [&](int32_t offset, int size) {
    if (size == 32) {
      emitTwoVectors(emitter, withOffset(from, offset), false);
      emitTwoVectors(emitter, withOffset(to, offset), true);
    } else if (size == 16) {
      emitFloatLoad(emitter, 16, withOffset(from, offset), size);
      emitFloatStore(emitter, 16, withOffset(to, offset), size);
    } else {
      emitLoad(emitter, x11, withOffset(from, offset), size);
      emitStore(emitter, x11, withOffset(to, offset), size);
    }
  });
}

void selectFill(Arm64Generator& generator, const LirNode& node) {
  Arm64Emitter& emitter = generator.emitter;
  int64_t byte = node.code & 0xff;
  if (node.immediate > arm64UnrolledBytes) {
    loadInteger(generator, x9, node.a);
    emitMovImmediate(emitter, x10, byte);
    emitMovImmediate(emitter, x11, node.immediate);
    return emitBlockRoutineCall(generator, BlockRoutine::Fill);
  }
  Arm64Scratch scratch;
  Arm64Memory to = memoryOperand(generator, node.a, 0, scratch);
  int pattern = byte == 0 ? int(xzr) : int(x11);
  // The multiplication repeats the byte in all eight places: 0xab becomes 0xabababababababab. Any
  // shorter store of the register then writes the right bytes too. Zero needs no register of its
  // own, as xzr supplies it.
  if (byte != 0) emitMovImmediate(emitter, x11, multiplyWrapping(byte, 0x0101010101010101));
  // Writes 16 bytes with the same register twice, which is allowed for a store pair. Two single
  // stores replace it where the offset does not fit.
  auto storePair = [&](const Arm64Memory& place) {
    if (isPairOffset(place.offset, 8)) {
      return emitLoadStorePair(emitter, Arm64Pair::StoreIntegers, pattern, pattern, place.base,
                               place.offset);
    }
    emitStore(emitter, pattern, place, 8);
    emitStore(emitter, pattern, withOffset(place, 8), 8);
  };
  forEachPiece(node.immediate, 32, [&](int32_t offset, int size) {
    Arm64Memory place = withOffset(to, offset);
    if (size < 16) return emitStore(emitter, pattern, place, size);
    // A piece of 32 bytes takes two rounds, at 0 and 16; one of 16 bytes takes one.
    for (int done = 0; done < size; done += 16) storePair(withOffset(place, done));
  });
}

// The arguments must already be in x9 to x11, since only the call itself is emitted here.
void emitBlockRoutineCall(Arm64Generator& generator, BlockRoutine routine) {
  Id<LirFunction> function = generator.blockRoutines.find(generator.module, routine);
  emitCallSymbol(generator.emitter, generator.module.functions[function].symbol);
}

}  // namespace rung
