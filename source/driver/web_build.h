#pragma once

#include <cstdint>

namespace rung {

struct LowIrModule;
struct PageFiles;
struct TargetBuild;

/// The last step of a build for the web: compiles the program to a WebAssembly module, then serves
/// or writes it with its page and script. The exit code.
int64_t finishWebBuild(TargetBuild& build, LowIrModule& module);

}  // namespace rung
