/*
 * Emits low IR for whole values of managed types: retaining and releasing them, detaching them in
 * place, and reading them back from a stream. Aggregates are taken apart with visitParts, and the
 * parts go back through the function for single values, which can call a generated helper for a
 * nested aggregate. Retain, release and detach helpers are looked up by name in
 * state.helperFunctions before a new one is begun. The functions here run while code is generated;
 * the loads, branches and runtime calls happen later, in the emitted code.
 */
#include "lir/lower/aggregate_helpers.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_copies.h"
#include "lir/lower/value_helpers.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// Calls `visit` with the type and address of each part of an aggregate that exists at run time:
/// the members of a struct, the payload of a nullable, the payload or text of an outcome. Arrays
/// are left to the caller.
template <typename Visit>
void visitParts(CodegenState& state, Id<Type> type, Id<LirNode> address, Visit visit) {
  LowIrModule& module = state.module;
  CompilationContext& context = state.context;
  const Type& row = context.types[type];
  if (row.kind == TypeKind::Struct) {
    int64_t i = 0;
    for (Id<Member> member : context.declarations[row.declaration].members) {
      visit(context.members[member].type,
            lirAddOffset(module, address, fieldOffset(state, type, i++)));
    }
  } else if (row.kind == TypeKind::Nullable) {
    // The first byte tells whether there is a payload, which follows at its own alignment: with an
    // alignment of 8 the flag is at 0 and the payload at 8.
    branchOn(module, lirLoad(module, Int8, address), [&] {
      visit(row.first, lirAddOffset(module, address, nullableElementAlignment(state, type)));
    });
  } else if (row.kind == TypeKind::Outcome) {
    // A nonzero first byte selects the value and zero the error text. Only one of them exists, so
    // touching the other could treat unset bytes as a pointer.
    branchOn(
        module, lirLoad(module, Int8, address),
        [&] {
          visit(resultValueType(state, type),
                lirAddOffset(module, address, resultValueAlignment(state, type)));
        },
        [&] { visit(stringType, lirAddOffset(module, address, resultErrorOffset(state, type))); });
  }
}

Id<LirNode> arrayLength(CodegenState& state, Id<Type> type) {
  return lirIntConst(state.module, Int64, state.context.types[type].count);
}

/// A record that stands for an object of another thread: the object and its home.
void readTaggedRecord(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> object,
                      Id<LirNode> address) {
  LowIrModule& module = state.module;
  // Read before the branch, so that a null object consumes its second word too and the next value
  // starts at the right place. The caller has read the first word.
  Id<LirNode> home = callRuntimeFunction(state, RuntimeFunction::StreamReadWord, {stream});
  Id<LirNode> isPresent =
      lirIntCompare(module, LirCompareCode::NotEqual, object, lirIntConst(module, Int64, 0));
  branchOn(
      module, isPresent,
      [&] {
        Id<LirNode> record = allocateRecordObject(state, type);
        lirStore(module, Int64, object, lirAddOffset(module, record, fieldOffset(state, type, 0)));
        lirStore(module, Int64, home, lirAddOffset(module, record, fieldOffset(state, type, 1)));
        lirStore(module, Pointer, record, address);
      },
      [&] { lirStore(module, Pointer, lirIntConst(module, Pointer, 0), address); });
}

