#include "driver/pipeline.h"

#include "driver/diagnostics_summary.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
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

  printDiagnosticsSummary(build);
  return 1;
}

}  // namespace rung
