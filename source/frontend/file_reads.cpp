/*
 * Reads regular files and lists the files below a directory that match glob patterns, on disk or
 * built in, and hashes what was read. Listing walks the directories from the top down, tests each
 * file against the patterns and sorts the result at the end, so that it does not depend on the
 * order in which entries arrive.
 */
#include "frontend/file_reads.h"

#include <algorithm>

#include "platform/regular_files.h"
#include "support/hash.h"
#include "support/text.h"

namespace rung {
namespace {

/// "*" stands for any characters but slashes, "**" for any characters.
bool matchGlob(std::string_view pattern, std::string_view text) {
  if (pattern.empty()) return text.empty();
  if (pattern[0] != '*') {
    return !text.empty() && text[0] == pattern[0] && matchGlob(pattern.substr(1), text.substr(1));
  }
  bool crossesSlashes = pattern.starts_with("**");
  std::string_view rest = pattern.substr(crossesSlashes ? 2 : 1);
  for (size_t i = 0; i <= text.size(); i++) {
    if (matchGlob(rest, text.substr(i))) return true;
    if (i < text.size() && text[i] == '/' && !crossesSlashes) return false;
  }
  return false;
}

bool matchesPattern(const std::vector<std::string>& patterns, std::string_view path,
                    std::string_view name) {
  return patterns.empty() ||
         std::any_of(patterns.begin(), patterns.end(), [path, name](const std::string& pattern) {
           // A pattern without a slash is held against the bare name, so "*.txt" also finds
           // "sub/a.txt".
           return matchGlob(pattern, pattern.find('/') == std::string::npos ? name : path);
         });
}

using DirectoryIdentity = std::pair<uint64_t, uint64_t>;

/// `above` holds the directories on the way down, so that a link to one of them is not followed.
void collectFiles(VirtualFileSystem& files, const std::string& directory, const std::string& prefix,
                  const std::vector<std::string>& patterns, std::vector<DirectoryIdentity>& above,
                  std::vector<std::string>& matches) {
  // The prefix is empty or ends with a slash, since entries for directories end with one.
  std::string path = joinTexts(directory, '/', prefix);
  std::optional<std::vector<std::string>> entries = listVfsDirectory(files, path);
  if (!entries) return;
  platform::FileInformation information;
  platform::informationOf(path, information);
  bool isOnDisk = information.kind == platform::PathKind::Directory;
  if (isOnDisk && std::find(above.begin(), above.end(), information.identity) != above.end()) {
    return;
  }
  // Pushed for directories that are not on disk too, so that the pop below fits. Because it is
  // popped, two links side by side to one directory are both listed.
  above.push_back(information.identity);
  for (const std::string& entry : *entries) {
    if (entry.starts_with('.')) continue;
    std::string relative = prefix + entry;
    if (entry.ends_with('/')) {
      collectFiles(files, directory, relative, patterns, above, matches);
    } else if (matchesPattern(patterns, relative, entry)) {
      matches.push_back(relative);
    }
  }
  above.pop_back();
}

}  // namespace

std::optional<std::string> readRegularFile(VirtualFileSystem& files, const std::string& path) {
  bool isFile = path.starts_with(builtinPrefix) || platform::isRegularFile(path);
  return isFile ? readVfsFile(files, path) : std::nullopt;
}

std::vector<std::string> listMatchingFiles(VirtualFileSystem& files, const std::string& directory,
                                           const std::vector<std::string>& patterns) {
  std::vector<DirectoryIdentity> above;
  std::vector<std::string> matches;
  collectFiles(files, directory, "", patterns, above, matches);
  std::sort(matches.begin(), matches.end());
  return matches;
}

uint64_t hashFileRead(uint64_t running, std::string_view name, std::string_view contents) {
  // The length keeps two files apart whose border moves.
  running = hashFnv1a(running, joinTexts(name, '\n', contents.size(), '\n'));
  return hashFnv1a(running, contents);
}

}  // namespace rung
