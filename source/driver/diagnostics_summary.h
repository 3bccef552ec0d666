#pragma once

namespace rung {

struct TargetBuild;

/// Prints the diagnostics of the pass in the order of the source, and how many errors there are.
void printDiagnosticsSummary(TargetBuild& build);

}  // namespace rung
