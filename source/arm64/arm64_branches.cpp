/*
 * Emits Arm64 code for compares, conditional jumps, selects, switches and the moves that give phis
 * their values. A conditional jump first asks testOf for the cheapest test: a register or a single
 * bit if the compare allows it, otherwise the flags, which emitCondition sets. The branch is then
 * written as a placeholder and its target recorded as a fixup, because the position of the target
 * block may not be known yet. Selects always go through the flags, so nothing between the compare
 * and the select may change them.
 */
#include "arm64/arm64_generator.h"
#include "codegen/phi_moves.h"

namespace rung {
namespace {

// A float compare with NaN clears N and Z and sets C and V. Greater and GreaterOrEqual then fail
// as they should, but the signed Less, which asks whether N and V differ, would hold; Negative
// looks at N alone and fails. NotEqual holds for NaN.
Arm64Condition conditionOf(LirCompareCode code) {
  switch (code) {
    case LirCompareCode::Equal:
    case LirCompareCode::FloatEqual: return Arm64Condition::Equal;
    case LirCompareCode::NotEqual:
    case LirCompareCode::FloatNotEqual: return Arm64Condition::NotEqual;
    case LirCompareCode::SignedLess: return Arm64Condition::Less;
    case LirCompareCode::SignedLessOrEqual: return Arm64Condition::LessOrEqual;
    case LirCompareCode::SignedGreater:
    case LirCompareCode::FloatGreater: return Arm64Condition::Greater;
    case LirCompareCode::SignedGreaterOrEqual:
    case LirCompareCode::FloatGreaterOrEqual: return Arm64Condition::GreaterOrEqual;
    case LirCompareCode::UnsignedLess: return Arm64Condition::Lower;
    case LirCompareCode::UnsignedLessOrEqual: return Arm64Condition::LowerOrSame;
    case LirCompareCode::UnsignedGreater: return Arm64Condition::Higher;
    case LirCompareCode::UnsignedGreaterOrEqual: return Arm64Condition::HigherOrSame;
    // These two fail for NaN, unlike the signed conditions.
    case LirCompareCode::FloatLess: return Arm64Condition::Negative;
    case LirCompareCode::FloatLessOrEqual: return Arm64Condition::LowerOrSame;
  }
  failCheck("unknown compare");
}

// The second operand has to be a constant mask, as its value is read without a check. The result
// goes to xzr, so only the flags are kept.
void emitBitTest(Arm64Generator& generator, const IntegerCompare& compare) {
  Arm64Emitter& emitter = generator.emitter;
  Arm64Scratch scratch;
  bool wide = sizeOf(generator.at(compare.a).type) == 8;
  int a = integerIn(generator, compare.a, scratch);
  int64_t mask = integerConstant(generator, compare.b, false);
  // An immediate can only be a repeated, rotated run of ones: the mask 6 fits into the
  // instruction, while 5 has a gap and goes through a register.
  if (isLogicalImmediate(mask, wide)) {
    return emitLogicalImmediate(emitter, Arm64Operation::Test, xzr, a, mask, wide);
  }
  int b = scratch.take();
  emitMovImmediate(emitter, b, mask);
  emitRegisterOp(emitter, Arm64Operation::Test, xzr, a, b, wide);
}

/// Compares registers or a register with a constant.
void emitPlainCompare(Arm64Generator& generator, int a, Id<LirNode> b, int64_t constant, bool wide,
                      Arm64Scratch& scratch) {
  Arm64Emitter& emitter = generator.emitter;
  if (generator.at(b).kind != LirOpKind::IntConstant) {
    return emitRegisterOp(emitter, Arm64Operation::Compare, xzr, a,
                          integerIn(generator, b, scratch), wide);
  }
  // Immediates of this form have 12 bits, optionally shifted up by 12. A constant such as 5000,
  // above 4095 and no multiple of 4096, has to be loaded first.
  if (isAddImmediate(constant)) return emitCompareImmediate(emitter, a, constant, wide);
  int reg = scratch.take();
  emitMovImmediate(emitter, reg, constant);
  emitRegisterOp(emitter, Arm64Operation::Compare, xzr, a, reg, wide);
}

/// Compares one or two bytes.
void emitNarrowCompare(Arm64Generator& generator, const IntegerCompare& compare) {
  Arm64Emitter& emitter = generator.emitter;
  Arm64Scratch scratch;
  auto [code, a, b, testsBits] = compare;
  int size = sizeOf(generator.at(a).type);
  bool isSigned = isSignedCompare(code);
  bool isConstant = generator.at(b).kind == LirOpKind::IntConstant;
  int reg = integerIn(generator, a, scratch);
  // With zeros above both values, a 32-bit compare already gives the right unsigned answer and
  // nothing needs widening. Equality counts as unsigned here. A constant is read as unsigned to
  // match the zeros.
  if (!isSigned && hasZerosAbove(generator, a) && (isConstant || hasZerosAbove(generator, b))) {
    return emitPlainCompare(generator, reg, b,
                            isConstant ? integerConstant(generator, b, false) : 0, false, scratch);
  }
  // If a scratch was taken, reg is that scratch and may be overwritten. Otherwise reg belongs to a
  // value that may still be needed, so the widened copy gets a register of its own.
  int widened = scratch.taken > 0 ? reg : scratch.take();
  if (isConstant) {
    emitExtend(emitter, widened, reg, size, isSigned);
    // The constant has to be read with the same sign rule as the extension: a byte with all bits
    // set is -1 after a signed extension and 255 after an unsigned one.
    return emitPlainCompare(generator, widened, b, integerConstant(generator, b, isSigned), false,
                            scratch);
  }
  // At the top of the registers nothing else takes part.
  int shift = 32 - 8 * size;
  // The shift is 24 for one byte and 16 for two. The bytes 0x80 and 0x01 become 0x80000000 and
  // 0x01000000, which compare as less when signed and as higher when unsigned, just as the bytes
  // do. The compare shifts its second operand itself, so b needs no extra register for that.
  emitShiftImmediate(emitter, Arm64Shift::Left, widened, reg, shift);
  emitRegisterOp(emitter, Arm64Operation::Compare, xzr, widened, integerIn(generator, b, scratch),
                 false, shift);
}

// --- What a branch tests ---

enum class TestKind : uint8_t { Flags, Register, Bit };

// The kind decides which fields count: Flags uses only the condition, Register uses reg, wide and
// whenNotZero, and Bit uses reg, bit and whenNotZero.
struct BranchTest {
  TestKind kind = TestKind::Flags;
  Arm64Condition condition{};
  int reg = -1;
  int bit = 0;
  bool wide = true;
  bool whenNotZero = true;  // of a register or its bit
};

// Turns around both the condition and whenNotZero, so it need not ask for the kind; the field that
// the kind does not use has no effect.
BranchTest opposite(BranchTest test) {
  test.condition = opposite(test.condition);
  test.whenNotZero = !test.whenNotZero;
  return test;
}

/// The tests that need no flags.
std::optional<BranchTest> directTest(Arm64Generator& generator, const LirNode& compare) {
  // The scratch is given back on return although the test may still name its register. The branch
  // therefore has to be emitted before anything else takes a scratch.
  Arm64Scratch scratch;
  auto [code, a, b, testsBits] = orderedCompare(generator, compare);
  int size = sizeOf(generator.at(a).type);
  if (generator.at(b).kind != LirOpKind::IntConstant) return {};
  int64_t constant = integerConstant(generator, b, false);
  bool isEquality = isIntegerEquality(code);
  if (testsBits) {
    // Only a mask with a single bit fits a bit branch: 8 becomes bit 3. Bit branches reach less
    // far than the other conditional ones, so they are used only when hasNearBranches is set.
    if (!generator.hasNearBranches || !std::has_single_bit(uint64_t(constant))) return {};
    return BranchTest{.kind = TestKind::Bit,
                      .reg = integerIn(generator, a, scratch),
                      .bit = std::countr_zero(uint64_t(constant)),
                      .whenNotZero = code == LirCompareCode::NotEqual};
  }
  if (constant != 0) return {};
  // The branch reads at least 32 bits, so one or two bytes qualify only if the bits above them are
  // known to be zero.
  if (isEquality && (size >= 4 || hasZerosAbove(generator, a))) {
    return BranchTest{.kind = TestKind::Register,
                      .reg = integerIn(generator, a, scratch),
                      .wide = size == 8,
                      .whenNotZero = code == LirCompareCode::NotEqual};
  }
  bool testsSign =
      code == LirCompareCode::SignedLess || code == LirCompareCode::SignedGreaterOrEqual;
  if (!testsSign || !generator.hasNearBranches) return {};
  // A signed value is below zero exactly when its top bit is set: bit 7 for one byte, bit 31 for
  // four. Because a single bit is read, narrow values need no extension.
  return BranchTest{.kind = TestKind::Bit,
                    .reg = integerIn(generator, a, scratch),
                    .bit = 8 * size - 1,
                    .whenNotZero = code == LirCompareCode::SignedLess};
}

/// The condition under which the truth value holds, in the flags.
Arm64Condition emitCondition(Arm64Generator& generator, Id<LirNode> condition) {
  const LirNode& node = generator.at(condition);
  // The location Flags means that the compare has not been emitted on its own but is emitted here,
  // right where it is used. Any other truth value lies in a register or slot and is tested as a
  // byte.
  if (generator.locations[condition].kind == LocationKind::Flags) {
    return node.kind == LirOpKind::IntCompare ? emitIntegerCompare(generator, node)
                                              : emitFloatCompare(generator, node);
  }
  Arm64Scratch scratch;
  emitTestByte(generator.emitter, integerIn(generator, condition, scratch));
  return Arm64Condition::NotEqual;
}

BranchTest testOf(Arm64Generator& generator, Id<LirNode> condition) {
  const LirNode& node = generator.at(condition);
  bool isFolded = generator.locations[condition].kind == LocationKind::Flags;
  // A direct test is tried first, as it saves the compare. If there is none, the compare is
  // emitted at the end by emitCondition.
  if (isFolded && node.kind == LirOpKind::IntCompare) {
    if (std::optional<BranchTest> test = directTest(generator, node)) return *test;
  }
  // With zeros above the truth value, the branch can test the low 32 bits of the register
  // directly; otherwise emitCondition has to look at its byte alone.
  if (!isFolded && hasZerosAbove(generator, condition)) {
    Arm64Scratch scratch;
    return {
        .kind = TestKind::Register, .reg = integerIn(generator, condition, scratch), .wide = false};
  }
  return {.condition = emitCondition(generator, condition)};
}

int64_t emitTestPlaceholder(Arm64Emitter& emitter, const BranchTest& test) {
  switch (test.kind) {
    case TestKind::Flags: return emitCondBranchPlaceholder(emitter, test.condition);
    case TestKind::Register:
      return emitCompareBranchPlaceholder(emitter, test.reg, test.whenNotZero, test.wide);
    case TestKind::Bit:
      return emitBitBranchPlaceholder(emitter, test.reg, test.bit, test.whenNotZero);
  }
  failCheck("unknown test");
}

void emitConditionalJump(Arm64Generator& generator, const BranchTest& test, Id<LirBlock> target) {
  Arm64Emitter& emitter = generator.emitter;
  if (!generator.hasLongBranches) {
    return emitBranchFixup(generator, emitTestPlaceholder(emitter, test), target);
  }
  // A conditional branch may not reach that far, so the opposite test skips an unconditional
  // branch, which does. The skip is patched to land right behind it, where the code goes on if the
  // condition fails.
  int64_t over = emitTestPlaceholder(emitter, opposite(test));
  emitBranchFixup(generator, emitBranchPlaceholder(emitter), target);
  patchBranch(emitter, over, emitter.position());
}

// --- What phis take ---

void emitPhiMove(Arm64Generator& generator, const PhiMove& move) {
  // Slots are moved as whole 8 bytes whatever the type. A move from slot to slot overwrites x9,
  // and a value may cross between general and float registers, which is what lets emitPhiMoves
  // park any value in a float register.
  Arm64Emitter& emitter = generator.emitter;
  const auto& [to, from] = move;
  auto slot = [&generator](const PhiPlace& place) {
    return frameMemory(generator, place.location.data);
  };
  bool toSlot = to.location.kind == LocationKind::Slot;
  if (from.location.kind == LocationKind::Slot) {
    if (toSlot) {
      emitLoad(emitter, x9, slot(from), 8);
      emitStore(emitter, x9, slot(to), 8);
    } else {
      to.isFloat ? emitFloatLoad(emitter, to.location.data, slot(from), 8)
                 : emitLoad(emitter, to.location.data, slot(from), 8);
    }
  } else if (toSlot) {
    from.isFloat ? emitFloatStore(emitter, from.location.data, slot(to), 8)
                 : emitStore(emitter, from.location.data, slot(to), 8);
  } else if (to.isFloat) {
    from.isFloat ? emitFloatMove(emitter, to.location.data, from.location.data)
                 : emitGeneralToFloat(emitter, to.location.data, from.location.data, 8);
  } else {
    from.isFloat ? emitFloatToGeneral(emitter, to.location.data, from.location.data, 8)
                 : emitMove(emitter, to.location.data, from.location.data);
  }
}

/// Loads a constant into the place of a phi.
void loadPhiConstant(Arm64Generator& generator, Id<LirNode> phi, Id<LirNode> value) {
  if (isFloatNode(generator.at(phi))) {
    // A phi that lives in a slot is built up in v16 first, and storeResult then writes it to its
    // place.
    int place = placeOf(generator, phi, 16);
    loadFloat(generator, place, value);
    return storeResult(generator, phi, place);
  }
  if (generator.locations[phi].kind == LocationKind::Register) {
    return loadInteger(generator, generator.locations[phi].data, value);
  }
  Arm64Scratch scratch;
  storeResult(generator, phi, integerOrZeroIn(generator, value, scratch));
}

}  // namespace

// The returned condition is taken from the ordered compare and not from the node, as it must fit
// the operands in the order in which they were emitted. Operands of four or eight bytes are
// compared as they are, while smaller ones need the care of emitNarrowCompare.
Arm64Condition emitIntegerCompare(Arm64Generator& generator, const LirNode& compare) {
  Arm64Scratch scratch;
  IntegerCompare ordered = orderedCompare(generator, compare);
  auto [code, a, b, testsBits] = ordered;
  int size = sizeOf(generator.at(a).type);
  if (testsBits) {
    emitBitTest(generator, ordered);
  } else if (size < 4) {
    emitNarrowCompare(generator, ordered);
  } else {
    bool isConstant = generator.at(b).kind == LirOpKind::IntConstant;
    int reg = integerIn(generator, a, scratch);
    emitPlainCompare(generator, reg, b, isConstant ? integerConstant(generator, b, true) : 0,
                     size == 8, scratch);
  }
  return conditionOf(code);
}

Arm64Condition emitFloatCompare(Arm64Generator& generator, const LirNode& compare) {
  int size = sizeOf(generator.at(compare.a).type);
  // The two fallback registers, 16 here and 17 below, have to differ, because both operands must
  // be loaded at the same time.
  int a = floatIn(generator, compare.a, 16);
  const LirNode& second = generator.at(compare.b);
  // Also true for minus zero, which compares the same as zero, so the form without a second
  // register serves both.
  if (second.kind == LirOpKind::FloatConstant && lirFloatValue(second) == 0) {
    emitFloatCompareZero(generator.emitter, a, size);
  } else {
    emitFloatCompare(generator.emitter, a, floatIn(generator, compare.b, 17), size);
  }
  return conditionOf(compareCode(compare));
}

void emitJumpToBlock(Arm64Generator& generator, Id<LirBlock> target) {
  // If the block comes next after redirects are followed, running on gets there without a branch.
  if (generator.redirects[target] == generator.nextBlock) return;
  emitBranchFixup(generator, emitBranchPlaceholder(generator.emitter), target);
}

void emitJumpWhen(Arm64Generator& generator, Id<LirNode> condition, bool expected,
                  Id<LirBlock> target) {
  BranchTest test = testOf(generator, condition);
  // A jump for a false condition uses the same test turned around, so both cases share the choice
  // made in testOf.
  emitConditionalJump(generator, expected ? test : opposite(test), target);
}

void selectSelect(Arm64Generator& generator, Id<LirNode> id) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  // Loads leave the flags alone.
  Arm64Condition condition = emitCondition(generator, node.a);
  if (isFloatNode(node)) {
    int whenTrue = floatIn(generator, node.b, 16);
    int whenFalse = floatIn(generator, node.c, 17);
    // The result may go to v16 even if that holds whenTrue, since the select reads its operands
    // before it writes.
    int place = placeOf(generator, id, 16);
    emitFloatSelect(emitter, place, condition, whenTrue, whenFalse, sizeOf(node.type));
    return storeResult(generator, id, place);
  }
  Arm64Scratch scratch;
  int whenTrue = integerOrZeroIn(generator, node.b, scratch);
  int whenFalse = integerOrZeroIn(generator, node.c, scratch);
  int place = placeOf(generator, id, x9);
  emitCondSelect(emitter, place, condition, whenTrue, whenFalse);
  storeResult(generator, id, place);
}

