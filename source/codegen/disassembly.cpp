/*
 * Writes the code to a temporary folder, lets an external disassembler print it to a second file,
 * and turns that text into one tidy string per line.
 */
#include "codegen/disassembly.h"

#include <stdlib.h>

#include <algorithm>

#include "platform/platform.h"
#include "support/text.h"

namespace rung {

std::vector<std::string> disassemble(const Bytes& code, std::string_view tool) {
  std::string folder =
      platform::createPrivateDirectory(platform::temporaryDirectory(), "encoder-test-");
  platform::writeWholeFile(folder + "/code", textOf(code), platform::WriteMode::Plain);
  std::string command =
      joinTexts(tool, " -D -b binary --no-show-raw-insn ", folder, "/code > ", folder, "/text");
  check(system(command.c_str()) == 0, "the disassembler runs");
  std::string text = platform::readWholeFile(folder + "/text").value_or("");
  platform::deleteTree(folder);
  std::vector<std::string> lines;
  size_t at = text.find("<.data>:\n");
  // Starts behind the heading line. An empty text makes both searches fail, and npos + 1 is 0, so
  // the loop doesn't run.
  for (at = text.find('\n', at) + 1; at < text.size();) {
    size_t end = text.find('\n', at);
    std::string line;
    for (char c : text.substr(text.find('\t', at) + 1, end - text.find('\t', at) - 1)) {
      bool isBlank = c == ' ' || c == '\t';
      if (!isBlank || (!line.empty() && line.back() != ' ')) line += isBlank ? ' ' : c;
    }
    while (line.ends_with(' ')) line.pop_back();
    // Cuts at whichever comment mark comes first; without one, both searches give npos and the
    // line stays whole. Blanks are already single here, so a tab before the mark matches too.
    lines.push_back(line.substr(0, std::min(line.find(" # "), line.find(" //"))));
    at = end + 1;
  }
  return lines;
}

}  // namespace rung
