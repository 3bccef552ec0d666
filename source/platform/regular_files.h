#pragma once

#include <string>

#include "platform/platform.h"

namespace rung::platform {

/// Whether the path leads to a file with contents of its own, not to a pipe or a device.
bool isRegularFile(const std::string& path);
/// Makes a file that has the right contents look as if `writeWholeFile` had written them now. False
/// when it must be written.
bool renewFile(const std::string& path, WriteMode mode);

}  // namespace rung::platform
