/*
 * Emits x64 code that compares integers, turns conditions into processor flags and picks one of
 * two values without a jump. A compare leaves its answer in the flags and returns the condition
 * code that reads them, so the caller must use that code before another instruction changes the
 * flags. The select code tries special shapes first (absolute value, float, count, 0 or 1) and
 * otherwise loads one value, runs the compare and conditionally moves the other over it. The
 * generator passed to each function holds the shared state: the emitter and the location of every
 * value.
 */
#include "x86/x64_generator.h"

namespace rung {
namespace {

/// Compares 16 bits as numbers of 64: constants of this width make instructions slow.
void emitCompareOfTwoBytes(X64Generator& generator, const IntegerCompare& compare) {
  X86Emitter& emitter = generator.emitter;
  OperandScratch scratch;
  bool isSigned = isSignedCompare(compare.code);
  int a = scratch.take();
  // Both sides must be extended the same way, as the compare reads 32 bits. The bits 0xFFFF become
  // -1 for a signed code and 65535 for an unsigned one, and what lies above the 16 bits no longer
  // matters.
  emitExtendReg(emitter, a, integerIn(generator, compare.a, a), 2, isSigned);
  if (generator.at(compare.b).kind == LirOpKind::IntConstant) {
    auto value = int32_t(integerConstant(generator, compare.b, isSigned));
    return emitAluImm(emitter, X86Alu::Compare, a, value, true);
  }
  int b = scratch.take();
  emitExtendReg(emitter, b, integerIn(generator, compare.b, b), 2, isSigned);
  emitAluRegReg(emitter, X86Alu::Compare, a, b, true);
}

/// How a number that was just computed compares with 0, unless the flags leave that open: the sum
/// may have been too large for its sign.
std::optional<X86Condition> conditionOfFlags(LirCompareCode code) {
  // After 0x7FFFFFFF + 1 the result is negative but the overflow flag is set too, so the usual
  // signed "less" would answer no; the sign flag alone answers yes. Codes that also need the
  // overflow or carry flag get no condition, and the caller then emits a real test.
  switch (code) {
    case LirCompareCode::Equal:
    case LirCompareCode::NotEqual: return conditionOf(code);
    case LirCompareCode::SignedLess: return X86Condition::Sign;
    case LirCompareCode::SignedGreaterOrEqual: return opposite(X86Condition::Sign);
    default: return {};
  }
}

// Negates a copy, then moves the old number back if the negated one is negative. For 5 the copy is
// -5, so 5 returns; for -5 the copy is 5 and stays. The lowest number negates to itself, so either
// choice gives the same bits.
void selectAbsoluteInteger(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  Id<LirNode> number = generator.at(id).c;
  int place = resultRegister(generator, id, rax);
  // The old number is read again after the negation, so the copy must not overwrite its register.
  if (isIn(generator, number, place)) place = rax;
  loadInteger(generator, place, number);
  emitGroup3(emitter, X86Group3::Negate, place, true);
  ValueLocation old = generator.locations[number];
  if (old.kind == LocationKind::Slot) {
    emitCmovccMem(emitter, X86Condition::Sign, place, frameSlot(old.data));
  } else {
    emitCmovcc(emitter, X86Condition::Sign, place, old.data);
  }
  storeResult(generator, id, place);
}

void selectAbsoluteValue(X64Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  if (!isFloatNode(node)) return selectAbsoluteInteger(generator, id);
  int place = resultRegister(generator, id, 0);
  loadFloat(generator, place, node.b);
  // Clearing the sign bit is enough for a float, and also turns -0.0 into 0.0.
  emitAndpsMem(generator.emitter, place, signMask(generator, sizeOf(node.type), true));
  storeFloat(generator, id, place);
}

/// Whether the two have a bit in common. Only one of them may stand in memory.
void emitTestOfValues(X64Generator& generator, Id<LirNode> a, Id<LirNode> b) {
  X86Emitter& emitter = generator.emitter;
  OperandScratch scratch;
  bool wide = sizeOf(generator.at(a).type) == 8;
  auto placeOf = [&generator](Id<LirNode> value) { return generator.locations[value].kind; };
  // The test gives the same flags in either order, so the value already in a register becomes the
  // register operand and the slot is read in place, which saves a load.
  if (placeOf(a) == LocationKind::Slot && placeOf(b) == LocationKind::Register) std::swap(a, b);
  int reg = integerIn(generator, a, scratch);
  if (isLoadedByUser(generator, b)) {
    emitTestMemReg(emitter, memoryOperand(generator, generator.at(b).a, scratch), reg, wide);
  } else if (placeOf(b) == LocationKind::Slot) {
    emitTestMemReg(emitter, frameSlot(generator.locations[b].data), reg, wide);
  } else {
    emitTestRegReg(emitter, reg, integerIn(generator, b, scratch), wide);
  }
}

}  // namespace

// Applies the operation to `reg` with the value as second operand, read from where it already is:
// memory, immediate, slot or register. The caller hands in its own scratch so that registers it
// has already taken, perhaps `reg` itself, are not taken again.
void emitAluValue(X64Generator& generator, X86Alu operation, int reg, Id<LirNode> value, bool wide,
                  OperandScratch& scratch) {
  ValueLocation location = generator.locations[value];
  if (isLoadedByUser(generator, value)) {
    X86Memory memory = memoryOperand(generator, generator.at(value).a, scratch);
    // A value of one byte is read with the byte form, since a wider read would take in the bytes
    // after it.
    if (sizeOf(generator.at(value).type) == 1) {
      return emitAluByteMem(generator.emitter, operation, reg, memory);
    }
    emitAluRegMem(generator.emitter, operation, reg, memory, wide);
  } else if (isImmediate(generator, value)) {
    emitAluImm(generator.emitter, operation, reg, int32_t(generator.at(value).immediate), wide);
  } else if (location.kind == LocationKind::Slot) {
    emitAluRegMem(generator.emitter, operation, reg, frameSlot(location.data), wide);
  } else {
    emitAluRegReg(generator.emitter, operation, reg, integerIn(generator, value, scratch), wide);
  }
}

// Sets the flags for the compare and returns the condition that holds when it is true. If an
// earlier update has already set them, nothing is emitted.
X86Condition emitIntegerCompare(X64Generator& generator, const LirNode& compare) {
  X86Emitter& emitter = generator.emitter;
  if (testsUpdate(generator, compare)) return conditionOf(compareCode(compare));
  IntegerCompare ordered = orderedCompare(generator, compare);
  // From here on use this code with these operands, not those of `compare`: the code is only right
  // for this order of a and b.
  auto [code, a, b, testsBits] = ordered;
  int size = sizeOf(generator.at(a).type);
  OperandScratch scratch;
  if (size == 2 && !testsBits) {
    emitCompareOfTwoBytes(generator, ordered);
    return conditionOf(code);
  }
  if (testsBits && generator.at(b).kind != LirOpKind::IntConstant) {
    emitTestOfValues(generator, a, b);
    return conditionOf(code);
  }
  if (isLoadedByUser(generator, a)) {
    X86Memory memory = memoryOperand(generator, generator.at(a).a, scratch);
    auto value = int32_t(generator.at(b).immediate);
    if (testsBits) {
      emitTestMemImm(emitter, memory, value, value < 256 ? 1 : 4);
    } else {
      emitAluMemImm(emitter, X86Alu::Compare, memory, value, size);
    }
    return conditionOf(code);
  }
  int reg = integerIn(generator, a, scratch);
  bool isConstant = generator.at(b).kind == LirOpKind::IntConstant;
  if (testsBits) {
    emitTestImm(emitter, reg, int32_t(integerConstant(generator, b, size == 8)), size == 8);
  } else if (size == 1 && isConstant) {
    // Only the low 8 bits count here, so an unsigned 200 may be passed as -56: both are 0xC8.
    emitCompareByteImm(emitter, reg, int8_t(generator.at(b).immediate));
  } else if (size == 1) {
    emitCompareByte(emitter, reg, integerIn(generator, b, scratch));
  } else if (isConstant && generator.at(b).immediate == 0) {
    // If the flags already describe this register at this width, comparing with 0 needs no
    // instruction, provided the code can be read from them.
    if (isFlagged(emitter, reg, size == 8)) {
      if (std::optional<X86Condition> condition = conditionOfFlags(code)) return *condition;
    }
    emitTestRegReg(emitter, reg, reg, size == 8);
  } else {
    emitAluValue(generator, X86Alu::Compare, reg, b, size == 8, scratch);
  }
  return conditionOf(code);
}

// A condition located in the flags has no stored value, so its compare is emitted here, right
// before its use. Any other condition is a stored byte that is compared with 0, and may pass
// through rax.
X86Condition emitCondition(X64Generator& generator, Id<LirNode> condition) {
  const LirNode& node = generator.at(condition);
  if (generator.locations[condition].kind == LocationKind::Flags) {
    return node.kind == LirOpKind::IntCompare ? emitIntegerCompare(generator, node)
                                              : emitFloatOrder(generator, node);
  }
  if (isLoadedByUser(generator, condition)) {
    OperandScratch scratch;
    emitAluMemImm(generator.emitter, X86Alu::Compare, memoryOperand(generator, node.a, scratch), 0,
                  1);
    return X86Condition::NotEqual;
  }
  emitTestByteReg(generator.emitter, integerIn(generator, condition, rax));
  return X86Condition::NotEqual;
}

bool isTruthNumber(const FunctionPlan& plan, const LirNode& select) {
  if (!isImmediate(plan, select.b) || !isImmediate(plan, select.c)) return false;
  int64_t b = plan.at(select.b).immediate;
  int64_t c = plan.at(select.c).immediate;
  return (b == 1 && c == 0) || (b == 0 && c == 1);
}

void selectSelect(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  // This comes before the float case because it handles floats as well.
  if (isAbsoluteValue(generator, node)) return selectAbsoluteValue(generator, id);
  if (isFloatNode(node)) return selectFloatSelect(generator, id);
  if (CountedTruth count = countedTruth(generator, node); count.truth) {
    return selectCount(generator, id, count);
  }
  if (isTruthNumber(generator, node)) {
    X86Condition condition = emitCondition(generator, node.a);
    int place = resultRegister(generator, id, rax);
    emitSetcc(emitter, generator.at(node.b).immediate == 1 ? condition : opposite(condition),
              place);
    // Setting a byte by condition leaves the rest of the register as it was, so the byte is
    // widened afterwards. Clearing the register beforehand could destroy the flags or an operand
    // of the compare.
    emitExtendReg(emitter, place, place, 1, false);
    return storeResult(generator, id, place);
  }
  // Loads may change the flags, so the compare comes last. It reads registers, of which only the
  // two scratch registers may change before.
  Id<LirNode> taken = node.b;
  Id<LirNode> moved = node.c;
  int result = resultRegister(generator, id, r11);
  // A conditional move takes no immediate, so a lone constant is better as the value loaded first.
  // With x and 7, 7 is loaded and x is moved over it when the condition is true.
  bool movesWhenTrue = generator.locations[node.b].kind != LocationKind::Constant &&
                       generator.locations[node.c].kind == LocationKind::Constant;
  // A value already in the result register outweighs the rule for constants, as it needs no load.
  if (isIn(generator, node.b, result) != isIn(generator, node.c, result)) {
    movesWhenTrue = isIn(generator, node.c, result);  // the other one is in place
  }
  if (movesWhenTrue) std::swap(taken, moved);
  bool isInPlace = isIn(generator, taken, result);
  // Loading `taken` would destroy a result register that the move or the compare still reads, so
  // the work is then done in r11 and stored at the end.
  bool isNeeded = isIn(generator, moved, result) || reads(generator, node.a, result);
  if (!isInPlace && isNeeded) result = r11;
  loadInteger(generator, result, taken);
  ValueLocation other = generator.locations[moved];
  // A slot is left for the move to read directly, marked by -1. Anything else must be in a
  // register before the compare; rdx is offered because emitCondition may load into rax.
  int from = other.kind == LocationKind::Slot ? -1 : integerIn(generator, moved, rdx);
  X86Condition condition = emitCondition(generator, node.a);
  // Without the swap, c is the value moved over b, which must happen when the condition is false.
  if (!movesWhenTrue) condition = opposite(condition);
  if (from < 0) {
    emitCmovccMem(emitter, condition, result, frameSlot(other.data));
  } else {
    emitCmovcc(emitter, condition, result, from);
  }
  storeResult(generator, id, result);
}

// Puts a constant where the phi lives. The load may change the flags and overwrite rax or xmm0, so
// it must not stand between a compare and the use of its flags.
void loadPhiConstant(X64Generator& generator, Id<LirNode> phi, Id<LirNode> value) {
  if (isFloatNode(generator.at(phi))) {
    int place = resultRegister(generator, phi, 0);
    loadFloat(generator, place, value);
    return storeResult(generator, phi, place);
  }
  int place = resultRegister(generator, phi, rax);
  loadInteger(generator, place, value);
  storeResult(generator, phi, place);
}

}  // namespace rung
