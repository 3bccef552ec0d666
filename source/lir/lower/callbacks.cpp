/*
 * Generates the C functions through which foreign code calls closures, and the code that obtains
 * their addresses. At run time callbackPointer registers an interface value and gets a slot; the
 * trampoline of that slot finds the closure again, receives the C arguments, calls through the
 * dispatch table and hands back the result. The trampoline calls the closure directly, or passes a
 * frame to an inner function when the module uses threads outside the web, or starts a task for a
 * waiting callback without a result. The closure and the strings are counted references, so each
 * of these routes has to release them.
 */
#include "lir/lower/callbacks.h"

#include "lir/lower/branching.h"
#include "lir/lower/foreign_entries.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/interface_values.h"
#include "lir/lower/library_turns.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

// This text goes into the names of the registry and the slot table, so callbacks with the same
// text come to the same names.
std::string interfaceTypeText(const CodegenState& state, Id<IrCallback> callback) {
  Id<IrInterface> interface = state.program.callbacks[callback].interface;
  return typeSymbolText(state.context, state.program.interfaces[interface].type);
}

/// The data in which the library keeps the callbacks of an interface that foreign code calls.
Id<LirSymbol> callbackRegistry(CodegenState& state, Id<IrCallback> callback) {
  Text name(joinTexts(callbackRegistryPrefix, interfaceTypeText(state, callback)));
  return getNamedGlobal(state, name, callbackRegistrySize);
}

/// A C function for one slot of a callback type: it calls the closure that the slot holds.
struct CallbackFunction {
  // Refers to a row of the program's callback list, so this description must not outlive that row.
  const IrCallback& callback;
  Id<IrCallback> id{};
  int64_t slot = 0;
  std::string suffix{};           // of the names of the generated functions
  std::vector<Id<Type>> types{};  // of the parameters
  ForeignEntry entry{};
};

bool isWeb(const CodegenState& state) { return state.context.target.platform == Platform::Web; }

// Gathers what the generators below share. The slot is part of the suffix, as in ".3" for slot 3,
// which keeps the functions of different slots apart. `types` has the order of the parameters, and
// the helpers match it by index with the received values.
CallbackFunction describeCallback(CodegenState& state, Id<IrCallback> id, int64_t slot) {
  const IrCallback& row = state.program.callbacks[id];
  const Function& signature = state.context.functions[row.function];
  CallbackFunction function{.callback = row, .id = id, .slot = slot};
  function.suffix = joinTexts(interfaceTypeText(state, id), '.', slot);
  for (Id<Parameter> parameter : signature.parameters) {
    function.types.push_back(state.context.parameters[parameter].type);
  }
  function.entry = describeForeignEntry(state, function.types, signature.resultType);
  return function;
}

// The request for the system convention counts on Windows only; on other platforms it changes
// nothing.
LirCallConvention conventionOf(const CodegenState& state, const IrCallback& callback) {
  return state.context.target.platform == Platform::Windows && callback.systemConvention
             ? LirCallConvention::PlatformCalleePops
             : LirCallConvention::Platform;
}

/// The type in which the closure's function returns its result.
LirValueType resultTypeOf(CodegenState& state, const CallbackFunction& function) {
  Id<Type> result = function.entry.result;
  return isNoValue(state, result) ? None : valueClassType(state, result);
}

Id<LirNode> zeroOf(LowIrModule& module, LirValueType type) {
  return isFloat(type) ? lirFloatConst(module, type, 0) : lirIntConst(module, type, 0);
}

/// Makes strings of the texts that C passed; a page passes strings.
void readTexts(CodegenState& state, const CallbackFunction& function,
               std::vector<Id<LirNode>>& received) {
  if (isWeb(state)) return;
  // Replaces the C pointers in place, so later steps see strings at the same index. Each string
  // made here is a reference that releaseTexts must drop after the call.
  for (size_t i = 0; i < received.size(); i++) {
    if (!isStringLikeType(state, function.types[i])) continue;
    received[i] =
        callRuntimeFunction(state,
                            function.callback.utf16Texts ? RuntimeFunction::StringFromCWide
                                                         : RuntimeFunction::StringFromC,
                            {received[i], boolConst(state, true)});
  }
}

// Unlike readTexts this also runs on the web, so the strings that a page passed are released here,
// too.
void releaseTexts(CodegenState& state, const CallbackFunction& function,
                  std::span<const Id<LirNode>> received) {
  for (size_t i = 0; i < received.size(); i++) {
    if (!isStringLikeType(state, function.types[i])) continue;
    callRuntimeFunction(state, RuntimeFunction::Release, {received[i]});
  }
}

