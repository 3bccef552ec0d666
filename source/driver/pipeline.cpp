#include "driver/pipeline.h"

#include "analysis/call_graph.h"
#include "analysis/lint.h"
#include "analysis/variable_flags.h"
#include "check/checker_state.h"
#include "driver/diagnostics_summary.h"
#include "driver/low_level_phases.h"
#include "driver/mid_level_phases.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "loader/program_loading.h"
#include "platform/platform.h"
#include "support/names.h"
#include "support/text.h"
#include "vm/program_image.h"
#include "vm/virtual_machine.h"

namespace rung {
namespace {

/// The input is a program image: runs it and gives its exit code.
int64_t runImageFile(TargetBuild& build) {
  const Options& options = build.options;
  std::optional<std::string> bytes = platform::readWholeFile(options.inputPath);
  if (!bytes) {
    printErrorLine(*options.sink, joinTexts("cannot read ", options.inputPath, "\n"));
    return 1;
  }
  std::optional<ProgramImage> image = readProgramImage(bytesOf(*bytes));
  if (!image) {
    printErrors(build, {joinTexts(options.inputPath, " is not a valid program image")});
    return 1;
  }
  std::vector<std::string> arguments = options.programArguments;
  arguments.insert(arguments.begin(), baseNameOf(options.inputPath));
  std::vector<std::string> errors;
  int64_t code = runProgramImage(*image, arguments, errors);
  printErrors(build, errors);
  return code;
}

/// Makes the directory that the output goes to. A failure shows when the output is written.
void createOutputDirectory(const Options& options) {
  int64_t end = findLastPathSeparator(options.outputPath);
  if (options.mode != BuildMode::BuildAndRun && end > 0) {
    platform::createDirectories(options.outputPath.substr(0, size_t(end)));
  }
}

}  // namespace

int64_t runPipeline(TargetBuild& build) {
  const Options& options = build.options;
  CompilationContext& context = *build.context;
  bool isWeb = context.target.platform == Platform::Web;
  (isWeb ? context.target.extraPassWeb : context.target.extraPass) = build.extraPassDone;
  if (options.inputPath.ends_with(imageSuffix)) return runImageFile(build);

  build.baseName = baseNameOf(options.inputPath);
  build.timer = {.enabled = options.reportTimes,
                 .lastMicros = platform::monotonicMicros(),
                 .sink = options.sink};
  createOutputDirectory(options);

  LoaderState loader{.context = context,
                     .codeGenerationMode = options.mode == BuildMode::BuildAndRun ||
                                           options.mode == BuildMode::BuildToFile ||
                                           options.mode == BuildMode::PrintLowIr};
  bool isLoaded = loadProgram(loader, options.inputPath);
  markPhase(build.timer, "load");
  build.rootDirectory = loader.rootDirectory;

  if (!isLoaded || build.diagnostics->errorCount > 0) {
    printDiagnosticsSummary(build);
    return 1;
  }
  CheckerState checker(context);
  checker.isLibraryBuild = options.buildLibrary;
  checkProgram(checker);
  markPhase(build.timer, "check");
  if (build.diagnostics->errorCount == 0) {
    lintSyntaxTree(checker);
    markPhase(build.timer, "lint");
  }
  if (build.diagnostics->errorCount == 0) {
    checkCallGraphProperty(context);
    markPhase(build.timer, "call graph");
  }
  if (build.diagnostics->errorCount == 0) inferVariableFlags(context);
  if (build.diagnostics->errorCount > 0) {
    printDiagnosticsSummary(build);
    return 1;
  }

  IrProgram program;
  if (std::optional<int64_t> code = runMidLevelPhases(build, program)) return *code;
  return runLowLevelPhases(build, program);
}

}  // namespace rung
