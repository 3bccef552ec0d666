#include "lir/lower/entry_function.h"

#include "lir/lower/export_functions.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr int64_t wordSize = 8;

void declareInitializer(CodegenState& state) {
  if (state.moduleIndex < 0) {
    state.initializerFunction = lirNewFunction(state.module, Text(initializerName), {}, None);
    return;
  }
  Text name(joinTexts(unitInitializerPrefix, state.moduleName));
  state.initializerFunction = lirNewFunction(state.module, name, {}, None);
  lirSetSymbolFlag(state.module, state.module.functions[state.initializerFunction].symbol,
                   LirLinkage::Unique);
}

void storeInThreadBlock(CodegenState& state, int64_t offset, Id<LirFunction> function) {
  Id<LirNode> place = lirAddOffset(state.module, threadBlockAddress(state), offset);
  lirStore(state.module, Pointer, functionAddress(state, function), place);
}

/// Only optimised programs for a machine have packed data.
void unpackData(CodegenState& state) {
  const TargetRecord& target = state.context.target;
  bool isPossible = target.optimize && state.moduleIndex < 0 && !target.useVirtualMachine &&
                    target.platform != Platform::Web;
  if (isPossible) callRuntimeFunction(state, RuntimeFunction::UnpackData, {});
}

/// The arguments of the program.
Id<LirNode> startRuntime(CodegenState& state, Id<LirNode> argumentPointer) {
  Id<LirNode> arguments = callRuntimeFunction(
      state, RuntimeFunction::Start, {getTypeDescriptor(state, stringType), argumentPointer});
  callRuntimeFunction(state, RuntimeFunction::StartServices, {});
  return arguments;
}

/// Lets Linux report an overflow of the stack to a function of the program, which has no checks.
void guardStack(CodegenState& state) {
  LowIrModule& module = state.module;
  Id<LirFunction> handler =
      beginHelperFunction(state, Text(stackFaultHandlerName), {Int32, Pointer}, None);
  module.functions[handler].convention = LirCallConvention::Platform;
  lirParam(module, 0, Int32);
  Id<LirNode> report = lirParam(module, 1, Pointer);
  callRuntimeFunction(state, RuntimeFunction::StackFault, {report});
  endHelperFunction(state);
  callRuntimeFunction(state, RuntimeFunction::StackGuard, {functionAddress(state, handler)});
}

void endProcess(CodegenState& state) {
  callRuntimeFunction(state, RuntimeFunction::Exit, {lirIntConst(state.module, Int64, 0)});
  lirUnreachable(state.module);
}

void callInitializers(CodegenState& state) {
  for (Id<LirFunction> function : state.moduleInitializerFunctions) {
    lirCallFunction(state.module, function, {});
  }
  lirCallFunction(state.module, state.initializerFunction, {});
}

/// In the pass of the web target that uses workers: tells the library how to move jobs between
/// threads.
void installTransferHooks(CodegenState& state) {
  if (!state.context.target.usesWorkers) return;
  const std::pair<int64_t, RuntimeFunction> hooks[] = {
      {ThreadBlock::transferHook1, RuntimeFunction::TransferHook1},
      {ThreadBlock::transferHook2, RuntimeFunction::TransferHook2},
      {ThreadBlock::transferHook3, RuntimeFunction::TransferHook3}};
  for (const auto& [offset, function] : hooks) {
    Id<LirNode> place = lirAddOffset(state.module, threadBlockAddress(state), offset);
    lirStore(state.module, Pointer, functionAddress(state, findRuntimeFunction(state, function)),
             place);
  }
}

void writeEntryFunction(CodegenState& state) {
  LowIrModule& module = state.module;
  bool isWeb = state.context.target.platform == Platform::Web;
  state.entryFunction = isWeb ? lirNewFunction(module, Text(programEntryName), {}, None)
                              : lirNewFunction(module, Text(programEntryName), {Int64}, None);
  lirSetFunction(module, state.entryFunction);
  Id<LirNode> argumentPointer = isWeb ? lirIntConst(module, Int64, 0) : lirParam(module, 0, Int64);
  if (module.usesThreads) {
    lirExemptFromStackCheck(module, state.entryFunction);
    lirIntrinsic(module, LirIntrinsicKind::SetThreadBlock, None,
                 {lirGlobalAddress(module, module.mainThreadBlock)});
  }
  unpackData(state);
  Id<LirNode> arguments = startRuntime(state, argumentPointer);
  if (module.stackChecks) {
    storeGrowthRoutines(state);
  } else if (state.context.target.platform == Platform::Linux &&
             !state.context.target.useVirtualMachine) {
    guardStack(state);
  }

  for (Text name : state.otherModuleInitializers) {
    Id<LirFunction> initializer = lirNewFunction(module, name, {}, None);
    lirSetSymbolFlag(module, module.functions[initializer].symbol, LirLinkage::Unique);
    state.moduleInitializerFunctions.push_back(initializer);
  }
  callInitializers(state);
  installTransferHooks(state);
  if (state.context.hasNameTable) {
    storeInThreadBlock(state, ThreadBlock::mainHook,
                       findRuntimeFunction(state, RuntimeFunction::MainHook));
  }

  if (state.program.entry) {
    Id<LirNode> result = callIrFunction(state, state.program.entry, {arguments});
    callRuntimeFunction(state, RuntimeFunction::Release, {arguments});
    callRuntimeFunction(state, RuntimeFunction::Release, {result});
  }
  // Units may hold parallel objects that only they know of.
  if (module.usesThreads &&
      (state.context.separateCompilation || !state.context.parallelObjectRecords.empty())) {
    callRuntimeFunction(state, RuntimeFunction::TaskAwaitEndings, {});
  }
  callRuntimeFunction(state, RuntimeFunction::Shutdown, {});
  endProcess(state);
}

