/*
 * Lowers the operations of parallel loops, for the most part to one runtime call each. `LoopRun`
 * takes more: `runLoop` keeps the changes to a list apart from what the calls may read, and for
 * targets with workers it passes a transfer handler, a generated function that moves the loop's
 * variables and results through streams. Both rest on the frame, an array of addresses with one
 * per captured variable, in which the list that the loop works on comes first. Writing and reading
 * a stream must stay in step, since both sides derive the format from the same capture types.
 */
#include "lir/lower/parallel_loops.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_copies.h"
#include "lir/lower/value_streams.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

bool changesElements(const CodegenState& state, const TaskLoop& loop) {
  // A mark counts when its node holds the integer 1, so one such node is enough.
  return std::any_of(loop.writeMarks.begin(), loop.writeMarks.end(),
                     [&](Id<IrNode> node) { return state.program.nodes[node].integer == 1; });
}

/// Can a list of the type be found through a value of the other type?
bool leadsToList(const CodegenState& state, Id<Type> type, Id<Type> list, Set<Id<Type>>& visited) {
  const CompilationContext& context = state.context;
  // `visited` ends the walk through types that contain themselves. It may be shared between
  // searches for the same list: a type that was seen before has not led to it, or the search would
  // have stopped.
  if (!type || !visited.add(type)) return false;
  if (type == list) return true;
  const Type& row = context.types[type];
  // The record behind an interface is unknown here, so the answer is the cautious one.
  if (row.kind == TypeKind::Interface) return true;
  if (leadsToList(state, row.first, list, visited)) return true;
  if (leadsToList(state, row.second, list, visited)) return true;
  // The members of parallel objects and shared cells are not searched, but their type arguments
  // have been, just above.
  if (!row.declaration || isParallelObjectType(context, type) || isSharedCellType(context, type)) {
    return false;
  }
  for (Id<Member> member : context.declarations[row.declaration].members) {
    if (leadsToList(state, context.members[member].type, list, visited)) return true;
  }
  return false;
}

/// May the calls of a loop read the list that it works on, besides their own elements?
bool mayReadOtherElements(const CodegenState& state, const TaskLoop& loop) {
  bool isList = ParallelSource(loop.source) == ParallelSource::List;
  // Skips the loop's own captures in front: the list alone for a list loop, three variables for
  // other sources, and the list of results if there is one. A list loop with results skips 2, a
  // loop over chunks without results skips 3.
  size_t captured = (isList ? 1 : 3) + (loop.resultCapture >= 0);
  Set<Id<Type>> visited;
  return std::any_of(
      loop.captureTypes.begin() + ptrdiff_t(captured), loop.captureTypes.end(),
      [&](Id<Type> type) { return leadsToList(state, type, loop.captureTypes[0], visited); });
}

/// What a transfer handler is asked to do.
enum class TransferStep : uint8_t {
  // The handler compares the operation word of its block with these numbers, so their order is
  // part of the contract with whoever fills in that word.
  WriteCaptures,
  ReadCaptures,
  WriteResults,  // with the changed elements
  ReadResults,   // with the changed elements
  FreeFrame,
  WriteElements,
  ReadElements,
  NeedsMemory,  // gives the frame back when the variables cannot travel, only the whole memory
  Last = NeedsMemory
};

/// A captured address, such as that of the record whose function has the loop, stands for the value
/// behind it. None for other types.
Id<Type> typeBehindAddress(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Address ? row.first : Id<Type>{};
}

/// The handler (frame, stream, block) moves the captured variables of a loop to other threads of
/// the web target and back. A frame holds one address for each variable.
struct TransferHandler {
  // `word1` and `word2` come from the block, and their meaning depends on the step: while captures
  // are read, `word2` is a count of elements.
  CodegenState& state;
  const TaskLoop& loop;
  bool changesElements = false;
  Id<LirNode> frame{}, stream{}, word1{}, word2{};

