#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "support/table.h"

namespace rung {

struct LirFunction;
struct LowIrModule;
struct TargetBuild;

/// The last step of a build for a native target: compiles the program to machine code, then runs or
/// writes it. The exit code.
int64_t finishNativeBuild(TargetBuild& build, LowIrModule& module, Id<LirFunction> entryFunction);

/// Where a program is written.
std::string programPath(const TargetBuild& build);

/// The end of every road to a program: prints the errors, or writes the symbol map and runs or
/// writes the program.
int64_t finishProgram(TargetBuild& build, const std::vector<std::string>& errors,
                      std::string_view image, std::string_view symbolMap);

}  // namespace rung