/// In a function that the platform calls: gives the thread its context back, where it has one.
void prepareThreadEntry(CodegenState& state, Id<LirFunction> function) {
  if (!state.module.usesThreads) return;
  lirExemptFromStackCheck(state.module, function);
  lirIntrinsic(state.module, LirIntrinsicKind::EnterThreadBlock, None, {});
}

/// A function that the Android system calls.
Id<LirFunction> beginPlatformFunction(CodegenState& state, Text name,
                                      LirList<LirValueType> parameters, LirValueType result) {
  Id<LirFunction> function = beginHelperFunction(state, name, parameters, result);
  state.module.functions[function].convention = LirCallConvention::Platform;
  return function;
}

/// The table through which the library reaches the callbacks of the native activity and the
/// function that runs the program.
void writeAndroidBridge(CodegenState& state) {
  LowIrModule& module = state.module;
  Id<LirGlobal> table = lirNewGlobal(module, Text(androidTableName),
                                     Bytes(size_t(wordSize * (androidStubCount + 1))), 0, 8, false);
  auto fillSlot = [&](int64_t slot, Id<LirFunction> function) {
    lirAddGlobalRelocation(module, table, wordSize * slot, module.functions[function].symbol);
  };
  for (int64_t i = 0; i < androidStubCount; i++) {
    Id<LirFunction> stub =
        beginPlatformFunction(state, Text(joinTexts(androidStubPrefix, i)), {Int64, Int64}, Int64);
    Id<LirNode> first = lirParam(module, 0, Int64);
    Id<LirNode> second = lirParam(module, 1, Int64);
    prepareThreadEntry(state, stub);
    lirReturn(module, callRuntimeFunction(state, RuntimeFunction::AndroidEvent,
                                          {lirIntConst(module, Int64, i), first, second}));
    endHelperFunction(state);
    fillSlot(i, stub);
  }

  Id<LirFunction> load = beginPlatformFunction(state, Text(androidLoadName), {Int64}, Int64);
  lirParam(module, 0, Int64);
  prepareThreadEntry(state, load);
  callRuntimeFunction(state, RuntimeFunction::AndroidLoad, {});
  lirCallFunction(module, state.entryFunction, {lirIntConst(module, Int64, 0)});
  lirReturn(module, lirIntConst(module, Int64, 0));
  endHelperFunction(state);
  fillSlot(androidStubCount, load);

  Text name(androidRegistrationName);
  Id<LirFunction> registration = beginPlatformFunction(state, name, {Int64, Int64, Int64}, None);
  std::vector<Id<LirNode>> arguments;
  for (int64_t i = 0; i < 3; i++) arguments.push_back(lirParam(module, i, Int64));
  prepareThreadEntry(state, registration);
  arguments.push_back(lirGlobalAddress(module, module.globals[table].symbol));
  callRuntimeFunction(state, RuntimeFunction::AndroidCreate, arguments);
  endHelperFunction(state);
  state.exports.push_back({name, registration});
}

/// Where the other threads of the web target start.
void writeWorkerEntry(CodegenState& state) {
  LowIrModule& module = state.module;
  state.webStartFunction = lirNewFunction(module, Text(workerEntryName), {}, None);
  lirSetFunction(module, state.webStartFunction);
  Id<LirNode> arguments = startRuntime(state, lirIntConst(module, Int64, 0));
  callRuntimeFunction(state, RuntimeFunction::Release, {arguments});
  callInitializers(state);
  installTransferHooks(state);
  callRuntimeFunction(state, RuntimeFunction::WebWorkerRun, {});
  endProcess(state);
}

}  // namespace

void storeGrowthRoutines(CodegenState& state) {
  const LowIrModule& module = state.module;
  storeInThreadBlock(state, ThreadBlock::growReturn, module.growthReturnRoutine);
  storeInThreadBlock(state, ThreadBlock::grow, module.growthRoutine);
}

void generateEntryFunction(CodegenState& state) {
  declareInitializer(state);
  if (state.libraryBuild) {
    generateExportWrappers(state);
    return;
  }
  if (state.moduleIndex >= 0 && !state.isMainModule) return;
  writeEntryFunction(state);
  if (state.context.target.platform == Platform::Android) writeAndroidBridge(state);
  if (state.context.target.usesWorkers) writeWorkerEntry(state);
}

}  // namespace rung
