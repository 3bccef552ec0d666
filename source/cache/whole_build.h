#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cache/cache_state.h"

namespace rung {

/// What a build made, so that the next one that is asked for the same has nothing to do.
struct WholeBuildResult {
  struct Output {
    std::string path;  // empty: a program that was run
    bool isExecutable = false;
    uint64_t checksum = 0;           // of the contents
    std::string_view contents = {};  // empty when they are not kept: the file itself has them
    bool isInPlace = false;          // the contents were found in that file
  };
  std::vector<Dependency> dependencies;
  std::vector<Output> outputs;
  std::string message;
  std::deque<std::string> files{};  // in which the contents stand
};

/// None when there is no result for the key, or when something has changed since.
std::optional<WholeBuildResult> readWholeBuildResult(CacheState& state, const std::string& keyText);
void writeWholeBuildResult(const CacheState& state, const std::string& keyText,
                           const WholeBuildResult& result);

}  // namespace rung