  int64_t captureCount() const { return int64_t(loop.captureTypes.size()); }
  Id<Type> captureType(int64_t i) const { return loop.captureTypes[size_t(i)]; }
  // The address of variable `i`, not its value: the entry for variable 2 is at byte 16 of the
  // frame. `number` and `object` load once more to get the value.
  Id<LirNode> storage(Id<LirNode> ofFrame, int64_t i) const {
    return lirLoad(state.module, Pointer, lirAddOffset(state.module, ofFrame, i * 8));
  }
  Id<LirNode> number(Id<LirNode> ofFrame, int64_t i) const {
    return lirLoad(state.module, Int64, storage(ofFrame, i));
  }
  Id<LirNode> object(Id<LirNode> ofFrame, int64_t i) const {
    return lirLoad(state.module, Pointer, storage(ofFrame, i));
  }
  bool isChunked() const { return ParallelSource(loop.source) == ParallelSource::Chunks; }
};

void writeCapture(const TransferHandler& handler, Id<Type> type, Id<LirNode> place) {
  CodegenState& state = handler.state;
  // The three cases must match those of `readCaptures`, or the reader would take the wrong bytes
  // for a variable.
  if (Id<Type> behind = typeBehindAddress(state, type)) {
    writeValueToStream(state, behind, loadPointer(state, place), handler.stream);
  } else if (canTravelInStream(state, type)) {
    writeValueToStream(state, type, place, handler.stream);
  } else {
    writeCopyToStream(state, type, loadPointer(state, place), handler.stream);
  }
}

/// The list whose elements change goes without them: each pass gets its own.
void writeCaptures(const TransferHandler& handler) {
  for (int64_t i = 0; i < handler.captureCount(); i++) {
    // Nothing is written for the list of results, because `readCaptures` makes a new one on the
    // other side.
    if (i == handler.loop.resultCapture) continue;
    if (i == 0 && handler.changesElements) {
      Id<Type> element = typeElementOf(handler.state.context, handler.captureType(0));
      // An empty list of the same element type stands in, so that the reader still finds a list at
      // this position. It belongs to this code, which releases it once it is written.
      Id<LirNode> list = callRuntimeFunction(handler.state, RuntimeFunction::ListNew,
                                             {getTypeDescriptor(handler.state, element)});
      callRuntimeFunction(handler.state, RuntimeFunction::StreamWriteList, {handler.stream, list});
      callRuntimeFunction(handler.state, RuntimeFunction::Release, {list});
      continue;
    }
    writeCapture(handler, handler.captureType(i), handler.storage(handler.frame, i));
  }
}

// Builds a frame like that of the sender: a block for the addresses, one block per variable and,
// for a captured address, another for the value behind it. `freeFrame` gives them all back.
Id<LirNode> readCaptures(const TransferHandler& handler) {
  CodegenState& state = handler.state;
  LowIrModule& module = state.module;
  auto allocate = [&](int64_t size) {
    return callRuntimeFunction(state, RuntimeFunction::MemoryAlloc, {constInt64(state, size)});
  };
  // Without captures there is still room for one address, so the size is never 0.
  Id<LirNode> frame = allocate(std::max<int64_t>(1, handler.captureCount()) * 8);
  for (int64_t i = 0; i < handler.captureCount(); i++) {
    Id<Type> type = handler.captureType(i);
    // At least 8 bytes, so that the place also holds a pointer.
    Id<LirNode> place = allocate(std::max<int64_t>(8, typeSizeOf(state, type)));
    if (i == handler.loop.resultCapture) {
      Id<LirNode> list =
          callRuntimeFunction(state, RuntimeFunction::ListNew,
                              {getTypeDescriptor(state, typeElementOf(state.context, type))});
      // Sets the count in advance, so that the passes find a place for their results.
      callRuntimeFunction(state, RuntimeFunction::ListSetCount, {list, handler.word2});
      lirStore(module, Pointer, list, place);
    } else if (Id<Type> behind = typeBehindAddress(state, type)) {
      Id<LirNode> value = allocate(std::max<int64_t>(8, typeSizeOf(state, behind)));
      readValueFromStream(state, behind, handler.stream, value);
      lirStore(module, Pointer, value, place);
    } else if (!canTravelInStream(state, type)) {
      readCopyFromStream(state, type, handler.stream, place);
    } else {
      readValueFromStream(state, type, handler.stream, place);
    }
    lirStore(module, Pointer, place, lirAddOffset(module, frame, i * 8));
  }
  // The list arrived empty and now gets its full count, so that elements can be read into their
  // places. For chunks the total is variable 2 of the frame, which is why this comes after the
  // loop that fills the frame.
  if (handler.changesElements) {
    Id<LirNode> count = handler.isChunked() ? handler.number(frame, 2) : handler.word2;
    callRuntimeFunction(state, RuntimeFunction::ListSetCount, {handler.object(frame, 0), count});
  }
  return frame;
}

