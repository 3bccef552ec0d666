/*
 * Emits the code that gives a value its own strings, lists and maps, by cloning or by detaching.
 * For strings, lists and maps a library function is called and its result stored back at the
 * address; nullables are treated in place; structs, arrays and outcomes go through a generated
 * helper function for their type. The library gets the addresses of such helpers for the elements
 * of containers, so the switch functions and getCopyHelper lead into each other. CopyWay carries
 * the chosen way along, so that a clone never continues as a detach halfway down.
 */
#include "lir/lower/value_copies.h"

#include "lir/lower/helper_functions.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_parts.h"
#include "lir/lower/value_types.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

using enum LirValueType;

/// For a channel that another thread gets: what goes through it is made independent from now on.
void shareChannelAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  Id<Type> element = typeElementOf(state.context, type);
  // Elements that hold nothing counted have nothing to make independent, so the channel needs no
  // call.
  if (!needsRefCounting(state, element)) return;
  callRuntimeFunction(state, RuntimeFunction::ChannelShare,
                      {loadPointer(state, address), detachHelperAddress(state, element)});
}

/// One of the two ways to copy.
struct CopyWay {
  // Emits the copy of a value in place. It may call a helper, which in turn uses copyAt for the
  // parts.
  void (*copyAt)(CodegenState& state, Id<Type> type, Id<LirNode> address);
  Id<LirNode> (*helperAddress)(CodegenState& state, Id<Type> type);
  // Keeps the clone helper and the detach helper of one type apart, as both are looked up by
  // prefix and type.
  std::string_view helperPrefix;
  RuntimeFunction arrayFunction;
};
constexpr CopyWay cloning{cloneValueAt, cloneHelperAddress, clonePrefix,
                          RuntimeFunction::ArrayClone};
constexpr CopyWay detaching{detachValueAt, detachHelperAddress, detachPrefix,
                            RuntimeFunction::ArrayDetach};

/// (value)
Id<LirFunction> getCopyHelper(CodegenState& state, Id<Type> type, const CopyWay& way) {
  // The helper takes the address of the value, changes the value there and returns nothing.
  return getTypeHelper(state, way.helperPrefix, type, {Pointer}, None, [&] {
    Id<LirNode> address = lirParam(state.module, 0, Pointer);
    const Type& row = state.context.types[type];
    // Arrays, structs and outcomes must be taken apart here: copyAt would send them to copyParts,
    // which calls this same helper, and it would call itself without end. An array is left to a
    // loop in the library: five strings are passed as the string helper, the address, 5 and 8.
    if (row.kind == TypeKind::Array) {
      callRuntimeFunction(state, way.arrayFunction,
                          {way.helperAddress(state, row.first), address, arrayLength(state, type),
                           constInt64(state, typeSizeOf(state, row.first))});
    } else if (row.kind == TypeKind::Struct || row.kind == TypeKind::Outcome) {
      visitParts(state, type, address,
                 [&](Id<Type> part, Id<LirNode> place) { way.copyAt(state, part, place); });
    } else {
      // Reached for instance for a list inside a list: the helper then only wraps the library call
      // for the inner one.
      way.copyAt(state, type, address);
    }
  });
}

/// Of a value that is no object itself. Only nullables are short enough to stand in place.
void copyParts(CodegenState& state, Id<Type> type, Id<LirNode> address, const CopyWay& way) {
  // Here null is the zero word of the element itself, at the same address. No test for null is
  // emitted, so the function called for the element receives the zero.
  if (isNullAtZero(state, type)) {
    return way.copyAt(state, typeElementOf(state.context, type), address);
  }
  if (typeKindOf(state.context, type) == TypeKind::Nullable) {
    return visitParts(state, type, address,
                      [&](Id<Type> part, Id<LirNode> place) { way.copyAt(state, part, place); });
  }
  lirCallFunction(state.module, getCopyHelper(state, type, way), {address});
}

}  // namespace

void cloneValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  // This also catches an empty type, so the row below is read only for a type that exists.
  if (!needsRefCounting(state, type)) return;
  const Type& row = state.context.types[type];
  // Overwrites the old pointer; no release of it is emitted here.
  auto replace = [&](Id<LirNode> copy) { lirStore(state.module, Pointer, copy, address); };
  switch (row.kind) {
    case TypeKind::String:
      return replace(
          callRuntimeFunction(state, RuntimeFunction::StringClone, {loadPointer(state, address)}));
    case TypeKind::List:
      // For a list of ints the second argument is 0, for a list of strings it is the address of
      // their clone helper.
      return replace(
          callRuntimeFunction(state, RuntimeFunction::ListClone,
                              {loadPointer(state, address), cloneHelperAddress(state, row.first)}));
    case TypeKind::Map:
      return replace(
          callRuntimeFunction(state, RuntimeFunction::MapClone,
                              {loadPointer(state, address), cloneHelperAddress(state, row.first),
                               cloneHelperAddress(state, row.second)}));
    case TypeKind::Nullable:
    case TypeKind::Struct:
    case TypeKind::Array:
    case TypeKind::Outcome: return copyParts(state, type, address, cloning);
    // A cloned channel is still the same channel with one more reference, so after sharing it is
    // retained like the objects below.
    case TypeKind::Channel: shareChannelAt(state, type, address); [[fallthrough]];
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Registration:
    case TypeKind::Pool: return retainValueAt(state, type, address);
    // A new counted kind needs a case both here and in detachValueAt, or lowering stops at this
    // check.
    default: failCheck("no copies of counted values of this kind");
  }
}

// Follows the same cases as cloneValueAt, but no second value comes into being, so nothing is
// retained.
void detachValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  if (!needsRefCounting(state, type)) return;
  const Type& row = state.context.types[type];
  auto replace = [&](Id<LirNode> copy) { lirStore(state.module, Pointer, copy, address); };
  switch (row.kind) {
    case TypeKind::String:
      return replace(
          callRuntimeFunction(state, RuntimeFunction::StringDetach, {loadPointer(state, address)}));
    case TypeKind::List: {
      // Whether the list has other owners shows only at run time, so the library gets both
      // helpers: detach for elements of a list that can stay, clone for those of one that must be
      // copied.
      Id<LirNode> detach = detachHelperAddress(state, row.first);
      Id<LirNode> clone = cloneHelperAddress(state, row.first);
      return replace(callRuntimeFunction(state, RuntimeFunction::ListDetach,
                                         {loadPointer(state, address), detach, clone}));
    }
    case TypeKind::Map: {
      // Only the values have a detach helper; keys are passed with a clone helper alone. The order
      // of the arguments is detach for values, clone for keys, clone for values.
      Id<LirNode> detach = detachHelperAddress(state, row.second);
      Id<LirNode> key = cloneHelperAddress(state, row.first);
      Id<LirNode> value = cloneHelperAddress(state, row.second);
      return replace(callRuntimeFunction(state, RuntimeFunction::MapDetach,
                                         {loadPointer(state, address), detach, key, value}));
    }
    case TypeKind::Nullable:
    case TypeKind::Struct:
    case TypeKind::Array:
    case TypeKind::Outcome: return copyParts(state, type, address, detaching);
    // Only shares: the reference moves along with the value, so its count stays as it is.
    case TypeKind::Channel: return shareChannelAt(state, type, address);
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Registration:
    // Objects stay shared and their reference is handed on, so there is nothing to emit.
    case TypeKind::Pool: return;
    default: failCheck("no copies of counted values of this kind");
  }
}

Id<LirNode> cloneHelperAddress(CodegenState& state, Id<Type> type) {
  // The 0 tells the library that the elements need no work beyond copying their bytes.
  if (!needsRefCounting(state, type)) return constInt64(state, 0);
  return functionAddress(state, getCopyHelper(state, type, cloning));
}

Id<LirNode> detachHelperAddress(CodegenState& state, Id<Type> type) {
  if (!needsRefCounting(state, type)) return constInt64(state, 0);
  return functionAddress(state, getCopyHelper(state, type, detaching));
}

}  // namespace rung
