/*
 * Turns nodes for integer and float arithmetic, conversions, memory access and switches into
 * x86-64 instructions. The value selectors take their operands from wherever `generator.locations`
 * puts them, compute in the register planned for the result or in a fixed one such as rax or xmm0,
 * and pass the outcome to `storeResult` or `storeFloat`. Operands that planning left without a
 * place of their own are folded into the instruction that uses them, so the tests made here must
 * agree with those made during planning. Selection also leaves state behind in the generator:
 * `doneNode` marks a remainder that is already computed, and the switch tables stay zero until
 * their recorded fixups are filled in.
 */
#include <algorithm>

#include "codegen/constant_division.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

// Kinds that are not listed become an addition, so a caller has to sort out multiplications and
// shifts first, as `selectEachInteger` does.
X86Packed packedOperation(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::Subtract: return X86Packed::Subtract;
    case LirOpKind::And: return X86Packed::And;
    case LirOpKind::Or: return X86Packed::Or;
    case LirOpKind::Xor: return X86Packed::Xor;
    default: return X86Packed::Add;
  }
}

/// Where to compute "a OP b".
int placeForSum(const X64Generator& generator, Id<LirNode> id, Id<LirNode>& a, Id<LirNode>& b,
                OperandScratch& scratch) {
  // A result that does not live in a register is computed in a scratch register and stored from
  // there.
  ValueLocation location = generator.locations[id];
  if (location.kind != LocationKind::Register) return scratch.take();
  if (isLoadedByUser(generator, b)) {
    // Here b is still in memory. If its address uses the place of the result, loading a there
    // would destroy the address before b is read.
    bool isNeeded = !isIn(generator, a, location.data) && reads(generator, b, location.data);
    // With a commutative operation, `loadFirstOperand` can load b into the place instead and leave
    // a as the second operand, so no scratch register is needed. That is ruled out when a is in
    // rax as a `Result`.
    bool canLoadFirst =
        isCommutative(generator.at(id).kind) && generator.locations[a].kind != LocationKind::Result;
    return isNeeded && !canLoadFirst ? scratch.take() : location.data;
  }
  // When b is not left in memory, the place is given up only if filling it with a would destroy b.
  return destroysSecond(generator, generator.at(id).kind, a, b, location.data) ? scratch.take()
                                                                               : location.data;
}

/// Loads one of the operands into the place of the result. The other one, which is left for b, is
/// still where it was.
void loadFirstOperand(X64Generator& generator, int place, Id<LirNode> a, Id<LirNode>& b,
                      OperandScratch& scratch) {
  // With the place rbx, a in rsi and b at [rbx + 8], this loads rbx from [rbx + 8] and makes a the
  // new b, so the caller adds rsi. Swapping like this is right only for commutative operations;
  // for others `placeForSum` has to pick a place that the address does not read.
  bool isNeeded = isLoadedByUser(generator, b) && reads(generator, b, place);
  if (!isNeeded || isIn(generator, a, place)) return loadInteger(generator, place, a);
  const LirNode& load = generator.at(b);
  emitLoad(generator.emitter, place, memoryOperand(generator, load.a, scratch), sizeOf(load.type));
  b = a;
}

/// Whether b should come first in a sum: instructions take constants as second operands, and rax
/// may be needed for the result.
bool isBetterFirst(const X64Generator& generator, Id<LirNode> a, Id<LirNode> b) {
  // This only gives the answer and the callers do the swap. `selectSum` must not ask for a
  // subtraction, where the order of the operands counts.
  return isImmediate(generator, a) || generator.locations[b].kind == LocationKind::Result;
}

/// How many of the lowest bytes "a & b" keeps, when it clears nothing but all above them; else 0.
int keptBytes(const X64Generator& generator, const LirNode& node, Id<LirNode> b) {
  // The mask is looked for in b alone, so this has to run after constants were moved there. Zero
  // extension also covers 0xffffffff, which a 64-bit "and" can't take as an immediate, because its
  // 32 bits are sign-extended.
  if (node.kind != LirOpKind::And || generator.at(b).kind != LirOpKind::IntConstant) return 0;
  switch (generator.at(b).immediate) {
    case 0xff: return 1;
    case 0xffff: return 2;
    case 0xffffffff: return 4;
    default: return 0;
  }
}

/// Whether the value is in a register with nothing but zeros above it. Loads see to that, and so do
/// operations on 32 bits, where sums are others: "lea" works on 64.
bool hasZerosAbove(const X64Generator& generator, Id<LirNode> value) {
  // An operation on 32 bits clears the upper half of its register. Sums can leave a carry there:
  // 0xffffffff + 1 by a 64-bit "lea" gives 0x100000000. A wrong true would let garbage into
  // divisions, shifts and conversions, while a needless false only costs an extension.
  const LirNode& node = generator.at(value);
  if (generator.locations[value].kind != LocationKind::Register) return false;
  switch (node.kind) {
    case LirOpKind::Load:
    case LirOpKind::ZeroExtend:
    case LirOpKind::IntCompare: return true;
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor:
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight: return sizeOf(node.type) == 4;
    default: return false;
  }
}

/// Loads the value with all 64 bits in order.
void loadExtended(X64Generator& generator, int reg, Id<LirNode> value, bool isSigned) {
  int size = sizeOf(generator.at(value).type);
  if (size == 8) return loadInteger(generator, reg, value);
  int from = integerIn(generator, value, reg);
  // Zeros above are of no use to a signed value: the byte 0xff has to become -1, not 255.
  bool isExtended = !isSigned && hasZerosAbove(generator, value);
  // Then a move is enough, of which that of 32 bits is the shortest.
  if (isExtended && from == reg) return;
  emitExtendReg(generator.emitter, reg, from, isExtended ? 4 : size, isSigned);
}