/// Calls the function behind the closure, which may want a buffer for its result.
Id<LirNode> callClosure(CodegenState& state, const CallbackFunction& function, Id<LirNode> closure,
                        std::span<const Id<LirNode>> received, Id<LirNode> buffer) {
  LowIrModule& module = state.module;
  auto word = [&](int64_t offset) {
    return lirRawLoad(module, Pointer, lirAddOffset(module, closure, offset));
  };
  // The callee expects the result buffer first, if there is one, then the object, then the
  // parameters: (buffer, object, a, b) for two parameters.
  std::vector<Id<LirNode>> arguments;
  if (buffer) arguments.push_back(buffer);
  arguments.push_back(word(CallbackClosureLayout::object));
  Id<LirNode> table = word(CallbackClosureLayout::table);
  arguments.insert(arguments.end(), received.begin(), received.end());
  // `callback.slot` is the place of the function in the dispatch table. It is not `function.slot`,
  // which is the place of the closure in the registry.
  Id<LirNode> callee =
      loadPointer(state, table, DispatchTableLayout::function(function.callback.slot));
  Id<LirNode> result = lirCallIndirect(module, callee, resultTypeOf(state, function), arguments);
  // An indirect call does not show what it runs, so the mark is taken from the signature of the
  // callback.
  if (marksWaitingCalls(state)) {
    module.nodes[result].maySuspend =
        state.context.functions[function.callback.function].maySuspend;
  }
  callRuntimeFunction(state, RuntimeFunction::ElementsCheck, {});
  return result;
}

/// What C gets when no closure stands in the slot.
void clearResult(CodegenState& state, const CallbackFunction& function, Id<LirNode> buffer) {
  // Needs a buffer. Results that travel as a plain value are set with zeroOf instead.
  lirFill(state.module, buffer, typeSizeOf(state, function.entry.result), 0);
}

/// The closure in the slot, retained, or null. A callback may end its own registration, so the
/// trampoline keeps the closure while it runs.
Id<LirNode> findClosure(CodegenState& state, const CallbackFunction& function) {
  LowIrModule& module = state.module;
  // The web keeps no registry, so the lookup gets a null pointer there, together with slot 0, the
  // only one that pageTrampoline builds.
  Id<LirNode> registry = isWeb(state)
                             ? nullPointer(state)
                             : lirGlobalAddress(module, callbackRegistry(state, function.id));
  return callRuntimeFunction(state, RuntimeFunction::CallbackFind,
                             {registry, lirIntConst(module, Int64, function.slot)});
}

/// The closure and the arguments in the frame.
Id<LirNode> loadFrame(CodegenState& state, const CallbackFunction& function, Id<LirNode> frame,
                      std::vector<Id<LirNode>>& received) {
  LowIrModule& module = state.module;
  // Each parameter takes eight bytes whatever its type, so the third lies at `parameters` + 16.
  // storeArguments writes the same layout, and the two must change together.
  int64_t offset = CallbackFrameLayout::parameters;
  for (Id<Type> type : function.types) {
    received.push_back(
        lirLoad(module, valueClassType(state, type), lirAddOffset(module, frame, offset)));
    offset += 8;
  }
  return lirLoad(module, Pointer, lirAddOffset(module, frame, CallbackFrameLayout::closure));
}

// Writes only the words of the parameters. The closure and the other words of the frame are left
// to the caller.
void storeArguments(CodegenState& state, const CallbackFunction& function, Id<LirNode> frame,
                    std::span<const Id<LirNode>> received) {
  for (size_t i = 0; i < received.size(); i++) {
    int64_t offset = CallbackFrameLayout::parameters + 8 * int64_t(i);
    lirStore(state.module, valueClassType(state, function.types[i]), received[i],
             lirAddOffset(state.module, frame, offset));
  }
}

