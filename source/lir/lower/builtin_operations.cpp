/*
 * Appends the low-level IR for nodes that stand for built-in operations on texts, lists, maps,
 * arrays, outcomes, nullables, libraries and tasks. lowerBuiltinOperation passes the node to
 * lowerOperation, whose switch builds a library call or turns to a helper. Simple work, such as
 * reading a count or scanning scalars, becomes code in place, and the rest is left to the runtime
 * library. An id that comes back is stored in the destination; an empty one means there is nothing
 * left to store. Helpers that branch leave module.currentBlock where the code goes on, so the
 * order of calls here is the order of the code.
 */
#include "lir/lower/builtin_operations.h"

#include "ir/foreign_libraries.h"
#include "lir/lower/branching.h"
#include "lir/lower/library_loading.h"
#include "lir/lower/map_operations.h"
#include "lir/lower/math_operations.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/parallel_loops.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/scalar_scans.h"
#include "lir/lower/task_operations.h"
#include "lir/lower/text_operations.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_copies.h"
#include "lir/lower/value_types.h"
#include "lir/lower/weak_references.h"
#include "lir/runtime_layout.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// A word of the header of the object in operand 0.
Id<LirNode> loadHeaderWord(CodegenState& state, const IrNode& node, int64_t offset) {
  return lirRawLoad(state.module, Int64,
                    lirAddOffset(state.module, operandValue(state, node, 0), offset));
}

// --- Lists, maps and arrays ---

/// Copies a record to the end of the list. The library only makes room, so that the record itself
/// can live in values.
void pushRecord(CodegenState& state, Id<LirNode> list, Id<LirNode> element, Id<Type> type) {
  LowIrModule& module = state.module;
  Id<LirNode> count = loadListCount(state, list);
  Id<LirNode> capacity =
      lirRawLoad(module, Int64, lirAddOffset(module, list, ListObject::capacity));
  // A full list, with count 4 and capacity 4 for example, grows first. The address of the elements
  // is loaded behind this branch and not before it, as growing may put them elsewhere.
  branchOn(module, lirIntCompare(module, LirCompareCode::SignedGreaterOrEqual, count, capacity),
           [&] { callRuntimeFunction(state, RuntimeFunction::ListGrow, {list}); });
  copyValue(state, elementAddress(state, loadListData(state, list), count, typeSizeOf(state, type)),
            element, type);
  // The new count is written after the record is in its place. Unlike storePresent, nothing here
  // retains the element.
  lirHeaderStore(module, Int64, arithmetic(state, LirOpKind::Add, count, constInt64(state, 1)),
                 lirAddOffset(module, list, ListObject::count));
}

// The size of the element chooses the way. Elements of 1, 4 and 8 bytes are passed by value to
// functions made for them. The others, those of 2 bytes among them, are copied by code built here
// when optimising, or else handed to the library by address.
void lowerListPush(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> list = operandValue(state, node, 0);
  Id<LirNode> element = operandSlot(state, node, 1);
  auto push = [&](RuntimeFunction function, Id<LirNode> value) {
    callRuntimeFunction(state, function, {list, value});
  };
  const TargetRecord& target = state.context.target;
  if (target.optimize || target.useVirtualMachine) {  // the optimiser puts calls of it before loops
    findRuntimeFunction(state, RuntimeFunction::ListReserve);
  }
  Id<Type> type = operandType(state, node, 1);
  // The functions for 4 and 8 bytes are given whole numbers. A float is loaded as what it is and
  // then recast bit by bit, not converted: 1.0 as a Float32 is passed as 0x3F800000.
  auto bits = [&](LirValueType whole, LirValueType fraction) {
    if (lirTypeOf(state, type) != fraction) return lirLoad(module, whole, element);
    return lirNewNode(module, LirOpKind::BitCast, whole, lirLoad(module, fraction, element));
  };
  switch (typeSizeOf(state, type)) {
    case 1: return push(RuntimeFunction::ListPush1, lirLoad(module, Int8, element));
    case 4: return push(RuntimeFunction::ListPush4, bits(Int32, Float32));
    case 8: return push(RuntimeFunction::ListPush8, bits(Int64, Float64));
    default: break;
  }
  if (target.optimize) return pushRecord(state, list, element, type);
  push(RuntimeFunction::ListPush, element);
}

/// The array behind the address in operand 0.
const Type& arrayOf(const CodegenState& state, const IrNode& node) {
  const Type& type = state.context.types[operandType(state, node, 0)];
  // One level of address is looked through; an operand whose type is the array itself is taken as
  // it is.
  return type.kind == TypeKind::Address ? state.context.types[type.first] : type;
}

/// Descriptor of the elements, address of the first, number of elements; then the given arguments.
Id<LirNode> callArrayFunction(CodegenState& state, const IrNode& node, RuntimeFunction function,
                              LirValues more) {
  const Type& array = arrayOf(state, node);
  Id<LirNode> descriptor = getTypeDescriptor(state, array.first);
  // The length comes from the type as a constant, where a list's count is loaded from its header.
  std::vector<Id<LirNode>> arguments{descriptor, operandValue(state, node, 0),
                                     constInt64(state, array.count)};
  arguments.insert(arguments.end(), more.begin(), more.end());
  return callRuntimeFunction(state, function, arguments);
}