/// Leaves the quotient in rdx. The dividend, which may be negative, stays where it is; rax changes.
void emitSignedDivision(X64Generator& generator, int dividend, int64_t divisor) {
  // The dividend must be neither rdx nor rax, since both may be written before it is read for the
  // last time.
  X86Emitter& emitter = generator.emitter;
  if (std::has_single_bit(uint64_t(divisor))) {
    int exponent = std::countr_zero(uint64_t(divisor));
    emitMovRegReg(emitter, rdx, dividend);
    // Rounds towards zero: negative numbers first grow by divisor - 1.
    emitShiftImm(emitter, X86Shift::ArithmeticRight, rdx, 63);
    // For -7 / 8 the sign spreads to -1, this shift leaves 7, the sum is 0 and so is the quotient.
    // For a dividend that is not negative, 0 is added.
    emitShiftImm(emitter, X86Shift::LogicalRight, rdx, 64 - exponent);
    emitAluRegReg(emitter, X86Alu::Add, rdx, dividend, true);
    return emitShiftImm(emitter, X86Shift::ArithmeticRight, rdx, exponent);
  }
  // The division becomes a multiplication by a scaled reciprocal, of which the upper half of the
  // 128-bit product, in rdx, is kept.
  DivisionFactor numbers = divisionFactor(divisor);
  emitMovImm(emitter, rax, numbers.factor);
  emitGroup3(emitter, X86Group3::SignedMultiply, dividend, true);
  // A factor with its top bit set is read as 2^64 less than it stands for, so the upper half is
  // short by one dividend, which is added back.
  if (numbers.factor < 0) emitAluRegReg(emitter, X86Alu::Add, rdx, dividend, true);
  if (numbers.shift > 0) emitShiftImm(emitter, X86Shift::ArithmeticRight, rdx, numbers.shift);
  // So far the quotient is rounded down. Adding the sign bit of the dividend rounds it towards
  // zero: -7 / 3 arrives as -3 and becomes -2.
  emitMovRegReg(emitter, rax, dividend);
  emitShiftImm(emitter, X86Shift::LogicalRight, rax, 63);
  emitAluRegReg(emitter, X86Alu::Add, rdx, rax, true);
}

/// The same for a dividend of so many bits without a sign.
void emitUnsignedDivision(X64Generator& generator, int dividend, int64_t divisor, int bits) {
  // As with the signed form, the quotient ends in rdx and rax may change. The dividend must
  // already have zeros above its bits, since whole registers are multiplied and shifted.
  X86Emitter& emitter = generator.emitter;
  if (std::has_single_bit(uint64_t(divisor))) {
    emitMovRegReg(emitter, rdx, dividend);
    return emitShiftImm(emitter, X86Shift::LogicalRight, rdx, std::countr_zero(uint64_t(divisor)));
  }
  if (bits <= 32) {
    // For short dividends the product may fit into 64 bits, so that a plain multiplication and one
    // shift are enough. Without such a factor the wide form below takes over.
    if (std::optional<DivisionFactor> numbers = shortDivisionFactor(divisor)) {
      emitMovImm(emitter, rdx, numbers->factor);
      emitImulRegReg(emitter, rdx, dividend);
      return emitShiftImm(emitter, X86Shift::LogicalRight, rdx, numbers->shift);
    }
  }
  WideDivisionFactor numbers = wideDivisionFactor(divisor, std::max(bits, 63));
  // Shifting in rdx keeps the dividend's own register intact for a remainder. The path for large
  // factors reads the dividend again after the multiplication has overwritten rdx, so it relies on
  // there being no shift before.
  if (numbers.shiftBefore > 0) {
    emitMovRegReg(emitter, rdx, dividend);
    emitShiftImm(emitter, X86Shift::LogicalRight, rdx, numbers.shiftBefore);
    dividend = rdx;
  }
  emitMovImm(emitter, rax, int64_t(numbers.factor));
  emitGroup3(emitter, X86Group3::Multiply, dividend, true);
  if (numbers.isLarge) {
    // The sum with the dividend may take 65 bits: this is half of it.
    emitMovRegReg(emitter, rax, dividend);
    // A large factor has a 65th bit that the multiplication leaves out, so the dividend has to be
    // added to the upper half. Half the difference plus the upper half gives half of that sum
    // without overflow: for 10 and 6, (10 - 6) / 2 + 6 = 8 = (10 + 6) / 2.
    emitAluRegReg(emitter, X86Alu::Subtract, rax, rdx, true);
    emitShiftImm(emitter, X86Shift::LogicalRight, rax, 1);
    emitAluRegReg(emitter, X86Alu::Add, rdx, rax, true);
  }
  // The halving above has already done one step of the shift.
  int shift = numbers.shift - numbers.isLarge;
  if (shift > 0) emitShiftImm(emitter, X86Shift::LogicalRight, rdx, shift);
}

/// Rounds towards zero: negative numbers first grow by divisor - 1.
void selectShiftedQuotient(X64Generator& generator, Id<LirNode> id, int exponent) {
  // The exponent is at least 1 here, because `selectConstantDivision` takes 0 for "not possible".
  // The dividend is read twice, once for its sign and once for the sum, so its register or slot
  // must stay intact in between.
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, rax);
  // Without negative dividends there is nothing to correct, and the shift alone gives the
  // quotient.
  if (hasNonNegativeDividend(node)) {
    loadInteger(generator, place, node.a);
  } else {
    // Computing in the dividend's own register would destroy it before the sum; rax is free, as
    // `shiftedQuotient` accepts only dividends in registers or slots.
    if (isIn(generator, node.a, place)) place = rax;
    loadInteger(generator, place, node.a);
    // For a divisor of 2 only the sign bit itself is needed, and the next shift by 63 fetches it
    // without spreading it first: -3 gives 1, the sum is -2 and the quotient -1.
    if (exponent > 1) emitShiftImm(emitter, X86Shift::ArithmeticRight, place, 63);
    emitShiftImm(emitter, X86Shift::LogicalRight, place, 64 - exponent);
    OperandScratch scratch;
    emitAluValue(generator, X86Alu::Add, place, node.a, true, scratch);
  }
  emitShiftImm(emitter, X86Shift::ArithmeticRight, place, exponent);
  storeResult(generator, id, place);
}

