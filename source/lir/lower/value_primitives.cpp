/*
 * Answers how a type is laid out and passed, and emits the short runs of low-level nodes that
 * test, load, copy and convert one value. The queries run while code is generated and decide what
 * is emitted; the emitters add to the current block of state.module, so their call order is the
 * order in the generated program. An argument is first classed by its size, then loaded or passed
 * by address to match. Numeric conversion starts from the low-level types of both sides and looks
 * at signedness only where the bits alone do not settle the result.
 */
#include "lir/lower/value_primitives.h"

#include "lir/lower/callbacks.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/value_helpers.h"
#include "model/type_queries.h"

namespace rung {

bool isObjectPointerType(const CodegenState& state, Id<Type> type) {
  switch (typeKindOf(state.context, type)) {
    case TypeKind::String:
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Reference:
    case TypeKind::Registration:
    case TypeKind::Channel:
    case TypeKind::Pool: return true;
    // A nullable passes only if isNullableOfManaged holds and its element passes too, so the
    // question is handed on to the element.
    case TypeKind::Nullable:
      return isNullableOfManaged(state, type) &&
             isObjectPointerType(state, typeElementOf(state.context, type));
    default: return false;
  }
}

bool isScalarKeyType(const CodegenState& state, Id<Type> type) {
  TypeKind kind = typeKindOf(state.context, type);
  return kind == TypeKind::Bool || kind == TypeKind::Char || kind == TypeKind::Handle ||
         isNumericType(state.context, type);
}

// Only an aggregate whose size is exactly an integer width is packed: one of 8 bytes is, while one
// of 3 or 12 bytes goes by address.
ValueClass valueClass(CodegenState& state, Id<Type> type) {
  if (lirTypeOf(state, type) != LirValueType::None) return ValueClass::Scalar;
  switch (typeSizeOf(state, type)) {
    case 1:
    case 2:
    case 4:
    case 8: return ValueClass::Packed;
    default: return ValueClass::Address;
  }
}

// The sizes here must stay the same as in valueClass. argumentValue asks that function whether to
// load and this one what to load, so a size listed in only one of them would be loaded with the
// wrong type.
LirValueType valueClassType(CodegenState& state, Id<Type> type) {
  LirValueType scalar = lirTypeOf(state, type);
  if (scalar != LirValueType::None) return scalar;
  switch (typeSizeOf(state, type)) {
    case 1: return LirValueType::Int8;
    case 2: return LirValueType::Int16;
    case 4: return LirValueType::Int32;
    case 8: return LirValueType::Int64;
    default: return LirValueType::Pointer;
  }
}

// Searches the callback table in order and returns the first row for the interface, so the cost
// grows with the number of callbacks. The empty id also covers an interface type that the program
// has no row for.
Id<IrCallback> implementationRowOf(const CodegenState& state, Id<Type> type) {
  if (typeKindOf(state.context, type) != TypeKind::Interface) return {};
  Id<IrInterface> interface = state.program.interfaceByType.valueOr(type, {});
  if (!interface) return {};
  const Table<IrCallback>& callbacks = state.program.callbacks;
  for (Id<IrCallback> callback : callbacks.ids()) {
    if (callbacks[callback].interface == interface) return callback;
  }
  return {};
}

std::string interfaceTypeText(const CodegenState& state, Id<IrCallback> callback) {
  Id<IrInterface> interface = state.program.callbacks[callback].interface;
  return typeSymbolText(state.context, state.program.interfaces[interface].type);
}

// Goes depth first through the included interfaces. It keeps no set of visited declarations and so
// relies on inclusion having no cycles. A declaration does not count as including itself.
bool declarationIncludes(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b) {
  for (Id<Declaration> included : context.declarations[a].interfaces) {
    if (included == b || declarationIncludes(context, included, b)) return true;
  }
  return false;
}

bool needsForeignLayout(CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  if (row.kind != TypeKind::Struct ||
      declarationKindOf(state.context, row.declaration) != DeclarationKind::ForeignStruct) {
    return false;
  }
  if (!isPlainStruct(state, type)) return true;
  // C pointers take 4 bytes on such a target, so one member that is a pointer word, or an array of
  // them, settles the answer without comparing offsets.
  bool hasNarrowPointers = targetPointerBits(state.context.target) == 32;
  for (Id<Type> member : memberTypesOf(state.context, type)) {
    if (needsForeignLayout(state, member)) return true;
    const Type& inner = state.context.types[member];
    if (hasNarrowPointers &&
        isPointerWordType(state, inner.kind == TypeKind::Array ? inner.first : member)) {
      return true;
    }
  }
  // For other targets the member tests above decide alone. Here each offset is compared with C's,
  // and then size and alignment, because the padding at the end can differ even when all offsets
  // agree.
  if (targetAbi(state) != TargetAbi::X86SystemV) return false;
  CStructLayout layout = cStructLayout(state, type);
  for (size_t i = 0; i < layout.offsets.size(); i++) {
    if (layout.offsets[i] != fieldOffset(state, type, int64_t(i))) return true;
  }
  return layout.size != typeSizeOf(state, type) || layout.alignment != typeAlignmentOf(state, type);
}

// A packed aggregate is read with one integer load: a struct of two 16-bit members becomes a
// single Int32.
Id<LirNode> argumentValue(CodegenState& state, Id<LirNode> address, Id<Type> type) {
  if (valueClass(state, type) == ValueClass::Address) return address;
  return lirLoad(state.module, valueClassType(state, type), address);
}

// Copies bits only. Counted references inside get no retain here, so a caller that keeps both
// copies must add it.
void copyValue(CodegenState& state, Id<LirNode> destination, Id<LirNode> source, Id<Type> type) {
  LirValueType scalar = lirTypeOf(state, type);
  if (scalar == LirValueType::None) {
    return lirCopy(state.module, destination, source, typeSizeOf(state, type));
  }
  lirStore(state.module, scalar, lirLoad(state.module, scalar, source), destination);
}

Id<LirNode> boolConst(CodegenState& state, bool value) {
  return lirIntConst(state.module, LirValueType::Int8, value ? 1 : 0);
}

void checkIndex(CodegenState& state, Id<LirNode> index, Id<LirNode> length,
                SourceLocation location) {
  LowIrModule& module = state.module;
  Id<LirBlock> passing = lirNewBlock(module);
  Id<LirBlock> failing = lirNewBlock(module);
  // Unsigned, so that a negative index is too large.
  Id<LirNode> isBelow = lirIntCompare(module, LirCompareCode::UnsignedLess, index, length);
  lirCondBranch(module, isBelow, passing, failing);
  // The failing block is filled first and closed as unreachable. The passing block is then made
  // current, so whatever the caller emits next runs only for an index in range.
  module.currentBlock = failing;
  callRuntimeFunction(state, RuntimeFunction::FailIndex, {index, length, constInt64(state, 0)},
                      location);
  lirUnreachable(module);
  module.currentBlock = passing;
}

namespace {

/// Clamps a float to the range of an integer type and converts it. NaN becomes 0.
Id<LirNode> floatToInteger(CodegenState& state, Id<LirNode> value, LirValueType from,
                           LirValueType to, bool isSigned) {
  LowIrModule& module = state.module;
  int bits = 8 * sizeOf(to);
  // The upper bound is exclusive because a power of two is exact in a float: 2^63 can be
  // represented, 2^63 - 1 cannot. For signed 8 bits, low is -128, high 128 and greatest 127; for
  // unsigned they are 0, 256 and 255.
  double half = double(uint64_t(1) << (bits - 1));
  Id<LirNode> low = lirFloatConst(module, from, isSigned ? -half : 0);
  Id<LirNode> high = lirFloatConst(module, from, isSigned ? half : half * 2);
  uint64_t ones = ~uint64_t(0) >> (64 - bits);
  int64_t greatest = int64_t(isSigned ? ones >> 1 : ones);
  int64_t least = isSigned ? -greatest - 1 : 0;

  Id<LirNode> isTooLow = lirFloatCompare(module, LirCompareCode::FloatLess, value, low);
  Id<LirNode> isTooHigh = lirFloatCompare(module, LirCompareCode::FloatGreaterOrEqual, value, high);
  // Both comparisons are false for NaN, so it is replaced by 0 below, as is each value out of
  // range. The conversion node therefore sees only values that fit. For 300.0 to unsigned 8 bits
  // it converts 0, and isTooHigh then selects 255.
  Id<LirNode> isInside =
      lirNewNode(module, LirOpKind::And, LirValueType::Int8,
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
  // Types that differ only in signedness share a low-level type, so their bits pass unchanged.
  if (from == to) return value;
  if (isFloat(from) && isFloat(to)) {
    LirOpKind kind =
        to == LirValueType::Float64 ? LirOpKind::FloatExtend : LirOpKind::FloatTruncate;
    return lirNewNode(module, kind, to, value);
  }
  if (isFloat(from)) return floatToInteger(state, value, from, to, toSigned);
  if (isFloat(to)) {
    return lirNewNode(module, fromSigned ? LirOpKind::SignedToFloat : LirOpKind::UnsignedToFloat,
                      to, value);
  }
  if (sizeOf(from) == sizeOf(to)) return value;
  if (sizeOf(from) > sizeOf(to)) return lirNewNode(module, LirOpKind::Truncate, to, value);
  // The source type decides how to widen: the byte 0xFF becomes -1 from a signed type and 255 from
  // an unsigned one.
  return lirNewNode(module, fromSigned ? LirOpKind::SignExtend : LirOpKind::ZeroExtend, to, value);
}

// Small integers come in wider than their type and are cut, 64-bit integers come as floats, and
// pointers come narrower and are filled with zeros. The float is converted as it is, without the
// clamping of floatToInteger.
Id<LirNode> fromHostValue(CodegenState& state, Id<LirNode> value, Id<Type> type) {
  LirValueType to = lirTypeOf(state, type);
  switch (to) {
    case LirValueType::Int8:
    case LirValueType::Int16: return lirNewNode(state.module, LirOpKind::Truncate, to, value);
    case LirValueType::Int64:
      return lirNewNode(state.module,
                        typeKindOf(state.context, type) == TypeKind::U64
                            ? LirOpKind::FloatToUnsigned
                            : LirOpKind::FloatToSigned,
                        to, value);
    case LirValueType::Pointer: return lirNewNode(state.module, LirOpKind::ZeroExtend, to, value);
    default: return value;
  }
}

}  // namespace rung
