/*
 * Finds results in the loaded blobs and gathers new ones for the next file.
 */
#include "cache/code_cache.h"

#include "cache/cache_state.h"

namespace rung {

std::optional<Bytes> codeCacheLookup(CodeCache& cache, uint64_t key, uint64_t check) {
  const CodeCache::LoadedEntry* entry = cache.loaded.find(key);
  if (entry == nullptr || entry->check != check) {
    cache.misses++;
    return std::nullopt;
  }
  const Bytes& blob = cache.blobs[size_t(entry->blob)];
  // Comparing the length with what remains behind the offset avoids a sum that could overflow.
  rung::check(entry->offset <= blob.size() && entry->length <= blob.size() - entry->offset,
              "the entry lies in its blob");
  auto bytes = std::span(blob).subspan(entry->offset, entry->length);
  if (entry->checksum != 0 && checksumOf(bytes) != entry->checksum) {
    cache.misses++;
    return std::nullopt;
  }
  // Marks the entry so that it is kept when the files are merged.
  cache.used.add(key);
  cache.hits++;
  auto first = blob.begin() + std::ptrdiff_t(entry->offset);
  return Bytes(first, first + std::ptrdiff_t(entry->length));
}

void codeCacheStore(CodeCache& cache, uint64_t key, uint64_t check,
                    std::span<const uint8_t> bytes) {
  // Counts the header too, as `saveObjectCache` compares this with a budget for whole files.
  cache.pendingSize += int64_t(bytes.size()) + codeCacheEntryHeader;
  cache.pending.push_back({key, check, Bytes(bytes.begin(), bytes.end())});
  cache.used.add(key);
}

}  // namespace rung
