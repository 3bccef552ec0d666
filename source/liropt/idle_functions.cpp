/*
 * Empties runtime functions that have nothing to do because the function that would give them work
 * has no body in the module. `emptyIdleFunctions` goes through a table of such pairs and looks
 * both up by their link names. A cause that is present keeps its functions, whether anything calls
 * it or not.
 */
#include "liropt/module_passes.h"

namespace rung {
namespace {

/// A function that does nothing, and gives 0, until `cause` has been called.
struct IdleFunction {
  RuntimeFunction function;
  RuntimeFunction cause;
};

// No cause is itself emptied by another row, so the order of the rows does not matter.
constexpr IdleFunction idleFunctions[] = {
    {RuntimeFunction::TurnLeave, RuntimeFunction::CallbackRegister},
    {RuntimeFunction::TurnReturn, RuntimeFunction::CallbackRegister},
    {RuntimeFunction::CurrentGuest, RuntimeFunction::CallbackRegister},
    {RuntimeFunction::ElementsCheck, RuntimeFunction::ElementsHold},
    {RuntimeFunction::KeepForOutside, RuntimeFunction::ElementsHold},
    {RuntimeFunction::AwaitsSockets, RuntimeFunction::SocketNote},
    {RuntimeFunction::WaitsOutside, RuntimeFunction::LibraryEnter},
};

// A function that is only declared, without blocks, counts as absent, both as a cause and as
// something to empty.
bool hasFunction(const LowIrModule& module, RuntimeFunction function) {
  Id<LirFunction> found = findLibraryFunction(module, function);
  return found && !module.functions[found].blocks.empty();
}

}  // namespace

Id<LirFunction> findLibraryFunction(const LowIrModule& module, RuntimeFunction function) {
  Id<LirSymbol> symbol = lirFindSymbol(module, Text(runtimeLinkName(function)));
  bool isFunction = symbol && module.symbols[symbol].kind == LirSymbolKind::Function;
  return isFunction ? Id<LirFunction>{module.symbols[symbol].row} : Id<LirFunction>{};
}

void emptyIdleFunctions(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  auto empty = [&module](RuntimeFunction function) {
    if (!hasFunction(module, function)) return;
    lirEmptyFunction(module, findLibraryFunction(module, function));
  };
  for (auto [function, cause] : idleFunctions) {
    if (!hasFunction(module, cause)) empty(function);
  }
  if (module.compactCalls) empty(RuntimeFunction::AppendCallerPosition);  // finds no call site
  growNodeTables(optimizer);
}

}  // namespace rung
