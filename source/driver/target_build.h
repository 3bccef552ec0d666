#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "driver/kept_functions.h"
#include "driver/phase_timer.h"
#include "driver/whole_build_cache.h"
#include "frontend/diagnostics.h"
#include "model/compilation_context.h"
#include "model/options.h"
#include "model/target.h"
#include "support/bytes.h"

namespace rung {

/// How a program becomes what was asked for.
enum class BuildRoad : uint8_t {
  Units,           // compiled unit by unit, so that later builds compile only what changed
  Whole,           // compiled as a whole
  Library,         // for C programs
  Package,         // the shared library of an Android package
  VirtualMachine,  // bytecode, run at once or written as a program image
};

/// One build of the input for one target. Owns what the phases of a pass share; what a pass learns
/// for the next one is kept, everything else is made anew.
struct TargetBuild {
  /// An empty target text stands for the host.
  TargetBuild(const Options& runOptions, std::string_view targetText);
  TargetBuild(const TargetBuild&) = delete;
  TargetBuild& operator=(const TargetBuild&) = delete;

  const Options& options;
  const TargetPair pair;
  const bool makesOutput;    // runs or writes a program or library; else shows something about it
  const bool generatesCode;  // makes output, or lists the low-level IR
  const BuildRoad road;

  // Of the current pass.
  std::optional<DiagnosticStore> diagnostics;
  std::optional<CompilationContext> context;
  std::optional<KeptFunctions> keptFunctions;
  PhaseTimer timer;
  Map<std::string, uint64_t> fileHashes;  // that the build cache has taken already

  std::string rootDirectory = ".";  // of the main file, once it is loaded
  std::string baseName;             // of the input file
  Bytes libraryBytes;               // the shared library for an Android package
  bool opensSockets = false;        // with the C library; known for Android packages
  bool hidesWarnings = false;       // another build of the same sources has shown them
  Bytes* libraryUnits = nullptr;    // receives the core library instead of building a program

  // What a pass asks of the next one.
  std::vector<std::string> staleUnits;     // found by any earlier pass
  std::vector<std::string> newStaleUnits;  // found by this pass: there must be another one
  int reruns = 0;
  std::optional<WholeBuildRecord> wholeBuild;  // what the build cache will keep of this build
  bool runAgain = false;                       // there must be another pass
  bool noUnitFiles = false;                    // later passes do not take texts from cached units
  bool hasShownWarnings = false;               // in an earlier pass
  bool threadsRequested = false;               // the extra pass for parallel code was asked for
};

/// Runs the pipeline, and again while a pass asks for it. The exit code of the last pass.
int64_t runBuild(TargetBuild& build);

}  // namespace rung
