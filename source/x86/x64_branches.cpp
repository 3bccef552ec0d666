#include <algorithm>

#include "support/arithmetic.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

X64Condition conditionOf(LirCompareCode code) {
  switch (code) {
    case LirCompareCode::Equal: return X64Condition::Equal;
    case LirCompareCode::NotEqual: return X64Condition::NotEqual;
    case LirCompareCode::SignedLess: return X64Condition::Less;
    case LirCompareCode::SignedLessOrEqual: return X64Condition::LessOrEqual;
    case LirCompareCode::SignedGreater: return X64Condition::Greater;
    case LirCompareCode::SignedGreaterOrEqual: return X64Condition::GreaterOrEqual;
    case LirCompareCode::UnsignedLess: return X64Condition::Below;
    case LirCompareCode::UnsignedLessOrEqual: return X64Condition::BelowOrEqual;
    case LirCompareCode::UnsignedGreater: return X64Condition::Above;
    default: return X64Condition::AboveOrEqual;
  }
}

/// The compare that gives the same when its operands change places.
LirCompareCode mirrored(LirCompareCode code) {
  using enum LirCompareCode;
  switch (code) {
    case SignedLess: return SignedGreater;
    case SignedLessOrEqual: return SignedGreaterOrEqual;
    case SignedGreater: return SignedLess;
    case SignedGreaterOrEqual: return SignedLessOrEqual;
    case UnsignedLess: return UnsignedGreater;
    case UnsignedLessOrEqual: return UnsignedGreaterOrEqual;
    case UnsignedGreater: return UnsignedLess;
    case UnsignedGreaterOrEqual: return UnsignedLessOrEqual;
    default: return code;
  }
}

void loadNarrowOperand(X64Generator& generator, int reg, Id<LirNode> value, bool isSigned) {
  int size = sizeOf(generator.at(value).type);
  emitExtendRegX64(generator.emitter, reg, integerIn(generator, value, reg), size, isSigned);
}

/// The condition under which the truth value holds, in the flags.
X64Condition emitCondition(X64Generator& generator, Id<LirNode> condition) {
  const LirNode& node = generator.at(condition);
  if (generator.locations[condition].kind == X64LocationKind::Flags) {
    return node.kind == LirOpKind::IntCompare ? emitIntegerCompareX64(generator, node)
                                              : emitFloatCompareX64(generator, node);
  }
  emitTestByteRegX64(generator.emitter, integerIn(generator, condition, rax));
  return X64Condition::NotEqual;
}

// --- Places that phis and their values live in ---

/// Registers have numbers from 0 to 31, floats from 16 on; slots have their displacement, far away.
struct PhiMove {
  int to = 0;
  int from = 0;
  bool isFloat = false;
};

constexpr int firstFloatPlace = 16;
constexpr int firstSlotPlace = 1 << 30;

bool isSlotPlace(int place) { return place >= firstSlotPlace / 2; }
int32_t slotOf(int place) { return place - firstSlotPlace; }

int placeOf(const X64Generator& generator, Id<LirNode> value) {
  X64Location location = generator.locations[value];
  if (location.kind == X64LocationKind::Slot) return firstSlotPlace + location.data;
  return location.data + (isFloatNode(generator.at(value)) ? firstFloatPlace : 0);
}

bool isConstantPlace(const X64Generator& generator, Id<LirNode> value) {
  X64LocationKind kind = generator.locations[value].kind;
  return kind != X64LocationKind::Register && kind != X64LocationKind::Slot;
}

