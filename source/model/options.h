#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/console_sink.h"

namespace rung {

enum class BuildMode : uint8_t {
  BuildAndRun,
  BuildToFile,
  PrintMidIr,
  PrintLowIr,
  CheckOnly,
  QueryModule,
};

/// The command line. Nothing changes it once it is read.
struct Options {
  platform::ConsoleSink* sink = nullptr;  // where everything is printed
  BuildMode mode = BuildMode::BuildAndRun;
  std::string inputPath;      // a source file, or a program image to run
  std::string outputPath;     // empty: the default of the output
  std::string symbolMapPath;  // empty: no symbol map
  bool buildLibrary = false;  // a library and its C header instead of a program
  bool debugNames = false;    // keep function names for debugging
  bool verbose = false;       // show the command line of a run, the requests to the server
  bool optimize = false;
  bool skipOptimizer = false;  // with `optimize`: its configuration without its passes
  int64_t port = 0;            // of the development server; 0: choose one
  std::vector<std::string> programArguments;
  std::string targetText;            // empty: the host
  std::vector<std::string> defines;  // NAME or NAME=VALUE, in order
  std::string queryName;             // package that `QueryModule` describes
  bool useVirtualMachine = false;
  bool reportTimes = false;    // phase times and cache statistics
  bool noUnitCache = false;    // compile the program as a whole
  std::string signingKeyPath;  // empty: the key of this user
};

/// Environment variables that steer a build. Their names stand in `buildVariables`.
enum class BuildVariable : uint8_t {
  Cache,
  UnitFiles,
  ExtraPass,
  Reachability,
  OptimizeIr,
  FieldUpdates,
  OptimizerPasses,
  Last = OptimizerPasses,
};

std::optional<std::string> valueOf(BuildVariable variable);
/// Whether the variable is exactly "off".
bool isSwitchedOff(BuildVariable variable);
/// The values of all variables that change the program.
std::string buildVariablesKey();

}  // namespace rung
