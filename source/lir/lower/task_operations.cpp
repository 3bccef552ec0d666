/*
 * Lowers the operations on channels and tasks to library calls. Starting a task or calling into
 * another thread packs the arguments into an allocated block and passes it on with a generated
 * trampoline, which unpacks them, calls the function and releases the arguments. The block of a
 * started task is freed by its trampoline. The record of a call is freed by the caller, after it
 * has taken the result out. Trampoline and caller must therefore agree on the offsets and on who
 * holds which reference.
 */
#include "lir/lower/task_operations.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/nullable_values.h"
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
#include "model/declaration_queries.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirValueType;

/// Argument i of a task, which stands at `place`, as its function takes it: receivers and
/// parameters that are only read as the address of the record, which the task's block of arguments
/// keeps alive.
Id<LirNode> taskArgument(CodegenState& state, Id<IrFunction> function, size_t i, Id<Type> type,
                         Id<LirNode> place) {
  const IrFunction& row = state.program.functions[function];
  // The index i counts parameters and locals alike, so the parameters have to be the first locals
  // of the function.
  bool wantsAddress =
      i < row.locals.size() && typeKindOf(state.context, row.locals[i].type) == TypeKind::Address;
  // An argument that is itself an address is passed on as it is; taking the address of its place
  // would add one level too many.
  if (!wantsAddress || typeKindOf(state.context, type) == TypeKind::Address) {
    return argumentValue(state, place, type);
  }
  // A record that is not boxed lies in the block itself, so its place is the address wanted. For a
  // boxed one the block holds a pointer to the object, whose fields begin behind the object's
  // header.
  if (!isBoxedRecordType(state, type)) return place;
  return lirAddOffset(state.module, lirLoad(state.module, Pointer, place), Object::firstField);
}

/// The function that a new task runs: it takes the arguments out of a block of memory, calls
/// `function`, releases the arguments and the result, and frees the block.
Id<LirFunction> getStartTrampoline(CodegenState& state, Id<IrFunction> function,
                                   LirList<Id<Type>> argumentTypes, LirList<int64_t> offsets) {
  LowIrModule& module = state.module;
  const IrFunction& row = state.program.functions[function];
  // The argument types are part of the name, because the body depends on them. The offsets need
  // not be, since they follow from the types: equal types give equal offsets.
  std::string text = joinTexts(taskPrefix, row.displayName);
  for (Id<Type> type : argumentTypes) text += joinTexts(".", typeSymbolText(state.context, type));
  return getHelperFunction(state, Text(text), {Pointer}, None, [&] {
    Id<LirNode> block = lirParam(module, 0, Pointer);
    std::vector<Id<LirNode>> arguments;
    for (size_t i = 0; i < argumentTypes.size(); i++) {
      arguments.push_back(taskArgument(state, function, i, argumentTypes[i],
                                       lirAddOffset(module, block, offsets[i])));
    }
    Id<LirNode> result = callIrFunction(state, function, arguments);
    // Nobody waits for the result of a started task, so its references end here. Releasing works
    // on an address, which is why a result that did not come back in memory is first stored in a
    // slot.
    if (needsRefCounting(state, row.resultType)) {
      if (!returnsViaHiddenPointer(state, function)) {
        Id<LirNode> slot = newValueSlot(state, row.resultType);
        storeTypedValue(state, row.resultType, result, slot);
        result = slot;
      }
      releaseValueAt(state, row.resultType, result);
    }
    // The arguments are released after the call, as the function may have worked on addresses
    // inside the block. The block itself can go only after that.
    for (size_t i = 0; i < argumentTypes.size(); i++) {
      releaseValueAt(state, argumentTypes[i], lirAddOffset(module, block, offsets[i]));
    }
    callRuntimeFunction(state, RuntimeFunction::MemoryFree, {block});
  });
}

