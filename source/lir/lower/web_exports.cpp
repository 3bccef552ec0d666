/*
 * Gives the web module the functions that its loader script calls by name. The entry functions are
 * exported as they are, while run-time functions get a wrapper, because the script passes 32-bit
 * numbers where the run-time takes 64-bit words. What is needed for waiting depends on what the
 * module already contains, so this has to run after the externals and the code that suspends have
 * been added.
 */
#include "lir/lower/web_exports.h"

#include <algorithm>

#include "lir/lower/helper_functions.h"
#include "lir/lower/runtime_calls.h"
#include "lir/symbol_names.h"

namespace rung {
namespace {

using enum LirValueType;

/// Exports a function that passes its 32-bit parameters on to the run-time.
void exportRuntimeFunction(CodegenState& state, std::string_view name, RuntimeFunction function,
                           bool hasResult) {
  LowIrModule& module = state.module;
  int count = runtimeSignature(function).parameterCount;
  // The prefix keeps the wrapper's own symbol apart from the bare name, under which it is exported
  // below.
  Id<LirFunction> wrapper = beginHelperFunction(state, Text(joinTexts(webExportPrefix, name)),
                                                std::vector<LirValueType>(size_t(count), Int32),
                                                hasResult ? Int32 : None);
  std::vector<Id<LirNode>> arguments;
  arguments.reserve(size_t(count));
  for (int i = 0; i < count; i++) arguments.push_back(lirParam(module, i, Int32));
  for (Id<LirNode>& argument : arguments) {
    // Addresses and sizes have no sign here: 0x80000000 has to stay 2147483648 and must not become
    // a negative word.
    argument = lirNewNode(module, LirOpKind::ZeroExtend, Int64, argument);
  }
  Id<LirNode> result = callRuntimeFunction(state, function, arguments);
  // Drops the upper half of the result, so a wrapped function may return only what fits in 32
  // bits.
  if (hasResult) lirReturn(module, lirNewNode(module, LirOpKind::Truncate, Int32, result));
  endHelperFunction(state);
  lirAddExport(module, wrapper, Text(name));
}

}  // namespace

void generateWebExports(CodegenState& state) {
  LowIrModule& module = state.module;
  lirAddExport(module, state.entryFunction, Text("start"));
  if (state.webStartFunction) lirAddExport(module, state.webStartFunction, Text("start_worker"));
  exportRuntimeFunction(state, "allocate", RuntimeFunction::MemoryAlloc, true);
  exportRuntimeFunction(state, "free", RuntimeFunction::MemoryFree, false);
  exportRuntimeFunction(state, "make_string", RuntimeFunction::WebString, true);
  exportRuntimeFunction(state, "release", RuntimeFunction::Release, false);
  bool anyWaits = std::any_of(module.externals.begin(), module.externals.end(),
                              [](const LirExternal& external) { return external.maySuspend; });
  // Tasks wait, too, and the script runs them.
  bool hasFibers =
      bool(lirFindSymbol(module, findText(runtimeLinkName(RuntimeFunction::FiberSuspend))));
  // A module with an index gets both exports whatever it contains; otherwise an external that may
  // suspend or the presence of the fiber routine decides.
  if (state.moduleIndex >= 0 || anyWaits || hasFibers) {
    exportRuntimeFunction(state, "resume", RuntimeFunction::WebResume, false);
    exportRuntimeFunction(state, "state", RuntimeFunction::WebState, true);
  }
}

}  // namespace rung
