/*
 * Answers type questions for lowering, reads and fills nullables at their address, and computes
 * struct layouts as C has them. Nullables come in two forms: where isNullableOfManaged holds, a
 * zero in the value itself means null; otherwise a flag byte comes first and the value follows at
 * its alignment. The functions for nullables here each choose between these forms and must agree,
 * or a flag would be written over a pointer.
 */
#include "lir/lower/value_helpers.h"

#include <algorithm>

#include "lir/lower/foreign_calls.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_primitives.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {

using enum LirValueType;

// Looks through one level only: a nullable of a nullable string does not count.
bool isStringLikeType(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::String || (row.kind == TypeKind::Nullable &&
                                          typeKindOf(state.context, row.first) == TypeKind::String);
}

bool isNoValue(const CodegenState& state, Id<Type> type) {
  return !type || typeKindOf(state.context, type) == TypeKind::Nothing;
}

bool needsRefCounting(const CodegenState& state, Id<Type> type) {
  // An empty type gives false, so callers need not test for it first.
  return type && isRefCountedType(state.context, type);
}

bool isPointerWordType(const CodegenState& state, Id<Type> type) {
  return isPointerSizedType(state.context, type) ||
         (typeKindOf(state.context, type) == TypeKind::Handle && lirTypeOf(state, type) == Pointer);
}

Id<LirNode> int64Const(CodegenState& state, SourceLocation location) {
  LowIrModule& module = state.module;
  // Without a module index the location is a plain constant; with one it is loaded from the table,
  // whose entries the linker can change.
  if (state.moduleIndex < 0) return lirIntConst(module, Int64, int64_t(location.bits));
  if (!state.constantPool) {
    state.constantPool = lirNewGlobal(module, Text(locationWordsName), {}, 0, 8, true);
    lirSetSymbolFlag(module, module.globals[state.constantPool].symbol, LirLinkage::Internal);
  }
  LirGlobal& pool = module.globals[state.constantPool];
  int64_t end = int64_t(pool.bytes.size());
  // A location seen before keeps its first offset, so the table holds each one once.
  if (state.constantPoolOffsets.add(location.bits, end)) appendRecord(pool.bytes, location.bits);
  int64_t offset = *state.constantPoolOffsets.find(location.bits);
  return lirLoad(module, Int64,
                 lirAddOffset(module, lirGlobalAddress(module, pool.symbol), offset));
}

Id<LirNode> nullableHasValue(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  LowIrModule& module = state.module;
  // In this form the flag byte is itself the answer.
  if (!isNullableOfManaged(state, type)) return lirLoad(module, Int8, address);
  LirValueType valueType = lirTypeOf(state, typeElementOf(state.context, type));
  // Of an interface value the object is looked at.
  if (valueType == None) valueType = Pointer;
  return lirIntCompare(module, LirCompareCode::NotEqual, lirLoad(module, valueType, address),
                       lirIntConst(module, valueType, 0));
}

Id<LirNode> nullablePayloadAddress(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  if (isNullableOfManaged(state, type)) return address;
  // The flag takes one byte, but the value begins at its own alignment: at 1 for a byte, at 4 for
  // 32 bits, at 8 for an int.
  return lirAddOffset(state.module, address, nullableElementAlignment(state, type));
}

void callRuntimeIntoNullable(CodegenState& state, const IrNode& node, RuntimeFunction function,
                             LirValues arguments) {
  LowIrModule& module = state.module;
  // A node without a destination still needs a place for the function to write to, so a temporary
  // slot of the node's type is made.
  Id<Type> type = node.destination ? localType(state, node.destination) : node.type;
  Id<LirNode> slot = node.destination ? localSlot(state, node.destination)
                                      : lirNewStackSlot(module, typeSizeOf(state, type),
                                                        typeAlignmentOf(state, type));
  // Must come before the call: in the form without a flag nothing is stored afterwards, so if the
  // function leaves the place untouched, this zero is what makes the result null.
  storeZero(state, slot, type);
  std::vector<Id<LirNode>> all(arguments.begin(), arguments.end());
  all.push_back(nullablePayloadAddress(state, type, slot));
  Id<LirNode> isPresent = callRuntimeFunction(state, function, all, node.location);
  // In the other form the slot begins with the value, and storing the flag would overwrite its
  // first byte.
  if (!isNullableOfManaged(state, type)) lirStore(module, Int8, isPresent, slot);
}

// Puts each member at the next multiple of its alignment. For a byte and a 64-bit float, the float
// goes to alignUp(1, 8) = 8 and the size is 16; with 32-bit System V its alignment is 4, so it
// goes to 4 and the size is 12.
CStructLayout cStructLayout(CodegenState& state, Id<Type> type) {
  const CompilationContext& context = state.context;
  int64_t pointerBytes = targetPointerBits(context.target) / 8;
  bool packsDoubles = targetAbi(state) == TargetAbi::X86SystemV;
  CStructLayout layout;
  int64_t end = 0;
  for (Id<Member> id : context.declarations[context.types[type].declaration].members) {
    Id<Type> member = context.members[id].type;
    const Type& row = context.types[member];
    int64_t size = 0;
    int64_t alignment = 1;
    if (isPointerWordType(state, member) || isStringLikeType(state, member) ||
        implementationRowOf(state, member)) {
      // The width is that of the target, so a string takes 4 bytes on a 32-bit target, although
      // typeSizeOf gives 8 for it.
      size = alignment = pointerBytes;
    } else if (row.kind == TypeKind::Array && isPointerWordType(state, row.first)) {
      // An array of length 0 gets the room of one element; five handles on a 32-bit target take 20
      // bytes, aligned to 4.
      size = pointerBytes * std::max<int64_t>(row.count, 1);
      alignment = pointerBytes;
    } else if (needsForeignLayout(state, member)) {
      // A nested struct is laid out by the same rules first, and its size already includes the
      // padding at its end.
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
  // Pads the end so that in an array of these structs each one is aligned. Without members the
  // size stays 0.
  layout.size = alignUp(end, layout.alignment);
  return layout;
}

}  // namespace rung
