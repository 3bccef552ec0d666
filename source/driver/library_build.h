#pragma once

#include <cstdint>

namespace rung {

struct CodegenState;
struct TargetBuild;

/// The last step of a library build: writes the library files and their C header. The exit code.
int64_t finishLibraryBuild(TargetBuild& build, CodegenState& state);

}  // namespace rung
