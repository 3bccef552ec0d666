/*
 * Lets the lowering leave a half-written function, write a generated one and come back, with the
 * positions kept on a stack so that a helper begun inside another returns to the outer one.
 */
#include "lir/lower/helper_functions.h"

#include "lir/lower/large_slots.h"

namespace rung {

Id<LirFunction> beginHelperFunction(CodegenState& state, Text name,
                                    LirList<LirValueType> parameterTypes, LirValueType resultType) {
  LowIrModule& module = state.module;
  state.savedPositions.push_back({module.currentFunction, module.currentBlock});
  Id<LirFunction> function = lirNewFunction(module, name, parameterTypes, resultType);
  // Known by name before it has a body, so a helper that asks for itself while it is written gets
  // this function instead of starting another.
  state.helperFunctions[name] = function;
  lirSetFunction(module, function);
  return function;
}

void endHelperFunction(CodegenState& state) {
  lirReturn(state.module);
  moveLargeSlotsToHeap(state);
  check(!state.savedPositions.empty(), "a generated function ends where one began");
  SavedPosition position = state.savedPositions.back();
  state.savedPositions.pop_back();
  state.module.currentFunction = position.function;
  state.module.currentBlock = position.block;
}

Id<LirNode> functionAddress(CodegenState& state, Id<LirFunction> function) {
  return lirGlobalAddress(state.module, state.module.functions[function].symbol);
}

}  // namespace rung
