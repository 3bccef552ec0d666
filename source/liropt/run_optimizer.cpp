#include "liropt/passes.h"

namespace rung {

void runLirOptimizer(LowIrModule& module, const LirOptimizerOptions& options) {
  LirOptimizer optimizer{module, options};
  optimizer.facts.growTo(module.functions.size(), {});
  for (Id<LirFunction> function : module.functions.ids()) {
    if (module.functions[function].blocks.empty()) continue;
    setCurrentFunction(optimizer, function);
    runFunctionPasses(optimizer);
  }
}

}  // namespace rung