// The quotient comes out in rdx. A remainder is then the dividend minus quotient times divisor,
// which is why the dividend is kept in its own register or in rcx, where the division steps leave
// it alone.
void selectConstantDivision(X64Generator& generator, Id<LirNode> id, int64_t divisor) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (int exponent = shiftedQuotient(generator, node)) {
    return selectShiftedQuotient(generator, id, exponent);
  }
  bool isSigned = isSignedDivision(node.kind);
  bool isInPlace = isDividedInPlace(generator, node, node.a);
  int dividend = isInPlace ? generator.locations[node.a].data : int(rcx);
  if (!isInPlace) loadExtended(generator, rcx, node.a, isSigned);
  // 0 bits stand for a dividend that may be negative.
  if (int bits = dividendBits(generator, node)) {
    emitUnsignedDivision(generator, dividend, divisor, bits);
  } else {
    emitSignedDivision(generator, dividend, divisor);
  }
  if (!isRemainder(node.kind)) return storeResult(generator, id, rdx);
  // The multiplication takes immediates of at most 32 bits with a sign. A larger divisor goes
  // through rax, which the division no longer needs at this point.
  if (fitsInt32(divisor)) {
    emitImulImm(emitter, rdx, rdx, int32_t(divisor));
  } else {
    emitMovImm(emitter, rax, divisor);
    emitImulRegReg(emitter, rdx, rax);
  }
  int place = resultRegister(generator, id, rax);
  // Here the product already occupies the place of the result, so it is negated and the dividend
  // added: 17 % 5 has the quotient 3 and the product 15, and -15 + 17 = 2.
  if (place == rdx) {
    emitGroup3(emitter, X86Group3::Negate, rdx, true);
    emitAluRegReg(emitter, X86Alu::Add, rdx, dividend, true);
  } else {
    emitMovRegReg(emitter, place, dividend);
    emitAluRegReg(emitter, X86Alu::Subtract, place, rdx, true);
  }
  storeResult(generator, id, place);
}

void selectRotation(X64Generator& generator, Id<LirNode> id, const Rotation& rotation) {
  X86Emitter& emitter = generator.emitter;
  X86Shift shift = rotation.isLeft ? X86Shift::RotateLeft : X86Shift::RotateRight;
  // The width has to fit the type, because bits pushed out at one end come in at the other: a
  // 32-bit value rotated in 64 bits would lose them to the upper half.
  bool isWide = sizeOf(generator.at(id).type) == 8;
  int place = resultRegister(generator, id, rax);
  // A variable count must be in cl. It is loaded before the value, which could otherwise overwrite
  // it in the place of the result.
  if (rotation.count) loadInteger(generator, rcx, rotation.count);
  loadInteger(generator, place, rotation.value);
  if (rotation.count) {
    emitShiftCl(emitter, shift, place, isWide);
  } else {
    emitShiftImm(emitter, shift, place, rotation.bits, isWide);
  }
  storeResult(generator, id, place);
}

}  // namespace

// --- Integers ---

int shiftedQuotient(const FunctionPlan& plan, const LirNode& division) {
  // Returns the exponent of the divisor, so 8 gives 3. A divisor of 1 gives 0, the same answer as
  // "not possible", and takes the general path. The dividend has to be in a register or slot,
  // because `selectShiftedQuotient` reads it again after rax may have been overwritten.
  std::optional<int64_t> divisor = constantDivisor(plan, division);
  LocationKind where = plan.locations[division.a].kind;
  bool isPossible = divisor && std::has_single_bit(uint64_t(*divisor)) &&
                    division.kind == LirOpKind::SignedDivide && sizeOf(division.type) == 8 &&
                    (where == LocationKind::Register || where == LocationKind::Slot);
  return isPossible ? std::countr_zero(uint64_t(*divisor)) : 0;
}

// Serves for the dividend of a constant division and for the divisor of any other. Narrower values
// need extending first, and rdx is overwritten by the division itself.
bool isDividedInPlace(const FunctionPlan& plan, const LirNode& division, Id<LirNode> operand) {
  ValueLocation place = plan.locations[operand];
  return sizeOf(division.type) == 8 && place.kind == LocationKind::Register &&
         place.data != int(rdx);
}

// Adds a truth value to a number without a branch, by way of the carry flag.
void selectCount(X64Generator& generator, Id<LirNode> id, const CountedTruth& count) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  auto [truth, number] = count;
  OperandScratch scratch;
  ValueLocation location = generator.locations[id];
  // The number is written to the place before the truth value is read, so the place must not be
  // part of the truth value or of its address.
  bool isFree = location.kind == LocationKind::Register && !reads(generator, truth, location.data);
  int place = isFree ? location.data : scratch.take();
  // Loading the number before the comparison keeps other instructions from coming between the
  // comparison and the use of its carry.
  loadInteger(generator, place, number);
  // A truth value that does not hold is below 1.
  if (isLoadedByUser(generator, truth)) {
    X86Memory memory = memoryOperand(generator, generator.at(truth).a, scratch);
    emitAluMemImm(emitter, X86Alu::Compare, memory, 1, 1);
  } else {
    emitCompareByteImm(emitter, integerIn(generator, truth, scratch), 1);
  }
  // Subtracting -1 and the carry adds 1 only when there is no carry. With the number 5, a truth
  // value of 1 gives 5 + 1 - 0 = 6, and 0 gives 5 + 1 - 1 = 5.
  emitAluImm(emitter, X86Alu::SubtractWithBorrow, place, -1, sizeOf(node.type) == 8);
  storeResult(generator, id, place);
}

