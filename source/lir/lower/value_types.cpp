/*
 * Sorts types by how their values are stored, counted, compared and passed, for the code that
 * lowers operations on them. The questions about nullable types look through one layer of null,
 * while the look-ups of declared rows take the type as it stands and give an empty id when there
 * is none. Nothing here changes the program; the answers come from the type tables, the layout and
 * the program's rows.
 */
#include "lir/lower/value_types.h"

#include "lir/lower/type_layout.h"
#include "model/type_queries.h"

namespace rung {

using enum LirValueType;

// An empty type id counts as no value, just as the kind `Nothing` does. The test for it comes
// first, since the kind is looked up with the id.
bool isNoValue(const CodegenState& state, Id<Type> type) {
  return !type || typeKindOf(state.context, type) == TypeKind::Nothing;
}

bool isStringLikeType(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::String || (row.kind == TypeKind::Nullable &&
                                          typeKindOf(state.context, row.first) == TypeKind::String);
}

bool isInterfaceValueType(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Interface ||
         (row.kind == TypeKind::Nullable &&
          typeKindOf(state.context, row.first) == TypeKind::Interface);
}

bool isObjectPointerType(const CodegenState& state, Id<Type> type) {
  return typeFacts[typeKindOf(state.context, withoutNull(state.context, type))].isObject;
}

bool needsRefCounting(const CodegenState& state, Id<Type> type) {
  return type && isRefCountedType(state.context, type);
}

bool isScalarKeyType(const CodegenState& state, Id<Type> type) {
  TypeKind kind = typeKindOf(state.context, type);
  return kind == TypeKind::Bool || kind == TypeKind::Char || kind == TypeKind::Handle ||
         isNumericType(state.context, type);
}

// A record gets `Words` when its bytes alone decide equality, which is found by asking the same
// question of its members. Two 32-bit integers fill 8 bytes and give `Words`; a single one has 4
// bytes and gives `Other`. Put inside another record, that single one makes the outer record
// `Other` too, even if the outer size is a multiple of 8.
KeyKind keyKindOf(CodegenState& state, Id<Type> type) {
  TypeKind kind = typeKindOf(state.context, type);
  if (kind == TypeKind::String) return KeyKind::String;
  if (kind == TypeKind::Struct) {
    Id<IrRecord> record = recordOf(state, type);
    std::vector<Id<Type>> members = memberTypesOf(state.context, type);
    // An `equals` of the record's own may call different bytes equal, so it rules out a comparison
    // by words.
    bool isPlain = !members.empty() && typeSizeOf(state, type) % 8 == 0 &&
                   (!record || !state.program.records[record].equals);
    for (Id<Type> member : members) {
      KeyKind memberKind = keyKindOf(state, member);
      isPlain &= memberKind != KeyKind::Other && memberKind != KeyKind::String;
    }
    return isPlain ? KeyKind::Words : KeyKind::Other;
  }
  LirValueType valueType = lirTypeOf(state, type);
  if (!isScalarKeyType(state, type) || isFloat(valueType) || valueType == Pointer) {
    return KeyKind::Other;
  }
  return kind == TypeKind::I64 ? KeyKind::Int : KeyKind::Word;
}

Id<IrRecord> recordOf(const CodegenState& state, Id<Type> type) {
  return state.program.recordByType.valueOr(type, {});
}

Id<IrInterface> interfaceOf(const CodegenState& state, Id<Type> type) {
  return state.program.interfaceByType.valueOr(type, {});
}

// Takes the plain interface type: a nullable interface has another kind and gives none. The
// callbacks are searched in order, and the first with this interface wins.
Id<IrCallback> callbackOf(const CodegenState& state, Id<Type> type) {
  if (typeKindOf(state.context, type) != TypeKind::Interface) return {};
  Id<IrInterface> interface = interfaceOf(state, type);
  if (!interface) return {};
  const Table<IrCallback>& callbacks = state.program.callbacks;
  for (Id<IrCallback> callback : callbacks.ids()) {
    if (callbacks[callback].interface == interface) return callback;
  }
  return {};
}

ValueClass valueClass(CodegenState& state, Id<Type> type) {
  if (lirTypeOf(state, type) != None) return ValueClass::Scalar;
  switch (typeSizeOf(state, type)) {
    case 1:
    case 2:
    case 4:
    case 8: return ValueClass::Packed;
    default: return ValueClass::Address;
  }
}

// Has to keep the same sizes as `valueClass`: a record of 8 bytes is `Packed` there and `Int64`
// here, one of 12 bytes is `Address` there and `Pointer` here.
LirValueType valueClassType(CodegenState& state, Id<Type> type) {
  LirValueType scalar = lirTypeOf(state, type);
  if (scalar != None) return scalar;
  switch (typeSizeOf(state, type)) {
    case 1: return Int8;
    case 2: return Int16;
    case 4: return Int32;
    case 8: return Int64;
    default: return Pointer;
  }
}

}  // namespace rung
