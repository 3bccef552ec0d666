/*
 * Finishes a build for the virtual machine by compiling the low-level module to a bytecode image,
 * which is then written to a file or run at once with the program's arguments.
 */
#include "driver/virtual_machine_build.h"

#include "driver/output_files.h"
#include "driver/target_build.h"
#include "support/bytes.h"
#include "support/text.h"
#include "vm/virtual_machine.h"

namespace rung {
namespace {

int64_t writeImageFile(TargetBuild& build, const ProgramImage& image) {
  std::string path = build.options.outputPath;
  if (path.empty()) path = joinTexts(build.rootDirectory, '/', build.baseName, imageSuffix);
  if (!writeOutputBytes(build, textOf(writeProgramImage(image)), path,
                        platform::WriteMode::Plain)) {
    return 1;
  }
  printWrittenMessage(build, path);
  return 0;
}

}  // namespace

int64_t finishVirtualMachineBuild(TargetBuild& build, LowIrModule& module,
                                  Id<LirFunction> entryFunction) {
  printPhaseTimes(build.timer, *build.options.sink);
  BytecodeJob job{module, build.options.programArguments};
  job.arguments.insert(job.arguments.begin(), build.baseName);
  std::optional<ProgramImage> image = compileBytecodeImage(job, entryFunction);
  // Stays 1 when no image came out, so a failed compilation ends with a failing exit code.
  int64_t code = 1;
  if (image && build.options.mode == BuildMode::BuildToFile) {
    code = writeImageFile(build, *image);
  } else if (image) {
    code = runProgramImage(*image, job.arguments, job.errors);
  }
  // The run gets job.errors too, so printing waits until after it.
  printErrors(build, job.errors);
  return code;
}

}  // namespace rung
