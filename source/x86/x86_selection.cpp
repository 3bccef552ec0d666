/*
 * Turns integer, memory and block operations into x86 instructions. The select functions ask for
 * their operands as halves of 32 bits, compute in eax, ecx and edx or in the register of the
 * result, and hand the outcome to storeLow, storePair or storeFloat. Values of 64 bits travel as
 * the pair edx:eax and mostly have a wide variant of their own. Because the working registers are
 * shared, the order of the loads matters: lowerHalf and memoryOperand may overwrite ecx, and
 * loading a pair overwrites both eax and edx.
 */
#include <algorithm>

#include "x86/x86_generator.h"

namespace rung {

// --- Integers ---

namespace {

/// The operations on the lower and the upper half.
struct SumOperations {
  X86Alu low = X86Alu::Add;
  X86Alu high = X86Alu::AddWithCarry;
};

// For Add and Subtract the upper half consumes the carry or borrow that the lower half leaves in
// the flags, so nothing that changes flags may be emitted between the two. Other operations treat
// the halves independently and use the same instruction twice.
SumOperations sumOperations(LirOpKind kind) {
  X86Alu low = sumOperation(kind);
  X86Alu high = low == X86Alu::Add        ? X86Alu::AddWithCarry
                : low == X86Alu::Subtract ? X86Alu::SubtractWithBorrow
                                          : low;
  return {low, high};
}

/// Whether the operation leaves everything as it is.
bool isNeutral(X86Alu operation, const X86Half& half) {
  // -1 keeps all bits under And, and 0 changes nothing for the others. With a carry or borrow even
  // 0 has an effect: for 0xffffffff + 1 the upper half of the constant is 0, yet the carry must
  // still be added.
  return half.isConstant(operation == X86Alu::And ? -1 : 0) && operation != X86Alu::AddWithCarry &&
         operation != X86Alu::SubtractWithBorrow;
}

bool isInResult(const X86Generator& generator, Id<LirNode> value) {
  return generator.locations[value].kind == LocationKind::Result;
}

/// "x = x + b" where x has a slot.
void selectSumInPlace(X86Generator& generator, const LirNode& node, Id<LirNode> b, int32_t slot) {
  X86Emitter& emitter = generator.emitter;
  auto [low, high] = sumOperations(node.kind);
  bool wide = isWide(node);
  X86Half lower = lowerHalf(generator, b);
  X86Half upper = upperHalf(generator, b);
  auto load = [&](X86Half& half, int reg) {
    // An x86 instruction has at most one operand in memory, and here that is the slot of x. Halves
    // of b that are in memory therefore go through a register.
    if (half.kind != X86Half::Memory) return;
    loadHalf(generator, reg, half);
    half = {X86Half::Register, reg};
  };
  // Both loads come before the first operation, so that the upper operation directly follows the
  // lower one whose carry it needs.
  load(lower, eax);
  if (wide) load(upper, edx);
  auto emit = [&](X86Alu operation, const X86Half& half, bool isUpper) {
    if (half.kind == X86Half::Register) {
      emitAluMemReg(emitter, operation, frameHalf(slot, isUpper), half.data, 4);
    } else {
      emitAluMemImm(emitter, operation, frameHalf(slot, isUpper), half.data, 4);
    }
  };
  bool skipsLower = isNeutral(low, lower);
  // Adding 0x500000000 has a lower half of 0, so only a plain Add of 5 to the upper half remains.
  // AddWithCarry would pick up whatever an earlier instruction left in the flag.
  if (skipsLower) high = low;  // there is no carry
  if (!skipsLower) emit(low, lower, false);
  if (wide && !isNeutral(high, upper)) emit(high, upper, true);
}

void selectWideSum(X86Generator& generator, Id<LirNode> id, Id<LirNode> a, Id<LirNode> b) {
  auto [low, high] = sumOperations(generator.at(id).kind);
  // From here on eax and edx belong to a. A commutative b that was in these registers has already
  // been swapped into a by selectSum.
  loadPair(generator, a);
  X86Half lower = lowerHalf(generator, b);
  X86Half upper = upperHalf(generator, b);
  auto emit = [&](X86Alu operation, int reg, const X86Half& half) {
    if (isNeutral(operation, half)) return;
    // And with 0 becomes a move of 0. Only And takes this path, and it passes no carry between the
    // halves, so the move need not preserve flags.
    bool clears = operation == X86Alu::And && half.isConstant(0);
    clears ? emitMovImm(generator.emitter, reg, 0) : emitAlu(generator, operation, reg, half);
  };
  emit(low, eax, lower);
  if (isNeutral(low, lower)) high = low;  // there is no carry
  emit(high, edx, upper);
  storePair(generator, id);
}

/// Multiplies `reg` by half of a value.
void emitMultiply(X86Generator& generator, int reg, const X86Half& half) {
  X86Emitter& emitter = generator.emitter;
  switch (half.kind) {
    case X86Half::Register: return emitImulRegReg(emitter, reg, half.data);
    case X86Half::Memory: return emitImulRegMem(emitter, reg, half.memory);
    case X86Half::Constant: return emitImulImm(emitter, reg, reg, half.data);
  }
}

/// low(a) * low(b), and both mixed products into its upper half.
void selectWideProduct(X86Generator& generator, Id<LirNode> id, Id<LirNode> a, Id<LirNode> b) {
  // The product of the two upper halves would start at bit 64 and is dropped. For a = 2^32 + 2 and
  // b = 3, edx becomes 1 * 3 = 3 and is kept in ecx, the full multiplication gives edx:eax = 0:6,
  // and adding ecx makes it 3:6.
  X86Emitter& emitter = generator.emitter;
  loadPair(generator, a);
  X86Half lower = lowerHalf(generator, b);
  X86Half upper = upperHalf(generator, b);
  emitMultiply(generator, edx, lower);
  // Without an upper half of b one mixed product is 0, which saves a multiplication. In both
  // branches ecx ends up with the sum of the mixed products, because the multiplication below
  // overwrites edx.
  if (upper.isConstant(0)) {
    emitMovRegReg(emitter, ecx, edx);
  } else {
    loadHalf(generator, ecx, upper);
    emitImulRegReg(emitter, ecx, eax);
    emitAluRegReg(emitter, X86Alu::Add, ecx, edx, false);
  }
  if (lower.kind == X86Half::Memory) {
    emitGroup3Mem(emitter, X86Group3::Multiply, lower.memory);
  } else {
    // edx is free again, as its product has been moved or added to ecx. The instruction multiplies
    // eax by its operand and writes all 64 bits to edx:eax.
    loadHalf(generator, edx, lower);
    emitGroup3(emitter, X86Group3::Multiply, edx, false);
  }
  emitAluRegReg(emitter, X86Alu::Add, edx, ecx, false);
  storePair(generator, id);
}

}  // namespace

void selectSum(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  ValueLocation to = generator.locations[id];
  bool canSwap = isCommutative(node.kind);
  bool isSlot = to.kind == LocationKind::Slot;
  // With "x = b + x" the operand that shares the slot of the result becomes the first one, so that
  // the sum can be done in place. Subtraction cannot be turned around like this.
  if (canSwap && isSlot && generator.locations[b] == to) std::swap(a, b);
  if (isSlot && generator.locations[a] == to) {
    return selectSumInPlace(generator, node, b, to.data);
  }
  // The first operand is loaded before the second is used, so a second one in the result registers
  // would be overwritten. The swap also brings a constant to the second place, where it becomes an
  // immediate.
  if (canSwap && (isInResult(generator, b) || generator.at(a).kind == LirOpKind::IntConstant)) {
    std::swap(a, b);
  }
  if (isWide(node)) return selectWideSum(generator, id, a, b);
  int place = resultRegister(generator, id, eax);
  // Loading a into `place` must not overwrite a b that is still needed. In that case the sum is
  // computed in eax and storeLow moves it afterwards.
  if (destroysSecond(generator, node.kind, a, b, place)) place = eax;
  X86Alu operation = sumOperation(node.kind);
  X86Half second = lowerHalf(generator, b);
  int base =
      generator.locations[a].kind == LocationKind::Register ? generator.locations[a].data : place;
  // When a stays in a register of its own, one lea adds the constant and writes to another
  // register, instead of a move and an add.
  if (operation == X86Alu::Add && base != place && second.kind == X86Half::Constant) {
    emitLea(emitter, place, {.base = base, .displacement = second.data});
  } else {
    loadLow(generator, place, a);
    emitAlu(generator, operation, place, second);
  }
  storeLow(generator, id, place);
}

void selectProduct(X86Generator& generator, Id<LirNode> id) {
  Id<LirNode> a = generator.at(id).a;
  Id<LirNode> b = generator.at(id).b;
  // As in selectSum, b must survive the loading of a, and a constant is wanted in the second
  // place.
  if (isInResult(generator, b) || generator.at(a).kind == LirOpKind::IntConstant) std::swap(a, b);
  if (isWide(generator.at(id))) return selectWideProduct(generator, id, a, b);
  int place = resultRegister(generator, id, eax);
  // If b already occupies the target, it becomes the first factor. Loading the other one there
  // would destroy it.
  if (isIn(generator, b, place)) std::swap(a, b);
  X86Half second = lowerHalf(generator, b);
  loadLow(generator, place, a);
  emitMultiply(generator, place, second);
  storeLow(generator, id, place);
}

// --- Shifts ---

namespace {

/// Shifts edx:eax by 1 to 63.
void emitWideShift(X86Emitter& emitter, X86Shift shift, int count) {
  // Bits cross from `other` to `filled`. From 32 on, `filled` consists only of bits of `other`: a
  // left shift by 40 copies eax to edx, shifts edx by 8 and clears eax.
  bool isLeft = shift == X86Shift::Left;
  int filled = isLeft ? edx : eax;  // takes bits of the other half
  int other = isLeft ? eax : edx;
  if (count < 32) {
    // This must come before the shift of `other`, whose original bits it still reads.
    emitShiftPairImm(emitter, isLeft, filled, other, count);
    return emitShiftImm(emitter, shift, other, count, false);
  }
  emitMovRegReg(emitter, filled, other);
  if (count > 32) emitShiftImm(emitter, shift, filled, count - 32, false);
  // Shifting by 31 copies the sign into all 32 bits, which is the upper half of an arithmetic
  // shift by 32 or more.
  if (shift == X86Shift::ArithmeticRight) return emitShiftImm(emitter, shift, other, 31, false);
  emitMovImm(emitter, other, 0);
}

void emitWideShiftByCl(X86Emitter& emitter, X86Shift shift) {
  // The processor uses only the lower five bits of cl, so a count of 40 first shifts both halves
  // by 8. Bit 5 of the count then decides whether the result also has to move by a whole half.
  // Higher bits have no effect, which makes the count modulo 64 as for constants.
  bool isLeft = shift == X86Shift::Left;
  int filled = isLeft ? edx : eax;
  int other = isLeft ? eax : edx;
  emitShiftPairCl(emitter, isLeft, filled, other);
  emitShiftCl(emitter, shift, other, false);
  emitTestImm(emitter, ecx, 32, false);
  int64_t done = emitJccRel32(emitter, X86Condition::Equal);
  // Runs only for counts from 32 to 63. `other` has already been shifted by the count - 32, so it
  // just changes places.
  emitMovRegReg(emitter, filled, other);
  if (shift == X86Shift::ArithmeticRight) {
    emitShiftImm(emitter, shift, other, 31, false);
  } else {
    emitMovImm(emitter, other, 0);
  }
  patchRel32(emitter, done, emitter.position());
}

}  // namespace

void selectShift(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  X86Shift shift = shiftOperation(node.kind);
  bool isConstant = generator.at(node.b).kind == LirOpKind::IntConstant;
  // This is meaningful only if `isConstant`; otherwise it is not used.
  auto count = int(generator.at(node.b).immediate & 63);
  // The count is fetched first because it may be in eax, which the value to be shifted is about to
  // take.
  if (!isConstant) loadLow(generator, ecx, node.b);
  if (isWide(node)) {
    loadPair(generator, node.a);
    if (!isConstant) {
      emitWideShiftByCl(emitter, shift);
    } else if (count > 0) {
      emitWideShift(emitter, shift, count);
    }
    return storePair(generator, id);
  }
  // A left shift moves bits only upwards, so whatever is above a narrow value does not reach its
  // result. A right shift pulls those bits in, so they must be the sign or 0 first: the signed
  // byte 0x80 becomes 0xffffff80, and shifted by 1 its low byte is 0xc0.
  if (shift == X86Shift::Left) {
    loadLow(generator, eax, node.a);
  } else {
    loadExtended(generator, eax, node.a, shift == X86Shift::ArithmeticRight);
  }
  if (isConstant) {
    // The mask matches what the processor does with cl, so constant and variable counts agree.
    emitShiftImm(emitter, shift, eax, count & 31, false);
  } else {
    emitShiftCl(emitter, shift, eax, false);
  }
  storeLow(generator, id, eax);
}

// --- Division ---

namespace {

// What a division needs to know about its kind and divisor. Only the wide division makes use of
// `power`.
struct Division {
  bool isSigned = false;
  bool isRemainder = false;
  int64_t power = -1;  // the divisor is 2^power; -1: it is not known to be one
};

Division divisionOf(const X86Generator& generator, const LirNode& node) {
  Division division{.isSigned = isSignedDivision(node.kind), .isRemainder = isRemainder(node.kind)};
  if (generator.at(node.b).kind != LirOpKind::IntConstant) return division;
  int64_t divisor = integerConstant(generator, node.b, division.isSigned);
  // A divisor of 8 gives the power 3 and 1 gives 0, while 0 has no bit set and stays at -1. The
  // sign is tested because -2^63 also has a single bit set when seen as unsigned.
  bool isPower = std::has_single_bit(uint64_t(divisor)) && !(division.isSigned && divisor < 0);
  if (isPower) division.power = std::countr_zero(uint64_t(divisor));
  return division;
}

/// Divides edx:eax by a power of two.
void emitShiftingDivision(X86Generator& generator, const Division& division, bool isNeverNegative) {
  X86Emitter& emitter = generator.emitter;
  // Dividing by 1 leaves edx:eax as the quotient, and the remainder is 0.
  if (division.power == 0) {
    if (division.isRemainder) {
      emitMovImm(emitter, eax, 0);
      emitMovImm(emitter, edx, 0);
    }
    return;
  }
  auto power = int(division.power);
  // For the power 3 the halves of the mask are 7 and 0, for 32 they are -1 and 0, and for 40 they
  // are -1 and 0xff.
  uint64_t mask = (uint64_t(1) << power) - 1;
  auto lowerMask = int32_t(mask);
  auto upperMask = int32_t(mask >> 32);
  auto emitMask = [&](int low, int high) {
    if (lowerMask != -1) emitAluImm(emitter, X86Alu::And, low, lowerMask, false);
    upperMask == 0 ? emitMovImm(emitter, high, 0)
                   : emitAluImm(emitter, X86Alu::And, high, upperMask, false);
  };
  // Without negative dividends the remainder is just the low bits and the quotient a logical
  // shift.
  bool rounds = division.isSigned && !isNeverNegative;
  if (!rounds) {
    if (division.isRemainder) return emitMask(eax, edx);
    return emitWideShift(emitter, X86Shift::LogicalRight, power);
  }
  // Rounds towards zero: negative numbers first grow by the divisor - 1.
  emitMovRegReg(emitter, ecx, edx);
  // ecx is now -1 for a negative dividend and 0 otherwise. Masked, it gives the bias: the divisor
  // - 1 or 0.
  emitShiftImm(emitter, X86Shift::ArithmeticRight, ecx, 31, false);
  if (division.isRemainder && upperMask == 0) {
    // ((n + bias) & mask) - bias
    emitAluImm(emitter, X86Alu::And, ecx, lowerMask, false);
    // The remainder fits the lower half plus a sign, so the upper half of n is not read. For -5
    // and a divisor of 8 the bias is 7: -5 + 7 = 2, masked 2, and 2 - 7 = -5.
    emitAluRegReg(emitter, X86Alu::Add, eax, ecx, false);
    emitAluImm(emitter, X86Alu::And, eax, lowerMask, false);
    emitAluRegReg(emitter, X86Alu::Subtract, eax, ecx, false);
    // Subtracting edx from itself leaves only the borrow of the previous line: -1 if the remainder
    // is negative, 0 if not. It has to follow that subtraction directly.
    return emitAluRegReg(emitter, X86Alu::SubtractWithBorrow, edx, edx, false);
  }
  // n is kept on the stack, lower half at esp, because the bias needs both eax and edx.
  emitPush(emitter, edx);
  emitPush(emitter, eax);
  emitMovRegReg(emitter, eax, ecx);
  emitMovRegReg(emitter, edx, ecx);
  emitMask(eax, edx);  // the bias
  emitAluRegMem(emitter, X86Alu::Add, eax, {.base = esp}, false);
  emitAluRegMem(emitter, X86Alu::AddWithCarry, edx, {.base = esp, .displacement = 4}, false);
  if (division.isRemainder) {
    // n - (n + bias without its low bits)
    if (lowerMask != 0) emitAluImm(emitter, X86Alu::And, eax, ~lowerMask, false);
    emitAluImm(emitter, X86Alu::And, edx, ~upperMask, false);
    // The subtraction happens in the saved n, so the two pops then fetch the remainder and release
    // the stack together.
    emitAluMemReg(emitter, X86Alu::Subtract, {.base = esp}, eax, 4);
    emitAluMemReg(emitter, X86Alu::SubtractWithBorrow, {.base = esp, .displacement = 4}, edx, 4);
    emitPop(emitter, eax);
    return emitPop(emitter, edx);
  }
  // Drops the saved n. For -7 / 4 the bias is 3, and -4 shifted by 2 gives -1, where shifting -7
  // itself would give -2.
  emitAluImm(emitter, X86Alu::Add, esp, 8, false);
  emitWideShift(emitter, X86Shift::ArithmeticRight, power);
}

void selectWideDivision(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  Division division = divisionOf(generator, node);
  bool isNeverNegative = division.isSigned && hasNonNegativeDividend(node);
  if (division.power >= 0) {
    loadPair(generator, node.a);
    emitShiftingDivision(generator, division, isNeverNegative);
    return storePair(generator, id);
  }
  const LirNode& divisor = generator.at(node.b);
  // If neither operand can be negative, signed and unsigned division agree, and the unsigned
  // routine will do.
  bool isPositive =
      isNeverNegative && divisor.kind == LirOpKind::IntConstant && divisor.immediate > 0;
  // The divisor is pushed first, so the dividend is on top when the routine is called. The 16
  // bytes remain for this function to release.
  pushPair(generator, node.b);
  pushPair(generator, node.a);
  emitRoutineCall(generator, division.isSigned && !isPositive ? X86Routine::DivideSigned
                                                              : X86Routine::DivideUnsigned);
  // The quotient is taken from edx:eax, the remainder from the place where the dividend was
  // pushed. After popping it, 8 bytes of the divisor are left.
  if (division.isRemainder) {
    emitPop(emitter, eax);
    emitPop(emitter, edx);
    emitAluImm(emitter, X86Alu::Add, esp, 8, false);
  } else {
    emitAluImm(emitter, X86Alu::Add, esp, 16, false);
  }
  storePair(generator, id);
}

}  // namespace

void selectDivision(X86Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  if (isWide(node)) return selectWideDivision(generator, id);
  X86Emitter& emitter = generator.emitter;
  Division division = divisionOf(generator, node);
  // The divisor goes first, as it may be in eax. It cannot go to edx, which holds the upper half
  // of the dividend. Both operands are extended because the instruction works on 32 bits even for
  // narrow types.
  loadExtended(generator, ecx, node.b, division.isSigned);
  loadExtended(generator, eax, node.a, division.isSigned);
  if (division.isSigned) {
    // The instruction divides edx:eax, so edx must repeat the sign of eax here and be 0 in the
    // unsigned case. It leaves the quotient in eax and the remainder in edx.
    emitCqo(emitter);
    emitGroup3(emitter, X86Group3::SignedDivide, ecx, false);
  } else {
    emitMovImm(emitter, edx, 0);
    emitGroup3(emitter, X86Group3::Divide, ecx, false);
  }
  storeLow(generator, id, division.isRemainder ? edx : eax);
}

void selectUnary(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  X86Group3 operation = node.kind == LirOpKind::Negate ? X86Group3::Negate : X86Group3::Not;
  if (!isWide(node)) {
    int place = resultRegister(generator, id, eax);
    loadLow(generator, place, node.a);
    emitGroup3(emitter, operation, place, false);
    return storeLow(generator, id, place);
  }
  loadPair(generator, node.a);
  emitGroup3(emitter, operation, eax, false);
  // Negating eax sets the carry unless it was 0. For 1, eax becomes 0xffffffff with a carry, edx
  // becomes 0 + 1 and is negated to -1. Not needs no such link between the halves.
  if (operation == X86Group3::Negate) emitAluImm(emitter, X86Alu::AddWithCarry, edx, 0, false);
  emitGroup3(emitter, operation, edx, false);
  storePair(generator, id);
}

// --- Memory ---

namespace {

/// Adds a constant where the sum comes from and goes to.
void selectMemorySum(X86Generator& generator, const LirNode& store) {
  X86Emitter& emitter = generator.emitter;
  // Computing the address may emit additions and shifts, so it comes before the first Add. Between
  // that and AddWithCarry nothing may touch the carry.
  X86Memory memory = memoryOperand(generator, store.b, ecx);
  int64_t value = generator.at(generator.at(store.a).b).immediate;
  int size = std::min(sizeOf(store.type), 4);
  emitAluMemImm(emitter, X86Alu::Add, memory, int32_t(value), size);
  if (!isWide(store)) return;
  emitAluMemImm(emitter, X86Alu::AddWithCarry, withOffset(memory, 4), int32_t(value >> 32), 4);
}

void storeHalf(X86Generator& generator, const X86Half& half, const X86Memory& memory, int size) {
  X86Emitter& emitter = generator.emitter;
  if (half.kind == X86Half::Constant) return emitStoreImm(emitter, memory, size, half.data);
  int reg = half.kind == X86Half::Register ? half.data : int(eax);
  // With 32 bits only the registers 0 to 3 have a low byte that can be stored. The numbers 4 to 7
  // would mean the second bytes of those registers, so the value goes through eax.
  bool hasNoByte = size == 1 && reg >= 4;
  if (hasNoByte) reg = eax;
  loadHalf(generator, reg, half);
  emitStore(emitter, reg, memory, size);
}

}  // namespace

void selectLoad(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  X86Memory memory = memoryOperand(generator, node.a, ecx);
  if (isFloatNode(node)) {
    int place = resultRegister(generator, id, 0);
    emitSseLoad(emitter, place, memory, sizeOf(node.type));
    return storeFloat(generator, id, place);
  }
  int place = resultRegister(generator, id, eax);
  emitLoad(emitter, place, memory, std::min(sizeOf(node.type), 4));
  if (!isWide(node)) return storeLow(generator, id, place);
  // The address is used a second time, so the first load must not have overwritten it. It does not
  // contain eax, since memoryOperand moves such a base or index to ecx.
  emitLoad(emitter, edx, withOffset(memory, 4), 4);
  storePair(generator, id);
}

void selectStore(X86Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  // A value without a location is a sum with a constant that was left to this store, which adds
  // directly in memory.
  if (generator.locations[node.a].kind == LocationKind::None) {
    return selectMemorySum(generator, node);
  }
  if (isFloatNode(node)) {
    X86Memory memory = memoryOperand(generator, node.b, ecx);
    return emitSseStore(emitter, floatIn(generator, node.a, 0), memory, sizeOf(node.type));
  }
  X86Half lower = lowerHalf(generator, node.a);
  // lowerHalf puts the address of a symbol or stack object into ecx, which memoryOperand may need
  // as its scratch register.
  if (lower.kind == X86Half::Register && lower.data == ecx) {
    emitMovRegReg(emitter, eax, ecx);
    lower.data = eax;
  }
  X86Memory memory = memoryOperand(generator, node.b, ecx);
  storeHalf(generator, lower, memory, std::min(sizeOf(node.type), 4));
  if (sizeOf(node.type) == 8) {
    storeHalf(generator, upperHalf(generator, node.a), withOffset(memory, 4), 4);
  }
}

void selectCopy(X86Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  if (node.immediate > largestUnrolledBlock(generator)) {
    // The routine gets the target in eax, the source in edx and the number of bytes in ecx.
    loadLow(generator, eax, node.a);
    loadLow(generator, edx, node.b);
    emitMovImm(emitter, ecx, node.immediate);
    return emitRoutineCall(generator, X86Routine::CopyForward);
  }
  // Both addresses are in use at the same time, so each has a scratch register of its own. eax
  // remains for the data.
  X86Memory to = memoryOperand(generator, node.a, ecx);
  X86Memory from = memoryOperand(generator, node.b, edx);
  // Short ones have often been written just before, in smaller pieces.
  int64_t wideBytes = node.immediate > 16 ? node.immediate & -16 : 0;
  // 40 bytes make two rounds of 16 and leave 8 for the smaller pieces; 16 bytes or fewer make no
  // round.
  for (int32_t offset = 0; offset < wideBytes; offset += 16) {
    emitMovupsLoad(emitter, 0, withOffset(from, offset));
    emitMovupsStore(emitter, 0, withOffset(to, offset));
  }
  forEachPiece(node.immediate - wideBytes, 4, [&](int32_t offset, int size) {
    offset += int32_t(wideBytes);
    emitLoad(emitter, eax, withOffset(from, offset), size);
    emitStore(emitter, eax, withOffset(to, offset), size);
  });
}

void selectFill(X86Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  int64_t byte = node.code & 0xff;
  // Large blocks go to the routine with the target in eax, the byte in edx and the length in ecx.
  // Smaller ones are written out in place.
  if (node.immediate > largestUnrolledBlock(generator)) {
    loadLow(generator, eax, node.a);
    emitMovImm(emitter, edx, byte);
    emitMovImm(emitter, ecx, node.immediate);
    return emitRoutineCall(generator, X86Routine::Fill);
  }
  emitUnrolledFill(emitter, memoryOperand(generator, node.a, ecx), byte, node.immediate);
}

}  // namespace rung
