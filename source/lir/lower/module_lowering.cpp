/*
 * Builds the LIR module of a whole program or of one of its units; a negative `moduleIndex` means
 * the whole. `setCodegenModule` describes the unit and has to run before `generateLirModule`. This
 * sets up threads and stack checks first, then generates the entry function, the functions, the
 * initialiser and the tables. Functions wait in a queue that is worked off again after steps that
 * may add to it, and the changes to finished calls come last.
 */
#include "lir/lower/module_lowering.h"

#include <algorithm>

#include "lir/lower/entry_function.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/library_loading.h"
#include "lir/lower/name_table.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/unwind_stack.h"
#include "lir/lower/web_exports.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

using enum LirValueType;

// Threads and stack checks both ask for the block by name, so they share one global.
Id<LirSymbol> threadBlockGlobal(CodegenState& state) {
  return getNamedGlobal(state, Text(threadBlockName), ThreadBlock::size);
}

/// A function whose body the back end writes.
Id<LirFunction> newRoutine(LowIrModule& module, std::string_view name) {
  return lirNewFunction(module, Text(name), {}, None);
}

/// Fibers and threads begin on small stacks that have to grow. A program without them needs no
/// checks where something else reports an overflow: the virtual machine, or Linux to an optimised
/// program.
bool needsStackChecks(const CodegenState& state) {
  const TargetRecord& target = state.context.target;
  bool isGuarded = target.useVirtualMachine || (target.optimize && guardsStack(target.pair()));
  // The nodes are searched for tasks in one case alone: a guarded stack, a whole program, no
  // threads and no name table. In all others the checks are made at once.
  if (!isGuarded || state.moduleIndex >= 0 || target.usesThreads || state.context.hasNameTable) {
    return true;
  }
  return std::any_of(
      state.program.nodes.begin(), state.program.nodes.end(), [](const IrNode& node) {
        return node.kind == IrNodeKind::Builtin && (node.builtin == BuiltinOperation::TaskStart ||
                                                    node.builtin == BuiltinOperation::TaskCall);
      });
}

void setUpThreadContext(CodegenState& state) {
  LowIrModule& module = state.module;
  const TargetRecord& target = state.context.target;
  module.usesThreads = true;
  module.mainThreadBlock = threadBlockGlobal(state);
  // macOS on x64 sets both flags, Android on another architecture just the first, and Linux
  // neither.
  module.platformThreadPointer =
      target.platform == Platform::MacOs || target.platform == Platform::Android;
  module.x64PlatformThreadPointer =
      module.platformThreadPointer && target.architecture == Architecture::X64;
}

void setUpStackChecks(CodegenState& state) {
  LowIrModule& module = state.module;
  module.threadBlock = threadBlockGlobal(state);
  module.stackOverflowFunction = findRuntimeFunction(state, RuntimeFunction::FailStack);
  // The web has one stack of a fixed size for each fiber; only its end is checked.
  if (state.context.target.platform == Platform::Web) return;
  // The flag is set together with the function and the routines that checks with growing stacks
  // need. On the web, the block and the failure function above are all that is set.
  module.stackChecks = true;
  module.segmentAllocFunction = findRuntimeFunction(state, RuntimeFunction::StackNewSegment);
  module.growthRoutine = newRoutine(module, stackGrowthName);
  module.growthReturnRoutine = newRoutine(module, stackGrowthReturnName);
  module.toSystemStackRoutine = newRoutine(module, toSystemStackName);
  module.fromSystemStackRoutine = newRoutine(module, fromSystemStackName);
}

/// Declares the functions of the unit in the order of their names, so that the order of their
/// declarations in the source does not matter.
void declareUnitFunctions(CodegenState& state) {
  Map<Text, Id<IrFunction>> byName;
  for (Id<IrFunction> id : state.program.functions.ids()) {
    const IrFunction& function = state.program.functions[id];
    // Functions without a body, those emitted on use and those of other units are left out.
    bool isOfUnit =
        function.module && state.moduleUnits[size_t(function.module.index)] == state.moduleIndex;
    if (isOfUnit && !function.isEmittedOnUse && !function.blocks.empty()) {
      byName[function.displayName] = id;
    }
  }
  std::vector<std::pair<std::string_view, Id<IrFunction>>> functions;
  // The views point into the keys of `byName`, which must stay unchanged until the loop below is
  // done.
  for (const auto& [name, function] : byName) functions.emplace_back(name.view(), function);
  std::sort(functions.begin(), functions.end());
  for (const auto& [name, function] : functions) {
    if (state.lirFunctionOf[function]) continue;
    Id<LirFunction> declared = declareLirFunction(state, function);
    // Without a set of needed names, every function counts as needed.
    if (state.neededNames == nullptr ||
        state.neededNames->contains(state.module.functions[declared].linkName.view())) {
      continue;
    }
    // Takes back what the declaration has just queued, so that no body is lowered for now;
    // `heldBack` remembers the function. This relies on `declareLirFunction` adding exactly this
    // function at the end of the queue.
    state.pendingFunctions.pop_back();
    state.heldBack.add(function);
  }
}

