#include "lir/lower/library_loading.h"

#include <algorithm>
#include <string>

#include "lir/lower/branching.h"
#include "lir/lower/callbacks.h"
#include "lir/lower/foreign_layout.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"
#include "support/names.h"

namespace rung {
namespace {

using enum LirValueType;

/// Programs that load one of these ask the system for the fast graphics processor.
constexpr std::string_view graphicsLibraries[] = {"opengl32.dll", "vulkan-1.dll", "d3d11.dll",
                                                  "d3d12.dll"};

/// On Linux the program ends through the C library when it uses shared libraries.
constexpr std::string_view elfLibrary = "libc.so.6";

constexpr std::string_view elfExitFunction = "exit";

/// Bytes that the arguments take on the stack of 32-bit Windows.
int64_t stackBytes(CodegenState& state, Id<Function> function) {
  const CompilationContext& context = state.context;
  int64_t bytes = 0;
  for (Id<Parameter> id : context.functions[function].parameters) {
    const Parameter& parameter = context.parameters[id];
    bool isPointer = parameter.isOutput || parameter.isPointer;
    bytes += isPointer ? 4 : alignUp(foreignSizeOf(state, parameter.type), 4);
  }
  return bytes;
}

/// The second name under which 32-bit Windows may know the function, or null.
Id<LirNode> decoratedNameAddress(CodegenState& state, const DeclaredFunction& function) {
  if (targetAbi(state) != TargetAbi::X86Windows || !function.systemConvention) {
    return nullPointer(state);
  }
  return cStringGlobal(
      state, joinTexts('_', function.externalName, '@', stackBytes(state, function.function)));
}

void openLibrary(CodegenState& state, Id<ForeignLibrary> id) {
  LowIrModule& module = state.module;
  const ForeignLibrary& library = state.program.libraries[id];
  if (std::find(std::begin(graphicsLibraries), std::end(graphicsLibraries),
                lowerCaseName(library)) != std::end(graphicsLibraries)) {
    module.fixedDataExports = true;
  }
  auto flag = [&](bool value) { return lirIntConst(module, Int8, value); };
  Id<LirNode> name = cStringGlobal(state, library.name);
  Id<LirNode> libraryName = cStringGlobal(state, library.library);
  Id<LirNode> handle = callRuntimeFunction(
      state, RuntimeFunction::LibraryOpen,
      {name, libraryName, libraryFileText(state, library), flag(library.isOptional)});
  lirStore(module, Pointer, handle, importSlotAddress(state, id.index));

  for (Id<DeclaredFunction> functionId : state.program.declaredFunctions.ids()) {
    const DeclaredFunction& function = state.program.declaredFunctions[functionId];
    if (function.library != id || function.tableSlot >= 0) continue;
    Id<LirNode> externalName = cStringGlobal(state, function.externalName);
    Id<LirNode> decorated = decoratedNameAddress(state, function);
    Id<LirNode> address = callRuntimeFunction(state, RuntimeFunction::LibrarySymbol,
                                              {handle, cStringGlobal(state, library.name),
                                               externalName, decorated, flag(library.mayMiss())});
    lirStore(module, Pointer, address, importSlotAddress(state, functionSlot(state, functionId)));
  }
}

/// Has the system call a function of the program when foreign code ends the process.
void watchExit(CodegenState& state) {
  LowIrModule& module = state.module;
  Id<LirFunction> handler = beginHelperFunction(state, Text(exitHandlerName), {Pointer}, None);
  module.functions[handler].convention = state.context.target.platform == Platform::Windows
                                             ? LirCallConvention::PlatformCalleePops
                                             : LirCallConvention::Platform;
  lirParam(module, 0, Pointer);
  auto tellLibrary = [&] { callRuntimeFunction(state, RuntimeFunction::OutsideExit, {}); };
  if (module.usesThreads) {
    declareThreadLookup(state);
    lirExemptFromStackCheck(module, handler);
    Id<LirNode> block = lirNewStackSlot(module, ThreadBlock::size, 16);
    lirIntrinsic(module, LirIntrinsicKind::EnterThreadBlock, None, {block});
    tellLibrary();
    lirIntrinsic(module, LirIntrinsicKind::LeaveThreadBlock, None, {block});
  } else {
    // A thread of foreign code cannot use the words about stacks while a task runs.
    Id<LirNode> segment = lirLoad(
        module, Int64, lirAddOffset(module, threadBlockAddress(state), ThreadBlock::segment));
    branchOn(module,
             lirIntCompare(module, LirCompareCode::Equal, segment, lirIntConst(module, Int64, 0)),
             tellLibrary);
  }
  endHelperFunction(state);
  callRuntimeFunction(state, RuntimeFunction::WatchExit, {functionAddress(state, handler)});
}

/// Whether foreign code of the program can end its process. Libraries leave that to their host, and
/// apps write each line at once.
bool needsExitWatch(const CodegenState& state) {
  const TargetRecord& target = state.context.target;
  bool isPossible = target.platform == Platform::Linux || target.platform == Platform::Windows ||
                    target.platform == Platform::MacOs;
  return isPossible && !target.useVirtualMachine && !state.libraryBuild &&
         (state.linkedLibraryUsed || !state.loadedLibraries.empty());
}

}  // namespace

int64_t functionSlot(const CodegenState& state, Id<DeclaredFunction> function) {
  return state.program.libraries.size() + function.index;
}

Id<LirNode> libraryFileText(CodegenState& state, const ForeignLibrary& library) {
  return library.file.empty() ? nullPointer(state) : cStringGlobal(state, library.file);
}

std::string lowerCaseName(const ForeignLibrary& library) {
  return toLowerCase(library.library.view());
}

bool isPlatformLibrary(const CodegenState& state, Id<ForeignLibrary> id) {
  const ForeignLibrary& library = state.program.libraries[id];
  std::string name = lowerCaseName(library);
  // Other libraries of the system are opened when the program starts.
  bool isRequired = library.libraryClass == ForeignLibraryClass::System && !library.mayMiss();
  switch (state.context.target.platform) {
    case Platform::Windows: return name == "kernel32" || name == "kernel32.dll";
    case Platform::MacOs:
      return name.starts_with("/usr/lib/") || name.starts_with("/system/library/");
    case Platform::Android: return isRequired && name.ends_with(".so");
    case Platform::Linux:
    case Platform::Web: break;
  }
  return isRequired && name.find(".so.") != std::string::npos;
}

Id<LirNode> importSlotAddress(CodegenState& state, int64_t slot) {
  LowIrModule& module = state.module;
  bool isWhole = state.moduleIndex < 0;
  int64_t slotCount = state.program.libraries.size() + state.program.declaredFunctions.size();
  Id<LirSymbol> table = getNamedGlobal(state, Text(importSlotsName), isWhole ? slotCount * 8 : 0);
  lirSetSymbolFlag(module, table, LirLinkage::Internal);
  if (!isWhole) {
    // A unit has slots for what it uses only, in the order of first use.
    state.importSlots.add(slot, state.importSlots.size());
    slot = *state.importSlots.find(slot);
    int64_t& size = module.globals[{module.symbols[table].row}].zeroFill;
    size = std::max(size, (slot + 1) * 8);
  }
  return lirAddOffset(module, lirGlobalAddress(module, table), slot * 8);
}

Id<LirNode> loadLibrarySymbols(CodegenState& state, Id<ForeignLibrary> libraryId,
                               Id<LirNode> contextValue) {
  LowIrModule& module = state.module;
  const ForeignLibrary& library = state.program.libraries[libraryId];
  state.loadedLibraries.add(libraryId);
  auto setResult = [&](Id<LirNode> result, int64_t value) {
    lirStore(module, Int64, lirIntConst(module, Int64, value), result);
  };

  Id<LirNode> result = lirNewStackSlot(module, 8, 8);
  setResult(result, 0);
  Id<LirNode> handle = lirLoad(module, Pointer, importSlotAddress(state, libraryId.index));
  branchOn(module, isNotNull(state, handle), [&] {
    Id<LirNode> name = cStringGlobal(state, library.name);
    Id<LirNode> resolverName = cStringGlobal(state, library.resolver);
    Id<LirNode> resolver = callRuntimeFunction(
        state, RuntimeFunction::LibrarySymbol,
        {handle, name, resolverName, nullPointer(state), lirIntConst(module, Int8, 1)});
    branchOn(module, isNotNull(state, resolver), [&] {
      setResult(result, 1);
      for (Id<DeclaredFunction> id : state.program.declaredFunctions.ids()) {
        const DeclaredFunction& function = state.program.declaredFunctions[id];
        if (function.library != libraryId || function.tableSlot >= 0) continue;
        std::vector<Id<LirNode>> arguments;
        if (contextValue) {
          bool isPointer = module.nodes[contextValue].type == Pointer;
          arguments.push_back(isPointer ? contextValue
                                        : lirNewNode(module, LirOpKind::Offset, Pointer,
                                                     nullPointer(state), contextValue));
        }
        arguments.push_back(cStringGlobal(state, function.externalName));
        Id<LirNode> found = lirCallIndirect(module, resolver, Pointer, arguments);
        bool calleePops =
            state.context.target.platform == Platform::Windows && function.systemConvention;
        lirSetCallConvention(
            module, found,
            calleePops ? LirCallConvention::PlatformCalleePops : LirCallConvention::Platform);
        // Some resolvers answer 1, 2, 3 or -1 for what they do not know.
        Id<LirNode> isAddress = lirIntCompare(module, LirCompareCode::UnsignedGreater, found,
                                              lirIntConst(module, Pointer, 3));
        Id<LirNode> isNotAll = lirIntCompare(module, LirCompareCode::NotEqual, found,
                                             lirIntConst(module, Pointer, -1));
        Id<LirNode> slot = importSlotAddress(state, functionSlot(state, id));
        branchOn(module, lirNewNode(module, LirOpKind::And, Int8, isAddress, isNotAll),
                 [&] { lirStore(module, Pointer, found, slot); });
        Id<LirNode> isMissing = lirIntCompare(module, LirCompareCode::Equal,
                                              lirLoad(module, Pointer, slot), nullPointer(state));
        branchOn(module, isMissing, [&] { setResult(result, 0); });
      }
    });
  });
  return isNotZero(state, lirLoad(module, Int64, result));
}

void generateGlobalInitializer(CodegenState& state) {
  LowIrModule& module = state.module;
  state.savedPositions.push_back({module.currentFunction, module.currentBlock});
  lirSetFunction(module, state.initializerFunction);
  // What else uses the C library has output there that only its own exit writes.
  bool usesLibraries =
      state.libraryBuild || state.linkedLibraryUsed || !state.loadedLibraries.empty();
  if (usesLibraries && state.context.target.platform == Platform::Linux) {
    Id<LirSymbol> exitSlot = lirDeclareExternal(module, Text(elfLibrary), Text(elfExitFunction));
    callRuntimeFunction(state, RuntimeFunction::ElfStart,
                        {lirLoad(module, Pointer, lirGlobalAddress(module, exitSlot))});
  }
  if (needsExitWatch(state)) watchExit(state);
  for (Id<ForeignLibrary> library : state.program.libraries.ids()) {
    if (state.loadedLibraries.contains(library)) openLibrary(state, library);
  }
  endHelperFunction(state);
}

}  // namespace rung