void lowerTaskStart(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  std::vector<Id<Type>> types;
  std::vector<int64_t> offsets;
  int64_t size = 0;
  for (int i = 0; i < node.operands.count; i++) {
    types.push_back(operandType(state, node, i));
    offsets.push_back(size);
    // Places are multiples of 8. Arguments of 4, 16 and 1 bytes get the offsets 0, 8 and 24, and
    // the block has 32 bytes.
    size += alignUp(typeSizeOf(state, types.back()), 8);
  }
  // A task without arguments still gets a block of 8 bytes, so the trampoline has one to free in
  // every case.
  Id<LirNode> block = callRuntimeFunction(state, RuntimeFunction::MemoryAlloc,
                                          {constInt64(state, std::max<int64_t>(size, 8))});
  for (int i = 0; i < node.operands.count; i++) {
    // The values are copied without a retain, yet the trampoline releases them: the references of
    // the operands pass to the block. lowerTaskCall differs here and retains its copies.
    copyValue(state, lirAddOffset(module, block, offsets[size_t(i)]), operandSlot(state, node, i),
              types[size_t(i)]);
  }
  Id<LirFunction> trampoline =
      getStartTrampoline(state, Id<IrFunction>{node.target}, types, offsets);
  Id<LirNode> start = functionAddress(state, trampoline);
  // In this form the library also gets operand 0 by itself. It stands in the block too, as the
  // first argument of the function.
  if (node.integer == 1) {
    callRuntimeFunction(
        state, RuntimeFunction::TaskStartOwned,
        {start, block, operandValue(state, node, 0), locationValue(state, node.location)},
        node.location);
  } else {
    callRuntimeFunction(state, RuntimeFunction::TaskStart,
                        {start, block, locationValue(state, node.location)}, node.location);
  }
}

void lowerTaskPoll(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  // Polling is kept cheap by a countdown in the block of the thread. The library is called when
  // the lowered count is 0 or less: from 3, the first two polls only store 2 and 1, and the third
  // one calls.
  Id<LirNode> place = lirAddOffset(module, threadBlockAddress(state), ThreadBlock::pollCountdown);
  Id<LirNode> left =
      arithmetic(state, LirOpKind::Subtract, lirLoad(module, Int64, place), constInt64(state, 1));
  lirStore(module, Int64, left, place);
  Id<LirNode> isDue =
      lirIntCompare(module, LirCompareCode::SignedLessOrEqual, left, constInt64(state, 0));
  branchOn(module, isDue,
           [&] { callRuntimeFunction(state, RuntimeFunction::TaskPoll, {}, node.location); });
}

/// Added to the mode of a call that reaches foreign code.
constexpr int64_t foreignCallMark = 4;
/// In the mode of a call of the standard library, which does nothing but for its result.
constexpr int64_t libraryCallMark = 8;

bool reachesForeignCode(const CodegenState& state, const IrNode& node) {
  return state.program.externalCalls.contains(state.program.nodes.idOf(node));
}

