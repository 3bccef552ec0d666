/*
 * Links generated code into libraries, either in memory for an Android package or as files with a
 * C header beside them. Both ways wrap the module in a CodegenUnit, give it the kept functions and
 * the export list, and end the link phase through the same helper. Link errors are printed there
 * and turn into exit code 1.
 */
#include "driver/library_build.h"

#include <algorithm>

#include "driver/output_files.h"
#include "driver/target_build.h"
#include "ir/ir_program.h"
#include "link/library_outputs.h"
#include "lir/lower/c_header.h"
#include "platform/platform.h"
#include "support/names.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view headerSuffix = ".h";
constexpr std::string_view listJoiner = ", ";
constexpr std::string_view socketFunction = "socket";

std::vector<ImageExport> exportsOf(const CodegenState& state) {
  std::vector<ImageExport> exports;
  for (const LirExport& row : state.exports) {
    // The name is the one callers outside look up; the symbol is where the function stands in the
    // module.
    exports.push_back({row.name.string(), state.module.functions[row.function].symbol});
  }
  return exports;
}

/// Ends the link phase. False when it had errors, which are printed.
bool finishLinking(TargetBuild& build, const CodegenUnit& unit) {
  // The phase is marked before the times are printed, so that linking is among them.
  markPhase(build.timer, "link");
  printPhaseTimes(build.timer, *build.options.sink);
  printErrors(build, unit.errors);
  return unit.errors.empty();
}

}  // namespace

int64_t buildPackageLibrary(TargetBuild& build, CodegenState& state) {
  CodegenUnit unit(state.module, build.pair);
  unit.codeCache = keptFunctions(build);
  unit.packsData = build.options.optimize;
  build.libraryBytes =
      buildSharedLibrary(unit, sanitizeIdentifier(build.baseName), exportsOf(state));
  // Static libraries import what they need while they are linked.
  build.opensSockets |= std::ranges::any_of(
      state.module.externals, [](const LirExternal& row) { return row.name == socketFunction; });
  return finishLinking(build, unit) ? 0 : 1;
}

int64_t finishLibraryBuild(TargetBuild& build, CodegenState& state) {
  const Options& options = build.options;
  Text declaredName = state.program.exportLibrary;
  // The name declared in the program wins over the one derived from the build.
  std::string name = declaredName.empty() ? build.baseName : declaredName.string();
  // For libraries the output path is a directory, as several files go there.
  std::string directory = options.outputPath.empty() ? build.rootDirectory : options.outputPath;
  platform::createDirectories(directory);

  CodegenUnit unit(state.module, build.pair);
  unit.codeCache = keptFunctions(build);
  std::vector<LibraryFile> files = buildLibraryOutputs(unit, name, exportsOf(state));
  // Nothing has been written up to here, so a link error leaves existing files alone.
  if (!finishLinking(build, unit)) return 1;

  std::string written;
  for (const LibraryFile& file : files) {
    std::string path = joinTexts(directory, '/', file.name);
    if (!writeOutputFile(build, textOf(file.contents), path)) return 1;
    // Each path brings its joiner along, and the header's path closes the list: two files and a
    // header print as "a, b, h".
    written += joinTexts(path, listJoiner);
  }
  std::string headerName = joinTexts(name, headerSuffix);
  std::string headerPath = joinTexts(directory, '/', headerName);
  if (!writeOutputText(build, headerPath, buildCHeaderText(state, headerName))) return 1;
  printWrittenMessage(build, joinTexts(written, headerPath));
  return 0;
}

}  // namespace rung
