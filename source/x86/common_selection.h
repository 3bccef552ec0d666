#pragma once

#include <optional>

#include "codegen/instruction_selection.h"
#include "codegen/phi_moves.h"
#include "x86/emitter.h"

// Instructions that both back ends select in the same way. `Generator` is the state of either; its
// header declares the functions for values that are called here.
namespace rung {

// --- Operations ---

inline X86Alu sumOperation(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::Subtract: return X86Alu::Subtract;
    case LirOpKind::And: return X86Alu::And;
    case LirOpKind::Or: return X86Alu::Or;
    case LirOpKind::Xor: return X86Alu::Xor;
    default: return X86Alu::Add;
  }
}

inline X86Shift shiftOperation(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::ShiftLeft: return X86Shift::Left;
    case LirOpKind::LogicalShiftRight: return X86Shift::LogicalRight;
    default: return X86Shift::ArithmeticRight;
  }
}

inline X86Sse floatOperation(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::FloatAdd: return X86Sse::Add;
    case LirOpKind::FloatSubtract: return X86Sse::Subtract;
    case LirOpKind::FloatMultiply: return X86Sse::Multiply;
    default: return X86Sse::Divide;
  }
}

/// Whether the move of a to `place` would destroy b. Exchanges the operands when that helps.
inline bool destroysSecond(const FunctionPlan& plan, LirOpKind kind, Id<LirNode>& a, Id<LirNode>& b,
                           int place) {
  if (!isIn(plan, b, place) || isIn(plan, a, place)) return false;
  if (!isCommutative(kind)) return true;
  std::swap(a, b);
  return false;
}

// --- Memory ---

/// A slot or object in the frame.
inline X86Memory frameSlot(int32_t displacement) {
  return {.base = rbp, .displacement = displacement};
}

/// Blocks up to this size are copied and filled without a routine.
constexpr int64_t unrolledBytes = 64;
constexpr int64_t unrolledBytesInLoop = 128;
inline int64_t largestUnrolledBlock(const FunctionPlan& plan) {
  return plan.loopDepth[plan.currentBlock] > 0 ? unrolledBytesInLoop : unrolledBytes;
}

inline X86Memory withOffset(X86Memory memory, int32_t offset) {
  memory.displacement += offset;
  return memory;
}

/// Changes rax or xmm0.
void emitUnrolledFill(X86Emitter& emitter, const X86Memory& to, int64_t byte, int64_t count);

/// Makes room on the stack, page by page: the system puts memory there when one is touched.
/// Changes `scratch`.
void emitFrameAllocation(X86Emitter& emitter, int32_t size, int scratch);

// --- Floats ---

template <typename Generator>
X86Memory floatConstant(Generator& generator, uint64_t bits) {
  auto offset = int32_t(generator.floatPool.offsetOf(generator.module, bits));
  return {.displacement = offset, .symbol = generator.floatPool.symbol(generator.module)};
}

/// The sign of a float of so many bytes or, with `isAllElse`, what is not its sign: for each float
/// in a register.
template <typename Generator>
X86Memory signMask(Generator& generator, int size, bool isAllElse = false) {
  uint64_t sign = size == 4 ? 0x8000'0000'8000'0000 : 0x8000'0000'0000'0000;
  auto offset =
      int32_t(generator.floatPool.offsetOfPair(generator.module, isAllElse ? ~sign : sign));
  return {.displacement = offset, .symbol = generator.floatPool.symbol(generator.module)};
}

/// Bytes of its slot that belong to the float: of slots for arguments with 32 bits not always all.
inline int floatSlotBytes(const X86Emitter& emitter, const LirNode& value) {
  return emitter.is64 ? std::max(8, sizeOf(value.type)) : sizeOf(value.type);
}

template <typename Generator>
void loadFloat(Generator& generator, int xmm, Id<LirNode> value) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(value);
  ValueLocation location = generator.locations[value];
  switch (location.kind) {
    case LocationKind::Register:
      return emitMovaps(emitter, xmm, floatOperandRegister(emitter, location.data));
    case LocationKind::Result: return emitMovaps(emitter, xmm, floatOperandRegister(emitter, 0));
    case LocationKind::Slot:
      return emitSseLoad(emitter, xmm, frameSlot(location.data), floatSlotBytes(emitter, node));
    case LocationKind::Constant:
      if (node.immediate == 0) return emitXorps(emitter, xmm, xmm);
      return emitSseLoad(emitter, xmm, floatConstant(generator, floatConstantBits(node)),
                         sizeOf(node.type));
    default: failCheck("the float has no place");
  }
}