/// Makes the value at the address, retained, the destination of the node, which is a nullable.
void storePresent(CodegenState& state, const IrNode& node, Id<LirNode> value, Id<Type> valueType) {
  Id<Type> type = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  // Zeroing has to come first, as it would wipe out the payload later. The retain comes last
  // because it takes the nullable as a whole, which must have its payload and its mark by then.
  storeZero(state, slot, type);
  copyValue(state, nullablePayloadAddress(state, type, slot), value, valueType);
  markPresent(state, type, slot);
  retainValueAt(state, type, slot);
}

/// Makes the element with the index in operand 1 the destination of the node, or null when `count`
/// elements do not reach that far.
void storeElement(CodegenState& state, const IrNode& node, Id<LirNode> first, Id<LirNode> count,
                  Id<Type> type) {
  Id<LirNode> index = operandAsInt(state, node, 1);
  // Compared as unsigned, a negative index is a huge number and fails the same test: -1 reads as
  // 2^64 - 1. One comparison covers both ends this way.
  branchOn(
      state.module, lirIntCompare(state.module, LirCompareCode::UnsignedLess, index, count),
      [&] {
        storePresent(state, node, elementAddress(state, first, index, typeSizeOf(state, type)),
                     type);
      },
      [&] { storeZero(state, destinationSlot(state, node), destinationType(state, node)); });
}

void lowerArrayGet(CodegenState& state, const IrNode& node) {
  const Type& array = arrayOf(state, node);
  storeElement(state, node, operandValue(state, node, 0), constInt64(state, array.count),
               array.first);
}

void lowerListGet(CodegenState& state, const IrNode& node) {
  Id<LirNode> list = operandValue(state, node, 0);
  Id<Type> element = typeElementOf(state.context, operandType(state, node, 0));
  // Elements that count no references are read by code built here. Counted ones go to the library,
  // and so does a get without a destination, since storeElement needs a slot to write to. There,
  // integer 1 chooses ListGetBorrowed over ListGet.
  if (node.destination && !needsRefCounting(state, element)) {
    return storeElement(state, node, loadListData(state, list), loadListCount(state, list),
                        element);
  }
  callRuntimeIntoNullable(
      state, node, node.integer == 1 ? RuntimeFunction::ListGetBorrowed : RuntimeFunction::ListGet,
      {list, operandAsInt(state, node, 1)});
}

// Takes the last element out by lowering the count and copying the element to the destination. Its
// reference moves along with it, so nothing is retained or released here. With 3 elements the
// count becomes 2 and the element with index 2 is copied; its bytes stay in the list's storage but
// are no longer counted.
void lowerListPop(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> list = operandValue(state, node, 0);
  Id<LirNode> slot = destinationSlot(state, node);
  Id<LirNode> count = loadListCount(state, list);
  Id<LirBlock> taking = lirNewBlock(module);
  Id<LirBlock> failing = lirNewBlock(module);
  lirCondBranch(module, isNotZero(state, count), taking, failing);
  module.currentBlock = failing;
  // The library is called for an empty list alone, to report the failure, which is why it gets the
  // location and no list. It does not come back, so the block ends as unreachable.
  callRuntimeFunction(state, RuntimeFunction::ListPop, {locationValue(state, node.location)},
                      node.location);
  lirUnreachable(module);
  module.currentBlock = taking;
  Id<LirNode> last = arithmetic(state, LirOpKind::Subtract, count, constInt64(state, 1));
  lirHeaderStore(module, Int64, last, lirAddOffset(module, list, ListObject::count));
  Id<Type> type = destinationType(state, node);
  copyValue(state, slot,
            elementAddress(state, loadListData(state, list), last, typeSizeOf(state, type)), type);
}

// Integer 1 chooses between two library functions that take the same arguments. Both get the
// address of the destination for the removed element. settleTruth has to follow the call, as it
// works on what is in the slot by then.
void lowerListRemoveAt(CodegenState& state, const IrNode& node) {
  Id<LirNode> slot = destinationSlot(state, node);
  callRuntimeFunction(
      state, node.integer == 1 ? RuntimeFunction::ListTakeAt : RuntimeFunction::ListRemoveAt,
      {operandValue(state, node, 0), operandAsInt(state, node, 1), slot,
       locationValue(state, node.location)},
      node.location);
  settleTruth(state, slot, destinationType(state, node));
}

void lowerListSort(CodegenState& state, const IrNode& node) {
  auto function = RuntimeFunction::ListSort;
  // F64 and String elements have a sort of their own; every other kind uses the general function.
  switch (typeKindOf(state.context, typeElementOf(state.context, operandType(state, node, 0)))) {
    case TypeKind::F64: function = RuntimeFunction::ListSortFloats; break;
    case TypeKind::String: function = RuntimeFunction::ListSortTexts; break;
    default: break;
  }
  callRuntimeFunction(state, function, {operandValue(state, node, 0)}, node.location);
}

