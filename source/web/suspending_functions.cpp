#include "web/suspending_functions.h"

#include "lir/low_ir_module.h"

namespace rung {

void rewriteSuspendingFunctions(LowIrModule& module) {
  if (!module.unwindBlock) return;
}

}  // namespace rung