/// Sends or receives what the workers made: the results, and the elements that they changed.
void transferResults(const TransferHandler& handler, TransferStep step) {
  CodegenState& state = handler.state;
  Id<LirNode> frame = handler.frame;
  int64_t result = handler.loop.resultCapture;
  bool isWrite = step == TransferStep::WriteResults;
  // Results move in the two result steps alone; `WriteElements` and `ReadElements` skip them and
  // go on to the elements.
  if ((isWrite || step == TransferStep::ReadResults) && result >= 0) {
    callRuntimeFunction(
        state, isWrite ? RuntimeFunction::StreamWriteResults : RuntimeFunction::StreamReadResults,
        {handler.stream, handler.object(frame, result), handler.word1, handler.word2});
  }
  if (handler.changesElements) {
    // In a loop over chunks, variable 1 is the size of a chunk and variable 2 the total. Otherwise
    // a pass stands for one element and the total comes with the request.
    Id<LirNode> unit = handler.isChunked() ? handler.number(frame, 1) : constInt64(state, 1);
    Id<LirNode> total = handler.isChunked() ? handler.number(frame, 2) : handler.word2;
    // Both writing steps send 0, reading elements sends 1 and reading results sends 2, so the
    // runtime can tell the two directions of a read apart.
    int64_t code = step == TransferStep::ReadResults    ? 2
                   : step == TransferStep::ReadElements ? 1
                                                        : 0;
    callRuntimeFunction(state, RuntimeFunction::StreamElements,
                        {handler.stream, handler.object(frame, 0), handler.word1, handler.word2,
                         unit, total, constInt64(state, code)});
  }
}

// Undoes `readCaptures`. A value is released before its memory goes, and the frame goes last,
// because the addresses of the variables are read from it.
void freeFrame(const TransferHandler& handler) {
  CodegenState& state = handler.state;
  for (int64_t i = 0; i < handler.captureCount(); i++) {
    Id<LirNode> place = handler.storage(handler.frame, i);
    if (Id<Type> behind = typeBehindAddress(state, handler.captureType(i))) {
      Id<LirNode> value = loadPointer(state, place);
      releaseValueAt(state, behind, value);
      callRuntimeFunction(state, RuntimeFunction::MemoryFree, {value});
    } else {
      releaseValueAt(state, handler.captureType(i), place);
    }
    callRuntimeFunction(state, RuntimeFunction::MemoryFree, {place});
  }
  callRuntimeFunction(state, RuntimeFunction::MemoryFree, {handler.frame});
}

/// Stands for the handler of a loop that may wait, but must stay on the page.
constexpr int64_t staysOnPage = 1;

/// Whether the calls may use functions of the page. In a worker these know none of its elements.
bool usesPage(const CodegenState& state, const TaskLoop& loop) {
  return state.program.externalCalls.contains(loop.call);
}

