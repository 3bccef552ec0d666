/*
 * Emits the code that lends values to C in its own layout and takes changes back after the call.
 * convertToForeignLayout and takeForeignValue walk a type in the same way, one for each direction,
 * and must agree on every offset and buffer. A ForeignScope carries the token that keeps the
 * buffers. A ForeignValue joins what C has now (`source`), the program's own value (`place`) and
 * the copy from before the call (`given`), which is empty when there was none. With such a copy,
 * words that C left alone are not written back.
 */
#include "lir/lower/foreign_arguments.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/callbacks.h"
#include "lir/lower/foreign_layout.h"
#include "lir/lower/foreign_signatures.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

// The token keeps the buffer, so the callers do not free it. It has to last until the changes are
// taken back, since the copies for comparison lie in it too.
Id<LirNode> newBuffer(CodegenState& state, Id<LirNode> size, const ForeignScope& scope) {
  Id<LirNode> buffer = callRuntimeFunction(state, RuntimeFunction::ForeignBuffer, {size});
  callRuntimeFunction(state, RuntimeFunction::ForeignKeep, {scope.token, buffer});
  return buffer;
}

// What lies behind a pointer that C gets has its copy right behind it, so that changes show: a
// struct, or the elements of a list, before which stands their number.

constexpr int64_t countSize = 8;

/// A list in a struct stands still only while nobody can change it.
bool lendsOwnElements(CodegenState& state, Id<Type> element) {
  // Lending and taking back both ask this and must get the same answer: a list lent in place has
  // no count in front of its elements and no copies behind them, so takeElements must not look for
  // them.
  return !needsForeignLayout(state, element) && !mayBeCalledBack(state);
}

/// By a function for each struct, which may hold lists of its own type.
void convertElement(CodegenState& state, Id<Type> type, Id<LirNode> source, Id<LirNode> destination,
                    const ForeignScope& scope) {
  // Without a helper, a struct that holds a list of itself would be expanded here without end.
  // Other types are converted in place.
  if (typeKindOf(state.context, type) != TypeKind::Struct || !needsForeignLayout(state, type)) {
    return convertToForeignLayout(state, type, source, destination, scope);
  }
  LowIrModule& module = state.module;
  // The text width is settled while the helper is written, not passed to it, so the two widths
  // need helpers with different names.
  Id<LirFunction> helper =
      getTypeHelper(state, scope.utf16 ? lendWidePrefix : lendPrefix, type,
                    {Pointer, Pointer, Int64, Pointer, Int64}, None, [&] {
                      Id<LirNode> from = lirParam(module, 0, Pointer);
                      Id<LirNode> to = lirParam(module, 1, Pointer);
                      // The helper is a function of its own and cannot use nodes of its caller, so
                      // the scope is rebuilt from its parameters.
                      ForeignScope inner{.token = lirParam(module, 2, Int64),
                                         .holder = lirParam(module, 3, Pointer),
                                         .location = lirParam(module, 4, Int64),
                                         .utf16 = scope.utf16};
                      // Goes past convertElement, which would merely make the helper call itself.
                      convertToForeignLayout(state, type, from, to, inner);
                    });
  lirCallFunction(module, helper, {source, destination, scope.token, scope.holder, scope.location});
}

/// A pointer to a copy of the struct in a nullable, in the layout of C; null without one.
void convertNullableStruct(CodegenState& state, Id<Type> type, Id<LirNode> source,
                           Id<LirNode> destination, const ForeignScope& scope) {
  LowIrModule& module = state.module;
  Id<Type> structType = typeElementOf(state.context, type);
  branchOn(
      module, nullableHasValue(state, type, source),
      [&] {
        int64_t size = foreignSizeOf(state, structType);
        // Room for the struct and its copy: with a size of 24, the struct takes bytes 0 to 23 and
        // the copy 24 to 47. takeNullableStruct finds the copy by the same distance.
        Id<LirNode> block = newBuffer(state, constInt64(state, 2 * size), scope);
        convertElement(state, structType, nullablePayloadAddress(state, type, source), block,
                       scope);
        // Follows the conversion, so that the copy holds the very words, pointers included, that C
        // receives.
        lirCopy(module, lirAddOffset(module, block, size), block, size);
        storeTargetWord(state, block, destination);
      },
      [&] { storeTargetWord(state, constInt64(state, 0), destination); });
}