/// What the other thread runs: (record).
Id<LirFunction> getCallTrampoline(CodegenState& state, const TaskCall& call) {
  LowIrModule& module = state.module;
  const IrFunction& function = state.program.functions[call.function];
  // The mode belongs to the name as well, because the treatment of the result below depends on it.
  std::string text = joinTexts(taskPrefix, int64_t(call.mode), '.', function.displayName);
  for (Id<Type> type : call.types) text += joinTexts('.', typeSymbolText(state.context, type));
  return getHelperFunction(state, Text(text), {Pointer}, None, [&] {
    Id<LirNode> record = lirParam(module, 0, Pointer);
    std::vector<Id<LirNode>> places;
    std::vector<Id<LirNode>> arguments;
    for (size_t i = 0; i < call.types.size(); i++) {
      // The places are kept beside the arguments, since the release at the end needs the address
      // in the record even where the function took a value.
      places.push_back(lirAddOffset(module, record, call.offsets[i]));
      arguments.push_back(taskArgument(state, call.function, i, call.types[i], places[i]));
    }
    Id<LirNode> value = callIrFunction(state, call.function, arguments, {}, function.location);
    Id<Type> resultType = function.resultType;
    if (!isNoValue(state, resultType)) {
      bool isInMemory = returnsViaHiddenPointer(state, call.function);
      // copyValue and the steps after it work on addresses, so a result that came back as a value
      // is put into a slot first.
      if (!isInMemory) {
        Id<LirNode> slot = newValueSlot(state, resultType);
        storeTypedValue(state, resultType, value, slot);
        value = slot;
      }
      Id<LirNode> result = lirAddOffset(module, record, call.resultOffset);
      copyValue(state, result, value, resultType);
      // The result must not share anything with what stays on this thread: a parallel object, or
      // tasks that the function has started.
      if (call.mode != TaskCallMode::Construction && needsRefCounting(state, resultType)) {
        // After the copy, both places hold the same references without having counted them twice.
        // In the memory case the record's copy is cloned and the original is then released on its
        // own. In the other case the record's copy is the one that carries on, so the slot must
        // not be released too.
        if (isInMemory) {
          cloneValueAt(state, resultType, result);
          releaseValueAt(state, resultType, value);
        } else {
          detachValueAt(state, resultType, result);
        }
      }
    }
    // Released only when the result is finished, since the result may have referred to objects of
    // the arguments.
    for (size_t i = 0; i < call.types.size(); i++) releaseValueAt(state, call.types[i], places[i]);
    // This has to be the last use of the record: the calling side reads the result and frees the
    // memory once its library call is over.
    callRuntimeFunction(state, RuntimeFunction::TaskCallDone, {record});
  });
}

void lowerTaskCall(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  bool isWeb = state.context.target.usesWorkers;
  TaskCall call{.function = {node.target}, .mode = TaskCallMode(node.integer)};
  // The space in front of this offset belongs to the record's own layout. Two arguments of 4 and
  // 16 bytes stand at this offset and 8 behind it, and the result 24 behind it.
  int64_t end = TaskRecordLayout::arguments;
  // Operand 0 is not an argument of the function but goes to the library. This is why argument i
  // is operand i + 1 further down.
  for (int i = 1; i < node.operands.count; i++) {
    Id<Type> type = operandType(state, node, i);
    call.types.push_back(type);
    call.offsets.push_back(end);
    end += alignUp(typeSizeOf(state, type), 8);
  }
  call.resultOffset = end;
  Id<Type> resultType = state.program.functions[call.function].resultType;
  // A function without a value gets no room for a result, and the trampoline then writes none.
  if (!isNoValue(state, resultType)) end += alignUp(typeSizeOf(state, resultType), 8);

  Id<LirNode> record =
      callRuntimeFunction(state, RuntimeFunction::MemoryAlloc, {constInt64(state, end)});
  bool sendsReceiver = isWeb && call.mode == TaskCallMode::ParallelObject &&
                       state.program.functions[call.function].hasReceiver;
  // The copies are retained because the operands stay with the caller, while the trampoline
  // releases what stands in the record.
  for (size_t i = 0; i < call.types.size(); i++) {
    Id<LirNode> place = lirAddOffset(module, record, call.offsets[i]);
    copyValue(state, place, operandSlot(state, node, int(i) + 1), call.types[i]);
    // On the web the receiver is the number of an object that lives elsewhere.
    if (i > 0 || !sendsReceiver) retainValueAt(state, call.types[i], place);
  }

  std::vector<Id<LirNode>> arguments{operandValue(state, node, 0)};
  Id<LirNode> trampoline = functionAddress(state, getCallTrampoline(state, call));
  // With workers the library takes two arguments more, the marshal function for this record and
  // the record's size. The mode is then passed without the marks.
  if (isWeb) {
    Id<LirFunction> stream = getMarshalHelper(state, call);
    arguments.insert(arguments.end(), {constInt64(state, int64_t(call.mode)), trampoline, record,
                                       functionAddress(state, stream), constInt64(state, end)});
  } else {
    bool isLibraryCall =
        isBuiltinModule(state.context, state.program.functions[call.function].module);
    // The modes are 0 to 2, so the marks 4 and 8 can be added without touching them. A
    // ParallelObject call of a library function that reaches foreign code gives 2 + 4 + 8 = 14.
    int64_t mode = int64_t(call.mode) + (reachesForeignCode(state, node) ? foreignCallMark : 0) +
                   (isLibraryCall ? libraryCallMark : 0);
    arguments.insert(arguments.end(), {constInt64(state, mode), trampoline, record});
  }
  callRuntimeFunction(state, RuntimeFunction::TaskCall, arguments, node.location);
  if (node.destination && !isNoValue(state, resultType)) {
    // The result moves out of the record without a change of counts, so freeing the record must
    // not release it.
    copyValue(state, destinationSlot(state, node), lirAddOffset(module, record, call.resultOffset),
              destinationType(state, node));
  }
  callRuntimeFunction(state, RuntimeFunction::MemoryFree, {record});
}

}  // namespace