/// The register that holds the float; `scratch`, after it was loaded there, when it has none.
template <typename Generator>
int floatIn(Generator& generator, Id<LirNode> value, int scratch) {
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) {
    return floatOperandRegister(generator.emitter, location.data);
  }
  if (location.kind == LocationKind::Result) return floatOperandRegister(generator.emitter, 0);
  loadFloat(generator, scratch, value);
  return scratch;
}

template <typename Generator>
void storeFloat(Generator& generator, Id<LirNode> value, int xmm) {
  X86Emitter& emitter = generator.emitter;
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) return emitMovaps(emitter, location.data, xmm);
  if (location.kind == LocationKind::Result) return emitMovaps(emitter, 0, xmm);
  if (location.kind != LocationKind::Slot) return;
  emitSseStore(emitter, xmm, frameSlot(location.data),
               floatSlotBytes(emitter, generator.at(value)));
}

/// The float where it stands in memory, so that an instruction can read it there.
template <typename Generator>
std::optional<X86Memory> floatInSlotOrPool(Generator& generator, Id<LirNode> value) {
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Slot) return frameSlot(location.data);
  bool isInPool = location.kind == LocationKind::Constant && generator.at(value).immediate != 0;
  if (!isInPool) return {};
  return floatConstant(generator, floatConstantBits(generator.at(value)));
}

/// What instructions that compute are told of the type in place of its size.
constexpr int computedSize(LirValueType type) {
  bool isShort = type == LirValueType::ShortPair || type == LirValueType::ShortQuad;
  return isShort ? allShortFloats : sizeOf(type);
}

template <typename Generator>
void selectFloatOperation(Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  X86Sse operation = floatOperation(node.kind);
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  int size = computedSize(node.type);
  int place = resultRegister(generator, id, 0);
  if (destroysSecond(generator, node.kind, a, b, place)) place = 0;
  loadFloat(generator, place, a);
  bool canReadMemory = !isGroup(node.type);  // there it has to be aligned
  if (std::optional<X86Memory> memory =
          canReadMemory ? floatInMemory(generator, b) : std::optional<X86Memory>{}) {
    emitSseArithMem(emitter, operation, place, *memory, size);
  } else {
    emitSseArith(emitter, operation, place, floatIn(generator, b, 1), size);
  }
  storeFloat(generator, id, place);
}

template <typename Generator>
void selectFloatConversion(Generator& generator, Id<LirNode> id) {
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  emitSseArith(generator.emitter, X86Sse::Convert, place, floatIn(generator, node.a, 0),
               node.kind == LirOpKind::FloatExtend ? 4 : 8);
  storeFloat(generator, id, place);
}

/// See `emitRound`.
template <typename Generator>
void selectRounding(Generator& generator, Id<LirNode> id, int mode) {
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  int operand = floatIn(generator, lirOperand(generator.module, node, 0), 0);
  emitRound(generator.emitter, place, operand, sizeOf(node.type), mode);
  storeFloat(generator, id, place);
}

template <typename Generator>
void selectFloatNegate(Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  loadFloat(generator, place, node.a);
  emitXorpsMem(emitter, place, signMask(generator, sizeOf(itemType(node.type))));
  storeFloat(generator, id, place);
}

/// Behind a conversion to a signed number of 64 bits: the processor gives the least one for all
/// that is out of range, and for NaN. `upper` has the highest bits of the number, and `set`
/// replaces it.
template <typename Set>
void correctConversion(X86Emitter& emitter, int upper, int from, int size, Set set) {
  emitAluImm(emitter, X86Alu::Compare, upper, 1, emitter.is64);  // overflows for the least one
  int64_t isInRange = emitJccRel32(emitter, X86Condition::NoOverflow);
  emitXorps(emitter, 1, 1);
  emitUcomis(emitter, 1, from, size);
  int64_t isNegative = emitJccRel32(emitter, X86Condition::Above);
  set(INT64_MAX);
  emitUcomis(emitter, from, from, size);
  int64_t isNumber = emitJccRel32(emitter, X86Condition::NoParity);
  set(0);
  for (int64_t jump : {isInRange, isNegative, isNumber}) {
    patchRel32(emitter, jump, emitter.position());
  }
}

/// Sets the flags for two floats. `scratchA` and `scratchB` are for those without a register.
template <typename Generator>
void emitFloatFlags(Generator& generator, Id<LirNode> a, int scratchA, Id<LirNode> b,
                    int scratchB) {
  X86Emitter& emitter = generator.emitter;
  int size = sizeOf(generator.at(a).type);
  int first = floatIn(generator, a, scratchA);
  if (std::optional<X86Memory> memory = floatInSlotOrPool(generator, b)) {
    emitUcomisMem(emitter, first, *memory, size);
  } else {
    emitUcomis(emitter, first, floatIn(generator, b, scratchB), size);
  }
}

