/*
 * Emits compares, conditions, switches, selects and constants for phis on 32-bit x86, where a wide
 * integer is handled as two halves of 32 bits. emitIntegerCompare picks a mask test, a narrow
 * compare, a wide equality or a wide order, and returns the condition under which the compare
 * holds. The answer itself stays in the processor flags, so the user of the condition has to come
 * before anything that changes them. emitCondition adds the case of a truth value that was
 * computed earlier, and selectSelect builds on it. The registers eax, ecx and edx serve as scratch
 * throughout.
 */
#include "support/arithmetic.h"
#include "x86/x86_generator.h"

namespace rung {
namespace {

/// Compares two halves; ecx may change.
void emitCompareHalves(X86Generator& generator, const X86Half& a, const X86Half& b) {
  X86Emitter& emitter = generator.emitter;
  if (a.kind == X86Half::Register) return emitAlu(generator, X86Alu::Compare, a.data, b);
  if (a.kind == X86Half::Memory && b.kind == X86Half::Register) {
    return emitAluMemReg(emitter, X86Alu::Compare, a.memory, b.data, 4);
  }
  if (a.kind == X86Half::Memory && b.kind == X86Half::Constant) {
    return emitAluMemImm(emitter, X86Alu::Compare, a.memory, b.data, 4);
  }
  // An x86 compare takes neither two memory operands nor a constant on the left, so the first half
  // goes through ecx. The second half must not stand there.
  loadHalf(generator, ecx, a);
  emitAlu(generator, X86Alu::Compare, ecx, b);
}

/// Sets the zero flag when no bit of the half is in the mask.
void emitTestHalf(X86Generator& generator, const X86Half& half, int32_t mask) {
  X86Emitter& emitter = generator.emitter;
  if (half.kind == X86Half::Memory) return emitTestMemImm(emitter, half.memory, mask, 4);
  if (half.kind == X86Half::Register) return emitTestImm(emitter, half.data, mask, false);
  // A constant cannot be the first operand of a test, so this case overwrites eax.
  loadHalf(generator, eax, half);
  emitTestImm(emitter, eax, mask, false);
}

void emitMaskTest(X86Generator& generator, Id<LirNode> value, Id<LirNode> constant) {
  X86Emitter& emitter = generator.emitter;
  int width = sizeOf(generator.at(value).type) * 8;
  // Cutting the mask to the width removes the sign extension of the immediate: -1 for a 32-bit
  // value becomes 0xffffffff with an upper mask of 0. For a value of one byte, the bits above the
  // lowest eight are ignored.
  uint64_t mask = truncateUnsigned(uint64_t(generator.at(constant).immediate), width);
  auto lowerMask = int32_t(mask);
  auto upperMask = int32_t(mask >> 32);
  X86Half upper = upperHalf(generator, value);
  // One half suffices when the other one has no mask bits or is known to be 0.
  if (upperMask == 0 || upper.isConstant(0)) {
    return emitTestHalf(generator, lowerHalf(generator, value), lowerMask);
  }
  if (lowerMask == 0) return emitTestHalf(generator, upper, upperMask);
  // Both halves have mask bits, so what is left of them is joined: the zero flag is set only if
  // neither half has a bit in common with the mask.
  loadPair(generator, value);
  emitAluImm(emitter, X86Alu::And, eax, lowerMask, false);
  emitAluImm(emitter, X86Alu::And, edx, upperMask, false);
  emitAluRegReg(emitter, X86Alu::Or, eax, edx, false);
}

// Sets the zero flag if the numbers are equal, by joining the differences of both halves. For a =
// 0x100000005 and b = 5, the lower halves give 0, and the upper half of a, 1, is joined to it: not
// equal. An upper half of 0 in b saves the use of edx.
void emitWideEquality(X86Generator& generator, Id<LirNode> a, Id<LirNode> b) {
  X86Half lower = lowerHalf(generator, b);
  X86Half upper = upperHalf(generator, b);
  loadLow(generator, eax, a);
  if (!lower.isConstant(0)) emitAlu(generator, X86Alu::Xor, eax, lower);
  if (upper.isConstant(0)) return emitAlu(generator, X86Alu::Or, eax, upperHalf(generator, a));
  loadHalf(generator, edx, upperHalf(generator, a));
  emitAlu(generator, X86Alu::Xor, edx, upper);
  emitAluRegReg(generator.emitter, X86Alu::Or, eax, edx, false);
}

/// Compares the lower halves, then the upper ones with the borrow: this shows which number is less,
/// but not whether both are equal.
X86Condition emitWideOrder(X86Generator& generator, LirCompareCode code, Id<LirNode> a,
                           Id<LirNode> b) {
  using enum LirCompareCode;
  bool isGreater = code == SignedGreater || code == UnsignedGreater;
  bool isLessOrEqual = code == SignedLessOrEqual || code == UnsignedLessOrEqual;
  bool isSwapped = isGreater || isLessOrEqual;
  bool isSigned = isSignedCompare(code);
  const LirNode& second = generator.at(b);
  X86Half lower = lowerHalf(generator, b);
  X86Half upper = upperHalf(generator, b);
  int64_t last = isSigned ? INT64_MAX : -1;
  // For the largest number, n + 1 would wrap round: a > INT64_MAX would become a >= INT64_MIN,
  // which holds for every a. Then the operands are swapped instead.
  if (isSwapped && second.kind == LirOpKind::IntConstant && second.immediate != last) {
    // a > n as a >= n + 1
    auto next = int64_t(uint64_t(second.immediate) + 1);
    // Both halves have to be replaced because of the carry: a > 0xffffffff becomes a >=
    // 0x100000000, with the lower half 0 and the upper half 1.
    lower.data = int32_t(next);
    upper.data = int32_t(next >> 32);
    isSwapped = false;
  }
  X86Half otherLower = lowerHalf(generator, a);
  X86Half otherUpper = upperHalf(generator, a);
  if (isSwapped) {
    std::swap(lower, otherLower);
    std::swap(upper, otherUpper);
  }
  // The sign stands in the upper half, and subtracting 0 from the lower half gives no borrow, so
  // one compare is enough. The rewriting above brings a > -1 here as a >= 0.
  if (isSigned && lower.isConstant(0) && upper.isConstant(0)) {
    emitCompareHalves(generator, otherUpper, upper);
  } else {
    emitCompareHalves(generator, otherLower, lower);
    // `mov` keeps the flags.
    int reg = otherUpper.kind == X86Half::Register ? otherUpper.data : int(ecx);
    // The borrow of the lower compare has to survive until the subtraction below, so a constant is
    // loaded with an explicit mov.
    if (otherUpper.kind == X86Half::Constant) {
      emitMovImm32(generator.emitter, reg, otherUpper.data);
    } else {
      loadHalf(generator, reg, otherUpper);
    }
    emitAlu(generator, X86Alu::SubtractWithBorrow, reg, upper);
  }
  // "a > b" is "b < a", but "a >= n + 1".
  bool holdsWhenLess = code == SignedLess || code == UnsignedLess || (isGreater && isSwapped) ||
                       (isLessOrEqual && !isSwapped);
  // With a constant, a <= 7 has become a < 8 and holds when less. With swapped operands, a <= b is
  // b >= a and holds when not less. Unsigned numbers need the conditions that read the carry
  // instead of the sign.
  if (isSigned) return holdsWhenLess ? X86Condition::Less : X86Condition::GreaterOrEqual;
  return holdsWhenLess ? X86Condition::Below : X86Condition::AboveOrEqual;
}

X86Condition emitNarrowCompare(X86Generator& generator, const IntegerCompare& compare) {
  auto [code, a, b, testsBits] = compare;
  int size = sizeOf(generator.at(a).type);
  bool isSigned = isSignedCompare(code);
  if (size >= 4) {
    X86Half first = lowerHalf(generator, a);
    if (first.kind == X86Half::Register && first.data == ecx) {
      first.data = eax;  // the second one may need ecx, too
      emitMovRegReg(generator.emitter, eax, ecx);
    }
    emitCompareHalves(generator, first, lowerHalf(generator, b));
    return conditionOf(code);
  }
  // Numbers below 4 bytes are widened the way the compare sees them: the byte 0xff counts as -1 in
  // a signed compare and as 255 in an unsigned one. The second operand has to be widened alike.
  loadExtended(generator, eax, a, isSigned);
  const LirNode& second = generator.at(b);
  if (second.kind == LirOpKind::IntConstant) {
    auto value = int32_t(integerConstant(generator, b, isSigned));
    emitAluImm(generator.emitter, X86Alu::Compare, eax, value, false);
  } else {
    loadExtended(generator, ecx, b, isSigned);
    emitAluRegReg(generator.emitter, X86Alu::Compare, eax, ecx, false);
  }
  return conditionOf(code);
}

}  // namespace

X86Condition emitIntegerCompare(X86Generator& generator, const LirNode& compare) {
  IntegerCompare ordered = orderedCompare(generator, compare);
  bool isEquality = isIntegerEquality(ordered.code);
  // emitWideEquality overwrites eax with its first operand before it reads the lower half of the
  // second, so an operand at Result has to come first. Only an equality allows this swap without
  // another code.
  if (isEquality && generator.locations[ordered.b].kind == LocationKind::Result) {
    std::swap(ordered.a, ordered.b);
  }
  if (ordered.testsBits) {
    emitMaskTest(generator, ordered.a, ordered.b);
  } else if (!isWide(generator.at(ordered.a))) {
    return emitNarrowCompare(generator, ordered);
  } else if (isEquality) {
    emitWideEquality(generator, ordered.a, ordered.b);
  } else {
    return emitWideOrder(generator, ordered.code, ordered.a, ordered.b);
  }
  // Mask tests and wide equalities leave their answer in the zero flag alone, so the code has to
  // be an equality here.
  return conditionOf(ordered.code);
}

// A condition at Flags has its compare emitted here, right before the use. Any other condition is
// a stored truth value of which only the lowest byte counts, and it holds when that byte is not 0.
X86Condition emitCondition(X86Generator& generator, Id<LirNode> condition) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(condition);
  if (generator.locations[condition].kind == LocationKind::Flags) {
    return node.kind == LirOpKind::IntCompare ? emitIntegerCompare(generator, node)
                                              : emitFloatOrder(generator, node);
  }
  X86Half half = lowerHalf(generator, condition);
  if (half.kind == X86Half::Memory) {
    emitAluMemImm(emitter, X86Alu::Compare, half.memory, 0, 1);
  } else {
    emitTestHalf(generator, half, 0xff);
  }
  return X86Condition::NotEqual;
}

