#include "frontend/virtual_file_system.h"

#include <algorithm>

#include "support/product.h"
#include "support/text.h"

/// A file of library/ as the assembler laid it down.
struct LibraryFile {
  const char* path;
  size_t pathLength;
  const char* contents;
  size_t contentsLength;
};

extern "C" const LibraryFile libraryFiles[];
extern "C" const LibraryFile libraryFilesEnd[];

namespace rung {
namespace {

/// Enters a file or a directory, whose key ends with a slash, into the directory that holds it.
void indexBuiltinDirectory(VirtualFileSystem& files, std::string_view key) {
  size_t slash = key.rfind('/', key.size() - 2);
  bool isTopLevel = key.size() < 2 || slash == std::string_view::npos;
  std::string_view parent = isTopLevel ? "" : key.substr(0, slash);
  std::string_view name = isTopLevel ? key : key.substr(slash + 1);
  bool isNew = !files.builtinDirectories.contains(parent);
  files.builtinDirectories[parent].emplace_back(name);
  if (isNew && !parent.empty()) indexBuiltinDirectory(files, key.substr(0, slash + 1));
}

/// The place on disk that answers for the path; none for a file of the table.
std::optional<std::string> diskPath(const VirtualFileSystem& files, std::string_view path) {
  std::optional<std::string> key = mapBuiltinPath(path);
  if (!key) return std::string(path);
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
  files.builtinRoot =
      platform::environmentVariable(joinTexts(variablePrefix, "LIBRARY_SOURCE")).value_or("");
  if (!files.builtinRoot.empty()) return files;
  for (const BuiltinFile& file : listBuiltinFiles()) {
    files.builtinFiles.add(file.path, file.contents);
    indexBuiltinDirectory(files, file.path);
  }
  return files;
}

std::vector<BuiltinFile> listBuiltinFiles() {
  std::vector<BuiltinFile> result;
  for (const LibraryFile* file = libraryFiles; file != libraryFilesEnd; file++) {
    result.push_back({{file->path, file->pathLength}, {file->contents, file->contentsLength}});
  }
  return result;
}

std::optional<std::string> mapBuiltinPath(std::string_view path) {
  if (path == builtinRootName) return "";
  if (path.starts_with(builtinPrefix)) return std::string(path.substr(builtinPrefix.size()));
  return std::nullopt;
}

bool isVfsFile(VirtualFileSystem& files, std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return kindOnDisk(files, *disk) == platform::PathKind::File;
  }
  return files.builtinFiles.contains(std::string_view(*mapBuiltinPath(path)));
}

bool isVfsDirectory(VirtualFileSystem& files, std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return kindOnDisk(files, *disk) == platform::PathKind::Directory;
  }
  return files.builtinDirectories.contains(std::string_view(*mapBuiltinPath(path)));
}

std::optional<std::vector<std::string>> listVfsDirectory(VirtualFileSystem& files,
                                                         std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return platform::listDirectory(*disk, &files.diskError);
  }
  std::string key = *mapBuiltinPath(path);
  while (key.ends_with('/')) key.pop_back();
  const std::vector<std::string>* entries = files.builtinDirectories.find(std::string_view(key));
  if (entries == nullptr) return std::nullopt;
  std::vector<std::string> result = *entries;
  std::sort(result.begin(), result.end());
  return result;
}

std::optional<std::string> readVfsFile(VirtualFileSystem& files, std::string_view path) {
  if (std::optional<std::string> disk = diskPath(files, path)) {
    return platform::readWholeFile(*disk, &files.diskError);
  }
  const std::string_view* contents =
      files.builtinFiles.find(std::string_view(*mapBuiltinPath(path)));
  if (contents == nullptr) return std::nullopt;
  return std::string(*contents);
}

}  // namespace rung