/// The part of a callback that runs as the closure's thread: (frame). It also drops the closure,
/// whose end belongs there, too. The last word of the frame receives the result, or holds the
/// address of its buffer.
Id<LirFunction> innerFunction(CodegenState& state, const CallbackFunction& function) {
  LowIrModule& module = state.module;
  Id<LirFunction> inner = beginHelperFunction(
      state, Text(joinTexts(callbackInnerPrefix, function.suffix)), {Pointer}, None);
  Id<LirNode> frame = lirParam(module, 0, Pointer);
  auto place = [&](int64_t offset) { return lirAddOffset(module, frame, offset); };
  std::vector<Id<LirNode>> received;
  Id<LirNode> closure = loadFrame(state, function, frame, received);
  // The result word follows the last parameter: with two parameters it is at `parameters` + 16.
  // writeContextBody computes the same offset on its side.
  int64_t offset = CallbackFrameLayout::parameters + 8 * int64_t(function.types.size());
  LirValueType resultType = resultTypeOf(state, function);
  Id<LirNode> buffer{};
  if (resultType != None && valueClass(state, function.entry.result) == ValueClass::Address) {
    buffer = lirLoad(module, Pointer, place(offset));
  }
  // The frame holds the texts as C passed them, because writeContextBody does not convert them.
  // The strings are therefore made and released within this function.
  readTexts(state, function, received);
  Id<LirNode> result = callClosure(state, function, closure, received, buffer);
  releaseTexts(state, function, received);
  // With a buffer the callee has written the result there already, and the word in the frame is
  // its address, so nothing is stored.
  if (resultType != None && !buffer) lirStore(module, resultType, result, place(offset));
  callRuntimeFunction(state, RuntimeFunction::Release, {closure});
  endHelperFunction(state);
  return inner;
}

/// A page cannot wait for a callback that waits: it becomes a task.
bool isTask(const CodegenState& state, const CallbackFunction& function) {
  // A callback with a result cannot become a task, because the trampoline returns to its caller
  // without waiting for a value.
  return marksWaitingCalls(state) && isNoValue(state, function.entry.result) &&
         state.context.functions[function.callback.function].maySuspend;
}

/// What the task runs: (frame).
Id<LirFunction> taskFunction(CodegenState& state, const CallbackFunction& function) {
  LowIrModule& module = state.module;
  Id<LirFunction> task = beginHelperFunction(
      state, Text(joinTexts(callbackInnerPrefix, function.suffix)), {Pointer}, None);
  Id<LirNode> frame = lirParam(module, 0, Pointer);
  std::vector<Id<LirNode>> received;
  Id<LirNode> closure = loadFrame(state, function, frame, received);
  // The texts need no conversion here: the trampoline ran readTexts before startTask stored them.
  // There is no buffer either, since a task has no result.
  callClosure(state, function, closure, received, {});
  releaseTexts(state, function, received);
  callRuntimeFunction(state, RuntimeFunction::Release, {closure});
  // startTask allocated this frame for the task, which frees it as its last step.
  callRuntimeFunction(state, RuntimeFunction::MemoryFree, {frame});
  endHelperFunction(state);
  return task;
}

// The frame comes from the heap because the trampoline returns while the task may still need it.
// The references to the closure and the strings pass to the task, so the caller must not release
// them afterwards. A task has no result, so the frame ends with the last parameter.
void startTask(CodegenState& state, const CallbackFunction& function, Id<LirFunction> task,
               Id<LirNode> closure, std::span<const Id<LirNode>> received) {
  LowIrModule& module = state.module;
  int64_t size = CallbackFrameLayout::parameters + 8 * int64_t(function.types.size());
  Id<LirNode> frame =
      callRuntimeFunction(state, RuntimeFunction::MemoryAlloc, {lirIntConst(module, Int64, size)});
  lirStore(module, Pointer, closure, lirAddOffset(module, frame, CallbackFrameLayout::closure));
  storeArguments(state, function, frame, received);
  callRuntimeFunction(state, RuntimeFunction::TaskStart,
                      {lirGlobalAddress(module, module.functions[task].symbol), frame,
                       lirIntConst(module, Int64, 0)});
}