void selectCompare(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (node.kind == LirOpKind::FloatCompare) {
    emitFloatCompare(generator, node);
  } else {
    emitSetcc(emitter, emitIntegerCompare(generator, node), eax);
  }
  // setcc writes a single byte. The rest of eax is cleared afterwards because the compare itself
  // may need eax.
  emitExtendReg(emitter, eax, eax, 1, false);
  storeLow(generator, id, eax);
}

void selectSwitch(X86Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  // The difference in edx:eax; no case has a number of more than 32 bits.
  loadExtended(generator, eax, node.a, true);
  if (isWide(generator.at(node.a))) {
    loadHalf(generator, edx, upperHalf(generator, node.a));
  } else {
    emitCqo(emitter);
  }
  // Subtracts the number of the first case. With an immediate of 10, the value 12 gives 2 and goes
  // to cases[2], while 9 gives -1, whose upper half is not 0, and goes to the default target.
  emitAluImm(emitter, X86Alu::Subtract, eax, int32_t(node.immediate), false);
  emitAluImm(emitter, X86Alu::SubtractWithBorrow, edx, int32_t(node.immediate >> 32), false);
  emitTestRegReg(emitter, edx, edx, false);
  emitBranchFixup(generator, emitJccRel32(emitter, X86Condition::NotEqual), node.target);
  std::span<const Id<LirBlock>> cases = lirBlocks(generator.module, node);
  for (size_t i = 0; i < cases.size(); i++) {
    emitAluImm(emitter, X86Alu::Compare, eax, int32_t(i), false);
    emitBranchFixup(generator, emitJccRel32(emitter, X86Condition::Equal), cases[i]);
  }
  emitJumpToBlock(generator, node.target);
}