/// The copies of the elements, behind which C finds a null pointer.
Id<LirNode> copiesOfElements(CodegenState& state, Id<LirNode> elements, Id<LirNode> count,
                             int64_t size) {
  // For 3 elements of 16 bytes this is 48 + 8 = 56 bytes behind the first element. `count` must be
  // the number that was lent, not the present length of the list.
  return lirAddOffset(state.module, elementAddress(state, elements, count, size), 8);
}

/// A C array with the elements of a list; null without elements.
Id<LirNode> elementsArgument(CodegenState& state, Id<Type> element, Id<LirNode> list,
                             const ForeignScope& scope) {
  LowIrModule& module = state.module;
  Id<LirNode> count = loadListCount(state, list);
  Id<LirNode> data = loadListData(state, list);
  Id<LirNode> zero = constInt64(state, 0);
  // C gets the list's own memory, so its writes land there directly. An empty list still gives
  // null, whatever its data pointer is.
  if (lendsOwnElements(state, element)) {
    return lirSelect(module, lirIntCompare(module, LirCompareCode::Equal, count, zero), zero, data,
                     Int64);
  }
  int64_t size = foreignSizeOf(state, element);
  // The slot carries the result out of the branch; the null stored first is what an empty list
  // leaves there.
  Id<LirNode> result = lirNewStackSlot(module, 8, 8);
  lirStore(module, Int64, zero, result);
  branchOn(module, lirIntCompare(module, LirCompareCode::SignedGreater, count, zero), [&] {
    Id<LirNode> bytes = arithmetic(state, LirOpKind::Multiply, count, constInt64(state, size));
    // Two runs of elements, the count before them and a pointer between them. For 3 elements of 16
    // bytes that is 48 + 48 + 16 = 112 bytes: count at 0, elements at 8, null pointer at 56,
    // copies at 64.
    Id<LirNode> all =
        arithmetic(state, LirOpKind::Add, arithmetic(state, LirOpKind::Add, bytes, bytes),
                   constInt64(state, countSize + 8));
    Id<LirNode> buffer = newBuffer(state, all, scope);
    // Kept for takeElements, which cannot rely on the list still having this length after the
    // call.
    lirStore(module, Int64, count, buffer);
    Id<LirNode> elements = lirAddOffset(module, buffer, countSize);
    lirStore(module, Pointer, elements, result);
    auto copy = [&](Id<LirNode> to, Id<LirNode> from) {
      lirIntrinsic(module, LirIntrinsicKind::CopyMemory, None, {to, from, bytes});
    };
    if (needsForeignLayout(state, element)) {
      forEachBelow(state.module, 0, count, [&](Id<LirNode> index) {
        convertElement(state, element,
                       elementAddress(state, data, index, typeSizeOf(state, element)),
                       elementAddress(state, elements, index, size), scope);
      });
    } else {
      copy(elements, data);
    }
    // Made from the converted elements, not from the list, so that both sides of the later
    // comparison have the layout of C.
    copy(copiesOfElements(state, elements, count, size), elements);
  });
  return lirLoad(module, Pointer, result);
}

/// A null pointer of C is the empty text where a text must be.
void takeText(CodegenState& state, Id<Type> type, const ForeignValue& value) {
  LowIrModule& module = state.module;
  // The old text is released last, when the new one is already stored, so the place does not point
  // to a released text in between.
  Id<LirNode> old = lirLoad(module, Pointer, value.place);
  Id<LirNode> text = textFromC(state, type, loadTargetPointer(state, value.source), value.utf16);
  lirStore(module, Pointer, text, value.place);
  callRuntimeFunction(state, RuntimeFunction::Release, {old});
}

void takeScalar(CodegenState& state, Id<Type> type, const ForeignValue& value) {
  if (!needsForeignLayout(state, type)) {
    return copyValue(state, value.place, value.source, type);
  }
  // Here the value has four bytes in C and eight in the program. How the upper half is filled
  // depends on the type.
  LowIrModule& module = state.module;
  Id<LirNode> word = lirLoad(module, Int32, value.source);
  lirStore(module, Int64, widenTargetWord(state, word, type), value.place);
}

