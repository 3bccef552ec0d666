#pragma once

#include <cstdint>

#include "model/options.h"

namespace rung {

/// Builds the program for each processor of Android and writes a signed package, or a bundle for
/// the store when the output path ends with `.aab`. The exit code.
int64_t packageAndroidApp(const Options& options);

}  // namespace rung
