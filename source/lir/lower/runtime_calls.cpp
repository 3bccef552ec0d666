/*
 * Turns uses of the built-in library into calls in the generated code. A library function is
 * looked up by name at its first use and then kept in the state, so later calls find it by its
 * number. Calls pass through callRuntimeFunction, which checks the number of arguments and chooses
 * the source location.
 */
#include "lir/lower/runtime_calls.h"

#include "lir/lower/function_declarations.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/value_access.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

/// A function of the library by its name, such as `RuntimeServices.clock`.
Id<LirFunction> findLibraryFunction(CodegenState& state, std::string_view name) {
  Id<IrFunction> function = state.runtimeFunctions.valueOr(findText(name), {});
  if (!function) failCheck(joinTexts("the library has no function ", name).c_str());
  return declareLirFunction(state, function);
}

}  // namespace

Id<LirFunction> findRuntimeFunction(CodegenState& state, RuntimeFunction function) {
  // A reference into the table, so that the assignment below fills the entry for later calls.
  Id<LirFunction>& known = state.runtimeLirFunctions[size_t(function)];
  if (!known) known = findLibraryFunction(state, runtimeKey(function));
  return known;
}

void offerToOptimizer(CodegenState& state, RuntimeFunction function) {
  // Finding the function declares it as a side effect; no call is generated.
  if (state.context.target.optimize) findRuntimeFunction(state, function);
}

Id<LirNode> callRuntimeFunction(CodegenState& state, RuntimeFunction function, LirValues arguments,
                                SourceLocation location) {
  const RuntimeSignature& signature = runtimeSignature(function);
  // With workers a task call has further parameters, which the signature does not count.
  bool isWebTaskCall = function == RuntimeFunction::TaskCall && state.context.target.usesWorkers;
  check(arguments.size() ==
            size_t(signature.parameterCount) + (isWebTaskCall ? webTaskCallParameters : 0),
        "a run-time function gets its arguments");
  bool isInHelper = !state.savedPositions.empty();  // which serves many places
  // A given location wins. Without one, the current location is used, except in a helper, where
  // the call stays without a location.
  if (location == SourceLocation{} && !isInHelper) location = state.currentLocation;
  return lirCallFunction(state.module, findRuntimeFunction(state, function), arguments, location);
}

void callRuntimeWithText(CodegenState& state, Id<LirNode> builder, std::string_view text) {
  callRuntimeFunction(
      state, RuntimeFunction::TextBytes,
      {builder, cStringGlobal(state, text), constInt64(state, int64_t(text.size()))});
}

void checkIndex(CodegenState& state, Id<LirNode> index, Id<LirNode> length,
                SourceLocation location) {
  LowIrModule& module = state.module;
  Id<LirBlock> passing = lirNewBlock(module);
  Id<LirBlock> failing = lirNewBlock(module);
  // Unsigned, so that a negative index is too large.
  Id<LirNode> isBelow = lirIntCompare(module, LirCompareCode::UnsignedLess, index, length);
  lirCondBranch(module, isBelow, passing, failing);
  module.currentBlock = failing;
  callRuntimeFunction(state, RuntimeFunction::FailIndex, {index, length, constInt64(state, 0)},
                      location);
  // The failing block ends here, as the library call is not expected to return. Code that follows
  // goes into the passing block.
  lirUnreachable(module);
  module.currentBlock = passing;
}

}  // namespace rung
