#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/bytes.h"

namespace rung {

struct LowIrModule;
struct TargetBuild;

/// The files of a page, in the order in which they are written. One that the user wrote in place of
/// the page itself is not among them.
std::vector<std::string> pagePaths(const TargetBuild& build);

/// The last step of a build for the web: compiles the program to a WebAssembly module, then serves
/// or writes it with its page and script. The exit code.
int64_t finishWebBuild(TargetBuild& build, LowIrModule& module);
/// The same for a program that has its code already, unless there are errors.
int64_t finishWebProgram(TargetBuild& build, const std::vector<std::string>& errors,
                         const LowIrModule& module, Bytes code);

}  // namespace rung