bool canTravel(const CodegenState& state, const TaskLoop& loop) {
  // These two sources never travel, whatever they capture.
  if (loop.source == ParallelSource::None || loop.source == ParallelSource::Pool) return false;
  auto mayHoldElement = [&](Id<Type> part) {
    TypeKind kind = typeKindOf(state.context, part);
    return kind == TypeKind::Handle || kind == TypeKind::Reference;
  };
  return std::ranges::all_of(loop.captureTypes, [&](Id<Type> type) {
    // If the calls use functions of the page, a handle or reference anywhere inside a capture
    // keeps the loop from travelling.
    if (usesPage(state, loop) && anyInside(state.context, type, mayHoldElement)) return false;
    Id<Type> behind = typeBehindAddress(state, type);
    // For a captured address the value behind it has to fit in the stream; the address itself
    // means nothing elsewhere.
    if (canTravelInStream(state, behind ? behind : type)) return true;
    // Two copies would hide that both variables may have the same object.
    return canTravelAsCopy(state, type) && std::ranges::count(loop.captureTypes, type) == 1;
  });
}

/// Whether a worker with a copy of the page's memory can give back what the passes made there.
bool canReturnFromCopy(const CodegenState& state, const TaskLoop& loop) {
  if (usesPage(state, loop)) return false;
  // The elements must travel in a stream and hold no references, because a reference made in the
  // copy would lead into the worker's memory.
  auto isPlain = [&](Id<Type> list) {
    Id<Type> element = typeElementOf(state.context, list);
    return canTravelInStream(state, element) &&
           !anyInside(state.context, element, [&](Id<Type> part) {
             return typeKindOf(state.context, part) == TypeKind::Reference;
           });
  };
  // Only what comes back is checked, the results and the changed elements; the other captures are
  // already in the copied memory.
  return (loop.resultCapture < 0 || isPlain(loop.captureTypes[size_t(loop.resultCapture)])) &&
         (!changesElements(state, loop) || isPlain(loop.captureTypes[0]));
}

/// Whether a loop has the step, by whether its variables travel.
bool isStepOf(TransferStep step, bool travels) {
  // A loop whose variables travel has every step but `NeedsMemory`; any other loop has the two
  // result steps and `NeedsMemory`.
  switch (step) {
    case TransferStep::WriteCaptures:
    case TransferStep::ReadCaptures:
    case TransferStep::FreeFrame:
    case TransferStep::WriteElements:
    case TransferStep::ReadElements: return travels;
    case TransferStep::WriteResults:
    case TransferStep::ReadResults: return true;
    case TransferStep::NeedsMemory: return !travels;
  }
  failCheck("unknown step of a transfer");
}

/// None when the loop must stay on the page.
Id<LirFunction> transferHandler(CodegenState& state, Id<TaskLoop> id) {
  const TaskLoop& loop = state.program.taskLoops[id];
  // The elements of a group stand anywhere in the list.
  if (loop.source == ParallelSource::Groups && changesElements(state, loop)) return {};
  // Travelling variables are tried first, then the copy of the whole memory. If neither works
  // there is no handler, and `runLoop` marks the loop as one for the page.
  bool travels = canTravel(state, loop);
  if (!travels && !canReturnFromCopy(state, loop)) return {};
  LowIrModule& module = state.module;
  // The index of the loop keeps the handlers of two loops in one function apart.
  Text name(
      joinTexts(transferPrefix, state.program.functions[loop.function].displayName, '.', id.index));
  return getHelperFunction(state, name, {Pointer, Pointer, Pointer}, Pointer, [&] {
    TransferHandler handler{state, loop};
    handler.changesElements = changesElements(state, loop);
    handler.frame = lirParam(module, 0, Pointer);
    handler.stream = lirParam(module, 1, Pointer);
    Id<LirNode> block = lirParam(module, 2, Pointer);
    auto word = [&](int64_t offset) {
      return lirLoad(module, Int64, lirAddOffset(module, block, offset));
    };
    Id<LirNode> operation = word(TransferBlockLayout::operation);
    handler.word1 = word(TransferBlockLayout::word1);
    handler.word2 = word(TransferBlockLayout::word2);
    auto returnNull = [&] { lirReturn(module, nullPointer(state)); };
    // Generates a chain of comparisons, one for each step that the loop has. A request for a step
    // that it lacks falls through to the null at the end; that is how the answer to `NeedsMemory`
    // tells the two kinds of loop apart.
    for (int i = 0; i <= int(TransferStep::Last); i++) {
      if (!isStepOf(TransferStep(i), travels)) continue;
      Id<LirNode> isThis =
          lirIntCompare(module, LirCompareCode::Equal, operation, constInt64(state, i));
      branchOn(module, isThis, [&] {
        switch (TransferStep(i)) {
          case TransferStep::WriteCaptures: writeCaptures(handler); break;
          // Returns from the generated function here, so the null return behind the switch must
          // not follow; the same holds for `NeedsMemory`.
          case TransferStep::ReadCaptures: return lirReturn(module, readCaptures(handler));
          case TransferStep::FreeFrame: freeFrame(handler); break;
          case TransferStep::NeedsMemory: return lirReturn(module, handler.frame);
          default: transferResults(handler, TransferStep(i));
        }
        returnNull();
      });
    }
    returnNull();
  });
}