Id<LirNode> lowerListContains(CodegenState& state, const IrNode& node) {
  Id<LirNode> list = operandValue(state, node, 0);
  Id<Type> element = typeElementOf(state.context, operandType(state, node, 0));
  // The library is given the address of the sought value, whatever its type. The scan built here
  // is given the value itself and needs an element type that isScalarKeyType accepts.
  if (!isScalarKeyType(state, element)) {
    return callRuntimeFunction(state, RuntimeFunction::ListContains,
                               {list, operandSlot(state, node, 1)}, node.location);
  }
  return scalarsContain(state, element, loadListData(state, list), loadListCount(state, list),
                        operandValue(state, node, 1));
}

/// The value, or none when the library has stored it. An empty list is for the library to report.
Id<LirNode> lowerListExtreme(CodegenState& state, const IrNode& node, bool maximum) {
  LowIrModule& module = state.module;
  Id<LirNode> list = operandValue(state, node, 0);
  Id<Type> element = typeElementOf(state.context, operandType(state, node, 0));
  // Used in two ways: for elements that isScalarKeyType rejects, the library finds the result and
  // stores it; for scalars it is called with an empty list only, and does not come back then.
  auto callLibrary = [&] {
    callRuntimeFunction(state, RuntimeFunction::ListExtreme,
                        {list, boolConst(state, maximum), destinationSlot(state, node),
                         locationValue(state, node.location)},
                        node.location);
  };
  if (!isScalarKeyType(state, element)) {
    callLibrary();
    return {};
  }
  Id<LirNode> count = loadListCount(state, list);
  Id<LirBlock> searching = lirNewBlock(module);
  Id<LirBlock> failing = lirNewBlock(module);
  lirCondBranch(module, isNotZero(state, count), searching, failing);
  module.currentBlock = failing;
  callLibrary();
  lirUnreachable(module);
  module.currentBlock = searching;
  // The count is at least 1 here, so there is an element to start from.
  return extremeScalar(state, element, loadListData(state, list), count, maximum);
}

/// Fills a long array with a value that counts no references, several elements in each round.
void fillLongArray(CodegenState& state, Id<Type> element, int64_t count, Id<LirNode> first,
                   Id<LirNode> value) {
  // A round covers up to 64 bytes. 100 numbers of 4 bytes make 6 rounds of 16 elements, and the
  // last 4 are stored behind the loop, from byte 384 on. An element of more than 64 bytes gets a
  // round to itself.
  constexpr int64_t bytesInRound = 64;
  LowIrModule& module = state.module;
  int64_t size = typeSizeOf(state, element);
  // Single bytes need no loop: one memory fill covers the whole count, whatever its length.
  if (size == 1) {
    Id<LirNode> byte = lirLoad(module, LirValueType::Int8, value);
    lirIntrinsic(module, LirIntrinsicKind::FillMemory, LirValueType::None,
                 {first, lirNewNode(module, LirOpKind::ZeroExtend, LirValueType::Int64, byte),
                  constInt64(state, count)});
    return;
  }
  // Short numbers go there eight bytes at once.
  Id<LirNode> repeated;
  // The product puts a copy of the number in each part of the 64 bits: 0x1234 becomes
  // 0x1234'1234'1234'1234. The extension has to be with zeros, or the sign bits of a negative
  // number would disturb the copies above it. A Float32 is loaded by its bits, like a whole
  // number. An element whose low-level type is None leaves `repeated` empty and is copied singly.
  if (size < 8 && lirTypeOf(state, element) != LirValueType::None) {
    LirValueType number = size == 2 ? LirValueType::Int16 : LirValueType::Int32;
    repeated =
        arithmetic(state, LirOpKind::Multiply,
                   lirNewNode(module, LirOpKind::ZeroExtend, LirValueType::Int64,
                              lirLoad(module, number, value)),
                   constInt64(state, size == 2 ? 0x0001'0001'0001'0001 : 0x0000'0001'0000'0001));
  }
  auto fill = [&](Id<LirNode> start, int64_t elements) {
    for (int64_t at = 0; at < elements * size;) {
      Id<LirNode> place = lirAddOffset(module, start, at);
      // A wide store must end within the elements asked for; what is left is stored singly. 5
      // numbers of 2 bytes take one store of 8 bytes and one of 2.
      bool isWide = repeated && at + 8 <= elements * size;
      if (isWide) {
        lirStore(module, LirValueType::Int64, repeated, place);
      } else {
        copyValue(state, place, value, element);
      }
      at += isWide ? 8 : size;
    }
  };
  int64_t inRound = std::max<int64_t>(bytesInRound / size, 1);
  int64_t rounds = count / inRound;
  forEachBelow(module, 0, constInt64(state, rounds), [&](Id<LirNode> round) {
    fill(elementAddress(state, first, round, inRound * size), inRound);
  });
  // The count is known while lowering, so the elements left over, fewer than `inRound`, are stored
  // without a loop.
  fill(lirAddOffset(module, first, rounds * inRound * size), count % inRound);
}

