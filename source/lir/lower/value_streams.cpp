/*
 * Emits the code that carries values from one thread to another through a stream. Values that need
 * no counting go as raw bytes, strings, lists, maps and channels go through the runtime, and other
 * types go through a helper function per type and direction, which moves the parts by calling back
 * into the same two entry points. Nothing in the stream names a type, so the reading code must
 * take words and bytes in exactly the order in which the writing code puts them. For task calls,
 * one further helper walks a record of arguments and a result, and a step number chooses what it
 * does.
 */
#include "lir/lower/value_streams.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/record_descriptors.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/task_operations.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_parts.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// Calls `visit` with the type and address of each field of an object. A boxed record is one.
template <typename Visit>
void visitFields(CodegenState& state, Id<Type> type, Id<LirNode> object, Visit visit) {
  // The whole struct inside the box is passed as a single field, and its members are reached later
  // when that struct is itself moved.
  if (isBoxedRecordType(state, type)) {
    return visit(structTypeOf(state.context, type),
                 lirAddOffset(state.module, object, Object::firstField));
  }
  std::vector<Id<Type>> members = memberTypesOf(state.context, type);
  for (size_t i = 0; i < members.size(); i++) {
    visit(members[i], fieldAddress(state, type, object, i));
  }
}

/// Moves the fields of an object to a stream, or from it.
void moveFields(CodegenState& state, Id<Type> type, Id<LirNode> object, Id<LirNode> stream,
                StreamDirection direction) {
  visitFields(state, type, object, [&](Id<Type> field, Id<LirNode> place) {
    if (direction == StreamDirection::Read) {
      readValueFromStream(state, field, stream, place);
      return;
    }
    // The write has to come before the release, which may drop the last reference to the value.
    writeValueToStream(state, field, place, stream);
    releaseValueAt(state, field, place);
    // The record stays behind and must not refer to what was released.
    storeZero(state, place, field);
  });
}

// The flag is fixed when the code is generated, so callers branch at run time and call this once
// in each branch. The reader tests the word for zero.
void writePresence(CodegenState& state, Id<LirNode> writer, bool isPresent) {
  callRuntimeFunction(state, RuntimeFunction::StreamWriteWord,
                      {writer, constInt64(state, isPresent ? 1 : 0)});
}

/// A cell that several threads share: its value is written once, later only who has it.
void writeSharedCell(CodegenState& state, Id<Type> type, Id<LirNode> object, Id<LirNode> writer) {
  LowIrModule& module = state.module;
  // Field 0 is the value. Field 1 is the first of the three marks that readSharedCell stores,
  // origin, number and stamp, and the runtime gets its offset because it does not know the layout
  // of the type.
  Id<LirNode> offset = constInt64(state, fieldOffset(state, type, 1));
  Id<LirNode> token =
      callRuntimeFunction(state, RuntimeFunction::StreamBeginCell, {writer, object, offset});
  Id<LirNode> isWritten =
      callRuntimeFunction(state, RuntimeFunction::StreamCellWritten, {writer, object, offset});
  branchOn(
      module, isWritten, [] {},
      [&] {
        // The value is written but not released or zeroed, unlike in moveFields, because the cell
        // keeps it for the others who share it. StreamFinishCell may only follow once the value is
        // in the stream, while StreamEndCell runs on both paths.
        writeValueToStream(state, firstMemberType(state.context, type),
                           fieldAddress(state, type, object, 0), writer);
        callRuntimeFunction(state, RuntimeFunction::StreamFinishCell,
                            {writer, token, object, offset});
      });
  callRuntimeFunction(state, RuntimeFunction::StreamEndCell, {writer, token});
}