// Selects additions, subtractions and bitwise operations. The special forms are tried from the
// most to the least specific, and the plain form of two operands comes last.
void selectSum(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  // Only operands that planning gave no place can be the parts of a rotation. If they turn out to
  // be something else, the empty `Rotation` lets the other forms have their turn.
  bool isRotation = generator.locations[a].kind == LocationKind::None &&
                    generator.locations[b].kind == LocationKind::None;
  if (Rotation rotation = isRotation ? rotationOf(generator, node) : Rotation{}; rotation.value) {
    return selectRotation(generator, id, rotation);
  }
  if (CountedTruth count = countedTruth(generator, node); count.truth) {
    return selectCount(generator, id, count);
  }
  // Computes an address-like sum with one "lea": p + (i << 3) becomes [p + i * 8]. The scale is
  // stored as the shift count, here 3.
  if (isScaledSum(generator, node)) {
    OperandScratch taken;
    X86Memory memory = memoryOperand(generator, a, taken);
    const LirNode& shift = generator.at(b);
    memory.index = integerIn(generator, shift.a, taken);
    memory.scale = int(generator.at(shift.b).immediate);
    int place = resultRegister(generator, id, rax);
    emitLea(emitter, place, memory);
    return storeResult(generator, id, place);
  }
  // Subtraction keeps its order, since a - b is not b - a.
  if (node.kind != LirOpKind::Subtract && isBetterFirst(generator, a, b)) std::swap(a, b);
  OperandScratch scratch;
  if (int bytes = keptBytes(generator, node, b)) {
    int place = resultRegister(generator, id, rax);
    emitExtendReg(emitter, place, integerIn(generator, a, place), bytes, false);
    return storeResult(generator, id, place);
  }
  X86Alu operation = sumOperation(node.kind);
  if (node.kind == LirOpKind::Subtract) {
    int place = resultRegister(generator, id, rax);
    bool isNegation = isImmediate(generator, a) && generator.at(a).immediate == 0;
    // If b is already in the place of the result, loading a there would destroy it. So b is
    // negated and a added: 10 - 3 becomes -3 + 10. With a constant 0 for a, the negation alone is
    // the result.
    if (isNegation || (isIn(generator, b, place) && !isIn(generator, a, place))) {
      loadInteger(generator, place, b);
      emitGroup3(emitter, X86Group3::Negate, place, true);
      if (!isNegation) emitAluValue(generator, X86Alu::Add, place, a, true, scratch);
      return storeResult(generator, id, place);
    }
  }
  bool isSum = operation == X86Alu::Add || operation == X86Alu::Subtract;
  // `INT32_MIN` is left out because its negation, needed for a subtraction, does not fit into 32
  // bits.
  bool addsNumber = isSum && isImmediate(generator, b) && generator.at(b).immediate != INT32_MIN;
  auto distance = int32_t(addsNumber ? generator.at(b).immediate : 0);
  if (operation == X86Alu::Subtract) distance = -distance;
  // The number becomes part of the displacement from the symbol, so no addition is emitted.
  if (addsNumber && generator.at(a).kind == LirOpKind::SymbolAddress) {
    int place = resultRegister(generator, id, rax);
    emitLea(emitter, place, {.displacement = distance, .symbol = generator.at(a).symbol});
    return storeResult(generator, id, place);
  }
  int place = placeForSum(generator, id, a, b, scratch);
  // One instruction for the move and the sum.
  ValueLocation first = generator.locations[a];
  // A first operand that is in no register gets the place itself as base, which rules out the
  // "lea" forms below, since it still has to be loaded.
  int base = first.kind == LocationKind::Register ? first.data
             : first.kind == LocationKind::Result ? int(rax)
                                                  : place;
  if (isSum && base != place) {
    // With a in rsi and the place rbx, "a - 8" becomes lea rbx, [rsi - 8].
    if (addsNumber) {
      emitLea(emitter, place, {.base = base, .displacement = distance});
      return storeResult(generator, id, place);
    }
    // Only an addition can take a second register this way; "lea" has no form that subtracts one.
    if (operation == X86Alu::Add && generator.locations[b].kind == LocationKind::Register) {
      emitLea(emitter, place, {.base = base, .index = generator.locations[b].data});
      return storeResult(generator, id, place);
    }
  }
  // This may exchange a and b, so the next line has to use the b it leaves behind.
  loadFirstOperand(generator, place, a, b, scratch);
  emitAluValue(generator, operation, place, b, sizeOf(node.type) == 8, scratch);
  storeResult(generator, id, place);
}

