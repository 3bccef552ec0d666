/*
 * Decides whether a project may use its build cache, makes the keys that tell its contents apart,
 * and records what results were made from, to test it again later. `newCacheState` comes first,
 * and a `compilerKey` of 0 turns the rest off. `collectDependencies` writes names and hashes; a
 * later pass gives them to `revalidateDependencies`, which hashes the same things anew and
 * compares. `hashSourceFiles` can fill `fileHashes` beforehand, the map that keeps `hashOfFile`
 * from reading a file twice.
 */
#include "cache/cache_state.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cstring>

#include "frontend/file_reads.h"
#include "model/compilation_context.h"
#include "model/options.h"
#include "platform/identity.h"
#include "support/paths.h"

namespace rung {
namespace {

constexpr std::string_view baseDirectoryName = "/.rung-cache";
constexpr std::string_view temporarySuffix = ".tmp";
constexpr int64_t abandonedMillis = 3'600'000;  // no build writes one file for an hour
// Parts the defines in the key, so that AB and C do not give the same text as A and BC.
constexpr char keySeparator = '\0';

// Without a build identity the whole executable is hashed instead. When that cannot be read
// either, the key is 0 and the cache stays off.
uint64_t compilerKeyOf() {
  std::string identity = platform::buildIdentity();
  if (identity.empty()) {
    identity = platform::readWholeFile(platform::executablePath()).value_or("");
  }
  return identity.empty() ? 0 : hashFnv1a(hashOffsetBasis, identity);
}

/// The target and the defines of a build.
std::string keyTextOf(const TargetRecord& target) {
  std::vector<std::string> defines;
  for (const auto& [name, value] : target.defineValues) {
    // Keeps a define without a value apart from one with an empty value: X against X=.
    bool hasValue = target.definedWithValue.valueOr(name, false);
    defines.push_back(joinTexts(name, hasValue ? "=" : "", value));
  }
  // The order in which the map yields the defines must not change the key.
  std::sort(defines.begin(), defines.end());
  std::string text = targetKeyText(target);
  for (const std::string& define : defines) text += joinTexts(keySeparator, define);
  return text;
}

/// What builds left behind that were killed while they wrote.
void deleteAbandonedFiles(const std::string& directory) {
  std::optional<platform::Words> entries = platform::listDirectory(directory);
  if (!entries) return;
  int64_t now = int64_t(platform::wallClockSeconds() * 1000);
  for (const std::string& entry : *entries) {
    if (!entry.ends_with(temporarySuffix)) continue;
    std::string path = joinTexts(directory, '/', entry);
    platform::FileInformation information;
    platform::informationOf(path, information);
    // A younger file may belong to a build that is still running: one of ten minutes, 600000 ms,
    // stays.
    if (now - information.modifiedMillis > abandonedMillis) platform::deleteFile(path);
  }
}

/// Units have a directory of their own. Those that lie beside it are of no use to anybody.
void deleteStrayUnits(const std::string& directory) {
  platform::Words entries = platform::listDirectory(directory).value_or(platform::Words());
  for (std::string& entry : entries) {
    // The slash has to go first, or a directory would not match the suffix.
    if (entry.ends_with('/')) entry.pop_back();  // a directory
    if (entry.ends_with(unitFileSuffix)) platform::deleteTree(joinTexts(directory, '/', entry));
  }
}

/// The hash of what a source file read while it was compiled, taken anew. 0 when a file is gone.
uint64_t hashOfReads(CacheState& state, std::string_view name) {
  VirtualFileSystem& files = state.context.vfs;
  // One part for each line, as `readsName` writes them. A file read is one line, marker and path.
  // A directory read with two patterns is four: marker and path, the number 2, and the patterns.
  std::vector<std::string_view> parts = splitText(name.substr(readsDependencyPrefix.size()), '\n');
  uint64_t hash = hashOffsetBasis;
  for (size_t i = 0; i < parts.size(); i++) {
    if (parts[i].empty()) continue;
    std::string path = pathOfStored(state, parts[i].substr(1));
    if (parts[i].front() == fileReadMarker) {
      std::optional<std::string> contents = readRegularFile(files, path);
      if (!contents) return 0;
      // The path is already in the dependency's name, so the contents suffice. Each read continues
      // the hash of those before it, which makes their order count.
      hash = hashFileRead(hash, {}, *contents);
    } else if (parts[i].front() == directoryReadMarker && i + 1 < parts.size()) {
      std::string_view number = parts[++i];
      size_t count = 0;
      // Text that is no number leaves `count` at 0, and the loop below also stops at the last part
      // when the number is too large.
      std::from_chars(number.data(), number.data() + number.size(), count);
      std::vector<std::string> patterns;
      while (count-- > 0 && i + 1 < parts.size()) patterns.emplace_back(parts[++i]);
      // Lists the directory again, so that a new or deleted match changes the hash. The name of a
      // match is hashed with its contents, which makes a renamed file count as a change.
      for (const std::string& match : listMatchingFiles(files, path, patterns)) {
        std::optional<std::string> contents = readRegularFile(files, joinTexts(path, '/', match));
        if (!contents) return 0;
        hash = hashFileRead(hash, match, *contents);
      }
    }
  }
  return hash;
}

// Writes the form that `hashOfReads` takes apart; both must change together. The first line of a
// key is a marker and a path, and the further lines are patterns.
std::string readsName(const CacheState& state, const std::vector<Text>& keys) {
  std::string name(readsDependencyPrefix);
  for (Text key : keys) {
    std::vector<std::string_view> lines = splitText(key.view(), '\n');
    // The separator goes between reads, not before the first.
    if (name.size() > readsDependencyPrefix.size()) name += '\n';
    name += joinTexts(lines[0].front(), storedPath(state, lines[0].substr(1)));
    if (lines[0].front() == fileReadMarker) continue;
    // The number of patterns tells the reader where the next read begins.
    name += joinTexts('\n', lines.size() - 1);
    for (size_t i = 1; i < lines.size(); i++) name += joinTexts('\n', lines[i]);
  }
  return name;
}

// A file that cannot be read has hash 0. That is remembered too, so the first answer holds for as
// long as the state lives, even if the file changes meanwhile.
uint64_t hashOfFile(CacheState& state, const std::string& name) {
  if (const uint64_t* known = state.fileHashes.find(name)) return *known;
  std::optional<std::string> contents = readVfsFile(state.context.vfs, pathOfStored(state, name));
  uint64_t hash = contents ? hashFnv1a(hashOffsetBasis, *contents) : 0;
  state.fileHashes.add(name, hash);
  return hash;
}

// Chooses by the prefix of the name. Names of units and tasks have no case here and would be taken
// for files; `revalidateDependencies` sorts them out before.
uint64_t hashOfDependency(CacheState& state, const std::string& name) {
  if (name.starts_with(readsDependencyPrefix)) return hashOfReads(state, name);
  if (!name.starts_with(absentDependencyPrefix)) return hashOfFile(state, name);
  std::string path = pathOfStored(state, name.substr(absentDependencyPrefix.size()));
  // Gives 0 while nothing is there, which equals the hash that `collectDependencies` stores, and 1
  // as soon as something is. A slash at the end asks for a directory instead of a file.
  if (!path.ends_with('/')) return isVfsFile(state.context.vfs, path);
  path.pop_back();
  return isVfsDirectory(state.context.vfs, path);
}

}  // namespace

std::string targetKeyText(const TargetRecord& target) {
  // Names every field, so that a new one does not compile before it counts here or is known not to.
  // Neither optimised programs nor the virtual machine use units; `keyTextOf` adds the defines, and
  // what compile-time code read is among the dependencies of each unit.
  const auto& [platform, architecture, optimize, debugNames, useVirtualMachine, usesThreads,
               usesWorkers, defineValues, definedWithValue, definesRead, fileHashes, filePaths] =
      target;
  // The order of the suffixes is fixed, so that equal settings give equal text.
  std::string text = targetText({platform, architecture});
  if (usesThreads) text += "+extra";
  if (usesWorkers) text += "+extra-web";
  if (debugNames) text += "+debug-names";
  if (isSwitchedOff(BuildVariable::ExtraPass)) text += "+no-extra";
  return text;
}

// An early return leaves `compilerKey` at 0, which is what the other functions take for a cache
// that is off.
CacheState newCacheState(CompilationContext& context, std::string_view projectDirectory,
                         bool isEnabled) {
  CacheState state{.context = context, .projectDirectory = std::string(projectDirectory)};
  if (!isEnabled || !context.vfs.builtinRoot.empty()) return state;
  platform::FileInformation project;
  platform::informationOf(state.projectDirectory, project);
  if (project.kind != platform::PathKind::Directory) return state;
  state.baseDirectory = state.projectDirectory + std::string(baseDirectoryName);
  platform::FileInformation base;
  platform::informationOf(state.baseDirectory, base);
  // A missing directory is fine only if the platform answers NotFound; another failure leaves the
  // cache off. `makeCacheDirectory` creates it later, when there is something to write.
  bool isUsable =
      base.kind == platform::PathKind::Missing
          ? platform::informationOf(state.baseDirectory, base) == platform::FileCode::NotFound
          : platform::isOwnDirectory(state.baseDirectory);
  if (!isUsable) return state;
  // Deletes whole trees, so it must come after the test of who owns the directory.
  deleteStrayUnits(state.baseDirectory);
  state.compilerKey = compilerKeyOf();
  state.keyText = keyTextOf(context.target);
  // Each key continues the one before: compiler, then project, then target and defines. The later
  // ones are filled even when `compilerKey` is 0, so that is the one to test.
  state.projectKey =
      hashNumber(hashNumber(hashOffsetBasis, state.compilerKey), project.identity.second);
  state.fullKey = hashFnv1a(state.projectKey, state.keyText);
  return state;
}

bool makeCacheDirectory(const CacheState& state, const std::string& directory) {
  if (state.compilerKey == 0) return false;
  platform::createDirectories(directory, true);
  // Tested after the creation, so that a directory which somebody else made first is noticed as
  // well.
  if (!platform::isOwnDirectory(state.baseDirectory) || !platform::isOwnDirectory(directory)) {
    return false;
  }
  deleteAbandonedFiles(directory);
  return true;
}

bool writeCacheFile(const std::string& path, const Bytes& bytes) {
  return platform::writeWholeFile(path, textOf(bytes), platform::WriteMode::Secret) ==
         platform::FileCode::Ok;
}

uint64_t checksumOf(std::span<const uint8_t> bytes) {
  // Four sums side by side, which the processor adds to at once.
  std::array<uint64_t, 4> sums{1, 2, 3, 4};
  // Kept here because the loop shortens `bytes`.
  const uint64_t size = bytes.size();
  // Takes 32 bytes a round, one word for each sum. Of 70 bytes, two rounds take 64 and the last 6
  // go through `hashFnv1a`.
  for (; bytes.size() >= sizeof(sums); bytes = bytes.subspan(sizeof(sums))) {
    std::array<uint64_t, 4> words;
    std::memcpy(&words, bytes.data(), sizeof(words));
    for (size_t i = 0; i < sums.size(); i++) {
      // Multiplying by an odd number loses no bits, and the rotation brings the high ones down,
      // where the next product spreads them again.
      sums[i] = std::rotl((sums[i] ^ words[i]) * 0x9e3779b97f4a7c15, 29);
    }
  }
  uint64_t sum = hashFnv1a(hashOffsetBasis, textOf(bytes));
  for (uint64_t part : sums) sum = hashNumber(sum, part);
  return hashNumber(sum, size);
}

// With the project in /p, the path /p/src/a becomes ./src/a, while /q/b stays as it is. The slash
// that marks a directory is put back after normalizing, since `hashOfDependency` needs it.
std::string storedPath(const CacheState& state, std::string_view path) {
  if (path.starts_with(builtinPrefix)) return std::string(path);
  bool isDirectory = path.ends_with('/');
  std::string normal = normalizePath(path) + (isDirectory ? "/" : "");
  if (normal.starts_with('/') && state.projectDirectory == currentDirectory) return normal;
  if (state.projectDirectory == currentDirectory) return "./" + normal;
  std::string start = state.projectDirectory + "/";
  if (normal.starts_with(start)) return "./" + normal.substr(start.size());
  if (normal.starts_with('/')) return normal;
  // A relative path outside the project would mean something else from another starting directory,
  // so it becomes absolute.
  return joinAndNormalize(platform::currentDirectory(), normal) + (isDirectory ? "/" : "");
}

std::string pathOfStored(const CacheState& state, std::string_view stored) {
  if (!stored.starts_with("./")) return std::string(stored);
  if (state.projectDirectory == currentDirectory) return std::string(stored.substr(2));
  // Drops the dot and keeps the slash: ./src/a in /p gives /p/src/a.
  return joinTexts(state.projectDirectory, stored.substr(1));
}

// Hashes the contents as they were compiled, in the same way as `hashOfFile`, so that the two can
// be compared later.
uint64_t fileContentHash(const CompilationContext& context, Id<SourceFile> file) {
  if (const uint64_t* known = context.records.fileContentHashes.find(file)) return *known;
  return hashFnv1a(hashOffsetBasis, context.diagnostics.files[file].contents);
}

std::vector<Dependency> collectDependencies(const CacheState& state,
                                            const Set<Id<SourceFile>>& files) {
  const CompilationContext& context = state.context;
  std::vector<Dependency> result;
  for (Id<SourceFile> file : files) {
    const std::string& path = context.diagnostics.files[file].path;
    if (path.starts_with(builtinPrefix)) continue;
    result.push_back({storedPath(state, path), fileContentHash(context, file)});
    Text key = findText(path);
    const std::vector<Text>* reads = context.target.comptimeFilePaths.find(key);
    if (reads == nullptr || reads->empty()) continue;
    // This hash was made during compilation; `hashOfReads` has to arrive at the same one while
    // nothing has changed.
    result.push_back({readsName(state, *reads), context.target.comptimeFileHashes.valueOr(key, 0)});
  }
  // Several modules may have looked in the same place in vain; it is listed once.
  Set<std::string> absent;
  for (const auto& [module, paths] : context.records.importResolutionTexts) {
    if (!files.contains(context.modules[module].file)) continue;
    for (const std::string& path : paths) {
      std::string name = joinTexts(absentDependencyPrefix, storedPath(state, path));
      // A file that appears there later could change what the import finds. The 0 stands for
      // nothing there.
      if (absent.add(name)) result.push_back({name, 0});
    }
  }
  return result;
}

Dependency fileDependency(CacheState& state, std::string_view path) {
  std::string name = storedPath(state, path);
  // Needs the name before the next line moves it away.
  uint64_t hash = hashOfFile(state, name);
  return {std::move(name), hash};
}

void hashSourceFiles(CacheState& state, const std::vector<const Dependency*>& dependencies) {
  std::vector<const std::string*> names;
  for (const Dependency* dependency : dependencies) {
    // The prefixes of all other kinds of dependencies begin with a question mark.
    bool isFile = !dependency->name.starts_with('?');
    if (isFile && !state.fileHashes.contains(dependency->name)) names.push_back(&dependency->name);
  }
  // Goes in groups of four, so ten names make groups of 4, 4 and 2. Places without a file keep an
  // empty text.
  for (size_t first = 0; first < names.size(); first += 4) {
    std::array<std::optional<std::string>, 4> contents;
    std::array<std::string_view, 4> texts;
    size_t count = std::min<size_t>(names.size() - first, 4);
    for (size_t i = 0; i < count; i++) {
      contents[i] = readVfsFile(state.context.vfs, pathOfStored(state, *names[first + i]));
      if (contents[i]) texts[i] = *contents[i];
    }
    std::array<uint64_t, 4> hashes = hashFnv1aOfFour(texts);
    for (size_t i = 0; i < count; i++) {
      // These hashes share a map with those of `hashOfFile`, so a file that cannot be read must be
      // 0 here too.
      state.fileHashes.add(*names[first + i], contents[i] ? hashes[i] : 0);
    }
  }
}

bool revalidateDependencies(CacheState& state, const std::vector<Dependency>& dependencies) {
  // Stops at the first difference, so the files behind it may stay unread.
  return std::ranges::all_of(dependencies, [&](const Dependency& dependency) {
    return dependency.name.starts_with(unitDependencyPrefix) ||
           dependency.name.starts_with(tasksDependencyPrefix) ||
           hashOfDependency(state, dependency.name) == dependency.hash;
  });
}

}  // namespace rung
