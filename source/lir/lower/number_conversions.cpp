/*
 * Converts between number types without branches, choosing the operation by the machine types and
 * the signs of both sides. `convertValue` settles equal types and floats first, so that at its end
 * only integers of different sizes are left. Floats on their way to an integer are held within the
 * range of the target by selects.
 */
#include "lir/lower/number_conversions.h"

#include "lir/lower/type_layout.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// Numbers of 64 bits without a sign: the nearest one, and 0 for NaN.
Id<LirNode> floatToWideUnsigned(LowIrModule& module, Id<LirNode> value, LirValueType from) {
  Id<LirNode> low = lirFloatConst(module, from, 0);
  Id<LirNode> high = lirFloatConst(module, from, 0x1p64);
  // NaN fails all three comparisons, so it is neither too high nor inside and ends as 0, as does
  // -3.
  Id<LirNode> isTooHigh = lirFloatCompare(module, LirCompareCode::FloatGreaterOrEqual, value, high);
  Id<LirNode> isInside =
      lirNewNode(module, LirOpKind::And, Int8,
                 lirFloatCompare(module, LirCompareCode::FloatGreaterOrEqual, value, low),
                 lirFloatCompare(module, LirCompareCode::FloatLess, value, high));
  // The value is replaced before the conversion, which therefore never meets a number outside its
  // range.
  Id<LirNode> safe = lirSelect(module, isInside, value, low, from);
  Id<LirNode> converted = lirNewNode(module, LirOpKind::FloatToUnsigned, Int64, safe);
  // -1 has all bits set, which without a sign is the greatest number.
  return lirSelect(module, isTooHigh, lirIntConst(module, Int64, -1), converted, Int64);
}

/// The nearest number of the integer type. NaN becomes 0.
Id<LirNode> floatToInteger(CodegenState& state, Id<LirNode> value, LirValueType from,
                           LirValueType to, bool isSigned) {
  LowIrModule& module = state.module;
  if (!isSigned && to == Int64) return floatToWideUnsigned(module, value, from);
  // Narrow targets go through 64 bits and are limited there; what this node gives for NaN or for
  // numbers beyond 64 bits is what the limits then work on.
  Id<LirNode> number = lirNewNode(module, LirOpKind::FloatToSigned, Int64, value);
  if (to == Int64) return number;
  // For 8 bits this gives -128 to 127 with a sign and 0 to 255 without, so 300.0 becomes 255 in an
  // unsigned byte. 64-bit targets have returned already, so the shift stays below 64.
  int64_t greatest = (int64_t(1) << (8 * sizeOf(to) - isSigned)) - 1;
  int64_t least = isSigned ? -greatest - 1 : 0;
  auto limit = [&](LirCompareCode code, int64_t end) {
    Id<LirNode> last = lirIntConst(module, Int64, end);
    number = lirSelect(module, lirIntCompare(module, code, number, last), last, number, Int64);
  };
  limit(LirCompareCode::SignedGreater, greatest);
  limit(LirCompareCode::SignedLess, least);
  return lirNewNode(module, LirOpKind::Truncate, to, number);
}

}  // namespace

Id<LirNode> convertValue(CodegenState& state, Id<LirNode> value, Id<Type> fromType,
                         Id<Type> toType) {
  LowIrModule& module = state.module;
  LirValueType from = lirTypeOf(state, fromType);
  LirValueType to = lirTypeOf(state, toType);
  bool fromSigned = isSignedIntegerType(state.context, fromType);
  bool toSigned = isSignedIntegerType(state.context, toType);
  // The same machine type keeps its bits, even when one side has a sign and the other has none.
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
  // The sign of the source decides: a byte 0xFF becomes -1 when it is signed and 255 when it is
  // not.
  return extendInteger(state, value, to, fromSigned);
}

Id<LirNode> extendInteger(CodegenState& state, Id<LirNode> value, LirValueType to, bool isSigned) {
  return lirNewNode(state.module, isSigned ? LirOpKind::SignExtend : LirOpKind::ZeroExtend, to,
                    value);
}

}  // namespace rung
