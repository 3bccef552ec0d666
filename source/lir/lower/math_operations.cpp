/*
 * Turns one mathematical builtin into LIR. `lowerMathOperation` gathers the node and its type in
 * `MathOperands` and chooses by the builtin: arithmetic and selects in place, an intrinsic, or a
 * call of the run-time library. The helpers return a value that is then stored in the destination,
 * except for `storeExtremeValue`, which works in the destination's slot because its values need
 * not fit into a register.
 */
#include "lir/lower/math_operations.h"

#include "lir/lower/branching.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_helpers.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "model/builtin_names.h"
#include "model/builtins.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// What the operands of one `BuiltinOperation::Math` node have in common.
struct MathOperands {
  CodegenState& state;
  const IrNode& node;
  // The type of the destination. The operands are treated as having the same one, and comparisons
  // go by it.
  Id<Type> type{};
  LirValueType valueType = None;

  Id<LirNode> value(int i) const { return operandValue(state, node, i); }
  Id<LirNode> zero() const {
    return isFloat(valueType) ? lirFloatConst(state.module, valueType, 0)
                              : lirIntConst(state.module, valueType, 0);
  }
  Id<LirNode> isLess(Id<LirNode> a, Id<LirNode> b) const { return rung::isLess(state, type, a, b); }
  Id<LirNode> isGreater(Id<LirNode> a, Id<LirNode> b) const {
    return rung::isGreater(state, type, a, b);
  }
  // Both values are computed beforehand; there is no branch.
  Id<LirNode> select(Id<LirNode> condition, Id<LirNode> a, Id<LirNode> b) const {
    return lirSelect(state.module, condition, a, b, valueType);
  }
};

Id<LirNode> absoluteValue(const MathOperands& operands) {
  LowIrModule& module = operands.state.module;
  Id<LirNode> x = operands.value(0);
  // An unsigned integer is its own absolute value.
  if (!isFloat(operands.valueType) && !isSignedIntegerType(operands.state.context, operands.type)) {
    return x;
  }
  // 0 - x is 0 for both zeros, where -x has a sign.
  LirOpKind subtract = isFloat(operands.valueType) ? LirOpKind::FloatSubtract : LirOpKind::Subtract;
  Id<LirNode> negated = lirNewNode(module, subtract, operands.valueType, operands.zero(), x);
  if (isFloat(operands.valueType)) {  // the larger of the two: one instruction on some machines
    // For -3 the difference is 3, and as -3 is not greater, 3 is taken. For -0.0 it is 0.0, the
    // comparison is false, and the zero without a sign is the result.
    return operands.select(operands.isGreater(x, negated), x, negated);
  }
  return operands.select(operands.isLess(x, operands.zero()), negated, x);
}

/// The library knows these functions for 64-bit floats.
Id<LirNode> callMathFunction(const MathOperands& operands, RuntimeFunction function) {
  LowIrModule& module = operands.state.module;
  std::vector<Id<LirNode>> arguments;
  // The signature of the library function sets the number of operands, so `MathAtan2` can use the
  // same code as functions of one number.
  for (int i = 0; i < runtimeSignature(function).parameterCount; i++) {
    Id<LirNode> value = operands.value(i);
    arguments.push_back(operands.valueType == Float32
                            ? lirNewNode(module, LirOpKind::FloatExtend, Float64, value)
                            : value);
  }
  Id<LirNode> result = callRuntimeFunction(operands.state, function, arguments);
  // The result is rounded back to 32 bits, since the destination has the type of the operands.
  return operands.valueType == Float32
             ? lirNewNode(module, LirOpKind::FloatTruncate, Float32, result)
             : result;
}

Id<LirNode> clampValue(const MathOperands& operands) {
  Id<LirNode> x = operands.value(0);
  Id<LirNode> low = operands.value(1);
  Id<LirNode> high = operands.value(2);
  Id<LirNode> limited = operands.select(operands.isGreater(x, high), high, x);
  // When the ends are in order, the larger of two numbers: one instruction on some machines.
  const LirNode& first = operands.state.module.nodes[low];
  const LirNode& last = operands.state.module.nodes[high];
  // This holds for float constants in order; integers and ends that are not constant take the
  // general way.
  bool areOrdered = first.kind == LirOpKind::FloatConstant && last.kind == first.kind &&
                    lirFloatValue(first) <= lirFloatValue(last);
  // With the ends the wrong way round, the two comparisons differ. For x = 20, low = 10 and high =
  // 0, `limited` is 0; comparing x with 10 leaves 0, while comparing `limited` would give 10. With
  // ordered ends both give the same result.
  return operands.select(operands.isLess(areOrdered ? limited : x, low), low, limited);
}

