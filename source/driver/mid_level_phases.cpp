/*
 * Lowers the program to the mid-level IR, checks it and decides whether the build goes on. Errors
 * gather in the build's diagnostics, and their count controls the later steps: the effects
 * analysis runs only without errors, and any error ends the build. An empty result lets the caller
 * continue; a value is the final exit code.
 */
#include "driver/mid_level_phases.h"

#include "driver/diagnostics_summary.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "ir/flow_reports.h"
#include "ir/ir_check.h"
#include "ir/ir_listing.h"
#include "ir/ir_verifier.h"
#include "ir/lower_program.h"

namespace rung {
namespace {

#if defined(__SANITIZE_ADDRESS__)
constexpr bool verifiesIr = true;
#else
constexpr bool verifiesIr = false;
#endif

/// In the checked build a faulty program ends the compiler.
void verifyInCheckedBuild(const CompilationContext& context, const IrProgram& program) {
  // In other builds the function ends here, before the costly walk over the program.
  if (!verifiesIr) return;
  std::string fault = verifyIr(context, program);
  if (!fault.empty()) failCheck(fault.c_str());
}

void checkEffects(CompilationContext& context, IrProgram& program) {
  // The flow analysis is skipped when the program has no task loops, pending calls or shared cell
  // records.
  if (program.taskLoops.empty() && program.pendingCalls.empty() &&
      context.sharedCellRecords.empty()) {
    return;
  }
  FlowState flow(program, context);
  computeFlowSummaries(flow);
  storeFlowSummaries(flow);
  reportFlowEffects(flow);
}

}  // namespace

std::optional<int64_t> runMidLevelPhases(TargetBuild& build, IrProgram& program) {
  const Options& options = build.options;
  CompilationContext& context = *build.context;
  // Handlers count as known only in optimised builds.
  LoweringState lowering{.context = context,
                         .program = program,
                         .buildLibrary = options.buildLibrary,
                         .handlersAreKnown = options.optimize,
                         .rootDirectory = build.rootDirectory};
  lowerProgram(lowering);
  markPhase(build.timer, "lower to mid-level IR");
  verifyInCheckedBuild(context, program);
  AnalysisState analysis(program, context);
  checkIr(analysis);
  markPhase(build.timer, "check mid-level IR");
  // Programs that already have errors skip the effects analysis, so its reports do not pile onto
  // earlier ones.
  if (build.diagnostics->errorCount == 0) {
    checkEffects(context, program);
    markPhase(build.timer, "effects");
  }
  // Verifies again because the checks and the effects step have had access to the program since
  // the first time.
  verifyInCheckedBuild(context, program);
  if (build.diagnostics->errorCount > 0 || options.mode == BuildMode::CheckOnly) {
    printDiagnosticsSummary(build);
    // The comparison becomes the exit code: 1 with errors, 0 for a clean check-only build.
    return build.diagnostics->errorCount > 0;
  }
  printDiagnosticsSummary(build);
  // The braces give an empty optional, which means carry on; returning 0 would end the build as a
  // success.
  if (options.mode != BuildMode::PrintMidIr) return {};
  std::string listing = printIr(context, program);
  if (!options.outputPath.empty()) {
    return writeOutputText(build, options.outputPath, listing) ? 0 : 1;
  }
  printOutputLine(*options.sink, joinTexts(listing, "\n"));
  return 0;
}

}  // namespace rung