/// A shared cell: the very object when this thread has it, else a new one with the value that the
/// thread has already, or with the value from the stream.
void readSharedCell(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> address) {
  LowIrModule& module = state.module;
  auto readWord = [&] {
    return callRuntimeFunction(state, RuntimeFunction::StreamReadWord, {stream});
  };
  auto isNotZero = [&](Id<LirNode> value) {
    return lirIntCompare(module, LirCompareCode::NotEqual, value, lirIntConst(module, Int64, 0));
  };
  Id<LirNode> origin = readWord();
  Id<LirNode> number = readWord();
  Id<LirNode> stamp = readWord();
  Id<LirNode> length = readWord();
  Id<Type> valueType = firstMemberType(state.context, type);
  int64_t valueOffset = fieldOffset(state, type, 0);
  int64_t valueSize = typeSizeOf(state, valueType);
  // The slot has at least 8 bytes: a 1-byte value gets 8, a 24-byte value 24. An empty value still
  // gives a size above 0, which the verifier asks of a stack slot.
  Id<LirNode> buffer =
      lirNewStackSlot(module, std::max<int64_t>(8, valueSize), typeAlignmentOf(state, valueType));

  Id<LirNode> known =
      callRuntimeFunction(state, RuntimeFunction::CellFind, {origin, number, stream, length});
  branchOn(
      module, isNotZero(known), [&] { lirStore(module, Int64, known, address); },
      [&] {
        Id<LirNode> holder = callRuntimeFunction(state, RuntimeFunction::CellFindValue,
                                                 {origin, number, stamp, stream, length});
        branchOn(
            module, isNotZero(holder),
            [&] {
              // The copy makes the buffer a second owner of what the holder's value refers to, so
              // it is retained. Without that, the new cell and the holder would share one count.
              lirCopy(module, buffer, lirAddOffset(module, holder, valueOffset), valueSize);
              retainValueAt(state, valueType, buffer);
            },
            [&] {
              // The value from the stream brings one reference. The copy in the new holder needs
              // its own, hence the retain, and the one in the buffer passes to the cell below: two
              // copies, two references.
              readValueFromStream(state, valueType, stream, buffer);
              Id<LirNode> newHolder = allocateRecordObject(state, type);
              Id<LirNode> value = lirAddOffset(module, newHolder, valueOffset);
              lirCopy(module, value, buffer, valueSize);
              retainValueAt(state, valueType, value);
              callRuntimeFunction(state, RuntimeFunction::CellRegister,
                                  {origin, number, stamp, newHolder});
            });
        Id<LirNode> cell = allocateRecordObject(state, type);
        // No retain here: in both arms the buffer owns a reference, which moves into the cell, and
        // the buffer is not used again.
        lirCopy(module, lirAddOffset(module, cell, valueOffset), buffer, valueSize);
        Id<LirNode> marks[] = {origin, number, stamp};
        for (int64_t i = 0; i < 3; i++) {
          lirStore(module, Int64, marks[i],
                   lirAddOffset(module, cell, fieldOffset(state, type, i + 1)));
        }
        lirStore(module, Pointer, cell, address);
      });
}

void readReference(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> address) {
  LowIrModule& module = state.module;
  // A reference starts with one word. For a tagged record it is the object; otherwise it only
  // tells null from not null. It is read before the type is judged, so a type that always becomes
  // null consumes it as well.
  Id<LirNode> first = callRuntimeFunction(state, RuntimeFunction::StreamReadWord, {stream});
  if (isFlaggedDeclTypeA(state.context, type)) {
    readTaggedRecord(state, type, stream, first, address);
    return;
  }
  auto storeNull = [&] { lirStore(module, Pointer, lirIntConst(module, Pointer, 0), address); };
  bool isCell = isFlaggedDeclTypeB(state.context, type);
  if (!isCell && !derivesFromFixedLibraryType(state.context, type)) {
    storeNull();
    return;
  }
  Id<LirNode> isPresent =
      lirIntCompare(module, LirCompareCode::NotEqual, first, lirIntConst(module, Int64, 0));
  branchOn(
      module, isPresent,
      [&] {
        if (isCell) {
          readSharedCell(state, type, stream, address);
          return;
        }
        Id<LirNode> object = allocateRecordObject(state, type);
        applyToFields(state, type, object, stream, true);
        lirStore(module, Pointer, object, address);
      },
      storeNull);
}

// Walks the parts of a type and stops at the first that cannot be transferred. Because a false
// goes straight up to the caller, a type met again can be answered with true: had it failed
// before, the walk would be over. A struct that holds a list of itself ends this way.
bool isTransferable(const CodegenState& state, Id<Type> type, Set<Id<Type>>& visited) {
  const CompilationContext& context = state.context;
  if (!type) return false;
  const Type& row = context.types[type];
  if (!needsRefCounting(state, type)) return row.kind != TypeKind::Address;
  // A type that reaches itself is judged by its other parts.
  if (!visited.add(type)) return true;
  switch (row.kind) {
    case TypeKind::String: return true;
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable: return isTransferable(state, row.first, visited);
    case TypeKind::Map:
      return isTransferable(state, row.first, visited) &&
             isTransferable(state, row.second, visited);
    case TypeKind::Struct:
      for (Id<Member> member : context.declarations[row.declaration].members) {
        if (!isTransferable(state, context.members[member].type, visited)) return false;
      }
      return true;
    case TypeKind::Reference:
      return isFlaggedDeclTypeA(context, type) || isFlaggedDeclTypeB(context, type);
    default: return false;
  }
}

}  // namespace