/// By a function for each struct, which may hold lists of its own type.
void takeElement(CodegenState& state, Id<Type> type, const ForeignValue& value) {
  // Structs go through a helper for the same reason as in convertElement: their lists may lead
  // back to the same type.
  if (typeKindOf(state.context, type) != TypeKind::Struct || !needsForeignLayout(state, type)) {
    return takeForeignValue(state, type, value);
  }
  LowIrModule& module = state.module;
  Id<LirFunction> helper = getTypeHelper(state, value.utf16 ? takeWidePrefix : takePrefix, type,
                                         {Pointer, Pointer, Pointer}, None, [&] {
                                           takeForeignValue(state, type,
                                                            {.source = lirParam(module, 0, Pointer),
                                                             .place = lirParam(module, 1, Pointer),
                                                             .given = lirParam(module, 2, Pointer),
                                                             .utf16 = value.utf16});
                                         });
  lirCallFunction(module, helper, {value.source, value.place, value.given});
}

/// The list stays, with as many elements as it has. One that C made with its struct has none.
void takeElements(CodegenState& state, Id<Type> type, const ForeignValue& value) {
  LowIrModule& module = state.module;
  Id<Type> element = typeElementOf(state.context, type);
  Id<LirNode> list = lirLoad(module, Pointer, value.place);
  // Decided while the code is written. Without an earlier copy there is no count to read, so the
  // elements of C are not taken; a missing list becomes an empty one, and an existing one is left
  // as it is.
  if (!value.given) {
    return branchOn(module, isNull(state, list), [&] {
      lirStore(module, Pointer,
               callRuntimeFunction(state, RuntimeFunction::ListNewSized,
                                   {getTypeDescriptor(state, element), constInt64(state, 0)}),
               value.place);
    });
  }
  // C wrote straight into the list, so there is nothing to bring back.
  if (lendsOwnElements(state, element)) return;
  int64_t size = foreignSizeOf(state, element);
  // Taken from the copy, not from `source`, so that a pointer which C has put in its place is not
  // followed. It is null when the list was lent empty.
  Id<LirNode> elements = loadTargetPointer(state, value.given);
  branchOn(module, isNotNull(state, elements), [&] {
    Id<LirNode> givenCount = lirLoad(module, Int64, lirAddOffset(module, elements, -countSize));
    Id<LirNode> copies = copiesOfElements(state, elements, givenCount, size);
    // Length and data are read anew, since a callback may have changed the list. The smaller
    // number counts: with 3 elements lent, a list that now has 2 takes 2, and one that has grown
    // to 5 takes 3.
    Id<LirNode> ownCount = loadListCount(state, list);
    Id<LirNode> isShorter = lirIntCompare(module, LirCompareCode::SignedLess, ownCount, givenCount);
    Id<LirNode> data = loadListData(state, list);
    forEachBelow(state.module, 0, lirSelect(module, isShorter, ownCount, givenCount, Int64),
                 [&](Id<LirNode> index) {
                   takeElement(
                       state, element,
                       {.source = elementAddress(state, elements, index, size),
                        .place = elementAddress(state, data, index, typeSizeOf(state, element)),
                        .given = elementAddress(state, copies, index, size),
                        .utf16 = value.utf16});
                 });
  });
}

/// Reads a struct anew when C has put another one there. One with callbacks cannot be made of what
/// C has.
void takeNewStruct(CodegenState& state, Id<Type> type, Id<LirNode> pointer,
                   const ForeignValue& value) {
  LowIrModule& module = state.module;
  Id<Type> structType = typeElementOf(state.context, type);
  Id<Declaration> declaration = state.context.types[structType].declaration;
  Id<LirNode> payload = nullablePayloadAddress(state, type, value.place);
  // Passes no `given`, so the struct is read whole, without comparison.
  auto take = [&] {
    takeForeignValue(state, structType,
                     {.source = pointer, .place = payload, .utf16 = value.utf16});
  };
  branchOn(
      module, isNotNull(state, pointer),
      [&] {
        branchOn(module, nullableHasValue(state, type, value.place), take, [&] {
          // Leaves the branch empty, so the nullable stays without a value.
          if (structHoldsCallback(state.context, declaration, true)) return;
          // Taking a text releases the old one, and taking a list looks for an old one, so the
          // payload must be zero before it is read for the first time.
          storeZero(state, payload, structType);
          take();
          // Marked once the payload is complete.
          markPresent(state, type, value.place);
        });
      },
      [&] {
        // The release comes first, while the value is still there; the zeros then leave a nullable
        // without a value, so it is not released twice.
        releaseValueAt(state, type, value.place);
        storeZero(state, value.place, type);
      });
}

