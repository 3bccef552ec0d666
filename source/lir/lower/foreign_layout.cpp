/*
 * Works out the size, alignment and offsets that C gives to a value, and whether the language
 * keeps the same bytes. `cValueOf` and `cStructLayout` call each other: a struct asks for the C
 * form of each member, and a member that is itself a foreign struct asks for its layout. The
 * remaining functions move words between the 8 bytes the language uses and the pointer width of
 * the target.
 */
#include "lir/lower/foreign_layout.h"

#include <algorithm>

#include "lir/lower/number_conversions.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirValueType;

bool isForeignStruct(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Struct &&
         declarationKindOf(state.context, row.declaration) == DeclarationKind::ForeignStruct;
}

}  // namespace

int64_t pointerSize(const CodegenState& state) {
  return targetPointerBits(state.context.target) / 8;
}

bool isPointerWordType(const CodegenState& state, Id<Type> type) {
  // Null is stripped first, so a handle counts whether or not it may be null, provided it is
  // lowered as a pointer.
  Id<Type> present = withoutNull(state.context, type);
  return isPointerSizedType(state.context, type) ||
         (typeKindOf(state.context, present) == TypeKind::Handle &&
          lirTypeOf(state, present) == Pointer);
}

CValue cValueOf(CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  int64_t pointerBytes = pointerSize(state);
  // The bytes match only on 64-bit targets, because the language gives such a word 8 bytes even
  // where C has 4.
  if (isPointerWordType(state, type)) return {pointerBytes, pointerBytes, pointerBytes == 8};
  bool isStructPointer = row.kind == TypeKind::Nullable && isForeignStruct(state, row.first);
  if (isStringLikeType(state, type) || callbackOf(state, type) || row.kind == TypeKind::List ||
      isStructPointer) {
    // C sees one pointer here. It is marked as different even at 8 bytes, so these values and all
    // that contain them count as needing the foreign layout.
    return {pointerBytes, pointerBytes, false};
  }
  if (row.kind == TypeKind::Array) {
    CValue value = cValueOf(state, row.first);
    // Elements that differ are multiplied by their C size: three pointer words on a 32-bit target
    // take 3 * 4 = 12 bytes. A count of 0 still takes the room of one element.
    value.size =
        value.isSame ? typeSizeOf(state, type) : value.size * std::max<int64_t>(row.count, 1);
    return value;
  }
  if (isForeignStruct(state, type)) {
    CStructLayout layout = cStructLayout(state, type);
    return {layout.size, layout.alignment, layout.isSame};
  }
  int64_t alignment = typeAlignmentOf(state, type);
  // Off Windows, 32-bit x86 aligns 64-bit numbers to 4 bytes in structs.
  if (alignment == 8 && targetAbi(state) == TargetAbi::X86SystemV) alignment = 4;
  return {typeSizeOf(state, type), alignment, true};
}

bool needsForeignLayout(CodegenState& state, Id<Type> type) {
  return !cValueOf(state, type).isSame;
}

int64_t foreignSizeOf(CodegenState& state, Id<Type> type) { return cValueOf(state, type).size; }

CStructLayout cStructLayout(CodegenState& state, Id<Type> type) {
  CStructLayout layout;
  int64_t end = 0;
  for (Id<Type> memberType : memberTypesOf(state.context, type)) {
    CValue member = cValueOf(state, memberType);
    int64_t offset = alignUp(end, member.alignment);
    // `layout.offsets.size()` is the index of the current member only until its offset is pushed,
    // so the comparison with `fieldOffset` has to come first.
    layout.isSame = layout.isSame && member.isSame &&
                    offset == fieldOffset(state, type, int64_t(layout.offsets.size()));
    layout.offsets.push_back(offset);
    layout.alignment = std::max(layout.alignment, member.alignment);
    end = offset + member.size;
  }
  // Padding at the end keeps array elements aligned: members of 8 and 4 bytes end at 12, and with
  // alignment 8 the size becomes 16.
  layout.size = alignUp(end, layout.alignment);
  layout.isSame = layout.isSame && layout.size == typeSizeOf(state, type);
  return layout;
}

void storeTargetWord(CodegenState& state, Id<LirNode> value, Id<LirNode> address) {
  LowIrModule& module = state.module;
  if (pointerSize(state) != 4) {
    lirStore(module, Pointer, value, address);
    return;
  }
  if (module.nodes[value].type != Int32) {
    value = lirNewNode(module, LirOpKind::Truncate, Int32, value);
  }
  lirStore(module, Int32, value, address);
}

Id<LirNode> loadTargetPointer(CodegenState& state, Id<LirNode> address) {
  LowIrModule& module = state.module;
  if (pointerSize(state) != 4) return lirLoad(module, Pointer, address);
  // The upper half is cleared, so a 32-bit address with its top bit set does not turn into a
  // negative 64-bit one.
  return lirNewNode(module, LirOpKind::ZeroExtend, Pointer, lirLoad(module, Int32, address));
}

Id<LirNode> widenTargetWord(CodegenState& state, Id<LirNode> value, Id<Type> type) {
  return extendInteger(state, value, Int64, typeKindOf(state.context, type) == TypeKind::Word);
}

}  // namespace rung