// Puts a reference into the stream without giving up the caller's own count; callers such as
// moveFields and marshalArgument release it afterwards. The order of the kinds below must match
// readReference, which makes the same choice from the type alone.
void writeReference(CodegenState& state, Id<Type> type, Id<LirNode> address, Id<LirNode> writer) {
  LowIrModule& module = state.module;
  Id<LirNode> object = loadPointer(state, address);
  bool isParallelObject = isParallelObjectType(state.context, type);
  branchOn(
      module, isNotNull(state, object),
      [&] {
        // Only the two words of the record travel, the object and its home. readParallelObject
        // builds a record of its own from them.
        if (isParallelObject) {
          auto field = [&](size_t i) {
            return lirLoad(module, Int64, fieldAddress(state, type, object, i));
          };
          Id<LirNode> number = field(0);
          callRuntimeFunction(state, RuntimeFunction::StreamWritePair, {writer, number, field(1)});
        } else if (isSharedCellType(state.context, type)) {
          writeSharedCell(state, type, object, writer);
        } else if (isPortableRecord(state.context, type)) {
          // A portable record is moved, not copied: moveFields leaves the sender's record with
          // zeroed fields. StreamSent is told of the object only after that.
          writePresence(state, writer, true);
          moveFields(state, type, object, writer, StreamDirection::Write);
          callRuntimeFunction(state, RuntimeFunction::StreamSent, {object});
        } else {
          // A record of any other kind arrives as null, but the word is still needed because
          // readReference takes one before it looks at the type.
          writePresence(state, writer, false);
        }
      },
      [&] {
        writePresence(state, writer, false);
        // A parallel object takes two words even when it is null, since the reader takes both
        // before it tests the first.
        if (isParallelObject) writePresence(state, writer, false);
      });
}

Id<LirNode> readWord(CodegenState& state, Id<LirNode> stream) {
  return callRuntimeFunction(state, RuntimeFunction::StreamReadWord, {stream});
}

void storeNull(CodegenState& state, Id<LirNode> address) {
  lirStore(state.module, Pointer, nullPointer(state), address);
}

/// A record that stands for an object of another thread: the object and its home.
void readParallelObject(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> object,
                        Id<LirNode> address) {
  LowIrModule& module = state.module;
  // Read before the branch, so that the second word is consumed for a null object too. Otherwise
  // the next value would start one word early.
  Id<LirNode> home = readWord(state, stream);
  branchOn(
      module, isNotZero(state, object),
      [&] {
        Id<LirNode> record = allocateRecordObject(state, type);
        lirStore(module, Int64, object, fieldAddress(state, type, record, 0));
        lirStore(module, Int64, home, fieldAddress(state, type, record, 1));
        lirStore(module, Pointer, record, address);
      },
      [&] { storeNull(state, address); });
}

/// A shared cell: the very object when this thread has it, else a new one with the value that the
/// thread has already, or with the value from the stream.
void readSharedCell(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> address) {
  LowIrModule& module = state.module;
  // The presence word has been taken by readReference, so these four are the next ones, and their
  // order is fixed by the writing side.
  Id<LirNode> origin = readWord(state, stream);
  Id<LirNode> number = readWord(state, stream);
  Id<LirNode> stamp = readWord(state, stream);
  Id<LirNode> length = readWord(state, stream);
  Id<Type> valueType = firstMemberType(state.context, type);
  int64_t valueOffset = fieldOffset(state, type, 0);
  int64_t valueSize = typeSizeOf(state, valueType);
  // Both ways of getting the value end in this slot, so the cell is built by one piece of code
  // below. It holds at least 8 bytes, even for a value of one byte.
  Id<LirNode> buffer =
      lirNewStackSlot(module, std::max<int64_t>(8, valueSize), typeAlignmentOf(state, valueType));

  Id<LirNode> known =
      callRuntimeFunction(state, RuntimeFunction::CellFind, {origin, number, stream, length});
  branchOn(
      module, isNotZero(state, known), [&] { lirStore(module, Int64, known, address); },
      [&] {
        Id<LirNode> holder = callRuntimeFunction(state, RuntimeFunction::CellFindValue,
                                                 {origin, number, stamp, stream, length});
        branchOn(
            module, isNotZero(state, holder),
            [&] {
              lirCopy(module, buffer, lirAddOffset(module, holder, valueOffset), valueSize);
              // The holder keeps its reference, and the copied bits are a second one that has to
              // be counted.
              retainValueAt(state, valueType, buffer);
            },
            [&] {
              readValueFromStream(state, valueType, stream, buffer);
              // The value just read owns one reference, held by the buffer. The new holder gets a
              // copy of the bits and a retain of its own, and is registered under the three marks
              // so that CellFindValue can find it for a later cell. A string read here thus ends
              // with two references: one for the holder, one for the cell made below.
              Id<LirNode> newHolder = allocateRecordObject(state, type);
              Id<LirNode> value = lirAddOffset(module, newHolder, valueOffset);
              lirCopy(module, value, buffer, valueSize);
              retainValueAt(state, valueType, value);
              callRuntimeFunction(state, RuntimeFunction::CellRegister,
                                  {origin, number, stamp, newHolder});
            });
        Id<LirNode> cell = allocateRecordObject(state, type);
        // The buffer's reference passes to the cell, so there is no retain here and no release of
        // the buffer.
        lirCopy(module, lirAddOffset(module, cell, valueOffset), buffer, valueSize);
        Id<LirNode> marks[] = {origin, number, stamp};
        // The marks go into fields 1 to 3, behind the value in field 0. writeSharedCell passes the
        // offset of field 1 and depends on this order.
        for (size_t i = 0; i < 3; i++) {
          lirStore(module, Int64, marks[i], fieldAddress(state, type, cell, i + 1));
        }
        lirStore(module, Pointer, cell, address);
      });
}