void takeNullableStruct(CodegenState& state, Id<Type> type, const ForeignValue& value) {
  LowIrModule& module = state.module;
  Id<Type> structType = typeElementOf(state.context, type);
  Id<LirNode> pointer = loadTargetPointer(state, value.source);
  if (!value.given) return takeNewStruct(state, type, pointer, value);
  // Compares pointers, not contents. An unchanged pointer leads to the block from
  // convertNullableStruct, where the copy follows the struct; behind another pointer there is no
  // such copy, so that struct is read anew.
  Id<LirNode> given = loadTargetPointer(state, value.given);
  branchOn(
      module, lirIntCompare(module, LirCompareCode::NotEqual, pointer, given),
      [&] { takeNewStruct(state, type, pointer, value); },
      [&] {
        branchOn(module, isNotNull(state, pointer), [&] {
          // The program may have cleared its value during the call. What C wrote into the struct
          // is then dropped.
          branchOn(module, nullableHasValue(state, type, value.place), [&] {
            takeElement(state, structType,
                        {.source = pointer,
                         .place = nullablePayloadAddress(state, type, value.place),
                         .given = lirAddOffset(module, pointer, foreignSizeOf(state, structType)),
                         .utf16 = value.utf16});
          });
        });
      });
}

/// Takes a value that has one word, or a number, when C changed it.
template <typename Take>
void takeChanged(CodegenState& state, Id<Type> type, const ForeignValue& value, Take take) {
  // An unchanged value is left alone, so that what the program itself stored there during the call
  // survives. Bits are compared as an integer of C's size: a NaN equals itself, while 0.0 and -0.0
  // differ. For a text the word is its pointer, so characters written behind the same pointer do
  // not count as a change.
  if (!value.given) return take();
  LowIrModule& module = state.module;
  LirValueType bits = integerOfSize(foreignSizeOf(state, type));
  branchOn(module,
           lirIntCompare(module, LirCompareCode::NotEqual, lirLoad(module, bits, value.source),
                         lirLoad(module, bits, value.given)),
           take);
}

}  // namespace

Id<LirNode> cStringArgument(CodegenState& state, Id<LirNode> string, const ForeignScope& scope) {
  Id<LirNode> buffer = callRuntimeFunction(
      state, scope.utf16 ? RuntimeFunction::CStringWide : RuntimeFunction::CString, {string});
  callRuntimeFunction(state, RuntimeFunction::ForeignKeep, {scope.token, buffer});
  return buffer;
}

// The flag separates a plain String, which cannot be null, from the other string-like types.
Id<LirNode> textFromC(CodegenState& state, Id<Type> type, Id<LirNode> pointer, bool utf16) {
  bool isPlain = typeKindOf(state.context, type) == TypeKind::String;
  return callRuntimeFunction(
      state, utf16 ? RuntimeFunction::StringFromCWide : RuntimeFunction::StringFromC,
      {pointer, boolConst(state, isPlain)});
}

// Takes the address of the value, not the value, because callbackPointer needs it too. An empty
// callback reaches C as a null pointer, which the slot holds from the start.
Id<LirNode> callbackArgument(CodegenState& state, Id<Type> type, Id<LirNode> address,
                             const ForeignScope& scope) {
  LowIrModule& module = state.module;
  Id<LirNode> result = lirNewStackSlot(module, 8, 8);
  lirStore(module, Pointer, nullPointer(state), result);
  branchOn(module, isNotNull(state, lirLoad(module, Pointer, address)), [&] {
    lirStore(module, Pointer, callbackPointer(state, type, address, scope.holder, scope.location),
             result);
  });
  return lirLoad(module, Pointer, result);
}

