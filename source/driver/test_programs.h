#pragma once

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "analysis/call_graph.h"
#include "analysis/receiver_rules.h"
#include "analysis/variable_flags.h"
#include "check/checker_state.h"
#include "ir/lower_program.h"
#include "loader/program_loading.h"
#include "platform/platform.h"

// For tests that start from source text and look into a later phase.
namespace rung {

/// The main files of the example programs and of the test programs.
inline std::vector<std::string> listTestPrograms() {
  std::filesystem::path root = std::filesystem::current_path();
  while (!std::filesystem::exists(root / "examples") && root.has_relative_path()) {
    root = root.parent_path();
  }
  std::vector<std::string> programs;
  for (const char* folder : {"examples", "tests/programs"}) {
    for (const auto& entry : std::filesystem::directory_iterator(root / folder)) {
      std::string path = entry.path().string() + "/main.rg";
      if (std::filesystem::exists(path)) programs.push_back(path);
    }
  }
  programs.push_back((root / "tests/failures/main.rg").string());
  std::sort(programs.begin(), programs.end());
  return programs;
}

/// A program as far as the mid-level IR. The target is set before.
struct TestProgram {
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};
  IrProgram program;

  /// The first error of the program, or an empty text.
  std::string firstError() const {
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      if (diagnostic.kind == DiagnosticKind::Error) return diagnostic.message;
    }
    return "";
  }

  /// False when the program has an error.
  bool lower(const std::string& path, bool isLibrary = false, bool handlersAreKnown = false) {
    LoaderState loader{.context = context, .codeGenerationMode = true};
    if (!loadProgram(loader, path)) return false;
    CheckerState checker(context);
    checker.isLibraryBuild = isLibrary;
    checkProgram(checker);
    if (diagnostics.errorCount > 0) return false;
    lintSyntaxTree(checker);
    if (diagnostics.errorCount > 0) return false;
    checkWaiting(context);
    inferVariableFlags(context);
    LoweringState lowering{.context = context,
                           .program = program,
                           .buildLibrary = isLibrary,
                           .handlersAreKnown = handlersAreKnown,
                           .rootDirectory = loader.rootDirectory};
    lowerProgram(lowering);
    return true;
  }

  /// The same for a program that has no file yet.
  bool lowerText(std::string_view text, bool isLibrary = false) {
    using namespace platform;
    std::string folder = createPrivateDirectory(temporaryDirectory(), "test-program-");
    std::string path = folder + "/main.rg";
    writeWholeFile(path, text, WriteMode::Plain);
    bool isLowered = lower(path, isLibrary);
    deleteTree(folder);
    return isLowered;
  }
};

}  // namespace rung
