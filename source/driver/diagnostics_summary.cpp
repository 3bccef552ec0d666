/*
 * Collects the visible diagnostics of a build, sorts them by source position and prints them as
 * one text, followed by the number of errors.
 */
#include "driver/diagnostics_summary.h"

#include <algorithm>
#include <tuple>

#include "driver/target_build.h"
#include "support/text.h"

namespace rung {

void printDiagnosticsSummary(TargetBuild& build) {
  DiagnosticStore& store = *build.diagnostics;
  std::vector<Id<Diagnostic>> shown;
  for (Id<Diagnostic> id : store.diagnostics.ids()) {
    const Diagnostic& diagnostic = store.diagnostics[id];
    // Callers set hidesWarnings when the warnings have been printed before, so that they do not
    // appear twice.
    bool isKnown = build.hidesWarnings && diagnostic.kind == DiagnosticKind::Warning;
    if (!diagnostic.hidden && !isKnown) shown.push_back(id);
  }
  std::sort(shown.begin(), shown.end(), [&](Id<Diagnostic> a, Id<Diagnostic> b) {
    // All but the length decides, then the order of the reports.
    constexpr uint64_t position = ~uint64_t(maximumLength);
    // Two diagnostics that start at the same place but differ in length tie here, and the lower id
    // goes first. Without the id their order would be open, as std::sort is not stable.
    return std::pair(store.diagnostics[a].location.bits & position, a) <
           std::pair(store.diagnostics[b].location.bits & position, b);
  });
  std::string text;
  for (Id<Diagnostic> id : shown) text += joinTexts(renderDiagnostic(store, id), "\n");
  if (store.errorCount > 0) {
    text += joinTexts(store.errorCount, store.errorCount == 1 ? " error\n" : " errors\n");
  }
  printErrorLine(*build.options.sink, text);
}

}  // namespace rung
