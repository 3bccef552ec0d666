/*
 * Takes paths apart at slashes and backslashes and puts them together again, working on the text
 * alone without asking the file system. Joining goes through `normalizePath`, so its result has
 * the same form.
 */
#include "support/paths.h"

#include <vector>

#include "support/names.h"
#include "support/text.h"

namespace rung {

std::string normalizePath(std::string_view path) {
  std::vector<std::string_view> kept;
  bool isAbsolute = !path.empty() && (path[0] == '/' || path[0] == '\\');
  for (size_t start = 0; start <= path.size();) {
    size_t end = path.find_first_of("/\\", start);
    if (end == std::string_view::npos) end = path.size();
    std::string_view part = path.substr(start, end - start);
    start = end + 1;
    if (part.empty() || part == ".") continue;
    // A `..` takes back the part before it, so `a/./b/../c` gives `a/c`. With nothing to take back
    // it is kept, as in `../a`.
    if (part == ".." && !kept.empty() && kept.back() != "..") {
      kept.pop_back();
    } else {
      kept.push_back(part);
    }
  }
  std::string result;
  for (std::string_view part : kept) {
    if (isAbsolute || !result.empty()) result += '/';
    result += part;
  }
  if (result.empty()) return isAbsolute ? "/" : std::string(currentDirectory);
  return result;
}

std::string directoryOf(std::string_view path) {
  int64_t separator = findLastPathSeparator(path);
  return std::string(separator < 0 ? currentDirectory : path.substr(0, size_t(separator)));
}

std::string_view lastPartOf(std::string_view path) {
  // Without a separator the -1 becomes 0, which takes the whole path. The result is a view into
  // `path`.
  return path.substr(size_t(findLastPathSeparator(path) + 1));
}

std::string joinAndNormalize(std::string_view directory, std::string_view name) {
  return normalizePath(joinTexts(directory, '/', name));
}

}  // namespace rung