void readReference(CodegenState& state, Id<Type> type, Id<LirNode> stream, Id<LirNode> address) {
  Id<LirNode> first = readWord(state, stream);
  if (isParallelObjectType(state.context, type)) {
    return readParallelObject(state, type, stream, first, address);
  }
  bool isCell = isSharedCellType(state.context, type);
  // writeReference sends such a record as a single zero word, which has been taken already, so
  // nothing is left to read.
  if (!isCell && !isPortableRecord(state.context, type)) {
    return storeNull(state, address);
  }
  branchOn(
      state.module, isNotZero(state, first),
      [&] {
        if (isCell) return readSharedCell(state, type, stream, address);
        Id<LirNode> object = allocateRecordObject(state, type);
        moveFields(state, type, object, stream, StreamDirection::Read);
        lirStore(state.module, Pointer, object, address);
      },
      [&] { storeNull(state, address); });
}

/// The code of the type's helper.
void moveValueParts(CodegenState& state, Id<Type> type, Id<LirNode> address, Id<LirNode> stream,
                    StreamDirection direction) {
  const Type& row = state.context.types[type];
  bool isWrite = direction == StreamDirection::Write;
  auto movePart = [&](Id<Type> part, Id<LirNode> place) {
    if (isWrite) return writeValueToStream(state, part, place, stream);
    readValueFromStream(state, part, stream, place);
  };
  switch (row.kind) {
    case TypeKind::Struct: return visitParts(state, type, address, movePart);
    case TypeKind::Array: {
      // Uncounted elements need no helper, and the runtime gets 0 in its place. For counted
      // elements it gets the address of the element type's helper, which is why strings and lists
      // need helpers too, although single ones go straight to the runtime.
      Id<LirNode> helper =
          needsRefCounting(state, row.first)
              ? functionAddress(state, getStreamHelper(state, row.first, direction))
              : constInt64(state, 0);
      callRuntimeFunction(
          state, isWrite ? RuntimeFunction::StreamWriteArray : RuntimeFunction::StreamReadArray,
          {stream, address, arrayLength(state, type),
           constInt64(state, typeSizeOf(state, row.first)), helper});
      return;
    }
    case TypeKind::Nullable:
      // Here null is the zero value of the element itself and there is no flag, so the element at
      // the same address carries the null along.
      if (isNullAtZero(state, type)) return movePart(row.first, address);
      [[fallthrough]];
    case TypeKind::Outcome:
      // The flag byte goes first. When reading, it must be in place before visitParts runs,
      // because the code emitted there loads the flag from this address to decide which part
      // follows in the stream.
      callRuntimeFunction(state,
                          isWrite ? RuntimeFunction::StreamWrite : RuntimeFunction::StreamRead,
                          {stream, address, constInt64(state, 1)});
      return visitParts(state, type, address, movePart);
    case TypeKind::Reference:
      if (isWrite) return writeReference(state, type, address, stream);
      return readReference(state, type, stream, address);
    case TypeKind::String:
    case TypeKind::List:
    case TypeKind::Map:
    // This does not loop: the entry points handle these four kinds with runtime calls and never
    // ask for a helper.
    case TypeKind::Channel: return movePart(type, address);
    // These do not travel: the reader finds none.
    case TypeKind::Interface:
    case TypeKind::Handle:
    case TypeKind::Registration:
    case TypeKind::Weak:
    case TypeKind::Pool:
      // The writer puts nothing into the stream, so the reader takes nothing and only clears the
      // place.
      if (!isWrite) storeZero(state, address, type);
      return;
    default: failCheck("no way for values of this kind between threads");
  }
}