namespace {

/// Multiplies by 3, 5 or 9 times a power of two, or by a number next to one, without a
/// multiplication, which takes longer. False for other numbers, and when no register is free for
/// it.
bool selectShiftedProduct(X64Generator& generator, Id<LirNode> id, Id<LirNode> a, int64_t factor) {
  // Returns false before emitting anything, so that the caller can still fall back to a
  // multiplication.
  X86Emitter& emitter = generator.emitter;
  int zeros = std::countr_zero(uint64_t(factor));
  // Splits the factor into an odd part and a power of two: 40 is 5 << 3. For 0 there are 64 zeros,
  // and the mask turns that into a valid shift by 0.
  int64_t odd = factor >> (zeros & 63);
  if (odd == 3 || odd == 5 || odd == 9) {
    int place = resultRegister(generator, id, rax);
    int from = integerIn(generator, a, place);
    // The value is added to 2, 4 or 8 times itself. For 40 the scale is log2(5 - 1) = 2, giving 5
    // times the value, and the shift by 3 below completes it.
    emitLea(emitter, place,
            {.base = from, .index = from, .scale = std::countr_zero(uint64_t(odd - 1))});
    if (zeros > 0) emitShiftImm(emitter, X86Shift::Left, place, zeros);
    storeResult(generator, id, place);
    return true;
  }
  bool isAbove = std::has_single_bit(uint64_t(factor - 1));
  // The lower bound keeps out 0, 1 and 2, which also lie next to a power of two.
  bool isNext = factor > 4 && (isAbove || std::has_single_bit(uint64_t(factor + 1)));
  int place = resultRegister(generator, id, rax);
  // Both the shifted value and the original are needed at once. If the place is rax and the value
  // has no register of its own, it would be loaded into rax as well, with no second copy.
  if (!isNext || (place == rax && generator.locations[a].kind != LocationKind::Register)) {
    return false;
  }
  int from = integerIn(generator, a, rax);
  int other = from == place ? int(rax) : from;
  // When the value is in the place itself, the copy in rax keeps the original; otherwise the
  // value's own register does and the place gets the copy. Times 7, the value 6 becomes 6 << 3 =
  // 48, minus 6 gives 42.
  emitMovRegReg(emitter, from == place ? other : place, from);
  emitShiftImm(emitter, X86Shift::Left, place,
               std::countr_zero(uint64_t(isAbove ? factor - 1 : factor + 1)));
  emitAluRegReg(emitter, isAbove ? X86Alu::Add : X86Alu::Subtract, place, other, true);
  storeResult(generator, id, place);
  return true;
}

}  // namespace

// Constants go second, where cheap shifts and sums are tried first and the multiplication with an
// immediate comes next. Other products choose their place and first operand just as `selectSum`
// does.
void selectProduct(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  Id<LirNode> a = generator.at(id).a;
  Id<LirNode> b = generator.at(id).b;
  if (isBetterFirst(generator, a, b)) std::swap(a, b);
  if (isImmediate(generator, b)) {
    if (selectShiftedProduct(generator, id, a, generator.at(b).immediate)) return;
    int place = resultRegister(generator, id, rax);
    // This form has a separate target, so a value that is in a register need not be moved first.
    emitImulImm(emitter, place, integerIn(generator, a, place), int32_t(generator.at(b).immediate));
    return storeResult(generator, id, place);
  }
  OperandScratch scratch;
  int place = placeForSum(generator, id, a, b, scratch);
  loadFirstOperand(generator, place, a, b, scratch);
  ValueLocation second = generator.locations[b];
  if (isLoadedByUser(generator, b)) {
    emitImulRegMem(emitter, place, memoryOperand(generator, generator.at(b).a, scratch));
  } else if (second.kind == LocationKind::Slot) {
    emitImulRegMem(emitter, place, frameSlot(second.data));
  } else {
    emitImulRegReg(emitter, place, integerIn(generator, b, scratch));
  }
  storeResult(generator, id, place);
}

void selectShift(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  X86Shift shift = shiftOperation(node.kind);
  bool isConstant = generator.at(node.b).kind == LirOpKind::IntConstant;
  int place = resultRegister(generator, id, rax);
  // The count goes to rcx before the value is loaded, as the place of the result may be where the
  // count was.
  if (!isConstant) loadInteger(generator, rcx, node.b);
  // 32 bits move on their own; fewer than that need all above them in order.
  bool isWide = sizeOf(node.type) != 4;
  // A left shift never brings upper bits down, so garbage there does no harm. A right shift does:
  // the byte 0x80 with a stray bit above it, 0x180, would shift to 0xc0 instead of 0x40.
  if (shift == X86Shift::Left || !isWide) {
    loadInteger(generator, place, node.a);
  } else {
    loadExtended(generator, place, node.a, shift == X86Shift::ArithmeticRight);
  }
  if (isConstant) {
    emitShiftImm(emitter, shift, place, int(generator.at(node.b).immediate & 63), isWide);
  } else {
    emitShiftCl(emitter, shift, place, isWide);
  }
  storeResult(generator, id, place);
}

void selectDivision(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (std::optional<int64_t> divisor = constantDivisor(generator, node)) {
    return selectConstantDivision(generator, id, *divisor);
  }
  // The quotient before it has already stored this remainder.
  if (id == generator.doneNode) return;
  bool isSigned = isSignedDivision(node.kind);
  bool isInPlace = isDividedInPlace(generator, node, node.b);
  int divisor = isInPlace ? generator.locations[node.b].data : int(rcx);
  // The divisor is fetched before rax is filled with the dividend, so that one waiting in rax is
  // not lost.
  if (!isInPlace) loadExtended(generator, rcx, node.b, isSigned);
  loadExtended(generator, rax, node.a, isSigned);
  // The processor divides the 128 bits of rdx and rax together, so rdx must hold copies of the
  // sign or zeros. Narrower types were extended above and divide in 64 bits as well.
  if (isSigned) {
    emitCqo(emitter);
    emitGroup3(emitter, X86Group3::SignedDivide, divisor, true);
  } else {
    emitMovImm(emitter, rdx, 0);
    emitGroup3(emitter, X86Group3::Divide, divisor, true);
  }
  // One instruction yields both quotient and remainder. If the matching remainder is wanted too,
  // it is stored now and noted in `doneNode`, so that its own turn emits nothing.
  if (Id<LirNode> remainder = remainderOf(generator, node)) {
    generator.doneNode = remainder;
    // A quotient that is needed behind the remainder is in no register that divisions destroy.
    if (!isIn(generator, id, rdx)) storeResult(generator, id, rax);
    return storeResult(generator, remainder, rdx);
  }
  storeResult(generator, id, isRemainder(node.kind) ? rdx : rax);
}