/// Emits a compare for the order and returns the condition under which it holds.
template <typename Generator>
X86Condition emitFloatOrder(Generator& generator, const LirNode& compare) {
  // Written so that the condition fails for NaN, which sets the carry flag.
  bool isLess = compareCode(compare) == LirCompareCode::FloatLess ||
                compareCode(compare) == LirCompareCode::FloatLessOrEqual;
  if (isLess) {
    emitFloatFlags(generator, compare.b, 1, compare.a, 0);
  } else {
    emitFloatFlags(generator, compare.a, 0, compare.b, 1);
  }
  bool isStrict = compareCode(compare) == LirCompareCode::FloatLess ||
                  compareCode(compare) == LirCompareCode::FloatGreater;
  return isStrict ? X86Condition::Above : X86Condition::AboveOrEqual;
}

/// Leaves in al, as 0 or 1, what the float compare gives. cl may change.
template <typename Generator>
void emitFloatCompare(Generator& generator, const LirNode& compare) {
  X86Emitter& emitter = generator.emitter;
  LirCompareCode code = compareCode(compare);
  if (!isFloatEquality(code)) {
    return emitSetcc(emitter, emitFloatOrder(generator, compare), rax);
  }
  // Only numbers can be equal: the parity flag is set for NaN.
  bool isEqual = code == LirCompareCode::FloatEqual;
  emitFloatFlags(generator, compare.a, 0, compare.b, 1);
  emitSetcc(emitter, isEqual ? X86Condition::Equal : X86Condition::NotEqual, rax);
  emitSetcc(emitter, isEqual ? X86Condition::NoParity : X86Condition::Parity, rcx);
  emitAluRegReg(emitter, isEqual ? X86Alu::And : X86Alu::Or, rax, rcx, false);
}

/// Whether the select gives the smaller or the larger of the two floats that its condition
/// compares, and the second operand of the instruction in the other cases: "a < b ? a : b".
template <typename Generator>
std::optional<X86Sse> extremeOperation(const Generator& generator, const LirNode& select) {
  const LirNode& compare = generator.at(select.a);
  if (generator.locations[select.a].kind != LocationKind::Flags ||
      compare.kind != LirOpKind::FloatCompare) {
    return {};
  }
  bool isSame = compare.a == select.b && compare.b == select.c;
  bool isMirrored = compare.b == select.b && compare.a == select.c;
  LirCompareCode code = compareCode(compare);
  bool isLess = code == LirCompareCode::FloatLess;
  if (!(isSame || isMirrored) || !(isLess || code == LirCompareCode::FloatGreater)) return {};
  return isLess == isSame ? X86Sse::Minimum : X86Sse::Maximum;
}

/// There is no conditional move of floats.
template <typename Generator>
void selectFloatSelect(Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  if (std::optional<X86Sse> operation = extremeOperation(generator, node)) {
    if (isIn(generator, node.c, place)) place = 0;
    loadFloat(generator, place, node.b);
    if (std::optional<X86Memory> memory = floatInSlotOrPool(generator, node.c)) {
      emitSseArithMem(emitter, *operation, place, *memory, sizeOf(node.type));
    } else {
      emitSseArith(emitter, *operation, place, floatIn(generator, node.c, 1), sizeOf(node.type));
    }
    return storeFloat(generator, id, place);
  }
  X86Condition condition = emitCondition(generator, node.a);
  bool isInPlace = isIn(generator, node.b, place);
  loadFloat(generator, place, isInPlace ? node.b : node.c);
  int64_t done = emitJccRel32(emitter, isInPlace ? condition : opposite(condition));
  loadFloat(generator, place, isInPlace ? node.c : node.b);
  patchRel32(emitter, done, emitter.position());
  storeFloat(generator, id, place);
}

// --- Branches ---

void emitPhiMove(X86Emitter& emitter, const PhiMove& move);

template <typename Generator>
void emitPhiMoves(Generator& generator, Id<LirBlock> from, Id<LirBlock> target) {
  PhiMoves phis = phiMoves(generator, from, target);
  // A value that has to step aside goes into rax, or into xmm1 when a move needs rax.
  bool needsXmm = std::any_of(phis.moves.begin(), phis.moves.end(), [&](const PhiMove& move) {
    return move.to.isFloat || move.to.location.kind == LocationKind::Slot;
  });
  PhiPlace spare{{LocationKind::Register, 1}, true};
  if (generator.emitter.is64 && !needsXmm) spare = {{LocationKind::Register, rax}, false};
  emitInOrder(std::move(phis.moves), spare,
              [&generator](const PhiMove& move) { emitPhiMove(generator.emitter, move); });
  for (auto [phi, value] : phis.constants) loadPhiConstant(generator, phi, value);
}

