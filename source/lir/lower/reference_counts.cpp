/*
 * Generates the code that changes the reference counts of values in memory. changeCountAt picks
 * the way by type: nothing for uncounted types, one library call for an object pointer or
 * interface value, and a generated helper function for an aggregate. That helper calls
 * changeCountAt again for the parts, so nested types are worked off by recursion. Replacing a
 * value has its own helper, which skips references that the old and the new value share.
 */
#include "lir/lower/reference_counts.h"

#include "lir/lower/helper_functions.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_parts.h"
#include "lir/lower/value_types.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr int64_t fewElements = 4;  // of an array, whose counts are changed without a loop

// Declared ahead because getPartsHelper and changeCountAt call each other.
void changeCountAt(CodegenState& state, Id<Type> type, Id<LirNode> address, RefCountChange change);

/// (value): changes the count of every counted part of an aggregate.
Id<LirFunction> getPartsHelper(CodegenState& state, Id<Type> type, RefCountChange change) {
  bool isRetain = change == RefCountChange::Retain;
  return getTypeHelper(state, isRetain ? retainPrefix : releasePrefix, type, {Pointer}, None, [&] {
    Id<LirNode> address = lirParam(state.module, 0, Pointer);
    if (typeKindOf(state.context, type) == TypeKind::Array) {
      Id<Type> element = typeElementOf(state.context, type);
      int64_t count = state.context.types[type].count;
      // An array of 4 elements gets four changes in a row, one of 5 a single library call that is
      // told the element's descriptor, the address and the length.
      if (count <= fewElements) {
        for (int64_t i = 0; i < count; i++) {
          changeCountAt(state, element,
                        lirAddOffset(state.module, address, i * typeSizeOf(state, element)),
                        change);
        }
        return;
      }
      callRuntimeFunction(state,
                          isRetain ? RuntimeFunction::ArrayRetain : RuntimeFunction::ArrayRelease,
                          {getTypeDescriptor(state, element), address, arrayLength(state, type)});
      return;
    }
    visitParts(state, type, address, [&](Id<Type> part, Id<LirNode> place) {
      changeCountAt(state, part, place, change);
    });
  });
}

void changeCountAt(CodegenState& state, Id<Type> type, Id<LirNode> address, RefCountChange change) {
  if (!needsRefCounting(state, type)) return;
  if (isObjectPointerType(state, type) || isInterfaceValueType(state, type)) {
    bool isRetain = change == RefCountChange::Retain;
    callRuntimeFunction(state, isRetain ? RuntimeFunction::Retain : RuntimeFunction::Release,
                        {loadPointer(state, address)});
    return;
  }
  // The work on an aggregate stands in a helper function of its type, so that the code at this
  // place is one call however many parts there are.
  lirCallFunction(state.module, getPartsHelper(state, type, change), {address});
}

/// Changes the counts of one value where another one at its place has other references.
void changeCountWhereDifferent(CodegenState& state, Id<Type> type, Id<LirNode> address,
                               Id<LirNode> other, RefCountChange change) {
  // Structs are compared member by member. If the value holds objects A and B and the other one A
  // and C, only the count of B is changed. Interface values and arrays are not compared but
  // changed in full. That stays balanced because replaceByLentValue makes both passes, retain and
  // release, with the same rule.
  if (!needsRefCounting(state, type)) return;
  if (typeKindOf(state.context, type) == TypeKind::Struct) {
    std::vector<Id<Type>> members = memberTypesOf(state.context, type);
    for (size_t i = 0; i < members.size(); i++) {
      changeCountWhereDifferent(state, members[i], fieldAddress(state, type, address, i),
                                fieldAddress(state, type, other, i), change);
    }
  } else if (isObjectPointerType(state, type)) {
    Id<LirNode> isDifferent = lirIntCompare(state.module, LirCompareCode::NotEqual,
                                            loadPointer(state, address), loadPointer(state, other));
    branchOn(state.module, isDifferent, [&] { changeCountAt(state, type, address, change); });
  } else {
    changeCountAt(state, type, address, change);
  }
}

}  // namespace

void replaceByLentValue(CodegenState& state, Id<Type> type, Id<LirNode> place, Id<LirNode> value) {
  Id<LirFunction> helper = getTypeHelper(state, replacePrefix, type, {Pointer, Pointer}, None, [&] {
    Id<LirNode> target = lirParam(state.module, 0, Pointer);
    Id<LirNode> lent = lirParam(state.module, 1, Pointer);
    // The old value needs a slot of its own, since the target is overwritten before the old
    // references are released. Neither copy changes a count.
    Id<LirNode> old = newValueSlot(state, type);
    copyValue(state, old, target, type);
    // Retaining comes before releasing: an object in the new value may be kept alive only by the
    // old one.
    changeCountWhereDifferent(state, type, lent, old, RefCountChange::Retain);
    copyValue(state, target, lent, type);
    // Old values end last, since their own code may use the place.
    changeCountWhereDifferent(state, type, old, lent, RefCountChange::Release);
  });
  lirCallFunction(state.module, helper, {place, value});
}

void retainValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  changeCountAt(state, type, address, RefCountChange::Retain);
}

void releaseValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  changeCountAt(state, type, address, RefCountChange::Release);
}

Id<LirFunction> getRefCountHelper(CodegenState& state, Id<Type> type, RefCountChange change) {
  // These prefixes differ from those of getPartsHelper, whose function for the same type is called
  // from inside this one when the type is an aggregate.
  std::string_view prefix = change == RefCountChange::Retain ? slotRetainPrefix : slotReleasePrefix;
  return getTypeHelper(state, prefix, type, {Pointer}, None, [&] {
    changeCountAt(state, type, lirParam(state.module, 0, Pointer), change);
  });
}

}  // namespace rung
