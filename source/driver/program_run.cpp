/*
 * Runs a freshly built program from a temporary directory and passes on its exit code. The
 * directory object must outlive the process, because the executable lies inside it. Failures
 * before the start give 1, a failed start gives -1, and each kind has its own message.
 */
#include "driver/program_run.h"

#include "driver/output_files.h"
#include "driver/target_build.h"
#include "platform/run_directory.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view otherDirectory = "; TMPDIR names another directory for it\n";

/// The words as a shell would take them, for reading only.
std::string quoteWords(const platform::Words& words) {
  std::string line;
  for (const std::string& word : words) {
    if (!line.empty()) line += ' ';
    line += '\'';
    for (char c : word) {
      if (c == '\'') {
        // A single quote cannot stand inside single quotes, so the text is closed, an escaped
        // quote added and the text opened again: it's becomes 'it'\''s'.
        line += "'\\''";
      } else {
        line += c;
      }
    }
    line += '\'';
  }
  return line;
}

}  // namespace

int64_t runExecutable(TargetBuild& build, std::string_view program) {
  std::string temporary = platform::temporaryDirectory();
  platform::RunDirectory directory(temporary);
  if (directory.path().empty()) {
    printErrorLine(*build.options.sink, joinTexts("cannot write ", temporary, otherDirectory));
    return 1;
  }
  std::string path = joinTexts(directory.path(), "/", build.baseName);
  // Stays 1 when the file cannot be written; the writer has then printed why.
  int64_t code = 1;
  if (writeOutputFile(build, program, path)) {
    platform::Words words = build.options.programArguments;
    // The path goes first, as the program to start; the user's arguments follow it.
    words.insert(words.begin(), path);
    if (build.options.verbose) platform::writeError(quoteWords(words) + "\n");
    std::string fault;
    code = platform::runProcess(words, nullptr, &fault);
    if (!fault.empty()) {
      printErrorLine(*build.options.sink, joinTexts("the program crashed: ", fault, "\n"));
    }
    if (code < 0) {
      // For the host's own target the directory may be what forbids execution, so the message
      // names the variable that moves it. For another target the machine is the likelier cause.
      printErrorLine(*build.options.sink, build.pair == hostTargetPair()
                                              ? joinTexts("cannot start ", path, otherDirectory)
                                              : joinTexts("this machine cannot run programs for ",
                                                          targetText(build.pair), "\n"));
      code = -1;
    }
  }
  return code;
}

}  // namespace rung
