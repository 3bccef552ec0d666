#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "support/bytes.h"
#include "support/map.h"

namespace rung {

/// Results that earlier runs made from the same input: compiled functions, compressed data. An
/// entry is found by a hash of its input; a second hash guards against a chance match. What a run
/// stores is found by later runs only.
struct CodeCache {
  struct LoadedEntry {
    uint64_t check = 0;
    int32_t blob = 0;
    size_t offset = 0;
    size_t length = 0;
    uint64_t checksum = 0;  // 0: not to be tested
  };
  struct PendingEntry {
    uint64_t key = 0;
    uint64_t check = 0;
    Bytes bytes;
  };

  std::vector<Bytes> blobs;  // one for each loaded file
  Map<uint64_t, LoadedEntry> loaded;
  Set<uint64_t> used;  // keys that were found or stored in this run
  std::vector<PendingEntry> pending;
  int64_t pendingSize = 0;  // of the pending entries in a file
  int64_t hits = 0;
  int64_t misses = 0;

  /// How many functions of a step came from here.
  struct Share {
    int64_t found = 0;
    int64_t all = 0;
  };
  Share optimized;
  Share compiled;
};

constexpr int64_t codeCacheEntryHeader = 32;  // key, check, length and checksum in a file

/// Counts a hit or a miss. Bytes that have changed in their file are a miss.
std::optional<Bytes> codeCacheLookup(CodeCache& cache, uint64_t key, uint64_t check);
void codeCacheStore(CodeCache& cache, uint64_t key, uint64_t check, std::span<const uint8_t> bytes);

}  // namespace rung
