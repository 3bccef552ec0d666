/*
 * Writes what a build produces and prints its messages to the sink of the options. The writers for
 * programs, files and texts differ in the mode of the file and meet in writeOutputBytes, which
 * protects the sources and records each written file for the cache of whole builds.
 * printWrittenMessage comes last, because it stores that build.
 */
#include "driver/output_files.h"

#include "driver/application_bundle.h"
#include "driver/target_build.h"
#include "driver/whole_build_cache.h"
#include "support/paths.h"
#include "support/text.h"

namespace rung {
namespace {

// Compares identities instead of paths, so another spelling of a source's path is noticed as well.
// An output that does not exist yet cannot be a source.
bool isSourceFile(const TargetBuild& build, const std::string& path) {
  platform::FileInformation output, source;
  platform::informationOf(path, output);
  if (output.kind != platform::PathKind::File) return false;
  for (const SourceFile& file : build.diagnostics->files) {
    platform::informationOf(file.path, source);
    if (source.kind == platform::PathKind::File && source.identity == output.identity) return true;
  }
  return false;
}

}  // namespace

std::string baseNameOf(std::string_view path) {
  std::string_view name = lastPartOf(path);
  // "main.rg" gives "main" and "a.b.rg" gives "a.b". Without a dot the whole name stays, as it
  // does when the only dot is in front.
  size_t stop = name.rfind('.');
  return std::string(stop == 0 ? name : name.substr(0, stop));
}

bool writeOutputBytes(TargetBuild& build, std::string_view bytes, const std::string& path,
                      platform::WriteMode mode) {
  // Must come before the write, which would replace the source.
  if (isSourceFile(build, path)) {
    printErrorLine(*build.options.sink,
                   joinTexts("cannot write ", path, ": it is a source file\n"));
    return false;
  }
  if (platform::writeWholeFile(path, bytes, mode) == platform::FileCode::Ok) {
    if (build.wholeBuild) recordOutputFile(*build.wholeBuild, path, bytes, mode);
    return true;
  }
  // Looks for a directory only after the write has failed, to explain the failure.
  platform::FileInformation found;
  platform::informationOf(path, found);
  std::string_view reason;
  if (found.kind == platform::PathKind::Directory) {
    reason = build.options.outputPath.empty()
                 ? ": it is a directory; -o gives the output another name"
                 : ": it is a directory";
  }
  printErrorLine(*build.options.sink, joinTexts("cannot write ", path, reason, "\n"));
  return false;
}

bool writeOutputFile(TargetBuild& build, std::string_view bytes, const std::string& path) {
  return writeOutputBytes(build, bytes, path, platform::WriteMode::Executable);
}

bool writeOutputText(TargetBuild& build, const std::string& path, std::string_view text) {
  return writeOutputBytes(build, text, path, platform::WriteMode::Plain);
}

bool writeProgramOutput(TargetBuild& build, std::string_view bytes, const std::string& path) {
  // Only for macOS does the name decide the form; elsewhere the same path becomes a plain
  // executable file.
  if (build.pair.platform == Platform::MacOs && isBundlePath(path)) {
    return writeApplicationBundle(build, bytes, path);
  }
  return writeOutputFile(build, bytes, path);
}

void printWrittenMessage(TargetBuild& build, std::string_view paths) {
  std::string message = joinTexts("wrote ", paths, "\n");
  printOutputLine(*build.options.sink, message);
  // The message is stored with the build, so call this after the last file has been written and
  // recorded.
  if (build.wholeBuild) storeWholeBuild(build, message);
}

void printErrors(const TargetBuild& build, const std::vector<std::string>& errors) {
  for (const std::string& error : errors) {
    printErrorLine(*build.options.sink, joinTexts(errorLinePrefix, error, "\n"));
  }
}

}  // namespace rung
