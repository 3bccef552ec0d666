/*
 * Turns the call list round into callers by callee, then works outward from the marked callees
 * until no new caller gets the mark.
 */
#include "analysis/call_marks.h"

namespace rung {

void spreadMarkToCallers(CompilationContext& context, const std::vector<FunctionCall>& calls,
                         bool Function::*mark) {
  Map<Id<Function>, std::vector<Id<Function>>> callers;
  for (const FunctionCall& call : calls) callers[call.callee].push_back(call.caller);
  std::vector<Id<Function>> marked;
  for (const auto& entry : callers) {
    if (context.functions[entry.key].*mark) marked.push_back(entry.key);
  }
  while (!marked.empty()) {
    const std::vector<Id<Function>>* found = callers.find(marked.back());
    marked.pop_back();
    if (found == nullptr) continue;
    for (Id<Function> caller : *found) {
      // std::exchange returns the old mark, so a function enters the list only once and cycles of
      // calls come to an end.
      if (!std::exchange(context.functions[caller].*mark, true)) marked.push_back(caller);
    }
  }
}

}  // namespace rung