// Returns the helper for a type and direction, generating it on first use. It is meant for arrays,
// structs, nullables and outcomes: visitParts finds no parts in other kinds, so their helper would
// have an empty body.
Id<LirFunction> retainReleaseHelper(CodegenState& state, Id<Type> type, RefCountChange change) {
  bool isRetain = change == RefCountChange::Retain;
  Text name(
      joinTexts(isRetain ? retainPrefix : releasePrefix, typeSymbolText(state.context, type)));
  if (const Id<LirFunction>* known = state.helperFunctions.find(name)) return *known;
  Id<LirFunction> helper = beginHelperFunction(state, name, {Pointer}, None);
  Id<LirNode> address = lirParam(state.module, 0, Pointer);
  if (typeKindOf(state.context, type) == TypeKind::Array) {
    callRuntimeFunction(state,
                        isRetain ? RuntimeFunction::ArrayRetain : RuntimeFunction::ArrayRelease,
                        {getTypeDescriptor(state, typeElementOf(state.context, type)), address,
                         arrayLength(state, type)});
  } else {
    visitParts(state, type, address, [&](Id<Type> part, Id<LirNode> place) {
      if (isRetain) {
        retainValueAt(state, part, place);
      } else {
        releaseValueAt(state, part, place);
      }
    });
  }
  endHelperFunction(state);
  return helper;
}

// Emits code that detaches the value at `address`. False means that the type has nothing managed
// and no code was emitted.
bool deepCopyInPlace(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  if (!needsRefCounting(state, type)) return false;
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  // Puts the current pointer in front of the helpers, makes the call, and stores the result over
  // the old pointer. For a list the call becomes ListDetach(list, detach, clone).
  auto replace = [&](RuntimeFunction function, std::vector<Id<LirNode>> helpers) {
    helpers.insert(helpers.begin(), lirLoad(module, Pointer, address));
    lirStore(module, Pointer, callRuntimeFunction(state, function, helpers), address);
  };
  switch (row.kind) {
    case TypeKind::String: replace(RuntimeFunction::StringDetach, {}); break;
    case TypeKind::List: {
      Id<LirNode> detach = deepCopyHelperAddress(state, row.first);
      replace(RuntimeFunction::ListDetach, {detach, cloneHelperAddress(state, row.first)});
      break;
    }
    case TypeKind::Map: {
      Id<LirNode> detach = deepCopyHelperAddress(state, row.second);
      Id<LirNode> key = cloneHelperAddress(state, row.first);
      replace(RuntimeFunction::MapDetach, {detach, key, cloneHelperAddress(state, row.second)});
      break;
    }
    case TypeKind::Nullable:
      // Such a nullable has its payload at the address itself, with no flag byte, so it is treated
      // as the payload type. visitParts would take the first byte of the pointer for a flag.
      if (isNullableOfManaged(state, type)) {
        deepCopyInPlace(state, row.first, address);
      } else {
        visitParts(state, type, address,
                   [&](Id<Type> part, Id<LirNode> place) { deepCopyInPlace(state, part, place); });
      }
      break;
    case TypeKind::Array:
    case TypeKind::Outcome:
    case TypeKind::Struct: lirCallFunction(module, deepCopyHelper(state, type), {address}); break;
    case TypeKind::Channel: shareChannelAt(state, type, address); break;
    default: break;
  }
  return true;
}

Id<LirFunction> deepCopyHelper(CodegenState& state, Id<Type> type) {
  Text name(joinTexts(detachPrefix, typeSymbolText(state.context, type)));
  if (const Id<LirFunction>* known = state.helperFunctions.find(name)) return *known;
  // The body may ask for the helper of another type, so a second helper can begin before this one
  // ends. Begin and end calls have to pair up like brackets.
  Id<LirFunction> helper = beginHelperFunction(state, name, {Pointer}, None);
  Id<LirNode> address = lirParam(state.module, 0, Pointer);
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Array) {
    callRuntimeFunction(state, RuntimeFunction::ArrayDetach,
                        {deepCopyHelperAddress(state, row.first), address, arrayLength(state, type),
                         lirIntConst(state.module, Int64, typeSizeOf(state, row.first))});
  } else if (row.kind == TypeKind::Struct || row.kind == TypeKind::Outcome) {
    // The parts are visited directly, because deepCopyInPlace would answer a struct or outcome
    // with a call of this very helper, which would then call itself without end. The same holds
    // for the array above.
    visitParts(state, type, address,
               [&](Id<Type> part, Id<LirNode> place) { deepCopyInPlace(state, part, place); });
  } else {
    deepCopyInPlace(state, type, address);
  }
  endHelperFunction(state);
  return helper;
}

