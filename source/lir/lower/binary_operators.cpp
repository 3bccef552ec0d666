/*
 * Lowers arithmetic, bitwise, shift and truth operators with two operands to low-level IR.
 * lowerBinaryOperator loads both operands, hands them with the destination's type to the lowering
 * for floats, truth values or integers, and stores the node it gets back. The code is appended to
 * module.currentBlock. Of the functions here only checkDivisor starts new blocks, and
 * lowerDivision has to come after it, in the block it leaves current.
 */
#include "lir/lower/binary_operators.h"

#include "lir/lower/number_conversions.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

// The type is that of the destination, and both operands are taken to have it, except that the
// right operand of a shift may have another width.
struct Operands {
  Id<Type> type{};
  LirValueType lirType{};
  Id<LirNode> left{};
  Id<LirNode> right{};
};

Id<LirNode> lowerFloatOperator(CodegenState& state, IrOperator operation, const Operands& of) {
  LowIrModule& module = state.module;
  auto arithmetic = [&](LirOpKind kind) {
    return lirNewNode(module, kind, of.lirType, of.left, of.right);
  };
  switch (operation) {
    case IrOperator::Add: return arithmetic(LirOpKind::FloatAdd);
    case IrOperator::Subtract: return arithmetic(LirOpKind::FloatSubtract);
    case IrOperator::Multiply: return arithmetic(LirOpKind::FloatMultiply);
    case IrOperator::Divide: return arithmetic(LirOpKind::FloatDivide);
    // The floor of the quotient -3.5 makes -7 by 2 give -4. Floats get no check of the divisor.
    case IrOperator::FloorDivide:
      return lirIntrinsic(module, LirIntrinsicKind::Floor, of.lirType,
                          {arithmetic(LirOpKind::FloatDivide)});
    default: break;
  }
  // A remainder goes to FloatMod, anything else left over to FloatPow. Both are given Float64, so
  // a narrower type is extended for the call and the result truncated.
  RuntimeFunction function =
      operation == IrOperator::Remainder ? RuntimeFunction::FloatMod : RuntimeFunction::FloatPow;
  if (of.lirType == Float64) {
    return callRuntimeFunction(state, function, {of.left, of.right});
  }
  auto extend = [&](Id<LirNode> value) {
    return lirNewNode(module, LirOpKind::FloatExtend, Float64, value);
  };
  Id<LirNode> left = extend(of.left);
  Id<LirNode> right = extend(of.right);
  return lirNewNode(module, LirOpKind::FloatTruncate, of.lirType,
                    callRuntimeFunction(state, function, {left, right}));
}

// Widening follows the signedness of the type, so an 8-bit -2 reaches the library as -2 and not as
// 254. Truncating keeps the low bits of the result: 256 becomes 0 in 8 bits.
Id<LirNode> lowerPower(CodegenState& state, const Operands& of, bool isSigned,
                       SourceLocation location) {
  LowIrModule& module = state.module;
  RuntimeFunction function = isSigned ? RuntimeFunction::IntPow : RuntimeFunction::UintPow;
  if (of.lirType == Int64) {
    return callRuntimeFunction(state, function, {of.left, of.right}, location);
  }
  auto widen = [&](Id<LirNode> value) { return extendInteger(state, value, Int64, isSigned); };
  Id<LirNode> left = widen(of.left);
  Id<LirNode> right = widen(of.right);
  return lirNewNode(module, LirOpKind::Truncate, of.lirType,
                    callRuntimeFunction(state, function, {left, right}, location));
}

// Sends a divisor of zero to a block that calls FailDivision and ends as unreachable, as that call
// does not come back.
void checkDivisor(CodegenState& state, const Operands& of, SourceLocation location) {
  LowIrModule& module = state.module;
  Id<LirBlock> dividing = lirNewBlock(module);
  Id<LirBlock> failing = lirNewBlock(module);
  Id<LirNode> isSound =
      lirIntCompare(module, LirCompareCode::NotEqual, of.right, lirIntConst(module, of.lirType, 0));
  lirCondBranch(module, isSound, dividing, failing);
  module.currentBlock = failing;
  callRuntimeFunction(state, RuntimeFunction::FailDivision, {constInt64(state, 0)}, location);
  lirUnreachable(module);
  module.currentBlock = dividing;
}

