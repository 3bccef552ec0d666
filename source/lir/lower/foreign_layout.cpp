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

/// Whether foreign code can take the struct as its bytes.
bool isPlainStruct(CodegenState& state, Id<Type> type) {
  const CompilationContext& context = state.context;
  for (Id<Type> field : memberTypesOf(context, type)) {
    const Type& row = context.types[field];
    if (isStringLikeType(state, field) || callbackOf(state, field)) return false;
    if (row.kind == TypeKind::List) return false;
    if (row.kind == TypeKind::Nullable && typeKindOf(context, row.first) == TypeKind::Struct) {
      return false;
    }
    Id<Type> inner = row.kind == TypeKind::Array ? row.first : field;
    if (typeKindOf(context, inner) == TypeKind::Struct && !isPlainStruct(state, inner)) {
      return false;
    }
  }
  return true;
}

}  // namespace

int64_t pointerSize(const CodegenState& state) {
  return targetPointerBits(state.context.target) / 8;
}

bool isPointerWordType(const CodegenState& state, Id<Type> type) {
  return isPointerSizedType(state.context, type) ||
         (typeKindOf(state.context, type) == TypeKind::Handle && lirTypeOf(state, type) == Pointer);
}

bool needsForeignLayout(CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  if (row.kind != TypeKind::Struct ||
      declarationKindOf(state.context, row.declaration) != DeclarationKind::ForeignStruct) {
    return false;
  }
  if (!isPlainStruct(state, type)) return true;
  bool hasNarrowPointers = pointerSize(state) == 4;
  for (Id<Type> member : memberTypesOf(state.context, type)) {
    if (needsForeignLayout(state, member)) return true;
    const Type& inner = state.context.types[member];
    if (hasNarrowPointers &&
        isPointerWordType(state, inner.kind == TypeKind::Array ? inner.first : member)) {
      return true;
    }
  }
  if (targetAbi(state) != TargetAbi::X86SystemV) return false;
  CStructLayout layout = cStructLayout(state, type);
  for (size_t i = 0; i < layout.offsets.size(); i++) {
    if (layout.offsets[i] != fieldOffset(state, type, int64_t(i))) return true;
  }
  return layout.size != typeSizeOf(state, type) || layout.alignment != typeAlignmentOf(state, type);
}

CStructLayout cStructLayout(CodegenState& state, Id<Type> type) {
  const CompilationContext& context = state.context;
  int64_t pointerBytes = pointerSize(state);
  bool packsDoubles = targetAbi(state) == TargetAbi::X86SystemV;
  CStructLayout layout;
  int64_t end = 0;
  for (Id<Member> id : context.declarations[context.types[type].declaration].members) {
    Id<Type> member = context.members[id].type;
    const Type& row = context.types[member];
    int64_t size = 0;
    int64_t alignment = 1;
    if (isPointerWordType(state, member) || isStringLikeType(state, member) ||
        callbackOf(state, member)) {
      size = alignment = pointerBytes;
    } else if (row.kind == TypeKind::Array && isPointerWordType(state, row.first)) {
      size = pointerBytes * std::max<int64_t>(row.count, 1);
      alignment = pointerBytes;
    } else if (needsForeignLayout(state, member)) {
      CStructLayout inner = cStructLayout(state, member);
      size = inner.size;
      alignment = inner.alignment;
    } else {
      size = typeSizeOf(state, member);
      alignment = typeAlignmentOf(state, member);
      // Off Windows, 32-bit x86 aligns 64-bit numbers to 4 bytes in structs.
      if (alignment == 8 && packsDoubles) alignment = 4;
    }
    int64_t offset = alignUp(end, alignment);
    layout.offsets.push_back(offset);
    layout.alignment = std::max(layout.alignment, alignment);
    end = offset + size;
  }
  layout.size = alignUp(end, layout.alignment);
  return layout;
}

int64_t foreignSizeOf(CodegenState& state, Id<Type> type) {
  return needsForeignLayout(state, type) ? cStructLayout(state, type).size
                                         : typeSizeOf(state, type);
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

Id<LirNode> widenTargetWord(CodegenState& state, Id<LirNode> value, Id<Type> type) {
  if (typeKindOf(state.context, type) == TypeKind::Array) type = typeElementOf(state.context, type);
  bool isSigned = typeKindOf(state.context, type) == TypeKind::Word;
  return extendInteger(state, value, Int64, isSigned);
}

void convertForeignStruct(CodegenState& state, Id<Type> type, Id<LirNode> source,
                          Id<LirNode> destination) {
  LowIrModule& module = state.module;
  const CompilationContext& context = state.context;
  bool isNarrow = pointerSize(state) == 4;
  CStructLayout layout = cStructLayout(state, type);
  size_t i = 0;
  for (Id<Member> id : context.declarations[context.types[type].declaration].members) {
    Id<Type> member = context.members[id].type;
    const Type& row = context.types[member];
    Id<LirNode> from = lirAddOffset(module, source, layout.offsets[i]);
    Id<LirNode> to = lirAddOffset(module, destination, fieldOffset(state, type, int64_t(i)));
    i++;
    bool isArray = row.kind == TypeKind::Array;
    if (needsForeignLayout(state, member)) {
      convertForeignStruct(state, member, from, to);
    } else if (isNarrow && isPointerWordType(state, isArray ? row.first : member)) {
      int64_t count = isArray ? std::max<int64_t>(row.count, 1) : 1;
      for (int64_t word = 0; word < count; word++) {
        Id<LirNode> value = lirLoad(module, Int32, lirAddOffset(module, from, 4 * word));
        lirStore(module, Int64, widenTargetWord(state, value, member),
                 lirAddOffset(module, to, 8 * word));
      }
    } else {
      copyValue(state, to, from, member);
    }
  }
}

}  // namespace rung
