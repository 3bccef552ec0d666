/*
 * Keeps the entries of a `CodeCache` in files, in one directory for each target. `loadObjectCache`
 * reads the files from oldest to newest into blobs and an index. `saveObjectCache` writes what the
 * run added as one new file, and merges the loaded ones into it when they have become too many or
 * too large. Loading has to come first, because it fills the paths and the size that saving
 * decides by.
 */
#include "cache/object_cache.h"

#include <algorithm>
#include <charconv>

#include "platform/identity.h"
#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view directoryName = "/functions/";
constexpr std::string_view fileSuffix = ".fun";
constexpr std::string_view magic = "FUN1";
constexpr size_t headerSize = 12;  // the magic and the key of compiler and project
// Names are padded to this length, so that sorting them as text sorts them by number.
constexpr size_t numberDigits = 15;
constexpr size_t maximumFiles = 15;

/// In the order of their age.
std::vector<std::string> cacheFiles(const std::string& directory) {
  std::vector<std::string> names;
  for (const std::string& name : platform::listDirectory(directory).value_or(platform::Words())) {
    if (name.ends_with(fileSuffix)) names.push_back(name);
  }
  std::ranges::sort(names);
  return names;
}

void readEntries(ObjectCache& cache, Bytes file) {
  // The index that the file gets at the end, when it is moved into `blobs`. Entries hold offsets
  // and no pointers, so the move does not disturb them.
  auto blob = int32_t(cache.code.blobs.size());
  ByteReader reader{.bytes = file, .position = headerSize};
  while (reader.remaining() >= size_t(codeCacheEntryHeader)) {
    uint64_t key = reader.readU64();
    CodeCache::LoadedEntry entry{.check = reader.readU64(), .blob = blob};
    entry.length = reader.readU64();
    entry.checksum = reader.readU64();
    entry.offset = reader.position;
    // Steps over the contents, and fails when the length goes beyond the file.
    reader.readRaw(entry.length);
    if (reader.failed) break;  // what was cut off
    // A later file replaces an entry with the same key.
    cache.code.loaded[key] = entry;
  }
  cache.loadedSize += int64_t(file.size());
  cache.code.blobs.push_back(std::move(file));
}

// The order of the fields must match `readEntries`, and their four times 8 bytes are
// `codeCacheEntryHeader`.
void appendEntry(ByteWriter& file, uint64_t key, uint64_t check, uint64_t checksum,
                 std::span<const uint8_t> bytes) {
  file.writeU64(key);
  file.writeU64(check);
  file.writeU64(bytes.size());
  file.writeU64(checksum);
  file.writeRaw(bytes);
}

struct Compaction {
  const CodeCache& cache;
  ByteWriter& file;
  Set<uint64_t> written{};

  void keep(uint64_t key) {
    const CodeCache::LoadedEntry* entry = cache.loaded.find(key);
    // Keys in `used` may have been stored in this run and not loaded; those are passed over, as
    // are keys already written.
    if (entry == nullptr || !written.add(key)) return;
    std::span<const uint8_t> blob = cache.blobs[size_t(entry->blob)];
    // Takes over the old checksum instead of making a new one, so that bytes damaged since are
    // still noticed at a lookup.
    appendEntry(file, key, entry->check, entry->checksum,
                blob.subspan(entry->offset, entry->length));
  }
};

/// Behind the new entries: what this build used, then the newest of the others up to half the
/// budget.
void appendOldEntries(const ObjectCache& cache, ByteWriter& file) {
  Compaction compaction{cache.code, file};
  // Their new versions are already in the file. An old one behind them would win at the next load,
  // since the last entry of a key counts.
  for (const CodeCache::PendingEntry& entry : cache.code.pending) compaction.written.add(entry.key);
  for (uint64_t key : cache.code.used) compaction.keep(key);
  std::vector<std::pair<std::pair<int32_t, size_t>, uint64_t>> others;
  for (const auto& [key, entry] : cache.code.loaded) {
    others.push_back({{entry.blob, entry.offset}, key});
  }
  // Blobs are numbered from the oldest file, so descending order begins with the newest.
  std::ranges::sort(others, std::greater<>());
  for (const auto& [place, key] : others) {
    // Tested before an entry is added, so the last one may go beyond the half. What this build
    // used is kept whatever its size.
    if (int64_t(file.bytes.size()) >= cache.budget / 2) break;
    compaction.keep(key);
  }
}

/// A name that comes after those of all files that are there.
std::string newPath(const std::string& directory) {
  auto number = int64_t(platform::wallClockSeconds() * 1000);
  std::vector<std::string> names = cacheFiles(directory);
  if (!names.empty()) {
    int64_t last = 0;
    std::from_chars(names.back().data(), names.back().data() + names.back().size(), last);
    // Keeps the order even when the clock was set back: with a last file of 500 and a clock at
    // 400, the new number is 501.
    number = std::max(number, last + 1);
  }
  std::string digits = std::to_string(number);
  // The minimum keeps the subtraction from wrapping when a number has more digits.
  digits.insert(0, numberDigits - std::min(numberDigits, digits.size()), '0');
  return joinTexts(directory, '/', digits, fileSuffix);
}

}  // namespace

ObjectCache loadObjectCache(const CacheState& state, std::string_view target) {
  ObjectCache cache{.directory = joinTexts(state.baseDirectory, directoryName, target),
                    .projectKey = state.compilerKey == 0 ? 0 : state.projectKey};
  if (cache.projectKey == 0 || !platform::isOwnDirectory(cache.directory)) return cache;
  for (const std::string& name : cacheFiles(cache.directory)) {
    std::string path = joinTexts(cache.directory, '/', name);
    std::optional<std::string> contents = platform::readWholeFile(path);
    if (!contents) continue;
    std::span<const uint8_t> bytes = bytesOf(*contents);
    // The size is tested first, because the key is read from bytes 4 to 11.
    if (bytes.size() < headerSize || !contents->starts_with(magic) ||
        readRecord<uint64_t>(bytes, magic.size()) != cache.projectKey) {
      platform::deleteFile(path);
      continue;
    }
    readEntries(cache, Bytes(bytes.begin(), bytes.end()));
    // Only files that were loaded are listed, so a merge does not delete one that another build
    // has written since.
    cache.paths.push_back(path);
  }
  return cache;
}

void saveObjectCache(const CacheState& state, ObjectCache& cache) {
  const CodeCache& code = cache.code;
  if (cache.projectKey == 0 || code.pending.empty()) return;
  if (!makeCacheDirectory(state, cache.directory)) return;
  ByteWriter file;
  file.bytes.reserve(size_t(code.pendingSize) + headerSize);
  file.writeRaw(bytesOf(magic));
  file.writeU64(cache.projectKey);
  for (const CodeCache::PendingEntry& entry : code.pending) {
    appendEntry(file, entry.key, entry.check, checksumOf(entry.bytes), entry.bytes);
  }
  // With 15 loaded files a new one is simply added; with 16 they are merged.
  bool isCompact =
      cache.paths.size() > maximumFiles || cache.loadedSize + code.pendingSize > cache.budget;
  if (isCompact) appendOldEntries(cache, file);
  // The old files go only after the new one is written, so a failed write loses nothing.
  if (!writeCacheFile(newPath(cache.directory), file.bytes) || !isCompact) return;
  for (const std::string& path : cache.paths) platform::deleteFile(path);
}

}  // namespace rung
