#include "lir/lower/foreign_arguments.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/callbacks.h"
#include "lir/lower/foreign_layout.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

using enum LirValueType;

Id<LirNode> newBuffer(CodegenState& state, Id<LirNode> size, const ForeignScope& scope) {
  Id<LirNode> buffer = callRuntimeFunction(state, RuntimeFunction::ForeignBuffer, {size});
  callRuntimeFunction(state, RuntimeFunction::ForeignKeep, {scope.token, buffer});
  return buffer;
}

/// The words of a pointer-sized integer or an array of them, each with the width that C gives it.
void storeTargetWords(CodegenState& state, Id<Type> type, Id<LirNode> source,
                      Id<LirNode> destination) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  int64_t count = row.kind == TypeKind::Array ? std::max<int64_t>(row.count, 1) : 1;
  for (int64_t i = 0; i < count; i++) {
    Id<LirNode> word = lirLoad(module, Int64, lirAddOffset(module, source, 8 * i));
    storeTargetWord(state, word, lirAddOffset(module, destination, pointerSize(state) * i));
  }
}

/// A pointer to a copy of the struct in a nullable, in the layout of C; null without one.
void convertNullableStruct(CodegenState& state, Id<Type> type, Id<LirNode> source,
                           Id<LirNode> destination, const ForeignScope& scope) {
  LowIrModule& module = state.module;
  Id<Type> structType = typeElementOf(state.context, type);
  branchOn(
      module, nullableHasValue(state, type, source),
      [&] {
        int64_t size = std::max<int64_t>(foreignSizeOf(state, structType), 8);
        Id<LirNode> block = newBuffer(state, constInt64(state, size), scope);
        convertToForeignLayout(state, structType, nullablePayloadAddress(state, type, source),
                               block, scope);
        storeTargetWord(state, block, destination);
      },
      [&] { storeTargetWord(state, lirIntConst(module, Int64, 0), destination); });
}

void convertElement(CodegenState& state, Id<Type> type, Id<LirNode> source, Id<LirNode> destination,
                    const ForeignScope& scope) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  auto storeWord = [&](Id<LirNode> word) { storeTargetWord(state, word, destination); };
  if (isStringLikeType(state, type)) {
    return storeWord(cStringArgument(state, lirLoad(module, Pointer, source), scope));
  }
  Id<Type> present = row.kind == TypeKind::Nullable ? row.first : type;
  if (callbackOf(state, present)) {
    return storeWord(callbackArgument(state, present, source, scope));
  }
  if (row.kind == TypeKind::List) {
    return storeWord(listArgument(state, type, lirLoad(module, Pointer, source), scope));
  }
  if (row.kind == TypeKind::Nullable && typeKindOf(state.context, row.first) == TypeKind::Struct) {
    return convertNullableStruct(state, type, source, destination, scope);
  }
  if (needsForeignLayout(state, type)) {
    return convertToForeignLayout(state, type, source, destination, scope);
  }
  if (isPointerWordType(state, row.kind == TypeKind::Array ? row.first : type)) {
    return storeTargetWords(state, type, source, destination);
  }
  copyValue(state, destination, source, type);
}

}  // namespace

bool isConvertedList(CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  if (row.kind != TypeKind::List && row.kind != TypeKind::Array) return false;
  return isStringLikeType(state, row.first) || needsForeignLayout(state, row.first) ||
         (pointerSize(state) == 4 && isPointerWordType(state, row.first));
}

Id<LirNode> cStringArgument(CodegenState& state, Id<LirNode> string, const ForeignScope& scope) {
  Id<LirNode> buffer = callRuntimeFunction(
      state, scope.utf16 ? RuntimeFunction::CStringWide : RuntimeFunction::CString, {string});
  callRuntimeFunction(state, RuntimeFunction::ForeignKeep, {scope.token, buffer});
  return buffer;
}

Id<LirNode> listArgument(CodegenState& state, Id<Type> type, Id<LirNode> list,
                         const ForeignScope& scope) {
  LowIrModule& module = state.module;
  Id<Type> element = typeElementOf(state.context, type);
  Id<LirNode> result = lirNewStackSlot(module, 8, 8);
  Id<LirNode> position = lirNewStackSlot(module, 8, 8);
  Id<LirNode> zero = constInt64(state, 0);
  lirStore(module, Int64, zero, result);
  lirStore(module, Int64, zero, position);
  const Type& row = state.context.types[type];
  bool isArray = row.kind == TypeKind::Array;
  Id<LirNode> count = isArray ? constInt64(state, row.count) : loadListCount(state, list);
  Id<LirNode> data = isArray ? list : loadListData(state, list);
  if (!isConvertedList(state, type)) {
    return lirSelect(module, lirIntCompare(module, LirCompareCode::Equal, count, zero), zero, data,
                     Int64);
  }
  bool isWord = isStringLikeType(state, element) || isPointerWordType(state, element);
  int64_t width = isWord ? pointerSize(state) : foreignSizeOf(state, element);
  branchOn(module, lirIntCompare(module, LirCompareCode::SignedGreater, count, zero), [&] {
    Id<LirNode> size =
        arithmetic(state, LirOpKind::Add,
                   arithmetic(state, LirOpKind::Multiply, count, constInt64(state, width)),
                   constInt64(state, 8));
    Id<LirNode> buffer = newBuffer(state, size, scope);
    lirStore(module, Int64, buffer, result);
    Id<LirBlock> loop = lirNewBlock(module);
    Id<LirBlock> done = lirNewBlock(module);
    lirBranch(module, loop);
    module.currentBlock = loop;
    Id<LirNode> index = lirLoad(module, Int64, position);
    convertElement(state, element, elementAddress(state, data, index, typeSizeOf(state, element)),
                   elementAddress(state, buffer, index, width), scope);
    Id<LirNode> next = arithmetic(state, LirOpKind::Add, index, constInt64(state, 1));
    lirStore(module, Int64, next, position);
    lirCondBranch(module, lirIntCompare(module, LirCompareCode::SignedLess, next, count), loop,
                  done);
    module.currentBlock = done;
  });
  return lirLoad(module, Int64, result);
}

Id<LirNode> callbackArgument(CodegenState& state, Id<Type> type, Id<LirNode> address,
                             const ForeignScope& scope) {
  LowIrModule& module = state.module;
  Id<LirNode> result = lirNewStackSlot(module, 8, 8);
  Id<LirNode> null = nullPointer(state);
  lirStore(module, Pointer, null, result);
  Id<LirNode> object = lirLoad(module, Pointer, address);
  branchOn(module, lirIntCompare(module, LirCompareCode::NotEqual, object, null), [&] {
    lirStore(module, Pointer, callbackPointer(state, type, address, scope.holder, scope.location),
             result);
  });
  return lirLoad(module, Pointer, result);
}

void convertToForeignLayout(CodegenState& state, Id<Type> type, Id<LirNode> source,
                            Id<LirNode> destination, const ForeignScope& scope) {
  if (!needsForeignLayout(state, type)) return copyValue(state, destination, source, type);
  LowIrModule& module = state.module;
  const CompilationContext& context = state.context;
  CStructLayout layout = cStructLayout(state, type);
  int64_t i = 0;
  for (Id<Member> member : context.declarations[context.types[type].declaration].members) {
    convertElement(state, context.members[member].type,
                   lirAddOffset(module, source, fieldOffset(state, type, i)),
                   lirAddOffset(module, destination, layout.offsets[size_t(i)]), scope);
    i++;
  }
}

}  // namespace rung
