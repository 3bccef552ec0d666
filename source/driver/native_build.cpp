/*
 * Turns a low-level module into an executable image and then writes or runs it. finishNativeBuild
 * generates the code, builds the image and, if asked, the symbol map, then passes them with the
 * collected errors to finishProgram. That function reports errors before it writes anything, and
 * its result is the exit code.
 */
#include "driver/native_build.h"

#include "driver/output_files.h"
#include "driver/program_run.h"
#include "driver/target_build.h"
#include "link/codegen_unit.h"
#include "model/declaration_queries.h"
#include "object/location_table.h"
#include "support/text.h"

namespace rung {
namespace {

/// The modules that the main module's package has.
std::vector<std::string> ownModules(const CompilationContext& context) {
  // The main module's name goes first and is skipped in the loop, so it is not listed twice.
  Id<Module> main = mainModule(context);
  Id<SearchRoot> package = context.modules[main].searchRoot;
  std::vector<std::string> names{context.modules[main].symbolName.string()};
  for (Id<Module> id : context.modules.ids()) {
    const Module& module = context.modules[id];
    // A main module without a search root has no package, so the list then holds its name alone.
    if (id != main && package && module.searchRoot == package) {
      names.push_back(module.symbolName.string());
    }
  }
  return names;
}

int64_t writeProgram(TargetBuild& build, std::string_view program) {
  std::string path = programPath(build);
  if (!writeProgramOutput(build, program, path)) return 1;
  printWrittenMessage(build, path);
  return 0;
}

}  // namespace

std::string programPath(const TargetBuild& build) {
  if (!build.options.outputPath.empty()) return build.options.outputPath;
  // Without an output path the program goes into the root directory, under the base name with the
  // suffix of the target.
  return joinTexts(build.rootDirectory, '/', build.baseName, programSuffix(build.pair));
}

int64_t finishNativeBuild(TargetBuild& build, LowIrModule& module, Id<LirFunction> entryFunction) {
  CodegenUnit unit(module, build.pair);
  unit.ownModules = ownModules(*build.context);
  unit.packsData = build.options.optimize;
  unit.codeCache = keptFunctions(build);
  // Code has to be generated before the image is written from the same unit.
  generateNativeCode(unit, entryFunction);
  Bytes image = writeExecutableImage(unit, entryFunction);
  markPhase(build.timer, "code");
  // The cache may be null, and then there are no kept functions to report.
  if (unit.codeCache != nullptr) {
    printPhaseTimes(build.timer, *build.options.sink);
    reportKeptFunctions(build, "code", unit.codeCache->compiled);
  }
  // Stays empty unless a map was asked for; finishProgram tests the same option before it writes
  // the text.
  std::string symbolMap;
  if (!build.options.symbolMapPath.empty()) {
    symbolMap = writeSymbolMap(unit.module, unit.codeOffset);
  }
  return finishProgram(build, unit.errors, textOf(image), symbolMap);
}

int64_t finishProgram(TargetBuild& build, const std::vector<std::string>& errors,
                      std::string_view image, std::string_view symbolMap) {
  const Options& options = build.options;
  printPhaseTimes(build.timer, *options.sink);
  // Errors end the build before the map or the program is written, so the image that came with
  // them is dropped.
  if (!errors.empty()) {
    printErrors(build, errors);
    return 1;
  }
  // The map is written first, so a failure here leaves the program neither written nor run.
  if (!options.symbolMapPath.empty() && !writeOutputText(build, options.symbolMapPath, symbolMap)) {
    return 1;
  }
  if (options.mode == BuildMode::BuildAndRun) {
    // The image is recorded and stored before the run, so this does not depend on how the program
    // ends.
    if (build.wholeBuild) {
      recordOutputFile(*build.wholeBuild, "", image, platform::WriteMode::Executable);
      storeWholeBuild(build, "");
    }
    return runExecutable(build, image);
  }
  return writeProgram(build, image);
}

}  // namespace rung