void convertToForeignLayout(CodegenState& state, Id<Type> type, Id<LirNode> source,
                            Id<LirNode> destination, const ForeignScope& scope) {
  // A type with the same layout on both sides is copied whole, so the cases below meet just the
  // types that differ.
  if (!needsForeignLayout(state, type)) return copyValue(state, destination, source, type);
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  auto storeWord = [&](Id<LirNode> word) { storeTargetWord(state, word, destination); };
  // Stands before the switch, where a nullable text would be treated as a nullable struct.
  if (isStringLikeType(state, type)) {
    return storeWord(cStringArgument(state, lirLoad(module, Pointer, source), scope));
  }
  if (isPointerWordType(state, type)) return storeWord(lirLoad(module, Int64, source));
  switch (row.kind) {
    case TypeKind::Interface: return storeWord(callbackArgument(state, type, source, scope));
    case TypeKind::List:
      return storeWord(elementsArgument(state, row.first, lirLoad(module, Pointer, source), scope));
    case TypeKind::Nullable: return convertNullableStruct(state, type, source, destination, scope);
    // The elements lie in the destination itself, without a pointer. The two sides step by
    // different sizes, one by the program's and one by C's.
    case TypeKind::Array: {
      int64_t size = foreignSizeOf(state, row.first);
      return forEachBelow(state.module, 0, arrayLength(state, type), [&](Id<LirNode> index) {
        convertElement(state, row.first,
                       elementAddress(state, source, index, typeSizeOf(state, row.first)),
                       elementAddress(state, destination, index, size), scope);
      });
    }
    case TypeKind::Struct: {
      CStructLayout layout = cStructLayout(state, type);
      size_t i = 0;
      // Members need no helper of their own: a struct can reach its own type just through a list
      // or a nullable, and those go through convertElement.
      for (Id<Type> member : memberTypesOf(state.context, type)) {
        convertToForeignLayout(state, member, fieldAddress(state, type, source, i),
                               lirAddOffset(module, destination, layout.offsets[i]), scope);
        i++;
      }
      return;
    }
    default: failCheck("C keeps these values in the same way");
  }
}

void takeForeignValue(CodegenState& state, Id<Type> type, const ForeignValue& value) {
  // With a copy at hand, even a type of the same layout is taken part by part, so that unchanged
  // parts are not overwritten.
  if (!value.given && !needsForeignLayout(state, type)) {
    return copyValue(state, value.place, value.source, type);
  }
  if (isStringLikeType(state, type)) {
    return takeChanged(state, type, value, [&] { takeText(state, type, value); });
  }
  // Lists are left out although they are one word: C may have changed the elements while the
  // pointer stayed the same.
  if (lirTypeOf(state, type) != None && typeKindOf(state.context, type) != TypeKind::List) {
    return takeChanged(state, type, value, [&] { takeScalar(state, type, value); });
  }
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  // An empty address stays empty, so a missing `given` is passed down as missing and the parts are
  // taken without comparison.
  auto part = [&](Id<LirNode> address, int64_t offset) {
    return address ? lirAddOffset(module, address, offset) : address;
  };
  switch (row.kind) {
    // Callbacks are lent but not taken back; the program keeps its own.
    case TypeKind::Interface: return;
    case TypeKind::List: return takeElements(state, type, value);
    case TypeKind::Nullable: return takeNullableStruct(state, type, value);
    case TypeKind::Array: {
      int64_t size = foreignSizeOf(state, row.first);
      // `source` and `given` both have the layout of C and share its element size, while `place`
      // steps by the program's size. An empty `given` stays empty, as in `part`.
      auto element = [&](Id<LirNode> first, Id<LirNode> index) {
        return first ? elementAddress(state, first, index, size) : first;
      };
      return forEachBelow(state.module, 0, arrayLength(state, type), [&](Id<LirNode> index) {
        takeElement(
            state, row.first,
            {.source = element(value.source, index),
             .place = elementAddress(state, value.place, index, typeSizeOf(state, row.first)),
             .given = element(value.given, index),
             .utf16 = value.utf16});
      });
    }
    case TypeKind::Struct: {
      CStructLayout layout = cStructLayout(state, type);
      size_t i = 0;
      // One C offset serves both `source` and `given`; the field in the program is found by its
      // index, so `i` must keep pace with the members.
      for (Id<Type> member : memberTypesOf(state.context, type)) {
        takeForeignValue(state, member,
                         {.source = part(value.source, layout.offsets[i]),
                          .place = fieldAddress(state, type, value.place, i),
                          .given = part(value.given, layout.offsets[i]),
                          .utf16 = value.utf16});
        i++;
      }
      return;
    }
    default: failCheck("C has no such values");
  }
}

}  // namespace rung
