#pragma once

#include <string>

namespace rung::platform {

/// Whether the path leads to a file with contents of its own, not to a pipe or a device.
bool isRegularFile(const std::string& path);

}  // namespace rung::platform