Id<LirNode> lowerTaskOperation(CodegenState& state, const IrNode& node) {
  using Op = BuiltinOperation;
  using Run = RuntimeFunction;
  auto value = [&](int i) { return operandValue(state, node, i); };
  // For operations without a value: makes the call and returns no node, so that a case can end
  // with it.
  auto run = [&](Run function, LirValues arguments) {
    callRuntimeFunction(state, function, arguments, node.location);
    return Id<LirNode>{};
  };
  switch (node.builtin) {
    case Op::ChannelNew: {
      Id<Type> element = typeElementOf(state.context, destinationType(state, node));
      Id<LirNode> descriptor = getTypeDescriptor(state, element);
      Id<LirNode> capacity =
          node.operands.empty() ? constInt64(state, 0) : operandAsInt(state, node, 0);
      return callRuntimeFunction(state, Run::ChannelNew, {descriptor, capacity}, node.location);
    }
    case Op::ChannelLength: {
      Id<LirNode> count = lirAddOffset(state.module, value(0), ChannelObject::count);
      // Without threads nothing can change the count in between, so a plain load will do.
      // Otherwise adding 0 reads the count atomically and leaves it as it was.
      if (!state.context.target.usesThreads) return lirRawLoad(state.module, Int64, count);
      // Other threads change it at any time: a loop may wait for that.
      return lirIntrinsic(state.module, LirIntrinsicKind::AtomicAdd, Int64,
                          {count, constInt64(state, 0)});
    }
    case Op::ChannelSend:
      return run(Run::ChannelSend,
                 {value(0), operandSlot(state, node, 1), locationValue(state, node.location)});
    case Op::ChannelTryReceive:
      // The result is stored at the destination of the node by this call, so no value is returned.
      callRuntimeIntoNullable(state, node, Run::ChannelTryReceive, {value(0)});
      return {};
    case Op::ChannelReceive: {
      // The value is moved out of the channel even when the program does not want it.
      Id<Type> element = typeElementOf(state.context, operandType(state, node, 0));
      Id<LirNode> place =
          node.destination ? destinationSlot(state, node) : newValueSlot(state, element);
      run(Run::ChannelReceive, {value(0), place, locationValue(state, node.location)});
      // An unwanted value sits in a temporary slot that nothing else reads, so its references have
      // to end here.
      if (!node.destination) releaseValueAt(state, element, place);
      return {};
    }
    case Op::Sleep: return run(Run::Sleep, {value(0)});
    case Op::TaskStart: lowerTaskStart(state, node); return {};
    case Op::TaskYield: return run(Run::TaskYield, {});
    case Op::TaskExiting: return callRuntimeFunction(state, Run::TaskExiting, {});
    case Op::TaskCancel: return run(Run::TaskCancel, {value(0)});
    case Op::TaskPoll: lowerTaskPoll(state, node); return {};
    case Op::TaskCall: lowerTaskCall(state, node); return {};
    case Op::TaskNewIdentifier:
      return callRuntimeFunction(state, Run::TaskNewIdentifier,
                                 {boolConst(state, reachesForeignCode(state, node))},
                                 node.location);
    case Op::TaskReleaseObject: return run(Run::TaskReleaseObject, {value(0), value(1)});
    // An operation that is routed here without a case of its own stops the compiler.
    default: failCheck("not an operation of tasks");
  }
}

}  // namespace rung