/// With several threads, the caller may be one that the program does not know. It gets a block of
/// its own until the library lets it run as the thread of the closure.
void writeContextBody(CodegenState& state, const CallbackFunction& function, Id<LirFunction> outer,
                      Id<LirFunction> inner, std::span<const Id<LirNode>> parameters) {
  LowIrModule& module = state.module;
  // This function starts running before its thread block has been entered.
  lirExemptFromStackCheck(module, outer);
  int64_t resultOffset = CallbackFrameLayout::parameters + 8 * int64_t(function.types.size());
  // One word more than the parameters need: with two parameters the result is at `parameters` + 16
  // and the frame has `parameters` + 24 bytes.
  Id<LirNode> frame = lirNewStackSlot(module, resultOffset + 8, 8);
  Id<LirNode> guest = lirNewStackSlot(module, CallbackFrameLayout::guestSize, 8);
  Id<LirNode> block = lirNewStackSlot(module, ThreadBlock::size, 16);
  lirIntrinsic(module, LirIntrinsicKind::EnterThreadBlock, None, {block});
  std::vector<Id<LirNode>> received = receiveArguments(state, function.entry, parameters);
  ForeignResult result = prepareResult(state, function.entry, parameters);
  storeArguments(state, function, frame, received);
  Id<LirNode> resultPlace = lirAddOffset(module, frame, resultOffset);
  LirValueType resultType = resultTypeOf(state, function);
  // The result is cleared before the closure is looked up, so an empty slot returns zero without a
  // path of its own. If a closure runs, innerFunction overwrites the buffer or the word. The
  // buffer's address goes into the frame because innerFunction finds it only there.
  if (result.buffer) {
    clearResult(state, function, result.buffer);
    lirStore(module, Pointer, result.buffer, resultPlace);
  } else if (resultType != None) {
    lirStore(module, resultType, zeroOf(module, resultType), resultPlace);
  }
  Id<LirNode> closure = findClosure(state, function);
  branchOn(module, isNotNull(state, closure), [&] {
    lirStore(module, Pointer, guest, lirAddOffset(module, frame, CallbackFrameLayout::guest));
    lirStore(module, Pointer, closure, lirAddOffset(module, frame, CallbackFrameLayout::closure));
    // The closure was retained by the lookup, and innerFunction drops that reference. The frame is
    // on this stack and its result is read below, so it has to stay valid until the run is over.
    callRuntimeFunction(state, RuntimeFunction::CallbackRun,
                        {closure, frame, lirGlobalAddress(module, module.functions[inner].symbol)});
  });
  // The frame is a stack slot of this function, so the result word can still be read after the
  // block has been left.
  lirIntrinsic(module, LirIntrinsicKind::LeaveThreadBlock, None, {block});
  Id<LirNode> value = result.buffer;
  if (!value && resultType != None) value = lirLoad(module, resultType, resultPlace);
  returnResult(state, function.entry, result, value);
}

// Generates the function that C calls for one slot. The inner function and the task are generated
// first, because the body of the trampoline refers to their symbols.
Id<LirFunction> callbackTrampoline(CodegenState& state, Id<IrCallback> callback, int64_t slot) {
  LowIrModule& module = state.module;
  CallbackFunction function = describeCallback(state, callback, slot);
  bool usesContext = module.usesThreads && !isWeb(state);
  Id<LirFunction> inner{};
  if (usesContext) {
    inner = innerFunction(state, function);
    declareThreadLookup(state);
  }
  Id<LirFunction> task{};
  // Without a task the id stays null, and the branch below calls the closure directly.
  if (isTask(state, function)) task = taskFunction(state, function);
  const ForeignEntry& entry = function.entry;
  Id<LirFunction> trampoline =
      beginForeignEntry(state, Text(joinTexts(callbackPrefix, function.suffix)), entry,
                        conventionOf(state, function.callback));
  std::vector<Id<LirNode>> parameters = foreignParameters(state, entry);
  if (usesContext) {
    writeContextBody(state, function, trampoline, inner, parameters);
    endHelperFunction(state);
    return trampoline;
  }
  // The turn is taken before the registry is read, so that both the lookup and the call of the
  // closure happen within it.
  if (sharesTurn(state)) enterLibrary(state, LibraryVisitor::CalledBack);
  auto leave = [&] {
    if (sharesTurn(state)) leaveLibrary(state, LibraryVisitor::CalledBack);
  };
  Id<LirNode> closure = findClosure(state, function);
  ForeignResult result = prepareResult(state, entry, parameters);
  // Both ways through this branch return, so what follows it runs only when the slot holds no
  // closure.
  branchOn(module, isNotNull(state, closure), [&] {
    std::vector<Id<LirNode>> received = receiveArguments(state, entry, parameters);
    readTexts(state, function, received);
    // The task now owns the closure and the strings, which is why nothing is released on this way
    // out.
    if (task) {
      startTask(state, function, task, closure, received);
      return lirReturn(module);
    }
    Id<LirNode> value = callClosure(state, function, closure, received, result.buffer);
    releaseTexts(state, function, received);
    // This may be the last reference to the closure, so it is dropped before the library is left.
    callRuntimeFunction(state, RuntimeFunction::Release, {closure});
    leave();
    returnResult(state, entry, result, value);
  });
  leave();
  LirValueType resultType = resultTypeOf(state, function);
  // Without a closure C still gets a defined result: a buffer full of zero bytes, a zero value, or
  // nothing for a callback without a result.
  if (result.buffer) clearResult(state, function, result.buffer);
  returnResult(state, entry, result,
               result.buffer        ? result.buffer
               : resultType == None ? Id<LirNode>{}
                                    : zeroOf(module, resultType));
  endHelperFunction(state);
  return trampoline;
}