/// No element may share a list or map with another one, or with anything else that the calls read.
void separateElements(CodegenState& state, Id<LirNode> list, Id<Type> type) {
  // Elements without reference counts share nothing, so there is nothing to separate.
  Id<Type> element = typeElementOf(state.context, type);
  if (!needsRefCounting(state, element)) return;
  LowIrModule& module = state.module;
  Id<LirNode> first = lirLoad(module, Pointer, lirAddOffset(module, list, ListObject::data));
  Id<LirNode> count = lirLoad(module, Int64, lirAddOffset(module, list, ListObject::count));
  callRuntimeFunction(state, RuntimeFunction::ArrayDetach,
                      {detachHelperAddress(state, element), first, count,
                       constInt64(state, typeSizeOf(state, element))});
}

void runLoop(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  const TaskLoop& loop = state.program.taskLoops[{int32_t(node.integer)}];
  Id<LirNode> handler{};
  // A function that must not wait runs its loops at once, and without the page's turns between
  // them.
  if (state.context.target.usesWorkers &&
      state.program.functions[state.currentFunction].maySuspend) {
    Id<LirFunction> function = transferHandler(state, {int32_t(node.integer)});
    // The last argument of the run takes one of three forms: the address of a handler,
    // `staysOnPage`, or 0 when no workers are used or the function must not wait.
    handler = function ? functionAddress(state, function) : constInt64(state, staysOnPage);
  }
  if (!handler) handler = constInt64(state, 0);

  // Calls that may read the whole list find it as it was before the loop: the changes are made to a
  // copy, whose elements the list takes over at the end.
  Id<LirNode> frame = operandValue(state, node, 1);
  Id<LirNode> list{};
  Id<LirNode> copy{};
  if (changesElements(state, loop)) {
    Id<Type> type = loop.captureTypes[0];
    // Operand 3 is the list itself, while the frame holds the address of the variable with the
    // list.
    list = operandValue(state, node, 3);
    if (mayReadOtherElements(state, loop)) {
      Id<LirNode> helper = cloneHelperAddress(state, typeElementOf(state.context, type));
      copy = callRuntimeFunction(state, RuntimeFunction::ListClone, {list, helper});
      // The first entry of the frame is redirected to a stack slot with the copy. The passes then
      // change the copy, while other captures still lead to the untouched list.
      Id<LirNode> slot = lirNewStackSlot(module, 8, 8);
      lirStore(module, Pointer, copy, slot);
      lirMarkedStore(module, Pointer, slot, frame);
    } else {
      // Nothing else can read the list, so the elements are changed in place and a copy of the
      // whole list is spared.
      separateElements(state, list, type);
    }
  }
  callRuntimeFunction(state, RuntimeFunction::LoopRun,
                      {operandValue(state, node, 0), frame, operandValue(state, node, 2), handler},
                      node.location);
  // Has to follow the run, since until then the copy is still being changed.
  if (copy) callRuntimeFunction(state, RuntimeFunction::LoopTakeElements, {list, copy});
}

}  // namespace