// Needs a divisor other than zero. Unsigned operands take one operation, as rounding down and
// rounding to zero agree there. For signed ones, Divide rounds to zero, FloorDivide rounds down
// and the remainder takes the sign of the divisor: -7 by 2 gives -3, -4 and 1.
Id<LirNode> lowerDivision(CodegenState& state, IrOperator operation, const Operands& of,
                          bool isSigned) {
  LowIrModule& module = state.module;
  auto node = [&](LirOpKind kind, Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, kind, of.lirType, a, b);
  };
  bool isRemainder = operation == IrOperator::Remainder;
  if (!isSigned) {
    LirOpKind kind = isRemainder ? LirOpKind::UnsignedRemainder : LirOpKind::UnsignedDivide;
    return node(kind, of.left, of.right);
  }

  auto constant = [&](int64_t value) { return lirIntConst(module, of.lirType, value); };
  auto isNegative = [&](Id<LirNode> value) {
    return lirIntCompare(module, LirCompareCode::SignedLess, value, constant(0));
  };
  // The most negative value divided by -1 would trap: such divisions become a negation.
  Id<LirNode> byMinusOne = lirIntCompare(module, LirCompareCode::Equal, of.right, constant(-1));
  // Dividing by 1 in place of -1 avoids the trap and leaves a rest of 0, which is right for -1
  // too.
  Id<LirNode> divisor = lirSelect(module, byMinusOne, constant(1), of.right, of.lirType);
  auto quotient = [&] {
    Id<LirNode> divided = node(LirOpKind::SignedDivide, of.left, divisor);
    Id<LirNode> negated = node(LirOpKind::Subtract, constant(0), of.left);
    return lirSelect(module, byMinusOne, negated, divided, of.lirType);
  };
  if (operation == IrOperator::Divide) return quotient();

  // Rounding down differs from rounding to zero when something is left whose sign is not that of
  // the divisor: when it is negative, taken with that sign.
  Id<LirNode> rest = node(LirOpKind::SignedRemainder, of.left, divisor);
  // This is 0 for a positive divisor and -1 for a negative one, so the Xor and Subtract below keep
  // the rest or negate it. For 7 by -2 the rest 1 becomes -1 and calls for an adjustment: the
  // remainder is 1 + -2 = -1, the rounded quotient -3 - 1 = -4.
  Id<LirNode> sign =
      node(LirOpKind::ArithmeticShiftRight, of.right, constant(8 * sizeOf(of.lirType) - 1));
  Id<LirNode> signedRest = node(LirOpKind::Subtract, node(LirOpKind::Xor, rest, sign), sign);
  Id<LirNode> adjust = isNegative(signedRest);
  if (isRemainder) {
    return lirSelect(module, adjust, node(LirOpKind::Add, rest, of.right), rest, of.lirType);
  }
  // The comparison yields an Int8 of 0 or 1, which wider types need extended before it is
  // subtracted.
  if (of.lirType != Int8) {
    adjust = lirNewNode(module, LirOpKind::ZeroExtend, of.lirType, adjust);
  }
  return node(LirOpKind::Subtract, quotient(), adjust);
}

Id<LirNode> lowerIntegerOperator(CodegenState& state, const IrNode& node, const Operands& of) {
  LowIrModule& module = state.module;
  bool isSigned = isSignedIntegerType(state.context, of.type);
  auto arithmetic = [&](LirOpKind kind) {
    return lirNewNode(module, kind, of.lirType, of.left, of.right);
  };
  auto shift = [&](LirOpKind kind) {
    // The distance may have another type; its low bits count.
    Id<LirNode> distance = of.right;
    int difference = sizeOf(of.lirType) - sizeOf(module.nodes[distance].type);
    if (difference != 0) {
      distance = lirNewNode(module, difference > 0 ? LirOpKind::ZeroExtend : LirOpKind::Truncate,
                            of.lirType, distance);
    }
    // The mask keeps the distance below the width: in 32 bits, 33 & 31 shifts by 1.
    Id<LirNode> mask = lirIntConst(module, of.lirType, 8 * sizeOf(of.lirType) - 1);
    distance = lirNewNode(module, LirOpKind::And, of.lirType, distance, mask);
    return lirNewNode(module, kind, of.lirType, of.left, distance);
  };
  switch (node.operation) {
    case IrOperator::Add: return arithmetic(LirOpKind::Add);
    case IrOperator::Subtract: return arithmetic(LirOpKind::Subtract);
    case IrOperator::Multiply: return arithmetic(LirOpKind::Multiply);
    case IrOperator::And: return arithmetic(LirOpKind::And);
    case IrOperator::Or: return arithmetic(LirOpKind::Or);
    case IrOperator::ExclusiveOr: return arithmetic(LirOpKind::Xor);
    case IrOperator::ShiftLeft: return shift(LirOpKind::ShiftLeft);
    case IrOperator::ShiftRight:
      return shift(isSigned ? LirOpKind::ArithmeticShiftRight : LirOpKind::LogicalShiftRight);
    case IrOperator::Power: return lowerPower(state, of, isSigned, node.location);
    default: break;
  }
  checkDivisor(state, of, node.location);
  return lowerDivision(state, node.operation, of, isSigned);
}

// Both operands are already loaded, so neither is skipped for the other's value. Operators other
// than Or and ExclusiveOr are taken as And.
Id<LirNode> lowerBoolOperator(CodegenState& state, IrOperator operation, const Operands& of) {
  LirOpKind kind = operation == IrOperator::Or            ? LirOpKind::Or
                   : operation == IrOperator::ExclusiveOr ? LirOpKind::Xor
                                                          : LirOpKind::And;
  return lirNewNode(state.module, kind, Int8, of.left, of.right);
}

}  // namespace

void lowerBinaryOperator(CodegenState& state, const IrNode& node) {
  Operands of{.type = destinationType(state, node)};
  of.lirType = lirTypeOf(state, of.type);
  of.left = operandValue(state, node, 0);
  of.right = operandValue(state, node, 1);
  Id<LirNode> result;
  // A truth value is an Int8 like an 8-bit number, so the kind of the source type has to tell
  // those two apart.
  if (isFloat(of.lirType)) {
    result = lowerFloatOperator(state, node.operation, of);
  } else if (typeKindOf(state.context, of.type) == TypeKind::Bool) {
    result = lowerBoolOperator(state, node.operation, of);
  } else {
    result = lowerIntegerOperator(state, node, of);
  }
  storeLocal(state, node.destination, result);
}

}  // namespace rung