/// Stores a few values that count no references one by one, which the optimiser can follow.
void lowerArrayFill(CodegenState& state, const IrNode& node) {
  constexpr int64_t maximumStores = 16;
  constexpr int64_t maximumBytes = 128;
  constexpr int64_t longestLoop = 4096;  // in bytes; the library copies large pieces at once
  Type array = arrayOf(state, node);
  Id<Type> element = array.first;
  int64_t count = array.count;
  // Nested arrays are filled as one flat run: an array of 3 arrays of 4 numbers, given a number,
  // counts 12 elements. Given one of the inner arrays as the value, the loop does not run and the
  // count stays 3.
  while (element != operandType(state, node, 1) &&
         typeKindOf(state.context, element) == TypeKind::Array) {
    count *= state.context.types[element].count;
    element = state.context.types[element].first;
  }
  Id<LirNode> first = operandValue(state, node, 0);
  Id<LirNode> value = operandSlot(state, node, 1);
  int64_t size = typeSizeOf(state, element);
  // Counted elements go to the library, which gets their descriptor. So do fills of more than 4096
  // bytes: up to 512 numbers of 8 bytes are stored by code built here. Single bytes are exempt,
  // since fillLongArray turns them into one memory fill. Dividing the limit avoids a product of
  // count and size that could overflow.
  if (needsRefCounting(state, element) || (size > 1 && count > longestLoop / size)) {
    callRuntimeFunction(
        state, RuntimeFunction::ArrayFill,
        {getTypeDescriptor(state, element), first, constInt64(state, count), value});
    return;
  }
  // 16 numbers of 8 bytes are 128 bytes and still stored one by one; 9 elements of 16 bytes exceed
  // 128 / 16 = 8 and get the loop.
  if (count > maximumStores || count > maximumBytes / size) {
    return fillLongArray(state, element, count, first, value);
  }
  for (int64_t i = 0; i < count; i++) {
    copyValue(state, lirAddOffset(state.module, first, i * size), value, element);
  }
}

Id<LirNode> lowerArrayContains(CodegenState& state, const IrNode& node) {
  const Type& array = arrayOf(state, node);
  if (!isScalarKeyType(state, array.first)) {
    return callArrayFunction(state, node, RuntimeFunction::ArrayContains,
                             {operandSlot(state, node, 1)});
  }
  return scalarsContain(state, array.first, operandValue(state, node, 0),
                        constInt64(state, array.count), operandValue(state, node, 1));
}

/// The value, or none when the library has stored it.
Id<LirNode> lowerArrayExtreme(CodegenState& state, const IrNode& node, bool maximum) {
  const Type& array = arrayOf(state, node);
  if (isScalarKeyType(state, array.first)) {
    return extremeScalar(state, array.first, operandValue(state, node, 0),
                         constInt64(state, array.count), maximum);
  }
  Id<LirNode> slot = destinationSlot(state, node);
  callArrayFunction(state, node, RuntimeFunction::ArrayExtreme, {boolConst(state, maximum), slot});
  // The array keeps its own reference to the element, so the copy in the destination needs one
  // more.
  retainValueAt(state, destinationType(state, node), slot);
  return {};
}

// --- Outcomes and nullables ---

void lowerOutcomeSuccess(CodegenState& state, const IrNode& node) {
  Id<Type> type = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  storeZero(state, slot, type);
  lirStore(state.module, Int8, boolConst(state, true), slot);
  if (node.operands.empty()) return;
  copyValue(state, lirAddOffset(state.module, slot, resultValueAlignment(state, type)),
            operandSlot(state, node, 0), resultValueType(state, type));
}

// Zeroing also sets the flag to false, which is what marks the failure, so no flag is stored. The
// pointer to the error is stored as it comes, with no retain here.
void lowerOutcomeFailure(CodegenState& state, const IrNode& node) {
  Id<Type> type = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  storeZero(state, slot, type);
  lirStore(state.module, Pointer, operandValue(state, node, 0),
           lirAddOffset(state.module, slot, resultErrorOffset(state, type)));
}

// Success gives a present nullable with its own reference to the value, as the outcome keeps the
// one it has. Failure gives zeros, which mean null.
void lowerOutcomeValue(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> outcome = operandType(state, node, 0);
  Id<LirNode> outcomeSlot = operandSlot(state, node, 0);
  branchOn(
      module, loadFlag(state, outcomeSlot),
      [&] {
        storePresent(state, node,
                     lirAddOffset(module, outcomeSlot, resultValueAlignment(state, outcome)),
                     resultValueType(state, outcome));
      },
      [&] { storeZero(state, destinationSlot(state, node), destinationType(state, node)); });
}

