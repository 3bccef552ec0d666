#pragma once

#include <string>
#include <string_view>

#include "platform/platform.h"

namespace rung {

struct TargetBuild;

constexpr std::string_view errorLinePrefix = "error: ";

/// The last part of a path without its last suffix: what outputs are named after.
std::string baseNameOf(std::string_view path);

// Each writer replaces the file as a whole. On failure it prints why, gives false, and the old file
// is still there.

bool writeOutputBytes(TargetBuild& build, std::string_view bytes, const std::string& path,
                      platform::WriteMode mode);
/// A file that can be executed.
bool writeOutputFile(TargetBuild& build, std::string_view bytes, const std::string& path);
bool writeOutputText(TargetBuild& build, const std::string& path, std::string_view text);
/// The program itself; for macOS an application bundle when the path asks for one.
bool writeProgramOutput(TargetBuild& build, std::string_view bytes, const std::string& path);

/// Prints "wrote PATH" on the output stream.
void printWrittenMessage(TargetBuild& build, std::string_view paths);
/// Prints each text as an error line.
void printErrors(const TargetBuild& build, const std::vector<std::string>& errors);

}  // namespace rung