// Works on 64 bits whatever the type, so a narrow result may have garbage above it;
// `hasZerosAbove` accordingly does not count these kinds.
void selectUnary(X64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, rax);
  loadInteger(generator, place, node.a);
  emitGroup3(generator.emitter, node.kind == LirOpKind::Negate ? X86Group3::Negate : X86Group3::Not,
             place, true);
  storeResult(generator, id, place);
}

void selectCompare(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (node.kind == LirOpKind::FloatCompare) {
    emitFloatCompare(generator, node);
    emitExtendReg(emitter, rax, rax, 1, false);
    return storeResult(generator, id, rax);
  }
  X86Condition condition = emitIntegerCompare(generator, node);
  int place = resultRegister(generator, id, rax);
  emitSetcc(emitter, condition, place);
  // "setcc" writes a single byte and leaves the rest of the register as it was. `hasZerosAbove`
  // relies on the zeros made here. Clearing the register beforehand instead could destroy an
  // operand of the comparison.
  emitExtendReg(emitter, place, place, 1, false);
  storeResult(generator, id, place);
}

void selectTruncate(X64Generator& generator, Id<LirNode> id) {
  // Emits no masking: the upper bits stay, and users that depend on them go through
  // `loadExtended`.
  storeResult(generator, id, integerIn(generator, generator.at(id).a, rax));
}

void selectExtension(X64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, rax);
  if (isLoadedByUser(generator, node.a)) {
    const LirNode& load = generator.at(node.a);
    OperandScratch scratch;
    // The load that was left to this node is done together with the extension, in the width of the
    // loaded type.
    emitLoad(generator.emitter, place, memoryOperand(generator, load.a, scratch), sizeOf(load.type),
             true);
    return storeResult(generator, id, place);
  }
  loadExtended(generator, place, node.a, node.kind == LirOpKind::SignExtend);
  storeResult(generator, id, place);
}

// --- Floats ---

void selectFloatToInteger(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int size = sizeOf(generator.at(node.a).type);
  // The processor's conversion is signed, so only unsigned 64-bit results can exceed it; shorter
  // unsigned ones fit into its positive range.
  bool needsUpperHalf = node.kind == LirOpKind::FloatToUnsigned && sizeOf(node.type) == 8;
  if (!needsUpperHalf) {
    int place = resultRegister(generator, id, rax);
    int from = floatIn(generator, node.a, 0);
    emitCvttFloatToInt(emitter, place, from, size);
    bool mayBeOutOfRange = node.kind == LirOpKind::FloatToSigned && sizeOf(node.type) == 8;
    // For numbers out of range and for NaN the instruction itself yields `INT64_MIN`, so signed
    // 64-bit results go through a correction.
    if (mayBeOutOfRange) {
      correctConversion(emitter, place, from, size,
                        [&](int64_t number) { emitMovImm(emitter, place, number); });
    }
    return storeResult(generator, id, place);
  }
  // Numbers from 2^63 on are converted below it, and their top bit is set afterwards.
  loadFloat(generator, 0, node.a);
  // These are the bits of 2^63 as a float of 4 or of 8 bytes.
  emitMovImm(emitter, r11, size == 4 ? 0x5f000000 : 0x43e0000000000000);
  emitMovGprToXmm(emitter, 1, r11, size);
  emitUcomis(emitter, 0, 1, size);
  // An unordered comparison sets the carry too, so NaN takes this branch as well.
  int64_t small = emitJccRel32(emitter, X86Condition::Below);
  // 2^63 + 2048 becomes 2048 here, and flipping the top bit afterwards gives 0x8000000000000800.
  emitSseArith(emitter, X86Sse::Subtract, 0, 1, size);
  emitCvttFloatToInt(emitter, rax, 0, size);
  emitMovImm(emitter, rcx, INT64_MIN);
  emitAluRegReg(emitter, X86Alu::Xor, rax, rcx, true);
  int64_t done = emitJmpRel32(emitter);
  patchRel32(emitter, small, emitter.position());
  emitCvttFloatToInt(emitter, rax, 0, size);
  patchRel32(emitter, done, emitter.position());
  storeResult(generator, id, rax);
}

void selectIntegerToFloat(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int size = sizeOf(node.type);
  bool isSigned = node.kind == LirOpKind::SignedToFloat;
  loadExtended(generator, rax, node.a, isSigned);
  int place = resultRegister(generator, id, 0);
  // The conversion writes only the lowest part of the register. Clearing it first avoids waiting
  // for whatever was computed there before.
  emitXorps(emitter, place, place);
  // A shorter unsigned value was extended with zeros, so as a signed 64-bit number it is still the
  // same.
  if (isSigned || sizeOf(generator.at(node.a).type) < 8) {
    emitCvtIntToFloat(emitter, place, rax, size);
    return storeResult(generator, id, place);
  }
  // Numbers from 2^63 on are halved first; the lowest bit stays in play for the rounding.
  emitTestRegReg(emitter, rax, rax, true);
  int64_t large = emitJccRel32(emitter, X86Condition::Sign);
  emitCvtIntToFloat(emitter, place, rax, size);
  int64_t done = emitJmpRel32(emitter);
  patchRel32(emitter, large, emitter.position());
  emitMovRegReg(emitter, rcx, rax);
  emitShiftImm(emitter, X86Shift::LogicalRight, rcx, 1);
  // Without the lowest bit a number just above the middle would look like a tie. 2^63 + 1025
  // halves to 2^62 + 512, which as a double rounds to even, down to 2^62; with the bit it is 2^62
  // + 513 and rounds up, giving 2^63 + 2048 after doubling.
  emitAluImm(emitter, X86Alu::And, rax, 1, true);
  emitAluRegReg(emitter, X86Alu::Or, rcx, rax, true);
  emitCvtIntToFloat(emitter, place, rcx, size);
  // Doubling only changes the exponent, so it adds no second rounding.
  emitSseArith(emitter, X86Sse::Add, place, place, size);
  patchRel32(emitter, done, emitter.position());
  storeResult(generator, id, place);
}