// The result is a text either way, so its users need no test for null. After a success it is the
// empty text; after a failure it is the error, retained because the outcome and the destination
// then both refer to it.
void lowerOutcomeError(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> outcomeSlot = operandSlot(state, node, 0);
  Id<LirNode> slot = destinationSlot(state, node);
  int64_t errorOffset = resultErrorOffset(state, operandType(state, node, 0));
  branchOn(
      module, loadFlag(state, outcomeSlot),
      [&] {
        lirStore(module, Pointer, callRuntimeFunction(state, RuntimeFunction::StringEmpty, {}),
                 slot);
      },
      [&] {
        Id<LirNode> error = loadPointer(state, lirAddOffset(module, outcomeSlot, errorOffset));
        callRuntimeFunction(state, RuntimeFunction::Retain, {error});
        lirStore(module, Pointer, error, slot);
      });
}

// Hands out the payload with a retain of its own, while the nullable keeps its reference. When
// there is no value, operand 1 and the location go to Fail, which does not return; operand 1 is
// loaded on that way only.
void lowerNullableOrFail(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> nullable = operandType(state, node, 0);
  Id<LirNode> nullableSlot = operandSlot(state, node, 0);
  Id<LirBlock> present = lirNewBlock(module);
  Id<LirBlock> absent = lirNewBlock(module);
  lirCondBranch(module, nullableHasValue(state, nullable, nullableSlot), present, absent);
  module.currentBlock = absent;
  callRuntimeFunction(state, RuntimeFunction::Fail,
                      {operandValue(state, node, 1), locationValue(state, node.location)},
                      node.location);
  lirUnreachable(module);
  module.currentBlock = present;
  Id<Type> type = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  copyValue(state, slot, nullablePayloadAddress(state, nullable, nullableSlot), type);
  retainValueAt(state, type, slot);
}

// Answers while lowering where it can. A class the target cannot have gives a constant false;
// platform libraries, static files and the host give a constant true. Any other library is added
// to loadedLibraries, and the program tests at run time whether the handle in its import slot is
// null.
Id<LirNode> lowerLibraryAvailable(CodegenState& state, const IrNode& node) {
  Id<ForeignLibrary> library{node.target};
  ForeignLibraryClass libraryClass = state.program.libraries[library].libraryClass;
  if (!canHaveLibrary(state.context.target, libraryClass)) return boolConst(state, false);
  if (isPlatformLibrary(state, library) || libraryClass == ForeignLibraryClass::StaticFile ||
      libraryClass == ForeignLibraryClass::Host) {
    return boolConst(state, true);
  }
  state.loadedLibraries.add(library);
  Id<LirNode> handle = loadPointer(state, importSlotAddress(state, library.index));
  return isNotNull(state, handle);
}

Id<LirNode> lowerLibraryResolve(CodegenState& state, const IrNode& node) {
  Id<ForeignLibrary> library{node.target};
  ForeignLibraryClass libraryClass = state.program.libraries[library].libraryClass;
  // A target that cannot have the class gets a constant false, and no symbols are loaded. Operand
  // 0 is optional: without it loadLibrarySymbols gets an empty id.
  if (!canHaveLibrary(state.context.target, libraryClass)) return boolConst(state, false);
  return loadLibrarySymbols(state, library,
                            node.operands.empty() ? Id<LirNode>{} : operandValue(state, node, 0));
}

// Sets up a list that lives inside an object. `node.target` is the index of a member and selects
// two things: the member's list type, and its offset in the extended layout, which is added to the
// address in operand 0.
void lowerListInitInline(CodegenState& state, const IrNode& node) {
  Id<Type> type = operandType(state, node, 0);
  const Declaration& declaration =
      state.context.declarations[state.context.types[type].declaration];
  Id<Type> list = state.context.members[declaration.members[size_t(node.target)]].type;
  Id<LirNode> place = lirAddOffset(state.module, operandValue(state, node, 0),
                                   extendedFieldLayout(state, type)[size_t(node.target)]);
  Id<LirNode> descriptor = getTypeDescriptor(state, typeElementOf(state.context, list));
  callRuntimeFunction(state, RuntimeFunction::ListInitInline,
                      {place, descriptor, constInt64(state, inlineSlotCapacity(state, list))});
}

/// An independent copy for another thread. Integer 1: nobody needs the operand any more.
void lowerCopyValue(CodegenState& state, const IrNode& node) {
  Id<Type> type = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  // The copy has to come first, because detaching and cloning both work in place on the
  // destination's slot.
  copyValue(state, slot, operandSlot(state, node, 0), type);
  (node.integer == 1 ? detachValueAt : cloneValueAt)(state, type, slot);
}

