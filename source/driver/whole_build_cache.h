#pragma once

#include <string>
#include <string_view>

#include "cache/whole_build.h"
#include "platform/platform.h"

namespace rung {

struct TargetBuild;

/// An optimised build to a file, while it runs.
struct WholeBuildRecord {
  std::string keyText;  // everything on the command line that shapes the outputs
  WholeBuildResult result;
};

/// When such a build was made before and nothing has changed since, writes its outputs again,
/// prints what it said, and gives true. Otherwise the build is remembered, if it is one to keep.
bool repeatWholeBuild(TargetBuild& build);

void recordOutputFile(WholeBuildRecord& record, const std::string& path, std::string_view contents,
                      platform::WriteMode mode);
/// After the last output. Nothing is kept of a build with warnings, so that they appear again.
void storeWholeBuild(TargetBuild& build, std::string_view message);

}  // namespace rung
