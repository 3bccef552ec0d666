#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "support/table.h"
#include "vm/program_image.h"

namespace rung {

struct LirFunction;
struct LowIrModule;

/// A program on its way into the virtual machine.
struct BytecodeJob {
  LowIrModule& module;
  std::vector<std::string> arguments{};  // what the program sees; its name comes first
  std::vector<std::string> errors{};     // of compiling and of running, one line each
};

/// Translates the whole module. Nothing when there were errors.
std::optional<ProgramImage> compileBytecodeImage(BytecodeJob& job, Id<LirFunction> entryFunction);

/// Runs the image with every permission and returns the exit code of the program: 1, and a text in
/// `errors`, when the machine had to stop it.
int64_t runProgramImage(const ProgramImage& image, const std::vector<std::string>& arguments,
                        std::vector<std::string>& errors);

}  // namespace rung
