/*
 * Ends a build for the web: a program is compiled to WebAssembly, then either written as a module,
 * a script and a page, or served from memory by a local server. finishWebBuild produces the code
 * and passes it to finishWebProgram, which also takes code made elsewhere and stops at errors
 * before choosing between the two ways. The written files share one stem, taken from the output
 * path or else from the root directory and base name. A page that the user wrote is told apart by
 * its content and is not written over.
 */
#include "driver/web_build.h"

#include "driver/output_files.h"
#include "driver/target_build.h"
#include "frontend/virtual_file_system.h"
#include "platform/regular_files.h"
#include "support/paths.h"
#include "support/text.h"
#include "web/development_server.h"
#include "web/long_loops.h"
#include "web/page_files.h"
#include "web/wasm_module.h"

namespace rung {
namespace {

std::string runtimeScript(TargetBuild& build) {
  return readVfsFile(build.context->vfs, runtimeScriptPath).value_or("");
}

/// A page that the user wrote, or changed after a build had written it.
std::optional<std::string> ownPage(const std::string& stem) {
  std::string path = joinTexts(stem, pageSuffix);
  if (!platform::isRegularFile(path)) return {};
  std::optional<std::string> page = platform::readWholeFile(path);
  // Text that isHostPage recognises for this name came from a build and may be written over; other
  // text counts as the user's.
  return page && !isHostPage(*page, lastPartOf(stem)) ? page : std::nullopt;
}

/// The path that all three files begin with: the output path may name any of them.
std::string outputStem(const TargetBuild& build) {
  std::string stem = build.options.outputPath;
  if (stem.empty()) return joinTexts(build.rootDirectory, '/', build.baseName);
  // A path that names the page, the script or the module gives the same stem, whichever of the
  // three the user chose.
  for (std::string_view suffix : {pageSuffix, scriptSuffix, moduleSuffix}) {
    if (stem.ends_with(suffix)) stem.resize(stem.size() - suffix.size());
  }
  return stem;
}

int64_t writePageFiles(TargetBuild& build, const LowIrModule& module, const Bytes& code) {
  std::string stem = outputStem(build);
  std::string_view name = lastPartOf(stem);
  // An output path that is nothing but a suffix leaves an empty stem, and '.' and '..' name
  // directories.
  if (name.empty() || name == "." || name == "..") {
    printErrorLine(*build.options.sink,
                   joinTexts("cannot write ", build.options.outputPath, ": it has no name\n"));
    return 1;
  }
  std::string script = buildLoaderScript(module, name, runtimeScript(build));
  std::string page = buildHostPage(name);
  // The order has to match pagePaths: module, script, page. The page comes last so that a list of
  // two paths pairs up rightly and just leaves it out.
  const std::string_view contents[] = {textOf(code), script, page};
  std::vector<std::string> paths = pagePaths(build);
  for (size_t i = 0; i < paths.size(); i++) {
    if (!writeOutputText(build, paths[i], contents[i])) return 1;
  }
  std::string others = joinTexts(stem, scriptSuffix, " and ", stem, moduleSuffix);
  bool keepsPage = paths.size() < std::size(contents);
  printWrittenMessage(build, keepsPage
                                 ? joinTexts(others, ", and left ", stem, pageSuffix, " as it was")
                                 : joinTexts(stem, pageSuffix, ", ", others));
  return 0;
}

/// What the page finds behind a question mark: the program's arguments.
std::string pageQuery(const Options& options) {
  std::string query;
  for (const std::string& argument : options.programArguments) {
    // The arguments 'a' and 'b' give '?arg=a&arg=b'; without arguments the query stays empty.
    query += joinTexts(query.empty() ? "?arg=" : "&arg=", percentEncode(argument));
  }
  return query;
}

/// Whether the program has a page of the user's own, which stands beside it and loads its script.
bool hasOwnPage(const TargetBuild& build) {
  std::optional<std::string> page = ownPage(joinTexts(build.rootDirectory, '/', build.baseName));
  auto loads = [&](const std::string& name) {
    // page is read without a check here, so loads may be called only behind the test of page
    // below.
    return page->find(joinTexts(name, scriptSuffix)) != std::string::npos;
  };
  return page && (loads(build.baseName) || loads(percentEncode(build.baseName)));
}

/// Serves the page until the process ends; returns only when no port is free.
int64_t servePage(TargetBuild& build, const LowIrModule& module, Bytes code) {
  const Options& options = build.options;
  std::string path = joinTexts('/', build.baseName);
  std::string script = buildLoaderScript(module, build.baseName, runtimeScript(build));
  DevServer server{.defaultDocument = path + std::string(pageSuffix),
                   .root = build.rootDirectory,
                   .requestLog = options.verbose ? options.sink : nullptr};
  if (!hasOwnPage(build)) {
    std::string page = buildHostPage(build.baseName);
    server.files[server.defaultDocument] = {page.begin(), page.end()};
  }
  server.files[path + std::string(scriptSuffix)] = {script.begin(), script.end()};
  server.files[path + std::string(moduleSuffix)] = std::move(code);
  if (!startListening(server, uint16_t(options.port))) {
    // Many systems reserve ports below 1024 for privileged processes, so port 80 gets the longer
    // message and port 8080 the short one.
    std::string_view reason =
        server.port < 1024 ? " is taken, or needs the rights of an administrator" : " is taken";
    printErrors(build, {joinTexts("port ", server.port, reason)});
    return 1;
  }
  printOutputLine(*options.sink, joinTexts(build.baseName, ": http://127.0.0.1:", server.port, "/",
                                           pageQuery(options), "\n"));
  // serveRequests does not come back, so text still waiting in a buffer might never show the
  // address.
  platform::flushOutput();
  serveRequests(server);
}

}  // namespace

std::vector<std::string> pagePaths(const TargetBuild& build) {
  std::string stem = outputStem(build);
  std::vector<std::string> paths{joinTexts(stem, moduleSuffix), joinTexts(stem, scriptSuffix)};
  if (!ownPage(stem)) paths.push_back(joinTexts(stem, pageSuffix));
  return paths;
}

int64_t finishWebBuild(TargetBuild& build, LowIrModule& module) {
  const Options& options = build.options;
  std::vector<std::string> errors;
  // Changes the module itself, so it has to come before buildWasmModule reads it.
  if (options.optimize) separateLongLoops(module);
  Bytes code = buildWasmModule(
      module, {.debugNames = options.debugNames, .packData = options.optimize}, errors);
  markPhase(build.timer, "code");
  return finishWebProgram(build, errors, module, std::move(code));
}

int64_t finishWebProgram(TargetBuild& build, const std::vector<std::string>& errors,
                         const LowIrModule& module, Bytes code) {
  const Options& options = build.options;
  printPhaseTimes(build.timer, *options.sink);
  // With errors the code may be incomplete, so it is dropped before anything is served or written.
  if (!errors.empty()) {
    printErrors(build, errors);
    return 1;
  }
  if (options.mode == BuildMode::BuildAndRun) {
    return servePage(build, module, std::move(code));
  }
  return writePageFiles(build, module, code);
}

}  // namespace rung