// Jumps through a table that follows the code. Each entry is the 4-byte distance of a case from
// the start of the table, so no absolute address is stored.
void selectSwitch(Arm64Generator& generator, const LirNode& node) {
  Arm64Emitter& emitter = generator.emitter;
  std::span<const Id<LirBlock>> cases = lirBlocks(generator.module, node);
  int value = extendedIn(generator, node.a, x9, true);
  // Moves the range so that the first case gets index 0; with an immediate of 0 it already does,
  // and the subtraction is left out.
  if (node.immediate != 0) {
    emitMovImmediate(emitter, x10, node.immediate);
    emitRegisterOp(emitter, Arm64Operation::Subtract, x9, value, x10);
    value = x9;
  }
  emitMovImmediate(emitter, x10, int64_t(cases.size()));
  emitRegisterOp(emitter, Arm64Operation::Compare, xzr, value, x10);
  // One unsigned compare covers both ends. With an immediate of 10 and three cases, 12 becomes 2
  // and takes the last entry, 13 becomes 3 and goes to node.target, and 9 becomes -1, which is
  // huge when unsigned and goes there too.
  emitConditionalJump(generator, {.condition = Arm64Condition::HigherOrSame}, node.target);
  // x10 is free for the table's address only once the compare with the number of cases is done.
  // The address is patched below, when the position of the table is known.
  int64_t address = emitAddressPlaceholder(emitter, x10);
  emitLoad(emitter, x9, {.base = x10, .index = value, .shift = 2}, 4, true);
  emitRegisterOp(emitter, Arm64Operation::Add, x9, x9, x10);
  emitJumpRegister(emitter, x9);
  int64_t table = emitter.position();
  patchBranch(emitter, address, table);
  for (Id<LirBlock> block : cases) {
    // The word stays zero until the fixup is resolved; the fixup keeps the start of the table,
    // from which the distance is measured.
    generator.tableFixups.push_back({emitter.position(), table, generator.redirects[block]});
    emitWord32(emitter, 0);
  }
}

void emitPhiMoves(Arm64Generator& generator, Id<LirBlock> from, Id<LirBlock> target) {
  PhiMoves all = phiMoves(generator, from, target);
  // A value that has to step aside goes into v17.
  PhiPlace spare{{LocationKind::Register, 17}, true};
  // The moves count as happening all at once, so none may overwrite a place that another still has
  // to read. If two phis swap their registers, no order works, and one value waits in v17. x9
  // would not do as the spare, since moves between slots use it.
  emitInOrder(std::move(all.moves), spare,
              [&generator](const PhiMove& move) { emitPhiMove(generator, move); });
  // Constants come last: they read no phi's place, but loading one earlier could overwrite a value
  // that a move still needs.
  for (auto [phi, value] : all.constants) loadPhiConstant(generator, phi, value);
}

}  // namespace rung