/// The value of an operation that is more than a plain call, or none when it stores its own result.
Id<LirNode> lowerOperation(CodegenState& state, const IrNode& node) {
  using Op = BuiltinOperation;
  using Run = RuntimeFunction;
  LowIrModule& module = state.module;
  auto value = [&](int i) { return operandValue(state, node, i); };
  auto integer = [&](int i) { return operandAsInt(state, node, i); };
  auto slot = [&](int i) { return operandSlot(state, node, i); };
  auto location = [&] { return locationValue(state, node.location); };
  auto descriptor = [&](TypeKind kind) { return getTypeDescriptor(state, builtinType(kind)); };
  auto call = [&](Run function, LirValues arguments) {
    return callRuntimeFunction(state, function, arguments, node.location);
  };
  // For functions without a result, or with one that they store themselves.
  auto run = [&](Run function, LirValues arguments) {
    call(function, arguments);
    return Id<LirNode>{};
  };
  // The result goes into the destination, a nullable, during the call; the empty id keeps
  // lowerBuiltinOperation from storing a second time.
  auto intoNullable = [&](Run function, LirValues arguments) {
    callRuntimeIntoNullable(state, node, function, arguments);
    return Id<LirNode>{};
  };

  switch (node.builtin) {
    case Op::Print: lowerPrint(state, node); return {};
    case Op::ToText: return lowerToText(state, node);
    case Op::Format: return lowerFormat(state, node);
    case Op::StringConcat: return call(Run::StringConcat, {value(0), value(1)});
    case Op::StringAppend:
      offerToOptimizer(state, Run::StringAppendChar);
      return run(Run::StringAppend, {value(0), value(1)});
    case Op::StringLength: return loadHeaderWord(state, node, TextObject::count);
    case Op::StringAt: return call(Run::StringAt, {value(0), integer(1), location()});
    case Op::StringRestAt: return lowerStringRestAt(state, node);
    case Op::StringRestStartsWith: return lowerStringRestStartsWith(state, node);
    case Op::StringDecode: return lowerStringDecode(state, node);
    case Op::StringContains: return call(Run::StringContains, {value(0), value(1)});
    case Op::StringContainsChar: return call(Run::StringContainsChar, {value(0), value(1)});
    case Op::StringChars: return call(Run::StringChars, {value(0), descriptor(TypeKind::Char)});
    case Op::StringSplit:
      return call(Run::StringSplit, {value(0), value(1), descriptor(TypeKind::String), location()});
    case Op::StringNextPart:
      return call(Run::StringNextPart, {value(0), value(1), value(2), location()});
    case Op::StringBytes: return call(Run::StringBytes, {value(0), descriptor(TypeKind::U8)});
    case Op::StringLendBytes: return lowerStringLendBytes(state, node);
    case Op::StringLendPart: return lowerStringLendPart(state, node);
    case Op::StringLendNextPart: return lowerStringLendNextPart(state, node, location());
    case Op::StringSize: return loadHeaderWord(state, node, TextObject::size);
    case Op::StringByte: return lowerStringByte(state, node);
    case Op::StringFind:
      // A third operand, taken as a whole number, calls for a function of its own.
      if (node.operands.count == 2) return intoNullable(Run::StringFind, {value(0), value(1)});
      return intoNullable(Run::StringFindBehind, {value(0), value(1), integer(2)});
    case Op::StringSlice: return call(Run::StringSlice, {value(0), integer(1), integer(2)});
    case Op::StringPartEquals:
      return call(Run::StringPartEquals, {value(0), integer(1), integer(2), value(3)});
    case Op::StringTrim: return call(Run::StringTrim, {value(0)});
    case Op::StringToUpper: return call(Run::StringToUpper, {value(0)});
    case Op::StringToLower: return call(Run::StringToLower, {value(0)});
    case Op::StringInsert: {
      // Operand 2 may be a character or a text; its kind chooses the function, and the arguments
      // stay in the same order.
      bool isChar = typeKindOf(state.context, operandType(state, node, 2)) == TypeKind::Char;
      offerToOptimizer(state, Run::StringPutInFront);
      return run(isChar ? Run::StringInsertChar : Run::StringInsert,
                 {value(0), integer(1), value(2), location()});
    }
    case Op::StringReplace: return run(Run::StringReplace, {value(0), value(1), value(2)});
    case Op::StringTruncate: return run(Run::StringTruncate, {value(0), integer(1), location()});
    case Op::StringKeepPart: return run(Run::StringKeepPart, {value(0), integer(1), integer(2)});
    case Op::StringReplacePart:
      return run(Run::StringReplacePart, {value(0), integer(1), integer(2), value(3)});
    case Op::StringClear: return run(Run::StringClear, {value(0)});
    case Op::StringRenew: return run(Run::StringRenew, {value(0)});
    case Op::StringNew: return call(Run::StringNew, {});
    case Op::StringFit: return call(Run::StringFit, {value(0)});
    case Op::StringStartsWith: return call(Run::StringStartsWith, {value(0), value(1)});
    case Op::StringEndsWith: return call(Run::StringEndsWith, {value(0), value(1)});
    case Op::StringParseInt: return intoNullable(Run::StringParseInt, {value(0)});
    case Op::StringParseFloat: return intoNullable(Run::StringParseFloat, {value(0)});
    case Op::StringJoin: return call(Run::StringJoin, {value(0), value(1)});
    case Op::StringFromChar: return call(Run::StringFromChar, {value(0)});
    case Op::CharFromString: return call(Run::CharFromString, {value(0), location()});
    case Op::CharFromInt: return lowerCharFromInt(state, node);

    case Op::ListNew: {
      Id<Type> list = destinationType(state, node);
      return call(Run::ListNew, {getTypeDescriptor(state, typeElementOf(state.context, list))});
    }
    case Op::ListLength: return loadHeaderWord(state, node, ListObject::count);
    case Op::ListPush: lowerListPush(state, node); return {};
    case Op::ListPop: lowerListPop(state, node); return {};
    case Op::ListInsert:
      // Integer 1 turns the insertion into ListCloseGap, which takes operand 3 as a further
      // number.
      if (node.integer == 1) {
        return run(Run::ListCloseGap, {value(0), integer(1), slot(2), integer(3), location()});
      }
      return run(Run::ListInsert, {value(0), integer(1), slot(2), location()});
    case Op::ListRemoveAt: lowerListRemoveAt(state, node); return {};
    case Op::ListGet: lowerListGet(state, node); return {};
    case Op::ListClear: return run(Run::ListClear, {value(0)});
    case Op::ListSort: lowerListSort(state, node); return {};
    case Op::ListReverse: return run(Run::ListReverse, {value(0)});
    case Op::ListContains: return lowerListContains(state, node);
    case Op::ListMin:
    case Op::ListMax: return lowerListExtreme(state, node, node.builtin == Op::ListMax);

    case Op::MapNew: {
      // The first type of a map is that of its keys, the second that of its values, and the
      // descriptors are passed in this order.
      const Type& map = state.context.types[destinationType(state, node)];
      Id<LirNode> key = getTypeDescriptor(state, map.first);
      return call(Run::MapNew, {key, getTypeDescriptor(state, map.second)});
    }
    case Op::MapLength: return loadHeaderWord(state, node, MapObject::count);
    case Op::MapSet:
    case Op::MapRenew: lowerMapSet(state, node); return {};
    case Op::MapAdd: lowerMapAdd(state, node); return {};
    case Op::MapGet: lowerMapGet(state, node); return {};
    case Op::MapRemove: return lowerMapRemove(state, node);
    case Op::MapHas: return lowerMapHas(state, node);
    case Op::MapKeys: return call(Run::MapKeys, {value(0)});
    case Op::MapValues: return call(Run::MapValues, {value(0)});
    case Op::MapClear: return run(Run::MapClear, {value(0)});
    case Op::MapShift:
      // With integer 1 the answer is a constant and the map is not read at all.
      return node.integer == 1 ? constInt64(state, 0)
                               : loadHeaderWord(state, node, MapObject::shift);
    case Op::MapEntryUsed: return lowerMapEntryUsed(state, node);
    case Op::MapEntryKey: lowerMapEntryKey(state, node); return {};
    case Op::MapEntryValue: lowerMapEntryValue(state, node); return {};
    case Op::MapStart:
      // The integer picks one of three starts: 2 is read by code built here, 1 calls MapFirst,
      // anything else MapStart.
      if (node.integer == 2) return loadFirstPosition(state, value(0));
      return call(node.integer == 1 ? Run::MapFirst : Run::MapStart, {value(0)});
    case Op::MapEnd:
      return node.integer == 1 ? loadHeaderWord(state, node, MapObject::bound)
                               : call(Run::MapEnd, {value(0)});
    case Op::MapPlace: return call(Run::MapPlace, {value(0), value(1), integer(2)});
    case Op::MapEntryNumber: return call(Run::MapEntryNumber, {value(0), integer(1)});
    case Op::MapPosition: return call(Run::MapPosition, {value(0), integer(1), location()});
    case Op::MapEntry: return lowerMapEntry(state, node);

    case Op::ArrayFill: lowerArrayFill(state, node); return {};
    case Op::ArrayContains: return lowerArrayContains(state, node);
    case Op::ArrayGet: lowerArrayGet(state, node); return {};
    case Op::ArrayMin:
    case Op::ArrayMax: return lowerArrayExtreme(state, node, node.builtin == Op::ArrayMax);
    case Op::Math: lowerMathOperation(state, node); return {};

    case Op::OutcomeSuccess: lowerOutcomeSuccess(state, node); return {};
    case Op::OutcomeFailure: lowerOutcomeFailure(state, node); return {};
    case Op::OutcomeValue: lowerOutcomeValue(state, node); return {};
    case Op::OutcomeError: lowerOutcomeError(state, node); return {};
    case Op::OutcomeSucceeded: return loadFlag(state, slot(0));
    case Op::NullableOrFail: lowerNullableOrFail(state, node); return {};
    case Op::Exit:
      // Exit does not return, so the block is closed here and no result is stored.
      run(Run::Exit, {integer(0)});
      lirUnreachable(module);
      return {};
    case Op::LibraryAvailable: return lowerLibraryAvailable(state, node);
    case Op::LibraryResolve: return lowerLibraryResolve(state, node);

    case Op::StringAppendInt: {
      // A Char in operand 1 is appended as a character and not as its number.
      if (typeKindOf(state.context, operandType(state, node, 1)) == TypeKind::Char) {
        offerToOptimizer(state, Run::StringPutBehind);
        return run(Run::StringAppendChar, {value(0), value(1)});
      }
      offerToOptimizer(state, Run::StringAppendChar);
      offerToOptimizer(state, Run::NumberLetters);
      // Both functions get 64 bits, and the signedness decides what these mean: with all bits set,
      // the number is -1 or 18446744073709551615.
      bool isUnsigned = isUnsignedIntegerType(state.context, operandType(state, node, 1));
      return run(isUnsigned ? Run::StringAppendUint : Run::StringAppendInt, {value(0), integer(1)});
    }
    case Op::StringAppendPart:
      if (node.integer != 1) {
        return run(Run::StringAppendPart, {value(0), value(1), integer(2), integer(3)});
      }
      // With integer 1 a single character is appended, the one at the index in operand 2, and
      // operand 3 is not looked at. An index outside the text appends nothing. That includes a
      // negative one, which is huge when compared as unsigned.
      branchOn(module,
               lirIntCompare(module, LirCompareCode::UnsignedLess, integer(2),
                             lirRawLoad(module, LirValueType::Int64,
                                        lirAddOffset(module, value(1), TextObject::count))),
               [&] {
                 run(Run::StringAppendChar,
                     {value(0), call(Run::StringAt, {value(1), integer(2), location()})});
               });
      return {};
    case Op::ListCopy: return call(Run::ListCopy, {value(0)});
    case Op::MapCopy: return call(Run::MapCopy, {value(0)});
    case Op::StringUtf16: return call(Run::StringUtf16, {value(0), descriptor(TypeKind::U16)});
    case Op::ListDecode: lowerListDecode(state, node); return {};
    case Op::BitCast:
      return lirNewNode(module, LirOpKind::BitCast, lirTypeOf(state, destinationType(state, node)),
                        value(0));

    case Op::WeakFromReference: return lowerWeakFromReference(state, node);
    case Op::WeakToReference: lowerWeakToReference(state, node); return {};
    case Op::WeakIsReference: return call(Run::HandleIs, {value(0), value(1)});
    case Op::WeakIsValue: return call(Run::HandleIsValue, {value(0), value(1)});
    case Op::WeakEquals: return call(Run::HandleEquals, {value(0), value(1)});
    case Op::PoolNew: return lowerPoolNew(state, node);
    case Op::PoolLength: return loadHeaderWord(state, node, PoolObject::count);
    case Op::PoolRemove: return run(Run::PoolRemove, {value(0), value(1), location()});
    case Op::PoolNext: return call(Run::PoolNext, {value(0), value(1)});
    case Op::ListInitInline: lowerListInitInline(state, node); return {};
    case Op::ListDropInline: return run(Run::ListDropInline, {value(0)});

    case Op::ChannelNew:
    case Op::ChannelLength:
    case Op::ChannelSend:
    case Op::ChannelTryReceive:
    case Op::ChannelReceive:
    case Op::Sleep:
    case Op::TaskStart:
    case Op::TaskYield:
    case Op::TaskExiting:
    case Op::TaskCancel:
    case Op::TaskPoll:
    case Op::TaskCall:
    case Op::TaskNewIdentifier:
    case Op::TaskReleaseObject: return lowerTaskOperation(state, node);
    case Op::CopyValue: lowerCopyValue(state, node); return {};
    case Op::ElementsHold: {
      bool isMap = typeKindOf(state.context, operandType(state, node, 0)) == TypeKind::Map;
      // ElementsHold gets the address of the count within the object, not the number, and a stack
      // area of heldElementsSize bytes. Lists and maps each have their own offset for the count,
      // so the kind is needed first.
      Id<LirNode> count =
          lirAddOffset(module, value(0), isMap ? MapObject::count : ListObject::count);
      Id<LirNode> held = lirNewStackSlot(module, heldElementsSize, 8);
      return call(Run::ElementsHold, {held, count, location()});
    }
    case Op::ElementsRelease: return run(Run::ElementsRelease, {value(0)});
    case Op::PoolAdd: return run(Run::PoolAdd, {value(0)});
    case Op::InitCutShort: return run(Run::InitCutShort, {value(0)});
    case Op::WasInitCutShort: return call(Run::WasInitCutShort, {value(0)});

    case Op::LoopOpen:
    case Op::LoopClose:
    case Op::LoopChunkCount:
    case Op::LoopChunk:
    case Op::LoopEndChunk:
    case Op::LoopCheckGroups:
    case Op::LoopGroup:
    case Op::LoopEndGroup:
    case Op::LoopRangeCount:
    case Op::LoopResultList:
    case Op::LoopFrameNew:
    case Op::LoopFrameStore:
    case Op::LoopFrameAddress:
    case Op::LoopRun:
    case Op::LoopStoreResult: return lowerLoopOperation(state, node);
  }
  // The switch has no default, so that a compiler can warn of an operation without a case. A value
  // that matches none of the cases ends here.
  failCheck("unknown built-in operation");
}

}  // namespace

// An empty id means that the operation has no value or has stored it already. When the node has no
// destination the value is dropped, but the code for it has been appended and still runs.
void lowerBuiltinOperation(CodegenState& state, const IrNode& node) {
  Id<LirNode> value = lowerOperation(state, node);
  if (value && node.destination) storeLocal(state, node.destination, value);
}

}  // namespace rung
