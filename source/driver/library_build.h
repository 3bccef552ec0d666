#pragma once

#include <cstdint>

namespace rung {

struct CodegenState;
struct TargetBuild;

/// Compiles the library of an Android app into `TargetBuild::libraryBytes`. The exit code.
int64_t buildPackageLibrary(TargetBuild& build, CodegenState& state);

/// The last step of a library build: writes the library files and their C header. The exit code.
int64_t finishLibraryBuild(TargetBuild& build, CodegenState& state);

}  // namespace rung