template <typename Generator>
void emitJumpToBlock(Generator& generator, Id<LirBlock> target) {
  if (generator.redirects[target] == generator.nextBlock) return;
  emitBranchFixup(generator, emitJmpRel32(generator.emitter), target);
}

/// Jumps when two floats are equal, or when they differ. The parity flag is set when one is NaN.
template <typename Generator>
void emitJumpOnFloatEquality(Generator& generator, const LirNode& compare, bool whenEqual,
                             Id<LirBlock> target) {
  X86Emitter& emitter = generator.emitter;
  emitFloatFlags(generator, compare.a, 0, compare.b, 1);
  int64_t differ = emitJccRel32(emitter, X86Condition::NotEqual);
  int64_t parity = emitJccRel32(emitter, whenEqual ? X86Condition::NoParity : X86Condition::Parity);
  emitBranchFixup(generator, parity, target);
  if (whenEqual) {
    patchRel32(emitter, differ, emitter.position());
  } else {
    emitBranchFixup(generator, differ, target);
  }
}

/// Jumps when the truth value is `expected`.
template <typename Generator>
void emitJumpWhen(Generator& generator, Id<LirNode> condition, bool expected, Id<LirBlock> target) {
  const LirNode& compare = generator.at(condition);
  if (generator.locations[condition].kind == LocationKind::Flags &&
      compare.kind == LirOpKind::FloatCompare && isFloatEquality(compareCode(compare))) {
    bool whenEqual = (compareCode(compare) == LirCompareCode::FloatEqual) == expected;
    return emitJumpOnFloatEquality(generator, compare, whenEqual, target);
  }
  X86Condition holds = emitCondition(generator, condition);
  int64_t jump = emitJccRel32(generator.emitter, expected ? holds : opposite(holds));
  emitBranchFixup(generator, jump, target);
}

// --- Functions ---

constexpr int64_t loopAlignment = 32;

/// Stands for a function whose frame would be larger than any stack.
void emitOverflowingFunction(X86Emitter& emitter, const LowIrModule& module,
                             const LirFunction& function);

/// Whether the operation takes care of what lives in the registers: it keeps that elsewhere, or
/// ends the block.
inline bool managesRegisters(const LirNode& node) {
  if (node.kind != LirOpKind::Intrinsic) {
    return isCall(node.kind) || node.kind == LirOpKind::Branch || node.kind == LirOpKind::Return;
  }
  LirIntrinsicKind kind = intrinsicKind(node);
  return kind == LirIntrinsicKind::SystemCall || kind == LirIntrinsicKind::SetThreadBlock ||
         kind == LirIntrinsicKind::EnterThreadBlock || kind == LirIntrinsicKind::LeaveThreadBlock;
}

/// Makes sure that the instructions of the operation changed no register in which a value may live.
template <typename Generator>
void checkChangedRegisters(const Generator& generator, Id<LirNode> id) {
  const X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  if (emitter.changed == 0 || managesRegisters(node)) return;
  uint32_t allowed = changeableRegisters(generator, id);
  auto allowResult = [&](Id<LirNode> value) {
    ValueLocation own = generator.locations[value];
    if (own.kind != LocationKind::Register) return;
    allowed |= isFloatNode(generator.at(value)) ? floatBit(own.data) : integerBit(own.data);
  };
  allowResult(id);
  if (generator.doneNode && generator.doneNode == generator.nextNode) {
    allowResult(generator.doneNode);
  }
  Id<LirBlock> early = generator.earlyWays[generator.currentBlock];
  if (early && node.kind == LirOpKind::ConditionalBranch) {
    Id<LirBlock> target = generator.at(generator.module.blocks[early].nodes.back()).target;
    for (Id<LirNode> phi : lirBlockPhis(generator.module, target)) allowResult(phi);
  }
  check((emitter.changed & ~allowed) == 0, "the operation leaves the values of others alone");
}

template <typename Generator>
void emitAllBlocks(Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  const EarlyReturn& early = generator.earlyReturn;
  auto beginBlock = [&] {
    forgetFlags(emitter);
    emitter.hasFramePointer = hasFrame(generator, generator.currentBlock);
    if (!generator.startsQuickRounds[generator.currentBlock]) return;
    if (generator.functionAlignment < loopAlignment) return;
    emitAlignment(emitter, loopAlignment, generator.functionAlignment > loopAlignment);
  };
  emitBlocks(
      generator, early.isOnlyWay ? early.block : Id<LirBlock>{}, beginBlock,
      [&generator] { makeFrame(generator); },
      [&](Id<LirNode> node) {
        emitter.changed = 0;
        selectInstruction(generator, node);
        checkChangedRegisters(generator, node);
      },
      [&emitter] { emitTrap(emitter); });
  emitter.changed = 0;  // an early return may follow
}

}  // namespace rung
