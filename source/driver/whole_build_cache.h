#pragma once

#include <string>
#include <string_view>

#include "cache/whole_build.h"
#include "platform/platform.h"

namespace rung {

struct TargetBuild;

/// A build that the cache keeps as a whole, while it runs.
struct WholeBuildRecord {
  std::string keyText;        // everything on the command line that shapes the outputs
  bool keepsContents = true;  // of the outputs
  WholeBuildResult result;
};

/// When the same was built before and nothing has changed since, writes or runs the program again
/// and gives the exit code. Otherwise the build is remembered, if it is one to keep.
std::optional<int64_t> repeatWholeBuild(TargetBuild& build);

/// Before the linker reads this file.
void recordLinkedFile(TargetBuild& build, std::string_view path);
/// The contents have to live until the build is stored.
void recordOutputFile(WholeBuildRecord& record, const std::string& path, std::string_view contents,
                      platform::WriteMode mode);
/// After the last output, or before the program runs. Nothing is kept of a build with warnings, so
/// that they appear again.
void storeWholeBuild(TargetBuild& build, std::string_view message);

}  // namespace rung