Id<LirNode> deepCopyHelperAddress(CodegenState& state, Id<Type> type) {
  // A type without managed parts gets 0 instead of an address, and no empty helper is generated.
  if (!needsRefCounting(state, type)) return lirIntConst(state.module, Int64, 0);
  return functionAddress(state, deepCopyHelper(state, type));
}

void shareChannelAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  Id<Type> element = typeElementOf(state.context, type);
  // Elements without managed parts need no call. Unlike with a list or map, the pointer at the
  // address is not replaced.
  if (!needsRefCounting(state, element)) return;
  callRuntimeFunction(
      state, RuntimeFunction::ChannelShare,
      {lirLoad(state.module, Pointer, address), deepCopyHelperAddress(state, element)});
}

void readValueFromStream(CodegenState& state, Id<Type> type, Id<LirNode> stream,
                         Id<LirNode> address) {
  LowIrModule& module = state.module;
  // Unmanaged values are read as plain bytes in one call: a struct of two Int64 members takes 16.
  if (!needsRefCounting(state, type)) {
    callRuntimeFunction(state, RuntimeFunction::StreamRead,
                        {stream, address, lirIntConst(module, Int64, typeSizeOf(state, type))});
    return;
  }
  const Type& row = state.context.types[type];
  auto store = [&](Id<LirNode> object) { lirStore(module, Pointer, object, address); };
  switch (row.kind) {
    case TypeKind::String:
      store(callRuntimeFunction(state, RuntimeFunction::StreamReadString, {stream}));
      return;
    case TypeKind::List:
      store(callRuntimeFunction(state, RuntimeFunction::StreamReadList,
                                {stream, getTypeDescriptor(state, row.first)}));
      return;
    case TypeKind::Map: {
      Id<LirNode> key = getTypeDescriptor(state, row.first);
      store(callRuntimeFunction(state, RuntimeFunction::StreamReadMap,
                                {stream, key, getTypeDescriptor(state, row.second)}));
      return;
    }
    case TypeKind::Channel:
      store(callRuntimeFunction(state, RuntimeFunction::StreamReadChannel,
                                {stream, getTypeDescriptor(state, row.first)}));
      return;
    default:
      lirCallFunction(module, getSerializeHelper(state, type, StreamDirection::Read),
                      {stream, address});
  }
}

// Has a case for the kinds that readValueFromStream hands to a read helper. For those, the default
// would only emit another call of a helper for the same type, so a new kind there needs a case
// here.
void readHelperBody(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> address) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  auto readPart = [&](Id<Type> part, Id<LirNode> place) {
    readValueFromStream(state, part, stream, place);
  };
  switch (row.kind) {
    case TypeKind::Struct: visitParts(state, type, address, readPart); return;
    case TypeKind::Array: {
      Id<LirNode> helper =
          needsRefCounting(state, row.first)
              ? functionAddress(state, getSerializeHelper(state, row.first, StreamDirection::Read))
              : lirIntConst(module, Int64, 0);
      callRuntimeFunction(state, RuntimeFunction::StreamReadArray,
                          {stream, address, arrayLength(state, type),
                           lirIntConst(module, Int64, typeSizeOf(state, row.first)), helper});
      return;
    }
    case TypeKind::Nullable:
      if (isNullableOfManaged(state, type)) {
        readPart(row.first, address);
        return;
      }
      [[fallthrough]];
    case TypeKind::Outcome:
      // The flag byte has to be in memory first, because visitParts loads it from there to choose
      // the branch. Zero ends a nullable, while an outcome goes on with its error text.
      callRuntimeFunction(state, RuntimeFunction::StreamRead,
                          {stream, address, lirIntConst(module, Int64, 1)});
      visitParts(state, type, address, readPart);
      return;
    case TypeKind::Reference: readReference(state, type, stream, address); return;
    default: readPart(type, address);
  }
}

bool isTransferableType(const CodegenState& state, Id<Type> type) {
  // A query starts with an empty set, as the answer true for a visited type holds only within one
  // walk.
  Set<Id<Type>> visited;
  return isTransferable(state, type, visited);
}

}  // namespace rung
