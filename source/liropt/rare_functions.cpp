/*
 * Marks as rare the functions with blocks that no chain of calls reaches from one that may run
 * often. All of them start out rare; a work list then clears the mark from caller to callee and
 * stops at functions that run once or end the program. It relies on call facts gathered before.
 */
#include "liropt/module_passes.h"

namespace rung {
namespace {

/// They run once in a program at most, as the ending functions do, and so does what only they call.
constexpr RuntimeFunction singleFunctions[] = {
    RuntimeFunction::UnpackData,  RuntimeFunction::Start,    RuntimeFunction::StartServices,
    RuntimeFunction::Shutdown,    RuntimeFunction::ElfStart, RuntimeFunction::WatchExit,
    RuntimeFunction::OutsideExit,
};

/// Whether the function may run often, whoever of the module calls it.
bool mayRunOften(const LirOptimizer& optimizer, Id<LirFunction> id) {
  const LirFunction& function = optimizer.module.functions[id];
  const FunctionFacts& facts = optimizer.facts[id];
  // No counted call makes a function a starting point too; otherwise it could stay rare along with
  // what it calls.
  return facts.callSites == 0 || facts.addressTaken || !function.text.empty() ||
         function.convention != LirCallConvention::Own ||
         (isSpecialFunction(optimizer.module, id) && id != optimizer.module.stackOverflowFunction);
}

}  // namespace

void markRareFunctions(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  SideColumn<LirFunction, bool> runsOnce(module.functions.size(), false);
  auto noteLibraryFunctions = [&](std::span<const RuntimeFunction> functions) {
    for (RuntimeFunction function : functions) {
      if (Id<LirFunction> found = findLibraryFunction(module, function)) runsOnce[found] = true;
    }
  };
  noteLibraryFunctions(endingFunctions);
  noteLibraryFunctions(singleFunctions);
  std::vector<Id<LirFunction>> work;
  auto reach = [&](Id<LirFunction> id) {
    // The exchange clears the mark and tells whether it was set: each function is listed at most
    // once, so recursion ends, and those without blocks never are.
    if (runsOnce[id] || !std::exchange(module.functions[id].isRare, false)) return;
    work.push_back(id);
  };
  for (LirFunction& function : module.functions) function.isRare = !function.blocks.empty();
  for (Id<LirFunction> id : module.functions.ids()) {
    if (mayRunOften(optimizer, id)) reach(id);
  }
  while (!work.empty()) {
    // The last function taken from the list stays the current one afterwards.
    setCurrentFunction(optimizer, work.back());
    work.pop_back();
    forEachNode(optimizer, [&](Id<LirNode> node) {
      if (Id<LirFunction> callee = calleeFunction(optimizer, node)) reach(callee);
    });
  }
}

}  // namespace rung