void emitPhiMove(X64Emitter& emitter, const PhiMove& move) {
  bool toSlot = isSlotPlace(move.to);
  bool fromSlot = isSlotPlace(move.from);
  if (toSlot && fromSlot) {
    emitLoadX64(emitter, rax, frameSlot(slotOf(move.from)), 8);
    emitStoreX64(emitter, rax, frameSlot(slotOf(move.to)), 8);
  } else if (move.isFloat) {
    int to = move.to - firstFloatPlace;
    int from = move.from - firstFloatPlace;
    if (toSlot) return emitSseStoreX64(emitter, from, frameSlot(slotOf(move.to)), 8);
    if (fromSlot) return emitSseLoadX64(emitter, to, frameSlot(slotOf(move.from)), 8);
    emitMovapsX64(emitter, to, from);
  } else {
    if (toSlot) return emitStoreX64(emitter, move.from, frameSlot(slotOf(move.to)), 8);
    if (fromSlot) return emitLoadX64(emitter, move.to, frameSlot(slotOf(move.from)), 8);
    emitMovRegRegX64(emitter, move.to, move.from);
  }
}

/// Loads a constant into the place of a phi.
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

}  // namespace

void emitAluValueX64(X64Generator& generator, X64Alu operation, int reg, Id<LirNode> value,
                     bool wide) {
  X64Location location = generator.locations[value];
  if (isImmediate(generator, value)) {
    emitAluImmX64(generator.emitter, operation, reg, int32_t(generator.at(value).immediate), wide);
  } else if (location.kind == X64LocationKind::Slot) {
    emitAluRegMemX64(generator.emitter, operation, reg, frameSlot(location.data), wide);
  } else {
    emitAluRegRegX64(generator.emitter, operation, reg, integerIn(generator, value, r11), wide);
  }
}

X64Condition emitIntegerCompareX64(X64Generator& generator, const LirNode& compare) {
  X64Emitter& emitter = generator.emitter;
  LirCompareCode code = compareCode(compare);
  Id<LirNode> a = compare.a;
  Id<LirNode> b = compare.b;
  int size = sizeOf(generator.at(a).type);
  if (generator.at(a).kind == LirOpKind::IntConstant &&
      generator.at(b).kind != LirOpKind::IntConstant) {
    std::swap(a, b);
    code = mirrored(code);
  }
  if (size < 4) {
    bool isSigned =
        code >= LirCompareCode::SignedLess && code <= LirCompareCode::SignedGreaterOrEqual;
    loadNarrowOperand(generator, rax, a, isSigned);
    if (generator.at(b).kind == LirOpKind::IntConstant) {
      int64_t value = generator.at(b).immediate;
      value = isSigned ? truncateSigned(value, size * 8)
                       : int64_t(truncateUnsigned(uint64_t(value), size * 8));
      emitAluImmX64(emitter, X64Alu::Compare, rax, int32_t(value), true);
    } else {
      loadNarrowOperand(generator, rcx, b, isSigned);
      emitAluRegRegX64(emitter, X64Alu::Compare, rax, rcx, true);
    }
    return conditionOf(code);
  }
  int reg = integerIn(generator, a, rax);
  bool isZero = generator.at(b).kind == LirOpKind::IntConstant && generator.at(b).immediate == 0;
  if (isZero) {
    emitTestRegRegX64(emitter, reg, reg, size == 8);
  } else {
    emitAluValueX64(generator, X64Alu::Compare, reg, b, size == 8);
  }
  return conditionOf(code);
}

X64Condition emitFloatCompareX64(X64Generator& generator, const LirNode& compare) {
  int a = floatIn(generator, compare.a, 0);
  int b = floatIn(generator, compare.b, 1);
  // Written so that the condition fails for NaN, which sets the carry flag.
  bool isLess = compareCode(compare) <= LirCompareCode::FloatLessOrEqual;
  if (isLess) std::swap(a, b);
  emitUcomisX64(generator.emitter, a, b, sizeOf(generator.at(compare.a).type));
  bool isStrict = compareCode(compare) == LirCompareCode::FloatLess ||
                  compareCode(compare) == LirCompareCode::FloatGreater;
  return isStrict ? X64Condition::Above : X64Condition::AboveOrEqual;
}

void emitBranchFixup(X64Generator& generator, int64_t field, Id<LirBlock> target) {
  generator.branchFixups.push_back({field, generator.redirects[target]});
}

void emitJumpToBlockX64(X64Generator& generator, Id<LirBlock> target) {
  if (generator.redirects[target] == generator.nextBlock) return;
  emitBranchFixup(generator, emitJmpRel32X64(generator.emitter), target);
}

