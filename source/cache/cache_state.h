#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/source_files.h"
#include "support/bytes.h"
#include "support/map.h"

namespace rung {

struct CompilationContext;
struct TargetRecord;

constexpr std::string_view unitFileSuffix = ".unt";

/// The build cache of a project, which lies beside its main file: where its files are, and what all
/// of them depend on.
struct CacheState {
  CompilationContext& context;
  std::string projectDirectory;  // of the main file, as the pass names it

  /// Tells compilers apart. 0: the cache is off, nothing is read or written.
  uint64_t compilerKey = 0;
  /// Of compiler and project: one that was copied uses nothing that came along.
  uint64_t projectKey = 0;
  std::string baseDirectory{};
  std::string keyText{};                    // target and defines
  uint64_t fullKey = 0;                     // of `projectKey` and `keyText`
  Map<std::string, uint64_t> fileHashes{};  // of the files that were read again in this pass
};

/// The cache is off when it may not be used, when the library comes from a directory, and when
/// somebody else could have written what lies in it.
CacheState newCacheState(CompilationContext& context, std::string_view projectDirectory,
                         bool isEnabled);

/// The target, and whatever else the code of the library depends on.
std::string targetKeyText(const TargetRecord& target);

/// Makes the directory, a part of the cache, when it is missing. False when it cannot be used.
bool makeCacheDirectory(const CacheState& state, const std::string& directory);
/// Writes a file into it as a whole, or leaves the old one.
bool writeCacheFile(const std::string& path, const Bytes& bytes);
/// Stands behind what is kept, and tells bytes that were overwritten.
uint64_t checksumOf(std::span<const uint8_t> bytes);

/// A source file, or something else that what is kept was made from.
struct Dependency {
  std::string name;
  uint64_t hash = 0;
};

// First characters of the names of dependencies that are no source files.
constexpr std::string_view unitDependencyPrefix = "?unit:";
constexpr std::string_view tasksDependencyPrefix = "?tasks:";
constexpr std::string_view readsDependencyPrefix = "?reads:";
constexpr std::string_view absentDependencyPrefix = "?absent:";

/// How stored names write a path: below the project it begins with "./" and counts from there, so
/// that it means the same wherever a build starts.
std::string storedPath(const CacheState& state, std::string_view path);
std::string pathOfStored(const CacheState& state, std::string_view stored);

uint64_t fileContentHash(const CompilationContext& context, Id<SourceFile> file);
/// The files themselves, what their compile-time code read, and where their imports found nothing.
/// The library has no part in it: it belongs to the compiler.
std::vector<Dependency> collectDependencies(const CacheState& state,
                                            const Set<Id<SourceFile>>& files);
/// Any other file that the result is made from.
Dependency fileDependency(CacheState& state, std::string_view path);
/// Reads all source files among them at once, which takes less time than one by one.
void hashSourceFiles(CacheState& state, const std::vector<const Dependency*>& dependencies);
/// Whether all of them are as they were. Other units are not asked for here.
bool revalidateDependencies(CacheState& state, const std::vector<Dependency>& dependencies);

}  // namespace rung