/// What a marshalling helper is asked to do.
enum class MarshalStep : uint8_t {
  // The numbers are what the helper's third parameter is compared with at run time. Last must name
  // the final step, because getMarshalHelper emits code for each number up to it.
  WriteArguments,  // and release them
  ReadArguments,
  WriteResult,
  ReadResult,
  FreeArguments,  // those that went by address
  RetainArguments,
  Last = RetainArguments
};

/// What a marshalling helper knows of one argument.
struct MarshalledArgument {
  Id<Type> type{};
  Id<LirNode> place{};
  bool isWord = false;   // an uncounted object of the thread that runs the task
  Id<Type> addressed{};  // passed by address: the type behind it
};

// Emits one step for one argument. ReadArguments gives memory to arguments passed by address, and
// FreeArguments takes it back, so the two must treat the same arguments as addressed. The result
// steps emit nothing here, as marshalResult handles them.
void marshalArgument(CodegenState& state, const MarshalledArgument& argument, Id<LirNode> stream,
                     MarshalStep step) {
  LowIrModule& module = state.module;
  auto moveWord = [&](RuntimeFunction function) {
    callRuntimeFunction(state, function, {stream, argument.place, constInt64(state, 8)});
  };
  switch (step) {
    case MarshalStep::WriteArguments:
      // The pointer is sent as 8 raw bytes and not released, as the sender holds no count for it.
      if (argument.isWord) return moveWord(RuntimeFunction::StreamWrite);
      // Only the value behind the address travels. It is not released, because the argument merely
      // points to it.
      if (argument.addressed) {
        return writeValueToStream(state, argument.addressed, loadPointer(state, argument.place),
                                  stream);
      }
      writeValueToStream(state, argument.type, argument.place, stream);
      return releaseValueAt(state, argument.type, argument.place);
    case MarshalStep::ReadArguments: {
      if (argument.isWord) {
        moveWord(RuntimeFunction::StreamRead);
        // The word arrives without a count, so the record takes a reference of its own on the
        // thread that runs the task.
        return retainValueAt(state, argument.type, argument.place);
      }
      if (!argument.addressed) {
        return readValueFromStream(state, argument.type, stream, argument.place);
      }
      // The block is at least 8 bytes, so a value of one byte, or of none, still gets a real
      // block.
      int64_t size = std::max<int64_t>(typeSizeOf(state, argument.addressed), 8);
      Id<LirNode> block =
          callRuntimeFunction(state, RuntimeFunction::MemoryAlloc, {constInt64(state, size)});
      readValueFromStream(state, argument.addressed, stream, block);
      return lirStore(module, Pointer, block, argument.place);
    }
    case MarshalStep::FreeArguments:
      if (argument.addressed && !argument.isWord) {
        Id<LirNode> block = loadPointer(state, argument.place);
        // The release has to read the value from the block, so it comes before the free.
        releaseValueAt(state, argument.addressed, block);
        callRuntimeFunction(state, RuntimeFunction::MemoryFree, {block});
      }
      return;
    case MarshalStep::RetainArguments: return retainValueAt(state, argument.type, argument.place);
    case MarshalStep::WriteResult:
    case MarshalStep::ReadResult: return;
  }
}

/// A new parallel object stays where it was made: only its address travels.
void marshalResult(CodegenState& state, const TaskCall& call, Id<Type> type, Id<LirNode> place,
                   Id<LirNode> stream, MarshalStep step) {
  // The result place then holds a pointer to the new object. It is sent and read as 8 raw bytes,
  // with no release when written.
  bool isObject = call.mode == TaskCallMode::Construction;
  if (step == MarshalStep::WriteResult) {
    if (isObject) {
      callRuntimeFunction(state, RuntimeFunction::StreamWrite,
                          {stream, place, constInt64(state, 8)});
      return;
    }
    writeValueToStream(state, type, place, stream);
    releaseValueAt(state, type, place);
  } else if (step == MarshalStep::ReadResult) {
    if (!isObject) return readValueFromStream(state, type, stream, place);
    callRuntimeFunction(state, RuntimeFunction::StreamRead, {stream, place, constInt64(state, 8)});
  }
}