// The bits stay as they are, so an instruction is needed only to move them between integer and
// float registers. Within one kind of register the value is passed on from where it is.
void selectBitCast(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  bool fromFloat = isFloatNode(generator.at(node.a));
  bool toFloat = isFloatNode(node);
  int size = sizeOf(node.type);
  if (fromFloat && toFloat) {
    storeResult(generator, id, floatIn(generator, node.a, 0));
  } else if (fromFloat) {
    int place = resultRegister(generator, id, rax);
    emitMovXmmToGpr(emitter, place, floatIn(generator, node.a, 0), size);
    storeResult(generator, id, place);
  } else if (toFloat && isLoadedByUser(generator, node.a)) {
    // A load left to this node goes straight into the float register, without a detour through an
    // integer one.
    int place = resultRegister(generator, id, 0);
    OperandScratch scratch;
    emitSseLoad(emitter, place, memoryOperand(generator, generator.at(node.a).a, scratch), size);
    storeResult(generator, id, place);
  } else if (toFloat) {
    int place = resultRegister(generator, id, 0);
    emitMovGprToXmm(emitter, place, integerIn(generator, node.a, rax), size);
    storeResult(generator, id, place);
  } else {
    storeResult(generator, id, integerIn(generator, node.a, resultRegister(generator, id, rax)));
  }
}

void selectJoinedFloats(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  bool areShort = generator.at(node.a).type == LirValueType::Float32;
  if (areShort && node.a == node.b) {
    // The selector 0 copies the lowest float into all four parts.
    emitPshufd(emitter, place, floatIn(generator, node.a, 0), 0);
    return storeFloat(generator, id, place);
  }
  // Loading a into the place would destroy b there, so the pair is built in xmm0 and moved by
  // `storeFloat`.
  if (node.a != node.b && isIn(generator, node.b, place)) place = 0;
  loadFloat(generator, place, node.a);
  if (node.a == node.b) {
    emitUnpcklpd(emitter, place, place);
  } else if (std::optional<X86Memory> memory = floatInMemory(generator, node.b)) {
    areShort ? emitInsertpsMem(emitter, place, *memory) : emitMovhpdLoad(emitter, place, *memory);
  } else {
    // If b has to be loaded, it goes to xmm1, since xmm0 may hold a.
    int second = floatIn(generator, node.b, 1);
    areShort ? emitInsertps(emitter, place, second) : emitUnpcklpd(emitter, place, second);
  }
  storeFloat(generator, id, place);
}

void selectGroupItem(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  bool isEverywhere = isGroup(node.type);
  if (isEverywhere || (node.code != 0 && node.type == LirValueType::Float32)) {
    // Two bits of the selector choose the source of each part. Times 0x55, the item is repeated
    // for all four: item 2 gives 0xaa. Times 1, only the lowest part gets the item, which is all
    // that a single float needs.
    emitPshufd(emitter, place, floatIn(generator, node.a, 0),
               node.code * (isEverywhere ? 0x55 : 1));
    return storeFloat(generator, id, place);
  }
  loadFloat(generator, place, node.a);
  // What is left is item 0, which is in the lowest part already, or the upper of two doubles,
  // which is copied down.
  if (node.code != 0) emitUnpckhpd(emitter, place, place);
  storeFloat(generator, id, place);
}

void selectEachInteger(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  // `code` holds the operation to apply to each part. A missing b means a shift by the constant in
  // `immediate`.
  auto kind = LirOpKind(node.code);
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  int place = resultRegister(generator, id, 0);
  // If loading a would destroy b, the work is done in xmm0; b, if it needs loading, goes to xmm1
  // below and so does not collide with it.
  if (b && destroysSecond(generator, kind, a, b, place)) place = 0;
  loadFloat(generator, place, a);
  if (!b) {
    emitPackedShift(emitter, shiftOperation(kind), place, int(node.immediate));
  } else if (kind == LirOpKind::Multiply) {
    emitPackedMultiply(emitter, place, floatIn(generator, b, 1));
  } else {
    emitPackedInteger(emitter, packedOperation(kind), place, floatIn(generator, b, 1));
  }
  storeFloat(generator, id, place);
}

// --- Memory ---

void selectLoad(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  OperandScratch scratch;
  X86Memory memory = memoryOperand(generator, node.a, scratch);
  if (isFloatNode(node)) {
    int place = resultRegister(generator, id, 0);
    emitSseLoad(emitter, place, memory, sizeOf(node.type));
    return storeResult(generator, id, place);
  }
  int place = resultRegister(generator, id, rax);
  // Narrow integers are loaded with zeros above them, as `hasZerosAbove` assumes.
  emitLoad(emitter, place, memory, sizeOf(node.type));
  storeResult(generator, id, place);
}