// Returns the value of an operation, or no node for one that has none. `node.integer` serves as a
// flag for some operations and as the id of the loop for `LoopRun`; `node.target` is the position
// of a variable in the frame.
Id<LirNode> lowerLoopOperation(CodegenState& state, const IrNode& node) {
  using Op = BuiltinOperation;
  LowIrModule& module = state.module;
  auto value = [&](int i) { return operandValue(state, node, i); };
  auto flag = [&] { return boolConst(state, node.integer == 1); };
  auto location = [&] { return locationValue(state, node.location); };
  auto call = [&](RuntimeFunction function, LirValues arguments) {
    return callRuntimeFunction(state, function, arguments, node.location);
  };
  switch (node.builtin) {
    case Op::LoopOpen: return call(RuntimeFunction::LoopOpen, {value(0), flag()});
    case Op::LoopClose: call(RuntimeFunction::LoopClose, {value(0), value(1), flag()}); return {};
    case Op::LoopChunkCount:
      return call(RuntimeFunction::LoopChunkCount, {value(0), value(1), location()});
    case Op::LoopChunk:
      return call(RuntimeFunction::LoopChunk, {value(0), value(1), value(2), value(3)});
    case Op::LoopEndChunk: call(RuntimeFunction::LoopEndChunk, {value(0), location()}); return {};
    case Op::LoopCheckGroups:
      call(RuntimeFunction::LoopCheckGroups, {value(0), value(1), location()});
      return {};
    case Op::LoopGroup: return call(RuntimeFunction::LoopGroup, {value(0), value(1), value(2)});
    case Op::LoopEndGroup:
      call(RuntimeFunction::LoopEndGroup,
           {value(0), value(1), value(2), value(3), flag(), location()});
      return {};
    case Op::LoopRangeCount:
      return call(RuntimeFunction::LoopRangeCount, {value(0), value(1), value(2), location()});
    case Op::LoopResultList: {
      // The destination is the list, so its element type decides the descriptor. The count is set
      // before the loop runs, and `LoopStoreResult` then fills the places by index, in whatever
      // order the passes end.
      Id<Type> element = typeElementOf(state.context, destinationType(state, node));
      Id<LirNode> list =
          callRuntimeFunction(state, RuntimeFunction::ListNew, {getTypeDescriptor(state, element)});
      callRuntimeFunction(state, RuntimeFunction::ListSetCount, {list, value(0)});
      return list;
    }
    case Op::LoopFrameNew: return call(RuntimeFunction::LoopFrameNew, {value(0)});
    case Op::LoopFrameStore:
      // Entries are 8 bytes wide, as `TransferHandler::storage` expects: target 3 is at byte 24.
      lirMarkedStore(module, Pointer, value(1),
                     lirAddOffset(module, value(0), int64_t(8) * node.target));
      return {};
    case Op::LoopFrameAddress:
      return lirLoad(module, Pointer, lirAddOffset(module, value(0), int64_t(8) * node.target));
    case Op::LoopRun: runLoop(state, node); return {};
    case Op::LoopStoreResult: {
      Id<Type> type = operandType(state, node, 2);
      Id<LirNode> place =
          callRuntimeFunction(state, RuntimeFunction::ListElementAddress, {value(0), value(1)});
      // The operand keeps its own reference, so the copy in the list needs another one. The retain
      // works on `place` and therefore has to come after the copy.
      copyValue(state, place, operandSlot(state, node, 2), type);
      retainValueAt(state, type, place);
      return {};
    }
    default: failCheck("not an operation of parallel loops");
  }
}

}  // namespace rung
