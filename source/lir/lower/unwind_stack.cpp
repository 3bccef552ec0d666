#include "lir/lower/unwind_stack.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"

// Functions of the web target that wait save their values on a stack of their own, unwind, and are
// called again. The back end rewrites them; here the calls are marked that may come back early.
namespace rung {
namespace {

using enum LirValueType;

/// Whether any call may come back early.
bool markSuspendingCalls(CodegenState& state) {
  LowIrModule& module = state.module;
  // The library waits in one function, which comes back at once; its callers are those that unwind.
  Set<Id<LirSymbol>> suspending;
  if (Id<LirSymbol> wait =
          lirFindSymbol(module, findText(runtimeLinkName(RuntimeFunction::FiberSuspend)))) {
    suspending.add(wait);
    module.suspendFunction = Id<LirFunction>{module.symbols[wait].row};
  }
  for (Id<IrFunction> function : state.program.functions.ids()) {
    Id<LirFunction> lowered = state.lirFunctionOf[function];
    if (lowered && state.program.functions[function].maySuspend) {
      suspending.add(module.functions[lowered].symbol);
    }
  }
  bool any = false;
  for (const LirFunction& function : module.functions) {
    for (Id<LirBlock> block : function.blocks) {
      for (Id<LirNode> id : module.blocks[block].nodes) {
        LirNode& node = module.nodes[id];
        if (node.kind == LirOpKind::Call && suspending.contains(node.symbol))
          node.maySuspend = true;
        any |= isCall(node.kind) && node.maySuspend;
      }
    }
  }
  return any;
}

}  // namespace

void markWaitingCalls(CodegenState& state) {
  LowIrModule& module = state.module;
  bool anyCall = markSuspendingCalls(state);
  bool anyImport = std::any_of(module.externals.begin(), module.externals.end(),
                               [](const LirExternal& external) { return external.maySuspend; });
  if (state.moduleIndex < 0 && !anyCall && !anyImport) return;

  module.unwindBlock = getNamedGlobal(state, Text(threadBlockName), ThreadBlock::size);
  auto word = [&](int64_t offset) {
    return lirAddOffset(module, lirGlobalAddress(module, module.unwindBlock), offset);
  };
  auto top = [&] { return lirLoad(module, Pointer, word(ThreadBlock::saveTop)); };
  auto setTop = [&](Id<LirNode> address) {
    lirStore(module, Pointer, address, word(ThreadBlock::saveTop));
  };

  module.unwindPushFunction = beginHelperFunction(state, Text(unwindPushName), {Int64}, Pointer);
  Id<LirNode> size = lirParam(module, 0, Int64);
  Id<LirNode> oldTop = top();
  Id<LirNode> newTop = lirNewNode(module, LirOpKind::Offset, Pointer, oldTop, size);
  Id<LirNode> limit = lirLoad(module, Pointer, word(ThreadBlock::saveLimit));
  branchOn(module, lirIntCompare(module, LirCompareCode::UnsignedGreater, newTop, limit), [&] {
    callRuntimeFunction(state, RuntimeFunction::FailStack, {});
    lirUnreachable(module);
  });
  setTop(newTop);
  lirReturn(module, oldTop);
  endHelperFunction(state);

  module.unwindPopFunction = beginHelperFunction(state, Text(unwindPopName), {Int64}, Pointer);
  Id<LirNode> negated = lirNewNode(module, LirOpKind::Subtract, Int64,
                                   lirIntConst(module, Int64, 0), lirParam(module, 0, Int64));
  Id<LirNode> lowered = lirNewNode(module, LirOpKind::Offset, Pointer, top(), negated);
  setTop(lowered);
  lirReturn(module, lowered);
  endHelperFunction(state);

  // The last word of a record says where its function goes on.
  module.unwindPeekFunction = beginHelperFunction(state, Text(unwindPeekName), {}, Int64);
  lirReturn(module, lirLoad(module, Int64, lirAddOffset(module, top(), -8)));
  endHelperFunction(state);
  lowerQueuedFunctions(state);
}

}  // namespace rung
