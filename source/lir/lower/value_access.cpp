/*
 * Emits the short node sequences with which lowering makes constants and reads, copies, stores and
 * clears values at addresses. Copies and stores first ask for the form of the type: a scalar goes
 * through one load and one store, anything else is handled as bytes at its address. Truth values
 * that are loaded here as typed scalars pass through withTruth, which settles whether the byte can
 * be relied on to be 0 or 1. Most functions keep nothing between calls; locationValue is
 * different, as it fills a table held in the state.
 */
#include "lir/lower/value_access.h"

#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"

namespace rung {

using enum LirValueType;

namespace {

/// The value of a load. Truth values are 0 or 1 in variables, and in all memory that outside code
/// does not write to.
Id<LirNode> withTruth(CodegenState& state, Id<Type> type, Id<LirNode> load, LirHome home) {
  if (typeKindOf(state.context, type) != TypeKind::Bool) return load;
  LirNode& node = state.module.nodes[load];
  // Only a load whose address node is itself a stack slot counts as a variable. With a known home,
  // or any other kind of address, the value is treated as coming from memory.
  bool isVariable =
      home == LirHome::Unknown && state.module.nodes[node.a].kind == LirOpKind::StackSlot;
  // Outside code may have left a 5 for true in such memory; the comparison with 0 turns it into 1.
  if (state.sharesTruthValues && !isVariable) return isTrueInC(state, load);
  // Marks the load as one that yields 0 or 1, so this may only be reached for bytes known to hold
  // nothing else.
  node.immediate = 1;
  return load;
}

}  // namespace

Id<LirNode> boolConst(CodegenState& state, bool value) {
  return lirIntConst(state.module, Int8, value ? 1 : 0);
}

Id<LirNode> constInt64(CodegenState& state, int64_t value) {
  return lirIntConst(state.module, Int64, value);
}

Id<LirNode> locationValue(CodegenState& state, SourceLocation location) {
  LowIrModule& module = state.module;
  // Without a module index the bits go straight into the code. Otherwise they must be read from a
  // global, where the linker can find and change them.
  if (state.moduleIndex < 0) return lirIntConst(module, Int64, int64_t(location.bits));
  // The table is made at the first location and then shared through the state. It starts with no
  // bytes and grows below.
  if (!state.constantPool) {
    state.constantPool = lirNewGlobal(module, Text(locationWordsName), {}, 0, 8, true);
    lirSetSymbolFlag(module, module.globals[state.constantPool].symbol, LirLinkage::Internal);
  }
  LirGlobal& pool = module.globals[state.constantPool];
  int64_t end = int64_t(pool.bytes.size());
  // The offset is registered before the bytes are appended, and add succeeds only for a new
  // location. The first location gets offset 0, the second 8, and a repeat of the first finds 0
  // again without adding bytes.
  if (state.constantPoolOffsets.add(location.bits, end)) appendRecord(pool.bytes, location.bits);
  int64_t offset = *state.constantPoolOffsets.find(location.bits);
  return lirLoad(module, Int64,
                 lirAddOffset(module, lirGlobalAddress(module, pool.symbol), offset));
}

Id<LirNode> nullPointer(CodegenState& state) { return lirIntConst(state.module, Pointer, 0); }

Id<LirNode> arithmetic(CodegenState& state, LirOpKind kind, Id<LirNode> a, Id<LirNode> b) {
  return lirNewNode(state.module, kind, Int64, a, b);
}

Id<LirNode> loadPointer(CodegenState& state, Id<LirNode> address, int64_t offset) {
  return lirLoad(state.module, Pointer, lirAddOffset(state.module, address, offset));
}

Id<LirNode> loadFlag(CodegenState& state, Id<LirNode> address) {
  return lirLoad(state.module, Int8, address);
}

Id<LirNode> isNull(CodegenState& state, Id<LirNode> pointer) {
  return lirIntCompare(state.module, LirCompareCode::Equal, pointer, nullPointer(state));
}

Id<LirNode> isNotNull(CodegenState& state, Id<LirNode> pointer) {
  return lirIntCompare(state.module, LirCompareCode::NotEqual, pointer, nullPointer(state));
}

Id<LirNode> isNotZero(CodegenState& state, Id<LirNode> word) {
  return lirIntCompare(state.module, LirCompareCode::NotEqual, word, constInt64(state, 0));
}

// Index 3 with elements of 24 bytes gives the first address plus 72. The index is not compared
// with a count here, so that is up to the caller.
Id<LirNode> elementAddress(CodegenState& state, Id<LirNode> first, Id<LirNode> index,
                           int64_t size) {
  Id<LirNode> distance = arithmetic(state, LirOpKind::Multiply, index, constInt64(state, size));
  return lirNewNode(state.module, LirOpKind::Offset, Pointer, first, distance);
}

Id<LirNode> loadListCount(CodegenState& state, Id<LirNode> list) {
  return lirRawLoad(state.module, Int64, lirAddOffset(state.module, list, ListObject::count));
}

Id<LirNode> loadListData(CodegenState& state, Id<LirNode> list) {
  return lirRawLoad(state.module, Pointer, lirAddOffset(state.module, list, ListObject::data));
}

Id<LirNode> fieldAddress(CodegenState& state, Id<Type> type, Id<LirNode> address, size_t i) {
  return lirAddOffset(state.module, address, fieldOffset(state, type, int64_t(i)));
}

Id<LirNode> arrayLength(CodegenState& state, Id<Type> type) {
  return constInt64(state, state.context.types[type].count);
}

Id<LirNode> newValueSlot(CodegenState& state, Id<Type> type) {
  return lirNewStackSlot(state.module, typeSizeOf(state, type), typeAlignmentOf(state, type));
}

// A value of the Address class is not copied: the result is the given address, and later changes
// to that memory show through it.
Id<LirNode> argumentValue(CodegenState& state, Id<LirNode> address, Id<Type> type) {
  if (valueClass(state, type) == ValueClass::Address) return address;
  return lirLoad(state.module, valueClassType(state, type), address);
}

// Only for types that have a scalar value type; for the others lirTypeOf gives None, and there is
// nothing to load.
Id<LirNode> loadScalar(CodegenState& state, Id<LirNode> address, Id<Type> type) {
  return withTruth(state, type, lirLoad(state.module, lirTypeOf(state, type), address),
                   LirHome::Unknown);
}

Id<LirNode> isTrueInC(CodegenState& state, Id<LirNode> value) {
  return lirIntCompare(state.module, LirCompareCode::NotEqual, value, boolConst(state, false));
}

// Reads the byte with loadFlag and not with loadScalar, which would take a load from a stack slot
// to be 0 or 1 already, the very thing that is not yet true here.
void settleTruth(CodegenState& state, Id<LirNode> slot, Id<Type> type) {
  if (typeKindOf(state.context, type) != TypeKind::Bool) return;
  lirStore(state.module, Int8, isTrueInC(state, loadFlag(state, slot)), slot);
}

// Moves bits and emits no reference counting; a caller that goes on using both places has to see
// to the counts. The homes matter for scalars only.
void copyValue(CodegenState& state, Id<LirNode> destination, Id<LirNode> source, Id<Type> type,
               CopyHomes homes) {
  LirValueType scalar = lirTypeOf(state, type);
  if (scalar == None) {
    return lirCopy(state.module, destination, source, typeSizeOf(state, type),
                   valueTypesOf(state, type));
  }
  Id<LirNode> value = lirTypedLoad(state.module, scalar, source, homes.from);
  lirTypedStore(state.module, scalar, withTruth(state, type, value, homes.from), destination,
                homes.to);
}

void storeTypedValue(CodegenState& state, Id<Type> type, Id<LirNode> value, Id<LirNode> address) {
  if (valueClass(state, type) == ValueClass::Address) {
    // A value that already stands at its destination needs no copy.
    if (value != address) copyValue(state, address, value, type);
    return;
  }
  lirStore(state.module, valueClassType(state, type), value, address);
}

// For a nullable, all bytes zero means null in both of its forms: the flag is 0, or the pointer
// is.
void storeZero(CodegenState& state, Id<LirNode> address, Id<Type> type) {
  LirValueType valueType = lirTypeOf(state, type);
  if (valueType == None) {
    lirFill(state.module, address, typeSizeOf(state, type), 0);
    return;
  }
  Id<LirNode> zero = isFloat(valueType) ? lirFloatConst(state.module, valueType, 0)
                                        : lirIntConst(state.module, valueType, 0);
  lirStore(state.module, valueType, zero, address);
}

}  // namespace rung
