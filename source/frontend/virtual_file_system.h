#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/platform.h"
#include "support/map.h"

namespace rung {

constexpr std::string_view builtinRootName = "<lib>";
constexpr std::string_view builtinPrefix = "<lib>/";
constexpr std::string_view libraryFilePrefix = "<lib>/std/";  // of the modules for programs

/// A file of the library that the program carries.
struct BuiltinFile {
  std::string_view path;  // relative to the built-in root
  std::string_view contents;
};

/// Answers for built-in files and for the disk alike: a path that begins with `builtinPrefix` names
/// the library inside the program, every other path goes to the disk. Built-in files are addressed
/// by their key, the path relative to the built-in root; the root itself has the empty key.
struct VirtualFileSystem {
  std::string builtinRoot;  // when not empty: the directory on disk that replaces the table
  platform::FileCode diskError = platform::FileCode::Ok;  // of the last disk operation
};

/// Reads the variable that replaces the library by a directory.
VirtualFileSystem newVirtualFileSystem();
std::vector<BuiltinFile> listBuiltinFiles();

/// The key of a path in the built-in tree; none for every other path.
std::optional<std::string> mapBuiltinPath(std::string_view path);
bool isVfsFile(VirtualFileSystem& files, std::string_view path);
bool isVfsDirectory(VirtualFileSystem& files, std::string_view path);
/// Entry names, sorted by bytes, with "/" after directories. None when it is no directory.
std::optional<std::vector<std::string>> listVfsDirectory(VirtualFileSystem& files,
                                                         std::string_view path);
/// The bytes of the file as they are.
std::optional<std::string> readVfsFile(VirtualFileSystem& files, std::string_view path);

}  // namespace rung