/// The 32 C functions of a callback type.
Id<LirSymbol> callbackSlotTable(CodegenState& state, Id<IrCallback> callback) {
  LowIrModule& module = state.module;
  Text name(joinTexts(callbackSlotsPrefix, interfaceTypeText(state, callback)));
  // The table is generated once for each name, and later requests get the known symbol.
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirGlobal> table = newNamedData(state, name, Bytes(size_t(callbackRegistrySize)));
  for (int64_t slot = 0; slot < callbackSlotCount; slot++) {
    Id<LirFunction> trampoline = callbackTrampoline(state, callback, slot);
    // The data starts as zero bytes, and the relocation puts the address of the trampoline in
    // place. Slot 5 is at byte 40, which callbackPointer relies on when it multiplies by 8.
    lirAddGlobalRelocation(module, table, 8 * slot, module.functions[trampoline].symbol);
  }
  return module.globals[table].symbol;
}

/// A page needs no slots: its script passes on which closure it calls. One function does for all.
Id<LirSymbol> pageTrampoline(CodegenState& state, Id<IrCallback> callback) {
  Text name(joinTexts(callbackSlotsPrefix, interfaceTypeText(state, callback)));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirFunction> trampoline = callbackTrampoline(state, callback, 0);
  Id<LirSymbol> symbol = state.module.functions[trampoline].symbol;
  // No data is created under this name, so the symbol of the function is entered by hand. The next
  // request then finds it instead of generating a second trampoline.
  state.namedSymbols.add(name, symbol);
  return symbol;
}

}  // namespace

// May be called for each trampoline: once the lookup is declared, or if the target does without
// it, nothing happens.
void declareThreadLookup(CodegenState& state) {
  LowIrModule& module = state.module;
  const TargetRecord& target = state.context.target;
  bool needsLookup = target.architecture == Architecture::Arm64 || module.x64PlatformThreadPointer;
  if (module.threadLookup || !needsLookup) return;
  std::string_view library = target.platform == Platform::MacOs     ? "/usr/lib/libSystem.B.dylib"
                             : target.platform == Platform::Android ? "libc.so"
                                                                    : "?libc.so.6";
  module.threadLookup = lirDeclareExternal(module, Text(library), Text("pthread_getspecific"));
}

// Emits the registration of the interface value at `address` and yields what foreign code
// receives: the runtime's answer itself on the web, otherwise the address of the C function for
// the slot.
Id<LirNode> callbackPointer(CodegenState& state, Id<Type> type, Id<LirNode> address,
                            Id<LirNode> holder, Id<LirNode> location) {
  LowIrModule& module = state.module;
  Id<IrCallback> callback = callbackOf(state, type);
  // The first argument differs by platform: a page gets the address of its single trampoline,
  // other targets that of the registry in which the closure is kept.
  Id<LirNode> registry = lirGlobalAddress(
      module, isWeb(state) ? pageTrampoline(state, callback) : callbackRegistry(state, callback));
  InterfaceValue value = loadInterfaceValue(state, address);
  Id<LirNode> slot = callRuntimeFunction(state, RuntimeFunction::CallbackRegister,
                                         {registry, value.object, value.table, holder, location});
  if (isWeb(state)) return slot;
  // Turns the slot into a byte offset in the table of addresses: slot 3 reads the word at 24.
  Id<LirNode> offset =
      lirNewNode(module, LirOpKind::Multiply, Int64, slot, lirIntConst(module, Int64, 8));
  // The first use of a callback type generates its table here, with all its trampolines.
  Id<LirNode> functions = lirGlobalAddress(module, callbackSlotTable(state, callback));
  return lirLoad(module, Pointer,
                 lirNewNode(module, LirOpKind::Offset, Pointer, functions, offset));
}

}  // namespace rung
