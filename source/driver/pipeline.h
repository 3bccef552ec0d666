#pragma once

#include <cstdint>

namespace rung {

struct TargetBuild;

/// One pass of a build: every phase in order. The exit code of the pass; with `runAgain` or new
/// stale units in the build there must be another one.
int64_t runPipeline(TargetBuild& build);

}  // namespace rung
