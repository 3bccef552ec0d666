#pragma once

#include <string>
#include <vector>

#include "cache/cache_state.h"
#include "cache/code_cache.h"

namespace rung {

/// Keeps a `CodeCache` between builds: a directory with a file for each build that added something.
struct ObjectCache {
  std::string directory{};
  uint64_t projectKey = 0;  // 0: nothing is read or written
  CodeCache code{};
  std::vector<std::string> paths{};  // of the files that were read, the oldest first
  int64_t loadedSize = 0;
  int64_t budget = int64_t(64) << 20;
};

ObjectCache loadObjectCache(const CacheState& state, std::string_view target);
/// Writes what this build added. When there are many files, or much in them, one takes the place of
/// all. Without room everything stays as it is.
void saveObjectCache(const CacheState& state, ObjectCache& cache);

}  // namespace rung
