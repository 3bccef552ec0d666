#include "lir/lower/number_conversions.h"

#include "lir/lower/type_layout.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// Clamps a float to the range of an integer type and converts it. NaN becomes 0.
Id<LirNode> floatToInteger(CodegenState& state, Id<LirNode> value, LirValueType from,
                           LirValueType to, bool isSigned) {
  LowIrModule& module = state.module;
  if (isSigned && to == Int64) return lirNewNode(module, LirOpKind::FloatToSigned, to, value);
  int bits = 8 * sizeOf(to);
  double half = double(uint64_t(1) << (bits - 1));
  Id<LirNode> low = lirFloatConst(module, from, isSigned ? -half : 0);
  Id<LirNode> high = lirFloatConst(module, from, isSigned ? half : half * 2);
  uint64_t ones = ~uint64_t(0) >> (64 - bits);
  int64_t greatest = int64_t(isSigned ? ones >> 1 : ones);
  int64_t least = isSigned ? -greatest - 1 : 0;

  Id<LirNode> isTooLow = lirFloatCompare(module, LirCompareCode::FloatLess, value, low);
  Id<LirNode> isTooHigh = lirFloatCompare(module, LirCompareCode::FloatGreaterOrEqual, value, high);
  Id<LirNode> isInside =
      lirNewNode(module, LirOpKind::And, Int8,
                 lirFloatCompare(module, LirCompareCode::FloatGreaterOrEqual, value, low),
                 lirFloatCompare(module, LirCompareCode::FloatLess, value, high));
  Id<LirNode> safe = lirSelect(module, isInside, value, lirFloatConst(module, from, 0), from);
  Id<LirNode> converted = lirNewNode(
      module, isSigned ? LirOpKind::FloatToSigned : LirOpKind::FloatToUnsigned, to, safe);
  Id<LirNode> clamped =
      lirSelect(module, isTooHigh, lirIntConst(module, to, greatest), converted, to);
  return lirSelect(module, isTooLow, lirIntConst(module, to, least), clamped, to);
}

}  // namespace

Id<LirNode> convertValue(CodegenState& state, Id<LirNode> value, Id<Type> fromType,
                         Id<Type> toType) {
  LowIrModule& module = state.module;
  LirValueType from = lirTypeOf(state, fromType);
  LirValueType to = lirTypeOf(state, toType);
  bool fromSigned = isSignedIntegerType(state.context, fromType);
  bool toSigned = isSignedIntegerType(state.context, toType);
  if (from == to) return value;
  if (isFloat(from) && isFloat(to)) {
    LirOpKind kind = to == Float64 ? LirOpKind::FloatExtend : LirOpKind::FloatTruncate;
    return lirNewNode(module, kind, to, value);
  }
  if (isFloat(from)) return floatToInteger(state, value, from, to, toSigned);
  if (isFloat(to)) {
    return lirNewNode(module, fromSigned ? LirOpKind::SignedToFloat : LirOpKind::UnsignedToFloat,
                      to, value);
  }
  if (sizeOf(from) == sizeOf(to)) return value;
  if (sizeOf(from) > sizeOf(to)) return lirNewNode(module, LirOpKind::Truncate, to, value);
  return extendInteger(state, value, to, fromSigned);
}

Id<LirNode> extendInteger(CodegenState& state, Id<LirNode> value, LirValueType to, bool isSigned) {
  return lirNewNode(state.module, isSigned ? LirOpKind::SignExtend : LirOpKind::ZeroExtend, to,
                    value);
}

}  // namespace rung
