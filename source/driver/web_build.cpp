#include "driver/web_build.h"

#include "driver/output_files.h"
#include "driver/target_build.h"
#include "frontend/virtual_file_system.h"
#include "support/names.h"
#include "support/text.h"
#include "web/page_files.h"
#include "web/wasm_module.h"

namespace rung {
namespace {

std::string runtimeScript(TargetBuild& build) {
  return readVfsFile(build.context->vfs, runtimeScriptPath).value_or("");
}

/// The path that all three files begin with: the output path may name any of them.
std::string outputStem(const TargetBuild& build) {
  std::string stem = build.options.outputPath;
  if (stem.empty()) return joinTexts(build.rootDirectory, '/', build.baseName);
  for (std::string_view suffix : {pageSuffix, scriptSuffix, moduleSuffix}) {
    if (stem.ends_with(suffix)) stem.resize(stem.size() - suffix.size());
  }
  return stem;
}

int64_t writePageFiles(TargetBuild& build, const LowIrModule& module, const Bytes& code) {
  std::string stem = outputStem(build);
  std::string name = stem.substr(size_t(findLastPathSeparator(stem) + 1));
  if (name.empty()) {
    printErrorLine(*build.options.sink,
                   joinTexts("cannot write ", build.options.outputPath, ": it has no name\n"));
    return 1;
  }
  std::string script = buildLoaderScript(module, name, runtimeScript(build));
  bool isWritten = writeOutputText(build, stem + std::string(moduleSuffix), textOf(code)) &&
                   writeOutputText(build, stem + std::string(scriptSuffix), script) &&
                   writeOutputText(build, stem + std::string(pageSuffix), buildHostPage(name));
  if (!isWritten) return 1;
  printWrittenMessage(
      build, joinTexts(stem, pageSuffix, ", ", stem, scriptSuffix, " and ", stem, moduleSuffix));
  return 0;
}

}  // namespace

int64_t finishWebBuild(TargetBuild& build, LowIrModule& module) {
  const Options& options = build.options;
  std::vector<std::string> errors;
  Bytes code = buildWasmModule(
      module, {.debugNames = options.debugNames, .packData = options.optimize}, errors);
  markPhase(build.timer, "code");
  printPhaseTimes(build.timer, *options.sink);
  if (!errors.empty()) {
    printErrors(build, errors);
    return 1;
  }
  if (options.mode == BuildMode::BuildAndRun) {
    printErrors(build, {"pages cannot be served yet; build one with 'rung build --target web'"});
    return 1;
  }
  return writePageFiles(build, module, code);
}

}  // namespace rung
