/*
 * Answers queries about files and directories from one of two sources: the disk, or a table of
 * library files built into the program. `diskPath` decides for each query: a path outside the
 * built-in root goes to the disk, and one inside it goes there only when `builtinRoot` is set.
 * Queries to the disk hand their error to `diskError`, while those answered by the table leave it
 * as it was.
 */
#include "frontend/virtual_file_system.h"

#include <algorithm>

#include "support/product.h"
#include "support/text.h"

/// A file of library/ as the assembler laid it down.
struct LibraryFile {
  // The order and sizes of these fields must match the data that the assembler lays down.
  const char* path;
  size_t pathLength;
  const char* contents;
  size_t contentsLength;
};

extern "C" const LibraryFile libraryFiles[];
// Marks the place behind the last entry; only its address may be used.
extern "C" const LibraryFile libraryFilesEnd[];

namespace rung {
namespace {

// A build asks for few built-in files, so that searching the table takes less than an index.

std::string_view keyOf(const LibraryFile& file) { return {file.path, file.pathLength}; }

const LibraryFile* findBuiltinFile(std::string_view key) {
  const LibraryFile* file =
      std::find_if(libraryFiles, libraryFilesEnd,
                   [key](const LibraryFile& candidate) { return keyOf(candidate) == key; });
  return file == libraryFilesEnd ? nullptr : file;
}

/// What the directory holds, with "/" behind directories; nothing when there is no such directory.
std::vector<std::string> listBuiltinDirectory(std::string_view key) {
  while (key.ends_with('/')) key.remove_suffix(1);
  std::vector<std::string> names;
  for (const BuiltinFile& file : listBuiltinFiles()) {
    std::string_view rest = file.path;
    if (!key.empty()) {
      // The "/" must follow directly, or the key "net" would also take in "network/a".
      if (!rest.starts_with(key) || rest.substr(key.size(), 1) != "/") continue;
      rest.remove_prefix(key.size() + 1);
    }
    size_t slash = rest.find('/');
    // For the key "a", the file "a/b" gives "b" and "a/b/c" gives "b/".
    names.emplace_back(slash == std::string_view::npos ? rest : rest.substr(0, slash + 1));
  }
  // Several files below one subdirectory give the same name, and `unique` drops only neighbours,
  // so sorting comes first.
  std::ranges::sort(names);
  names.erase(std::unique(names.begin(), names.end()), names.end());
  return names;
}

/// The place on disk that answers for the path; none for a file of the table.
std::optional<std::string> diskPath(const VirtualFileSystem& files, std::string_view path) {
  std::optional<std::string> key = mapBuiltinPath(path);
  if (!key) return std::string(path);
  // None is returned only after the path was mapped, so callers may then dereference
  // `mapBuiltinPath` unchecked.
  if (files.builtinRoot.empty()) return std::nullopt;
  return joinTexts(files.builtinRoot, "/", *key);
}

platform::PathKind kindOnDisk(VirtualFileSystem& files, const std::string& path) {
  platform::FileInformation information;
  files.diskError = platform::informationOf(path, information);
  return information.kind;
}

}  // namespace

VirtualFileSystem newVirtualFileSystem() {
  VirtualFileSystem files;
  // With the variable unset, the root stays empty and the table serves built-in paths.
  files.builtinRoot =
      platform::environmentVariable(joinTexts(variablePrefix, "LIBRARY_SOURCE")).value_or("");
  return files;
}

std::vector<BuiltinFile> listBuiltinFiles() {
  std::vector<BuiltinFile> result;
  for (const LibraryFile* file = libraryFiles; file != libraryFilesEnd; file++) {
    result.push_back({keyOf(*file), {file->contents, file->contentsLength}});
  }
  return result;
}

std::optional<std::string> mapBuiltinPath(std::string_view path) {
  // The root itself becomes an empty key, for which `listBuiltinDirectory` lists the top level.
  if (path == builtinRootName) return "";
  if (path.starts_with(builtinPrefix)) return std::string(path.substr(builtinPrefix.size()));
  return std::nullopt;
}

bool isVfsFile(VirtualFileSystem& files, std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return kindOnDisk(files, *disk) == platform::PathKind::File;
  }
  return findBuiltinFile(*mapBuiltinPath(path)) != nullptr;
}

bool isVfsDirectory(VirtualFileSystem& files, std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return kindOnDisk(files, *disk) == platform::PathKind::Directory;
  }
  // The table holds files only, so a directory exists just when some file lies below it.
  return !listBuiltinDirectory(*mapBuiltinPath(path)).empty();
}

std::optional<std::vector<std::string>> listVfsDirectory(VirtualFileSystem& files,
                                                         std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return platform::listDirectory(*disk, &files.diskError);
  }
  std::vector<std::string> entries = listBuiltinDirectory(*mapBuiltinPath(path));
  // For the same reason an empty list means that there is no such directory.
  if (entries.empty()) return std::nullopt;
  return entries;
}

std::optional<std::string> readVfsFile(VirtualFileSystem& files, std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return platform::readWholeFile(*disk, &files.diskError);
  }
  const LibraryFile* file = findBuiltinFile(*mapBuiltinPath(path));
  if (file == nullptr) return std::nullopt;
  return std::string(file->contents, file->contentsLength);
}

}  // namespace rung
