#pragma once

#include <cstdint>
#include <string_view>

namespace rung {

struct TargetBuild;

/// Writes the program into a temporary directory of its own, runs it with the arguments of the
/// command line, and removes it. Its exit code; -1 when it cannot be started.
int64_t runExecutable(TargetBuild& build, std::string_view program);

}  // namespace rung