void selectSelect(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (isFloatNode(node)) return selectFloatSelect(generator, id);
  X86Condition condition = emitCondition(generator, node.a);
  // Nothing here may change the flags.
  auto load = [&](int reg, const X86Half& half) {
    half.kind == X86Half::Constant ? emitMovImm32(emitter, reg, half.data)
                                   : loadHalf(generator, reg, half);
  };
  auto move = [&](int reg, const X86Half& half) {
    if (half.kind == X86Half::Memory) return emitCmovccMem(emitter, condition, reg, half.memory);
    // cmov accepts a register or memory but no constant, so constants pass through ecx.
    int from = half.kind == X86Half::Register ? half.data : int(ecx);
    load(from, half);
    emitCmovcc(emitter, condition, reg, from);
  };
  // The value for a false condition is loaded first, and the other one replaces it if the
  // condition holds. So the lower half of b must not stand in eax. Neither mov nor cmov changes
  // the flags, which lets one compare serve both halves.
  load(eax, lowerHalf(generator, node.c));
  move(eax, lowerHalf(generator, node.b));
  if (isWide(node)) {
    load(edx, upperHalf(generator, node.c));
    move(edx, upperHalf(generator, node.b));
  }
  storePair(generator, id);
}

void loadPhiConstant(X86Generator& generator, Id<LirNode> phi, Id<LirNode> value) {
  X86Emitter& emitter = generator.emitter;
  ValueLocation to = generator.locations[phi];
  const LirNode& node = generator.at(value);
  if (isFloatNode(node)) {
    int place = resultRegister(generator, phi, 0);
    loadFloat(generator, place, value);
    return storeFloat(generator, phi, place);
  }
  if (to.kind == LocationKind::Register) return loadLow(generator, to.data, value);
  // Constants such as the address of a symbol have no number to store directly, so they pass
  // through registers.
  if (node.kind != LirOpKind::IntConstant) {
    loadPair(generator, value);
    return storePair(generator, phi);
  }
  // Integers go straight into the frame without a register, one half at a time: a wide -1 stores
  // 0xffffffff twice.
  emitStoreImm(emitter, frameHalf(to.data), 4, int32_t(node.immediate));
  if (!isWide(generator.at(phi))) return;
  emitStoreImm(emitter, frameHalf(to.data, true), 4, int32_t(node.immediate >> 32));
}

}  // namespace rung
