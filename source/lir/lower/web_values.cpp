/*
 * Converts values between the types of generated code and those exchanged with the web host, where
 * 64-bit integers travel as `Float64` and addresses as 32-bit integers. The two conversions mirror
 * each other and have to agree with `hostResultLirType`, which names the type that a result has
 * before `fromHostValue` takes it.
 */
#include "lir/lower/web_values.h"

#include "lir/lower/number_conversions.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "model/compilation_context.h"

namespace rung {

using enum LirValueType;

Id<LirNode> hostArgumentValue(CodegenState& state, Id<LirNode> value, Id<Type> type) {
  LowIrModule& module = state.module;
  TypeKind kind = typeKindOf(state.context, type);
  switch (lirTypeOf(state, type)) {
    case Int8:
    case Int16: {
      // The sign decides how a short value is widened: the byte 0xFF arrives as -1 from an `I8`,
      // but as 255 from an unsigned type.
      bool isSigned = kind == TypeKind::I8 || kind == TypeKind::I16;
      return extendInteger(state, value, Int32, isSigned);
    }
    case Int64:
      // A `Float64` holds integers exactly up to 2^53; beyond that they are rounded, so 2^53 + 1
      // arrives as 2^53.
      return lirNewNode(
          module, kind == TypeKind::U64 ? LirOpKind::UnsignedToFloat : LirOpKind::SignedToFloat,
          Float64, value);
    case Pointer: return lirNewNode(module, LirOpKind::Truncate, Int32, value);
    case None:
    case Int32:
    case Float32:
    case Float64:
    case FloatPair:
    case ShortPair:
    case ShortQuad: return value;
  }
  failCheck("unknown value type");
}

Id<LirNode> fromHostValue(CodegenState& state, Id<LirNode> value, Id<Type> type) {
  LirValueType to = lirTypeOf(state, type);
  switch (to) {
    case Int8:
    // Keeps the low bits alone: 0x1FF becomes 0xFF as an `Int8`.
    case Int16: return lirNewNode(state.module, LirOpKind::Truncate, to, value);
    case Int64:
      return lirNewNode(state.module,
                        typeKindOf(state.context, type) == TypeKind::U64
                            ? LirOpKind::FloatToUnsigned
                            : LirOpKind::FloatToSigned,
                        to, value);
    case Pointer: return lirNewNode(state.module, LirOpKind::ZeroExtend, to, value);
    default: return value;
  }
}

LirValueType hostResultLirType(const CodegenState& state, Id<Type> type) {
  // A registration has no host result either, so a caller must not expect a value to convert for
  // it.
  if (isNoValue(state, type) || typeKindOf(state.context, type) == TypeKind::Registration) {
    return None;
  }
  LirValueType valueType = lirTypeOf(state, type);
  return valueType == Int64 ? Float64 : isFloat(valueType) ? valueType : Int32;
}

}  // namespace rung
