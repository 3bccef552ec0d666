/*
 * Reads the words of the command line, answers help and version requests directly, and hands the
 * rest to a build as parsed options. A build goes to each platform in turn, to the Android
 * packager or to a single target. Wrong usage gives exit code 2, and builds give their own code.
 * Output is flushed last, so that a failed write can still change the code.
 */
#include "driver/command_line.h"

#include <algorithm>

#include "driver/android_build.h"
#include "driver/options.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "platform/platform.h"
#include "support/product.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view helpWords[] = {"help", "--help", "-h"};
constexpr std::string_view versionWords[] = {"version", "--version"};
constexpr std::string_view targetsTopic = "targets";

bool isOneOf(std::string_view word, std::span<const std::string_view> words) {
  return std::find(words.begin(), words.end(), word) != words.end();
}

int64_t buildTarget(const Options& options, std::string_view target) {
  TargetBuild build(options, target);
  return runBuild(build);
}

int64_t buildAllTargets(const Options& options) {
  int64_t worst = 0;
  for (int i = 0; i <= int(Platform::Last); i++) {
    std::string_view platform = platformWord(Platform(i));
    printErrorLine(*options.sink, joinTexts("target ", platform, "\n"));
    // A failed target does not stop those after it. Codes 0, 1 and 0 give 1 for the whole run.
    worst = std::max(worst, buildTarget(options, platform));
  }
  return worst;
}

int64_t obeyWords(platform::ConsoleSink& sink, const std::vector<std::string>& words) {
  if (words.empty()) {
    printErrorLine(sink, usageText);
    return 2;
  }
  const std::string& first = words[0];
  if (isOneOf(first, helpWords)) {
    bool isTopic = words.size() > 1 && words[1] == targetsTopic;
    printOutputLine(sink, joinTexts(isTopic ? targetsHelpText : usageText, "\n"));
    return 0;
  }
  if (isOneOf(first, versionWords)) {
    printOutputLine(sink, joinTexts(productName, " ", productVersion, "\n"));
    return 0;
  }
  // The first word may be a command, a source file or an option. Only a command is skipped when
  // the options are parsed; in the other two cases parsing starts at word 0, so that the word is
  // not lost.
  Options options{.sink = &sink};
  bool isCommand = parseCommandWord(options, first);
  if (!isCommand && !first.ends_with(sourceSuffix) && !first.starts_with('-')) {
    printErrorLine(sink, joinTexts("unknown command '", first, "'\n", usageText));
    return 2;
  }
  if (std::optional<std::string> error = parseOptions(options, words, isCommand ? 1 : 0)) {
    printErrorLine(sink, joinTexts(errorLinePrefix, *error, "\n"));
    return 2;
  }
  // The word for all targets names no platform, so it has to be handled before the text is split
  // into a pair.
  if (options.targetText == allTargetsWord) return buildAllTargets(options);
  bool isAndroid = splitTargetPair(options.targetText).first == platformWord(Platform::Android);
  // Other modes for Android, such as those that write no file, take the ordinary way below.
  if (isAndroid && options.mode == BuildMode::BuildToFile) return packageAndroidApp(options);
  return buildTarget(options, options.targetText);
}

}  // namespace

int64_t runCommandLine(platform::ConsoleSink& sink, const std::vector<std::string>& words) {
  int64_t code = obeyWords(sink, words);
  if (platform::flushOutput()) return code;
  // An answer that did not arrive is no success. Callers see the low 8 bits of the code.
  printErrorLine(sink, "failure: the output could not be written\n");
  // A code of 256 has zero low bits and would look like success, so it becomes 1; a code of 3
  // already tells of failure and stays.
  return (code & 0xff) == 0 ? 1 : code;
}

}  // namespace rung