void selectStore(X64Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& value = generator.at(node.a);
  int size = sizeOf(node.type);
  OperandScratch scratch;
  // A sum that frame planning left to this instruction.
  bool isUpdate = generator.locations[node.a].kind == LocationKind::None;
  // For an update the memory itself is the first operand of the sum and its target, so only the
  // second operand is fetched. The first is never loaded here and must be what lies at that
  // address.
  Id<LirNode> operand = isUpdate ? value.b : node.a;
  bool isDirect = isFloatNode(node) || isImmediate(generator, operand);
  // The value and the address draw on the same scratch registers, which keeps the address from
  // overwriting the value. -1 means that no integer register is needed.
  int from = isDirect ? -1 : integerIn(generator, operand, scratch);
  X86Memory memory = memoryOperand(generator, node.b, scratch);
  if (isUpdate) {
    X86Alu operation = sumOperation(value.kind);
    return from >= 0 ? emitAluMemReg(emitter, operation, memory, from, size)
                     : emitAluMemImm(emitter, operation, memory,
                                     int32_t(generator.at(operand).immediate), size);
  }
  if (isFloatNode(node)) {
    return emitSseStore(emitter, floatIn(generator, node.a, 0), memory, size);
  }
  if (isImmediate(generator, node.a)) {
    return emitStoreImm(emitter, memory, size, int32_t(value.immediate));
  }
  emitStore(emitter, from, memory, size);
}

void selectCopy(X64Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  // Long blocks go to a shared routine, which expects the target in r10, the source in r11 and the
  // count in rcx.
  if (node.immediate > largestUnrolledBlock(generator)) {
    loadInteger(generator, r10, node.a);
    loadInteger(generator, r11, node.b);
    emitMovImm(emitter, rcx, node.immediate);
    return emitBlockRoutineCall(generator, BlockRoutine::CopyForward);
  }
  OperandScratch scratch{.taken = 1};  // rax moves the data
  X86Memory to = memoryOperand(generator, node.a, scratch);
  X86Memory from = memoryOperand(generator, node.b, scratch);
  // Numbers of 32 bits are mostly written one by one, or four at once. Larger ones could be read
  // faster one by one when they have just been written.
  int largest = hasShortNumbers(LirTypeSet(node.code)) ? 16 : 8;
  // Each piece is stored before the next is loaded, so a target that begins inside the source
  // would overwrite bytes still to be read.
  forEachPiece(node.immediate, largest, [&](int32_t offset, int size) {
    if (size == 16) {
      emitMovupsLoad(emitter, 0, withOffset(from, offset));
      return emitMovupsStore(emitter, 0, withOffset(to, offset));
    }
    emitLoad(emitter, rax, withOffset(from, offset), size);
    emitStore(emitter, rax, withOffset(to, offset), size);
  });
}

void selectFill(X64Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  // Only the lowest byte of `code` is the one to fill with.
  int64_t byte = node.code & 0xff;
  if (node.immediate > largestUnrolledBlock(generator)) {
    loadInteger(generator, r10, node.a);
    emitMovImm(emitter, r11, byte);
    emitMovImm(emitter, rcx, node.immediate);
    return emitBlockRoutineCall(generator, BlockRoutine::Fill);
  }
  // As in `selectCopy`, rax is kept out of the address.
  OperandScratch scratch{.taken = 1};
  emitUnrolledFill(emitter, memoryOperand(generator, node.a, scratch), byte, node.immediate);
}

// --- Control ---

void selectSwitch(X64Generator& generator, const LirNode& node) {
  // Jumps through a table that has one entry for each value from `immediate` on, without gaps;
  // values outside go to `target`.
  X86Emitter& emitter = generator.emitter;
  std::span<const Id<LirBlock>> cases = lirBlocks(generator.module, node);
  loadExtended(generator, rax, node.a, true);
  if (fitsInt32(node.immediate)) {
    if (node.immediate != 0) {
      emitAluImm(emitter, X86Alu::Subtract, rax, int32_t(node.immediate), true);
    }
  } else {
    // A subtraction takes no immediate of more than 32 bits.
    emitMovImm(emitter, r11, node.immediate);
    emitAluRegReg(emitter, X86Alu::Subtract, rax, r11, true);
  }
  emitAluImm(emitter, X86Alu::Compare, rax, int32_t(cases.size()), true);
  // The comparison is without a sign, so one branch catches both sides. With 5 cases from 10 on,
  // 12 becomes 2 and picks the third entry, while 9 becomes -1, which counts as a huge number and
  // goes to `target`.
  emitBranchFixup(generator, emitJccRel32(emitter, X86Condition::AboveOrEqual), node.target);
  // The table follows the code, so its address is patched in once its position is known.
  int64_t field = emitLeaRel32(emitter, r11);
  // Entries are 4 bytes long, hence the scale of 2, and hold signed distances from the start of
  // the table, to which r11 is then added.
  emitLoad(emitter, rax, {.base = r11, .index = rax, .scale = 2}, 4, true);
  emitAluRegReg(emitter, X86Alu::Add, rax, r11, true);
  emitJmpReg(emitter, rax);
  int64_t table = emitter.position();
  patchRel32(emitter, field, table);
  generator.tableAddressFields.push_back(field);
  for (Id<LirBlock> block : cases) {
    // The zero written here is a placeholder. The fixup notes where the entry is, which table it
    // counts from and the block that finally stands for this case.
    generator.tableFixups.push_back({emitter.position(), table, generator.redirects[block]});
    emitWord32(emitter, 0);
  }
}

void emitBlockRoutineCall(X64Generator& generator, BlockRoutine routine) {
  // The routines advance or use up their arguments, so the emitter must not count on the earlier
  // contents of these registers. Callers have to load them before calling this.
  for (int reg : {rcx, r10, r11}) noteChange(generator.emitter, reg);
  Id<LirFunction> function = generator.blockRoutines.find(generator.module, routine);
  emitCallRel32(generator.emitter, generator.module.functions[function].symbol);
}

}  // namespace rung