/// Calls carry no locations any more, and those of failures no arguments.
void compactCalls(LowIrModule& module, Id<LirFunction> target) {
  module.compactCalls = true;
  module.compactCallTarget = target;
  Set<Id<LirSymbol>> replaced;
  for (RuntimeFunction function : compactFailures()) {
    Id<LirSymbol> symbol = lirFindSymbol(module, findText(runtimeLinkName(function)));
    // A failure function that the module does not mention has no symbol and is passed over.
    if (symbol) replaced.add(symbol);
  }
  for (Id<LirFunction> function : module.functions.ids()) {
    for (Id<LirBlock> block : module.functions[function].blocks) {
      for (Id<LirNode> id : module.blocks[block].nodes) {
        LirNode& node = module.nodes[id];
        if (!isCall(node.kind)) continue;
        node.location = {};
        module.nodeScopes[id] = {};
        // The target itself keeps its calls; otherwise it could end up calling itself. The
        // operands go because all these calls now lead to one function that takes none.
        if (function != target && node.kind == LirOpKind::Call && replaced.contains(node.symbol)) {
          node.symbol = module.functions[target].symbol;
          node.operands = {};
        }
      }
    }
  }
}

}  // namespace

void generateLirModule(CodegenState& state) {
  LowIrModule& module = state.module;
  const TargetRecord& target = state.context.target;
  bool isWhole = state.moduleIndex < 0;
  bool isWeb = target.platform == Platform::Web;

  if (target.usesThreads) setUpThreadContext(state);
  if (!(isWeb && state.libraryBuild) && needsStackChecks(state)) setUpStackChecks(state);
  Id<LirFunction> compactTarget{};
  if (target.optimize && isWhole) {
    // Looked up before the queue is worked off, though `compactCalls` needs it only at the end.
    compactTarget = findRuntimeFunction(state, RuntimeFunction::FailCompact);
  }

  generateEntryFunction(state);
  if (!isWhole) declareUnitFunctions(state);
  lowerQueuedFunctions(state);
  generateGlobalInitializer(state);
  if (isWeb && !state.libraryBuild && (isWhole || state.isMainModule)) generateWebExports(state);
  // The initialiser and the web exports may have asked for more functions.
  lowerQueuedFunctions(state);

  if (!isWhole) {
    Bytes hash;
    appendRecord(hash, layoutHash(state));
    lirNewGlobal(module, Text(layoutHashName), std::move(hash), 0, 8, true);
  } else if (state.context.hasNameTable) {
    writeNameTable(state);
  }
  lowerQueuedFunctions(state);

  // Read after the last lowering, which may still have set `hasCallbacks`.
  module.isCalledAtEnd = state.hasCallbacks || state.libraryBuild;
  // Has to follow the last run of the queue, since it changes just those calls that exist by then.
  if (compactTarget) compactCalls(module, compactTarget);
  if (isWeb && !state.libraryBuild) markWaitingCalls(state);
}

// `moduleUnits` gives the unit for each module index; `declareUnitFunctions` compares it with
// `unit` to find the functions that belong here.
void setCodegenModule(CodegenState& state, int32_t unit, std::vector<int32_t> moduleUnits,
                      Text name, bool isMainModule, std::vector<Text> otherModuleInitializers) {
  state.moduleIndex = unit;
  state.moduleUnits = std::move(moduleUnits);
  state.moduleName = name;
  state.isMainModule = isMainModule;
  state.hasCallbacks |= !isMainModule;  // the next program with this unit may have some
  // Like the line above, this can switch the flag on but not off, so a value set earlier is kept.
  state.sharesTruthValues |= !isMainModule;
  state.otherModuleInitializers = std::move(otherModuleInitializers);
}

}  // namespace rung
