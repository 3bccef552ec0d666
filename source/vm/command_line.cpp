/*
 * Cuts a command line into words in one pass from left to right: the splitter skips blanks, then
 * hands its position to the word reader, which moves it past the word.
 */
#include "vm/command_line.h"

#include <algorithm>

namespace rung {
namespace {

bool isBlank(char c) { return c == ' ' || c == '\t'; }

/// Takes the word that begins at `at`, which moves behind it.
std::string takeWord(std::string_view line, size_t& at) {
  std::string word;
  bool quoted = false;
  while (at < line.size() && (quoted || !isBlank(line[at]))) {
    size_t run = std::min(line.find_first_not_of('\\', at), line.size()) - at;
    bool beforeMark = at + run < line.size() && line[at + run] == '"';
    // Three backslashes before a mark give one backslash and, by the odd one, a mark in the word;
    // four give two and leave the mark to quote.
    word.append(beforeMark ? run / 2 : run, '\\');
    at += run;
    if (!beforeMark) {
      if (run == 0) word += line[at++];
      continue;
    }
    at++;
    if (run % 2 == 1) {
      word += '"';
    } else if (quoted && at < line.size() && line[at] == '"') {
      word += '"';
      at++;
    } else {
      quoted = !quoted;
    }
  }
  return word;
}

}  // namespace

std::vector<std::string> splitCommandLine(std::string_view line) {
  std::vector<std::string> words;
  size_t at = 0;
  while (true) {
    while (at < line.size() && isBlank(line[at])) at++;
    if (at == line.size()) return words;
    words.push_back(takeWord(line, at));
  }
}

}  // namespace rung
