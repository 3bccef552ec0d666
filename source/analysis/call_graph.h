#pragma once

#include <string>
#include <utility>
#include <vector>

#include "analysis/implementors.h"
#include "model/compilation_context.h"

namespace rung {

/// A function, a nested body, or the construction of objects whose record has no `init`, with what
/// it calls. They stand in this order.
struct CallGraphItem {
  std::vector<std::pair<int32_t, SourceLocation>> targets;
  // The functions of interfaces, and the event, whose calls may run this one. Callers point at
  // those, so that a call costs the same however many answer it.
  std::vector<Id<Function>> dispatchers;
  bool isMarked = false;  // it may wait
  bool hasLoop = false;   // a parallel loop stands in it
  bool isSealed = false;  // on the web: neither it nor what it calls may wait for a loop
  int32_t source = -1;    // the item that it calls and that may wait; -1: it waits itself
  SourceLocation markLocation{};
  std::string reason;  // of an item that waits itself
};

struct CallGraphState {
  explicit CallGraphState(CompilationContext& checked) : context(checked) {}

  CompilationContext& context;
  Implementors implementors{};
  std::vector<CallGraphItem> items{};
  Map<Id<Function>, std::vector<Id<Function>>> implementations{};  // of functions of interfaces
  Map<Text, Id<Function>> libraryFunctions{};                      // by "Record.function"
};

/// Finds every function that may let other tasks run, directly or through what it calls, and marks
/// it. Reports those that stand where nothing may wait.
void checkWaiting(CompilationContext& context);

// For the reports.

const std::vector<Id<Function>>& interfaceImplementations(CallGraphState& state,
                                                          Id<Function> function);
void reportForbiddenWaits(CallGraphState& state);
/// The functions that the rules forbid to wait: those that parallel loops, the library and the host
/// page call.
std::vector<Id<Function>> findUnwaitingFunctions(CallGraphState& state);
/// A function of the host page that waits: its text holds `await`.
bool isAwaitingHostFunction(const CompilationContext& context, Id<Function> function);

}  // namespace rung
