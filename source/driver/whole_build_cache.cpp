/*
 * Repeats a finished build from the cache, or remembers a new one so that it can be repeated.
 * repeatWholeBuild comes first: on a match it writes or runs the stored outputs and gives an exit
 * code, otherwise it sets build.wholeBuild for a build worth keeping. While the build goes on,
 * recordLinkedFile and recordOutputFile add to that record; storeWholeBuild then adds the source
 * files, writes it to the cache and clears it. An output is stored with its contents or with its
 * checksum alone, and in the second case the file on disk still has to match.
 */
#include "driver/whole_build_cache.h"

#include <algorithm>

#include "driver/application_bundle.h"
#include "driver/native_build.h"
#include "driver/options.h"
#include "driver/output_files.h"
#include "driver/program_run.h"
#include "driver/target_build.h"
#include "driver/unit_build.h"
#include "driver/web_build.h"
#include "platform/regular_files.h"
#include "support/paths.h"

namespace rung {
namespace {

// A replay prints no phase times and writes only the files that outputPaths lists, which a symbol
// map is not among; a web program that is run is served until the process ends.
bool isKept(const TargetBuild& build) {
  const Options& options = build.options;
  return build.makesOutput && (build.road == BuildRoad::Units || build.road == BuildRoad::Whole) &&
         !options.skipOptimizer && !options.reportTimes && options.symbolMapPath.empty() &&
         !(build.pair.platform == Platform::Web && options.mode == BuildMode::BuildAndRun) &&
         !(build.pair.platform == Platform::MacOs && isBundlePath(options.outputPath)) &&
         !unitCopyDirectory() && !isSwitchedOff(BuildVariable::Cache);
}

std::string keyTextOf(const TargetBuild& build) {
  // No path holds a zero byte, so the input path cannot run into the target's text behind it.
  const Options& options = build.options;
  return joinTexts(normalizePath(options.inputPath), '\0', targetText(build.pair), '\0',
                   int(options.mode), '\0', optionsKey(options), buildVariablesKey());
}

CacheState openCache(TargetBuild& build) {
  return newCacheState(*build.context, directoryOf(normalizePath(build.options.inputPath)), true);
}

// Compares identities rather than spellings, since two different paths may lead to one file.
bool isSameFile(const std::string& a, const std::string& b) {
  platform::FileInformation first, second;
  platform::informationOf(a, first);
  platform::informationOf(b, second);
  return first.kind == platform::PathKind::File && second.kind == platform::PathKind::File &&
         first.identity == second.identity;
}

/// The files that this build writes; an empty path stands for a program that is run.
std::vector<std::string> outputPaths(const TargetBuild& build) {
  if (build.options.mode == BuildMode::BuildAndRun) return {""};
  if (build.pair.platform == Platform::Web) return pagePaths(build);
  return {programPath(build)};
}

/// Whether the kept files are those that this build would write, and none of them is a source.
bool mayWrite(const TargetBuild& build, const CacheState& state, const WholeBuildResult& result) {
  auto pathOf = [](const WholeBuildResult::Output& output) { return output.path; };
  // Number, order and paths must all agree. When the user has put a page of their own in place
  // since, pagePaths gives two paths against the three stored, and the build runs in full.
  if (!std::ranges::equal(result.outputs, outputPaths(build), {}, pathOf)) return false;
  return std::ranges::none_of(result.dependencies, [&](const Dependency& dependency) {
    return !dependency.name.starts_with('?') &&
           std::ranges::any_of(result.outputs, [&](const WholeBuildResult::Output& output) {
             return isSameFile(pathOfStored(state, dependency.name), output.path);
           });
  });
}

/// False when contents were left in their file, and that has changed.
bool findContents(WholeBuildResult& result) {
  for (WholeBuildResult::Output& output : result.outputs) {
    if (!output.contents.empty()) continue;
    if (!platform::isRegularFile(output.path)) return false;  // reading may never end
    // result.files owns the text and contents is only a view of it, so result has to live until
    // the outputs are written or run.
    result.files.push_back(platform::readWholeFile(output.path).value_or(""));
    output.contents = result.files.back();
    output.isInPlace = true;
    if (checksumOf(bytesOf(output.contents)) != output.checksum) return false;
  }
  return true;
}

bool writeOutputs(TargetBuild& build, const WholeBuildResult& result) {
  return std::ranges::all_of(result.outputs, [&](const WholeBuildResult::Output& output) {
    auto mode = output.isExecutable ? platform::WriteMode::Executable : platform::WriteMode::Plain;
    // The file on disk already has the right bytes, so renewing it is enough; if that fails, it is
    // written in full.
    if (output.isInPlace && platform::renewFile(output.path, mode)) return true;
    return writeOutputBytes(build, output.contents, output.path, mode);
  });
}

}  // namespace

std::optional<int64_t> repeatWholeBuild(TargetBuild& build) {
  if (!isKept(build)) return {};
  // Set before mayWrite, because pagePaths builds its stem from it when no output path is given.
  build.rootDirectory = directoryOf(normalizePath(build.options.inputPath));
  std::string keyText = keyTextOf(build);
  CacheState state = openCache(build);
  std::optional<WholeBuildResult> result = readWholeBuildResult(state, keyText);
  if (result && mayWrite(build, state, *result) && findContents(*result)) {
    // outputs[0] exists, because mayWrite asked for a list equal to that of outputPaths, which is
    // not empty.
    if (result->outputs[0].path.empty()) return runExecutable(build, result->outputs[0].contents);
    if (!writeOutputs(build, *result)) return 1;
    printOutputLine(*build.options.sink, result->message);
    return 0;
  }
  build.fileHashes = std::move(state.fileHashes);
  // An ordinary program is soon linked again from its units, when its file is gone.
  bool keepsContents = build.options.optimize || build.options.mode == BuildMode::BuildAndRun;
  build.wholeBuild = {.keyText = std::move(keyText), .keepsContents = keepsContents, .result = {}};
  return {};
}

void recordLinkedFile(TargetBuild& build, std::string_view path) {
  if (!build.wholeBuild) return;
  CacheState state = openCache(build);
  build.wholeBuild->result.dependencies.push_back(fileDependency(state, path));
}

void recordOutputFile(WholeBuildRecord& record, const std::string& path, std::string_view contents,
                      platform::WriteMode mode) {
  // Empty contents tell findContents to read the file at this path and compare its checksum.
  record.result.outputs.push_back({.path = path,
                                   .isExecutable = mode == platform::WriteMode::Executable,
                                   .checksum = checksumOf(bytesOf(contents)),
                                   .contents = record.keepsContents ? contents : ""});
}

void storeWholeBuild(TargetBuild& build, std::string_view message) {
  // The caller must have a record: unlike recordLinkedFile, this does not test for one.
  WholeBuildRecord& record = *build.wholeBuild;
  if (build.diagnostics->warningCount > 0 || record.result.outputs.empty()) return;
  CacheState state = openCache(build);
  Set<Id<SourceFile>> files;
  for (Id<SourceFile> file : build.diagnostics->files.ids()) files.add(file);
  for (Dependency& dependency : collectDependencies(state, files)) {
    record.result.dependencies.push_back(std::move(dependency));
  }
  record.result.message = message;
  writeWholeBuildResult(state, record.keyText, record.result);
  build.wholeBuild.reset();
}

}  // namespace rung
