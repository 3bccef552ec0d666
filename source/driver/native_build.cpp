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
  Id<Module> main = mainModule(context);
  Id<SearchRoot> package = context.modules[main].searchRoot;
  std::vector<std::string> names{context.modules[main].symbolName.string()};
  for (Id<Module> id : context.modules.ids()) {
    const Module& module = context.modules[id];
    if (id != main && package && module.searchRoot == package) {
      names.push_back(module.symbolName.string());
    }
  }
  return names;
}

int64_t writeProgram(TargetBuild& build, std::string_view program) {
  std::string path = build.options.outputPath;
  if (path.empty()) {
    path = joinTexts(build.rootDirectory, '/', build.baseName, programSuffix(build.pair));
  }
  if (!writeProgramOutput(build, program, path)) return 1;
  printWrittenMessage(build, path);
  return 0;
}

}  // namespace

int64_t finishNativeBuild(TargetBuild& build, LowIrModule& module, Id<LirFunction> entryFunction) {
  const Options& options = build.options;
  CodegenUnit unit(module, build.pair);
  unit.ownModules = ownModules(*build.context);
  generateNativeCode(unit, entryFunction);
  Bytes image = writeExecutableImage(unit, entryFunction);
  markPhase(build.timer, "code");
  printPhaseTimes(build.timer, *options.sink);
  if (!unit.errors.empty()) {
    printErrors(build, unit.errors);
    return 1;
  }
  if (!options.symbolMapPath.empty() &&
      !writeOutputText(build, options.symbolMapPath,
                       writeSymbolMap(unit.module, unit.codeOffset))) {
    return 1;
  }
  if (options.mode == BuildMode::BuildAndRun) return runExecutable(build, textOf(image));
  return writeProgram(build, textOf(image));
}

}  // namespace rung
