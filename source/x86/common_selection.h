#pragma once

#include <algorithm>
#include <bit>

#include "codegen/function_plan.h"
#include "x86/emitter.h"

// Instructions that both back ends select in the same way. `Generator` is the state of either; its
// header declares the functions for values that are called here.
namespace rung {

// --- Memory ---

/// Calls `visit` with the offset and size of each piece of at most `largest` bytes.
template <typename Visit>
void forEachPiece(int64_t count, int64_t largest, Visit visit) {
  for (int64_t offset = 0; offset < count;) {
    int size = int(std::bit_floor(uint64_t(std::min(count - offset, largest))));
    visit(int32_t(offset), size);
    offset += size;
  }
}

inline X86Memory withOffset(X86Memory memory, int32_t offset) {
  memory.displacement += offset;
  return memory;
}

// --- Floats ---

inline X86Sse floatOperation(LirOpKind kind) {
  switch (kind) {
    case LirOpKind::FloatAdd: return X86Sse::Add;
    case LirOpKind::FloatSubtract: return X86Sse::Subtract;
    case LirOpKind::FloatMultiply: return X86Sse::Multiply;
    default: return X86Sse::Divide;
  }
}

template <typename Generator>
X86Memory floatConstant(Generator& generator, uint64_t bits) {
  auto offset = int32_t(generator.floatPool.offsetOf(generator.module, bits));
  return {.displacement = offset, .symbol = generator.floatPool.symbol(generator.module)};
}

/// The register that holds the value; `scratch`, after it was loaded there, when it has none.
template <typename Generator>
int floatIn(Generator& generator, Id<LirNode> value, int scratch) {
  ValueLocation location = generator.locations[value];
  if (location.kind == LocationKind::Register) return location.data;
  if (location.kind == LocationKind::Result) return 0;
  loadFloat(generator, scratch, value);
  return scratch;
}

template <typename Generator>
void selectFloatNegate(Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  loadFloat(generator, place, node.a);
  int size = sizeOf(node.type);
  emitPcmpeqd(emitter, 1, 1);
  emitShiftXmm(emitter, 1, size * 8 - 1, size);
  emitXorps(emitter, place, 1);
  storeFloat(generator, id, place);
}

/// Emits a compare for the order and returns the condition under which it holds.
template <typename Generator>
X86Condition emitFloatOrder(Generator& generator, const LirNode& compare) {
  int a = floatIn(generator, compare.a, 0);
  int b = floatIn(generator, compare.b, 1);
  // Written so that the condition fails for NaN, which sets the carry flag.
  bool isLess = compareCode(compare) <= LirCompareCode::FloatLessOrEqual;
  if (isLess) std::swap(a, b);
  emitUcomis(generator.emitter, a, b, sizeOf(generator.at(compare.a).type));
  bool isStrict = compareCode(compare) == LirCompareCode::FloatLess ||
                  compareCode(compare) == LirCompareCode::FloatGreater;
  return isStrict ? X86Condition::Above : X86Condition::AboveOrEqual;
}

/// Leaves in al, as 0 or 1, what the float compare gives. cl may change.
template <typename Generator>
void emitFloatCompare(Generator& generator, const LirNode& compare) {
  X86Emitter& emitter = generator.emitter;
  LirCompareCode code = compareCode(compare);
  if (code >= LirCompareCode::FloatLess) {
    return emitSetcc(emitter, emitFloatOrder(generator, compare), rax);
  }
  // Only numbers can be equal: the parity flag is set for NaN.
  bool isEqual = code == LirCompareCode::FloatEqual;
  int a = floatIn(generator, compare.a, 0);
  emitUcomis(emitter, a, floatIn(generator, compare.b, 1), sizeOf(generator.at(compare.a).type));
  emitSetcc(emitter, isEqual ? X86Condition::Equal : X86Condition::NotEqual, rax);
  emitSetcc(emitter, isEqual ? X86Condition::NoParity : X86Condition::Parity, rcx);
  emitAluRegReg(emitter, isEqual ? X86Alu::And : X86Alu::Or, rax, rcx, false);
}

// --- Branches ---

template <typename Generator>
void emitJumpToBlock(Generator& generator, Id<LirBlock> target) {
  if (generator.redirects[target] == generator.nextBlock) return;
  emitBranchFixup(generator, emitJmpRel32(generator.emitter), target);
}

template <typename Generator>
void selectConditionalBranch(Generator& generator, const LirNode& node) {
  if (generator.earlyReturn.test == generator.currentBlock) {
    bool returnedWhenTrue = generator.earlyReturn.block == node.target;
    return emitJumpToBlock(generator, returnedWhenTrue ? node.falseTarget : node.target);
  }
  X86Condition condition = emitCondition(generator, node.a);
  BranchOrder order = branchOrder(generator, node);
  if (!order.jumpsWhenTrue) condition = opposite(condition);
  emitBranchFixup(generator, emitJccRel32(generator.emitter, condition), order.jump);
  emitJumpToBlock(generator, order.other);
}

}  // namespace rung
