#include "codegen/code_target.h"

namespace rung {

void compileAllFunctions(CodeTarget& target, const LowIrModule& module) {
  // Compiling a function may declare routines, which have no blocks.
  for (int32_t i = 0; i < module.functions.size(); i++) target.compileFunction({i});
  target.finishCode();
}

}  // namespace rung