void selectCondBranchX64(X64Generator& generator, const LirNode& node) {
  X64Emitter& emitter = generator.emitter;
  X64Condition condition = emitCondition(generator, node.a);
  Id<LirBlock> whenTrue = node.target;
  Id<LirBlock> whenFalse = node.falseTarget;
  bool jumpsWhenTrue = generator.redirects[whenFalse] == generator.nextBlock ||
                       generator.blockOffsets[generator.redirects[whenTrue]] >= 0;
  if (generator.redirects[whenTrue] == generator.nextBlock) jumpsWhenTrue = false;
  if (!jumpsWhenTrue) {
    condition = opposite(condition);
    std::swap(whenTrue, whenFalse);
  }
  emitBranchFixup(generator, emitJccRel32X64(emitter, condition), whenTrue);
  emitJumpToBlockX64(generator, whenFalse);
}

void selectSelectX64(X64Generator& generator, Id<LirNode> id) {
  X64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (isFloatNode(node)) {
    // There is no conditional move of floats.
    X64Condition condition = emitCondition(generator, node.a);
    int64_t whenTrue = emitJccRel32X64(emitter, condition);
    loadFloat(generator, 0, node.c);
    int64_t done = emitJmpRel32X64(emitter);
    patchRel32X64(emitter, whenTrue, emitter.position());
    loadFloat(generator, 0, node.b);
    patchRel32X64(emitter, done, emitter.position());
    return storeResult(generator, id, 0);
  }
  // Both values are loaded before the compare, because loads may change the flags.
  loadInteger(generator, r10, node.b);
  int otherwise = integerIn(generator, node.c, rdx);
  X64Condition condition = emitCondition(generator, node.a);
  emitCmovccX64(emitter, opposite(condition), r10, otherwise);
  storeResult(generator, id, r10);
}

bool needsPhiMoves(const X64Generator& generator, Id<LirBlock> from, Id<LirBlock> target) {
  for (Id<LirNode> phi : lirBlockPhis(generator.module, target)) {
    Id<LirNode> value = lirPhiValueFor(generator.module, generator.at(phi), from);
    if (!value || generator.locations[phi].kind == X64LocationKind::None) continue;
    if (isConstantPlace(generator, value) || placeOf(generator, phi) != placeOf(generator, value)) {
      return true;
    }
  }
  return false;
}

void emitPhiMovesX64(X64Generator& generator, Id<LirBlock> from, Id<LirBlock> target) {
  std::vector<PhiMove> moves;
  std::vector<std::pair<Id<LirNode>, Id<LirNode>>> constants;
  for (Id<LirNode> phi : lirBlockPhis(generator.module, target)) {
    Id<LirNode> value = lirPhiValueFor(generator.module, generator.at(phi), from);
    if (!value || generator.locations[phi].kind == X64LocationKind::None) continue;
    if (isConstantPlace(generator, value)) {
      constants.emplace_back(phi, value);
    } else if (placeOf(generator, phi) != placeOf(generator, value)) {
      moves.push_back(
          {placeOf(generator, phi), placeOf(generator, value), isFloatNode(generator.at(phi))});
    }
  }
  while (!moves.empty()) {
    auto next = std::find_if(moves.begin(), moves.end(), [&moves](const PhiMove& move) {
      return std::none_of(moves.begin(), moves.end(),
                          [&move](const PhiMove& other) { return other.from == move.to; });
    });
    if (next != moves.end()) {
      emitPhiMove(generator.emitter, *next);
      moves.erase(next);
      continue;
    }
    // Only cycles are left: one value steps aside.
    int blocked = moves[0].to;
    bool isFloat = moves[0].isFloat;
    int aside = isFloat ? firstFloatPlace + 1 : int(r10);
    emitPhiMove(generator.emitter, {aside, blocked, isFloat});
    for (PhiMove& move : moves) {
      if (move.from == blocked) move.from = aside;
    }
  }
  for (auto [phi, value] : constants) loadPhiConstant(generator, phi, value);
}

}  // namespace rung
