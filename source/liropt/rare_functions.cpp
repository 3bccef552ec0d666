#include <algorithm>

#include "lir/runtime_functions.h"
#include "liropt/module_passes.h"

namespace rung {
namespace {

/// They run once in a program at most, and so does what only they call.
constexpr RuntimeFunction rareFunctions[] = {
    RuntimeFunction::Fail,
    RuntimeFunction::FailIndex,
    RuntimeFunction::FailDivision,
    RuntimeFunction::FailLibrary,
    RuntimeFunction::FailLibraryFunction,
    RuntimeFunction::FailStack,
    RuntimeFunction::FailCompact,
    RuntimeFunction::UnpackData,
    RuntimeFunction::Start,
    RuntimeFunction::StartServices,
    RuntimeFunction::Shutdown,
    RuntimeFunction::Exit,
    RuntimeFunction::ElfStart,
    RuntimeFunction::WatchExit,
    RuntimeFunction::OutsideExit,
};

/// Whether the function may run often, whoever of the module calls it.
bool mayRunOften(const LirOptimizer& optimizer, Id<LirFunction> id) {
  const LirFunction& function = optimizer.module.functions[id];
  const FunctionFacts& facts = optimizer.facts[id];
  return facts.callSites == 0 || facts.addressTaken || !function.text.empty() ||
         function.convention != LirCallConvention::Own ||
         (isSpecialFunction(optimizer.module, id) && id != optimizer.module.stackOverflowFunction);
}

}  // namespace

void markRareFunctions(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  std::vector<std::string> names;
  for (RuntimeFunction function : rareFunctions) names.push_back(runtimeLinkName(function));
  std::vector<Id<LirFunction>> work;
  auto reach = [&](Id<LirFunction> id) {
    LirFunction& function = module.functions[id];
    if (function.isRare && std::ranges::find(names, function.linkName.view()) == names.end()) {
      function.isRare = false;
      work.push_back(id);
    }
  };
  for (LirFunction& function : module.functions) function.isRare = !function.blocks.empty();
  for (Id<LirFunction> id : module.functions.ids()) {
    if (mayRunOften(optimizer, id)) reach(id);
  }
  while (!work.empty()) {
    setCurrentFunction(optimizer, work.back());
    work.pop_back();
    forEachNode(optimizer, [&](Id<LirNode> node) {
      if (Id<LirFunction> callee = calleeFunction(optimizer, node)) reach(callee);
    });
  }
}

}  // namespace rung