// Computes a + (b - a) * t with float operations: 10, 20 and 0.25 give 10 + 10 * 0.25 = 12.5. The
// third operand is not limited to the range from 0 to 1.
Id<LirNode> blendValues(const MathOperands& operands) {
  LowIrModule& module = operands.state.module;
  LirValueType type = operands.valueType;
  Id<LirNode> a = operands.value(0);
  Id<LirNode> difference = lirNewNode(module, LirOpKind::FloatSubtract, type, operands.value(1), a);
  Id<LirNode> part =
      lirNewNode(module, LirOpKind::FloatMultiply, type, difference, operands.value(2));
  return lirNewNode(module, LirOpKind::FloatAdd, type, a, part);
}

Id<LirNode> extremeNumber(const MathOperands& operands, bool isMaximum) {
  Id<LirNode> best = operands.value(0);
  for (int i = 1; i < operands.node.operands.count; i++) {
    Id<LirNode> next = operands.value(i);
    Id<LirNode> isBetter = isMaximum ? operands.isGreater(next, best) : operands.isLess(next, best);
    // The comparison is strict, so among equal numbers the earlier one stays. The smallest of 3, 1
    // and 2 goes from 3 to 1 and stays there.
    best = operands.select(isBetter, next, best);
  }
  return best;
}

/// Of strings and whatever else has an order: the first of the best ones.
void storeExtremeValue(const MathOperands& operands, bool isMaximum) {
  CodegenState& state = operands.state;
  Id<LirNode> slot = destinationSlot(state, operands.node);
  // The slot holds the best value so far. These copies count no references; the retain after the
  // loop does so once, for the value that is left.
  copyValue(state, slot, operandSlot(state, operands.node, 0), operands.type);
  for (int i = 1; i < operands.node.operands.count; i++) {
    Id<LirNode> next = operandSlot(state, operands.node, i);
    // The order is that of `next` against the best so far: above 0 means greater, below 0 less,
    // and 0 leaves the earlier value in place.
    Id<LirNode> order = compareValues(state, operands.type, next, slot);
    Id<LirNode> isBetter = lirIntCompare(
        state.module, isMaximum ? LirCompareCode::SignedGreater : LirCompareCode::SignedLess, order,
        lirIntConst(state.module, Int64, 0));
    branchOn(state.module, isBetter, [&] { copyValue(state, slot, next, operands.type); });
  }
  retainValueAt(state, operands.type, slot);
}

}  // namespace

void lowerMathOperation(CodegenState& state, const IrNode& node) {
  Id<Type> type = destinationType(state, node);
  MathOperands operands{state, node, type, lirTypeOf(state, type)};
  auto store = [&](Id<LirNode> value) { storeLocal(state, node.destination, value); };
  auto emit = [&](LirIntrinsicKind kind) {
    store(lirIntrinsic(state.module, kind, operands.valueType, {operands.value(0)}));
  };
  auto call = [&](RuntimeFunction function) { store(callMathFunction(operands, function)); };
  auto builtin = Builtin(node.target);
  switch (builtin) {
    case Builtin::Min:
    case Builtin::Max: {
      bool isMaximum = builtin == Builtin::Max;
      // Relies on the enum listing all number types from Int8 to Float64 without a gap. Other
      // types are compared in memory.
      bool isNumber = operands.valueType >= Int8 && operands.valueType <= Float64;
      if (isNumber) {
        store(extremeNumber(operands, isMaximum));
      } else {
        storeExtremeValue(operands, isMaximum);
      }
      return;
    }
    case Builtin::Abs: store(absoluteValue(operands)); return;
    case Builtin::Sqrt: emit(LirIntrinsicKind::SquareRoot); return;
    case Builtin::Floor: emit(LirIntrinsicKind::Floor); return;
    case Builtin::Ceil: emit(LirIntrinsicKind::Ceiling); return;
    case Builtin::Sin: call(RuntimeFunction::MathSin); return;
    case Builtin::Cos:
      call(RuntimeFunction::MathCos);
      // A cosine offers this function to the optimiser in addition to its own call; a sine alone
      // does not.
      offerToOptimizer(state, RuntimeFunction::MathSinePair);
      return;
    case Builtin::Tan: call(RuntimeFunction::MathTan); return;
    case Builtin::Round: call(RuntimeFunction::MathRound); return;
    case Builtin::Exp: call(RuntimeFunction::MathExp); return;
    case Builtin::Log: call(RuntimeFunction::MathLog); return;
    case Builtin::Atan2: call(RuntimeFunction::MathAtan2); return;
    case Builtin::Clamp: store(clampValue(operands)); return;
    case Builtin::Blend: store(blendValues(operands)); return;
    // Any other builtin in such a node is an error in the compiler, not in the program.
    default: failCheck("not a mathematical function");
  }
}

}  // namespace rung
