#pragma once

#include <string>
#include <string_view>

namespace rung {

struct TargetBuild;

/// Whether the path ends with `.app` or `.app.zip`, in small or capital letters.
bool isBundlePath(std::string_view path);

/// Writes a macOS application: a directory tree for `.app`, an archive of it for `.app.zip`. A
/// directory that holds another application is refused and left as it is.
bool writeApplicationBundle(TargetBuild& build, std::string_view program, const std::string& path);

}  // namespace rung