// Judges a type by its parts, with visited shared through the whole walk. Counting a repeated type
// as fine hides no failure: if its first visit found a part that cannot travel, that has already
// made the answer false.
bool isTransferable(const CodegenState& state, Id<Type> type, Set<Id<Type>>& visited) {
  const CompilationContext& context = state.context;
  if (!type) return false;
  const Type& row = context.types[type];
  // A type that reaches itself is judged by its other parts.
  if (!visited.add(type)) return true;
  switch (row.kind) {
    case TypeKind::String: return true;
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Map:
    case TypeKind::Struct:
      return !anyPart(context, type,
                      [&](Id<Type> part) { return !isTransferable(state, part, visited); });
    // A portable record is refused here although writeReference can move one. Moving empties the
    // sender's record, while a copy made by writeCopyToStream must leave the original whole.
    case TypeKind::Reference:
      return isParallelObjectType(context, type) || isSharedCellType(context, type);
    case TypeKind::Address:
    case TypeKind::Weak: return false;  // they lead into the memory of this thread
    // The remaining kinds pass only if they need no counting, and writeValueToStream then sends
    // them as raw bytes.
    default: return !needsRefCounting(state, type);
  }
}

}  // namespace

bool canTravelInStream(const CodegenState& state, Id<Type> type) {
  Set<Id<Type>> visited;
  return isTransferable(state, type, visited);
}

bool canTravelAsCopy(const CodegenState& state, Id<Type> type) {
  const CompilationContext& context = state.context;
  if (typeKindOf(context, type) != TypeKind::Reference) return false;
  const Declaration& record = context.declarations[context.types[type].declaration];
  // A copy is a second object that lives and ends by itself, so a destructor would run for it as
  // well as for the original. A record without members passes the test below.
  if (!record.node || !record.events.empty() || record.destructor) return false;
  return std::ranges::all_of(record.members, [&](Id<Member> member) {
    return canTravelInStream(state, context.members[member].type);
  });
}

// Writes the same sequence as a portable record, a presence word and then the fields, but leaves
// the fields in place with their references. The type should have passed canTravelAsCopy.
void writeCopyToStream(CodegenState& state, Id<Type> type, Id<LirNode> object, Id<LirNode> writer) {
  branchOn(
      state.module, isNotNull(state, object),
      [&] {
        writePresence(state, writer, true);
        visitFields(state, type, object, [&](Id<Type> field, Id<LirNode> place) {
          writeValueToStream(state, field, place, writer);
        });
      },
      [&] { writePresence(state, writer, false); });
}

void readCopyFromStream(CodegenState& state, Id<Type> type, Id<LirNode> stream,
                        Id<LirNode> address) {
  branchOn(
      state.module, isNotZero(state, readWord(state, stream)),
      [&] {
        Id<LirNode> object = allocateRecordObject(state, type);
        // Moving in this direction only fills the fields of the new object, so the function that
        // empties a sent record serves here too. The pointer is stored once all fields are read.
        moveFields(state, type, object, stream, StreamDirection::Read);
        lirStore(state.module, Pointer, object, address);
      },
      [&] { storeNull(state, address); });
}

// Leaves the value and its count as they are; a caller that gives the value away releases it
// afterwards. Each kind handled here needs its counterpart in readValueFromStream.
void writeValueToStream(CodegenState& state, Id<Type> type, Id<LirNode> address,
                        Id<LirNode> writer) {
  // This covers whole aggregates as well: a struct of three 32-bit numbers goes as one run of 12
  // bytes.
  if (!needsRefCounting(state, type)) {
    callRuntimeFunction(state, RuntimeFunction::StreamWrite,
                        {writer, address, constInt64(state, typeSizeOf(state, type))});
    return;
  }
  auto write = [&](RuntimeFunction function) {
    callRuntimeFunction(state, function, {writer, loadPointer(state, address)});
  };
  switch (typeKindOf(state.context, type)) {
    case TypeKind::String: return write(RuntimeFunction::StreamWriteString);
    case TypeKind::List: return write(RuntimeFunction::StreamWriteList);
    case TypeKind::Map: return write(RuntimeFunction::StreamWriteMap);
    case TypeKind::Channel: return write(RuntimeFunction::StreamWriteChannel);
    default:
      // A helper is called instead of emitting the parts in place, as a record type may contain
      // itself. The write helper takes the address first, the read helper the stream first.
      lirCallFunction(state.module, getStreamHelper(state, type, StreamDirection::Write),
                      {address, writer});
  }
}

// Overwrites the place without releasing what was there, so it must not hold a counted value that
// is still owned. The new value arrives with a reference that belongs to the place.
void readValueFromStream(CodegenState& state, Id<Type> type, Id<LirNode> stream,
                         Id<LirNode> address) {
  LowIrModule& module = state.module;
  if (!needsRefCounting(state, type)) {
    callRuntimeFunction(state, RuntimeFunction::StreamRead,
                        {stream, address, constInt64(state, typeSizeOf(state, type))});
    return;
  }
  const Type& row = state.context.types[type];
  auto store = [&](Id<LirNode> object) { lirStore(module, Pointer, object, address); };
  switch (row.kind) {
    case TypeKind::String:
      store(callRuntimeFunction(state, RuntimeFunction::StreamReadString, {stream}));
      return;
    case TypeKind::List:
      // The reader builds the list anew and has to be told the element type, as the stream does
      // not carry it. Maps and channels get descriptors for the same reason.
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
      lirCallFunction(module, getStreamHelper(state, type, StreamDirection::Read),
                      {stream, address});
  }
}

Id<LirFunction> getStreamHelper(CodegenState& state, Id<Type> type, StreamDirection direction) {
  bool isWrite = direction == StreamDirection::Write;
  return getTypeHelper(
      state, isWrite ? writePrefix : readPrefix, type, {Pointer, Pointer}, None, [&] {
        Id<LirNode> first = lirParam(state.module, 0, Pointer);
        Id<LirNode> second = lirParam(state.module, 1, Pointer);
        // Puts the two parameters back into the one order that moveValueParts expects, whichever
        // direction the helper has.
        moveValueParts(state, type, isWrite ? first : second, isWrite ? second : first, direction);
      });
}

Id<LirFunction> getMarshalHelper(CodegenState& state, const TaskCall& call) {
  LowIrModule& module = state.module;
  const IrFunction& function = state.program.functions[call.function];
  // Mode, function and argument types make up the name that identifies the helper. Anything else
  // that shapes the body, such as the offsets in the record, must therefore follow from these
  // three.
  std::string name = joinTexts(marshalPrefix, int64_t(call.mode), '.', function.name);
  for (Id<Type> type : call.types) name += joinTexts('.', typeSymbolText(state.context, type));
  return getHelperFunction(state, Text(name), {Pointer, Pointer, Int64}, None, [&] {
    Id<LirNode> record = lirParam(module, 0, Pointer);
    Id<LirNode> stream = lirParam(module, 1, Pointer);
    Id<LirNode> chosen = lirParam(module, 2, Int64);
    // The receiver of a call on a parallel object is argument 0 and goes as a bare word, because
    // it already belongs to the thread that runs the task.
    bool sendsReceiver = call.mode == TaskCallMode::ParallelObject && function.hasReceiver;
    // The step is known only when the program runs, so the body is a chain of tests, one per step.
    // Each match does its work and returns. With step 2, the tests for 0 and 1 fail and the third
    // writes the result.
    for (int step = 0; step <= int(MarshalStep::Last); step++) {
      Id<LirNode> isThis =
          lirIntCompare(module, LirCompareCode::Equal, chosen, constInt64(state, step));
      branchOn(module, isThis, [&] {
        for (size_t i = 0; i < call.types.size(); i++) {
          const Type& type = state.context.types[call.types[i]];
          marshalArgument(state,
                          {.type = call.types[i],
                           .place = lirAddOffset(module, record, call.offsets[i]),
                           .isWord = i == 0 && sendsReceiver,
                           .addressed = type.kind == TypeKind::Address ? type.first : Id<Type>{}},
                          stream, MarshalStep(step));
        }
        // A function without a result has no place for one in the record, so its result steps emit
        // nothing but the return.
        if (!isNoValue(state, function.resultType)) {
          marshalResult(state, call, function.resultType,
                        lirAddOffset(module, record, call.resultOffset), stream, MarshalStep(step));
        }
        lirReturn(module);
      });
    }
  });
}

}  // namespace rung
