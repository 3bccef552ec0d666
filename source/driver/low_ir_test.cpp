#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "analysis/call_graph.h"
#include "analysis/variable_flags.h"
#include "check/checker_state.h"
#include "ir/flow_reports.h"
#include "ir/ir_check.h"
#include "ir/lower_program.h"
#include "lir/low_ir_verifier.h"
#include "lir/lower/module_lowering.h"
#include "loader/program_loading.h"

namespace rung {
namespace {

std::vector<std::string> listPrograms() {
  std::filesystem::path root = std::filesystem::current_path();
  while (!std::filesystem::exists(root / "examples") && root.has_relative_path()) {
    root = root.parent_path();
  }
  std::vector<std::string> programs;
  for (const auto& entry : std::filesystem::directory_iterator(root / "examples")) {
    std::string path = entry.path().string() + "/main.rg";
    if (std::filesystem::exists(path)) programs.push_back(path);
  }
  std::sort(programs.begin(), programs.end());
  return programs;
}

struct TestTarget {
  const char* name;
  Platform platform;
  Architecture architecture;
  bool extraPass = false;
  bool optimize = false;
  bool isLibrary = false;
};

std::string lowerAndVerify(const std::string& path, const TestTarget& target) {
  DiagnosticStore diagnostics;
  CompilationContext context(diagnostics);
  bool isWeb = target.platform == Platform::Web;
  context.target = {.platform = target.platform,
                    .architecture = target.architecture,
                    .optimize = target.optimize,
                    .extraPass = target.extraPass && !isWeb,
                    .extraPassWeb = target.extraPass && isWeb};
  LoaderState loader{.context = context, .codeGenerationMode = true};
  if (!loadProgram(loader, path)) return "the program does not load";
  CheckerState checker(context);
  checker.isLibraryBuild = target.isLibrary;
  checkProgram(checker);
  if (diagnostics.errorCount > 0) return {};  // not a program for this target
  checkCallGraphProperty(context);
  inferVariableFlags(context);
  IrProgram program;
  LoweringState lowering{.context = context,
                         .program = program,
                         .buildLibrary = target.isLibrary,
                         .handlersAreKnown = target.optimize,
                         .rootDirectory = loader.rootDirectory};
  lowerProgram(lowering);
  AnalysisState analysis(program, context);
  checkIr(analysis);
  LowIrModule module;
  CodegenState state = newCodegenState(context, program, module);
  state.libraryBuild = target.isLibrary;
  generateLirModule(state);
  return verifyLowIr(module);
}

}  // namespace

TEST(LowIrOfPrograms, IsWellFormedForEveryTarget) {
  const TestTarget targets[] = {
      {"linux-x64", Platform::Linux, Architecture::X64},
      {"linux-x64, threads", Platform::Linux, Architecture::X64, true},
      {"linux-x64, optimised", Platform::Linux, Architecture::X64, false, true},
      {"linux-x86", Platform::Linux, Architecture::X86},
      {"windows-x86", Platform::Windows, Architecture::X86},
      {"windows-arm64", Platform::Windows, Architecture::Arm64},
      {"macos-arm64, threads", Platform::MacOs, Architecture::Arm64, true},
      {"android-arm64", Platform::Android, Architecture::Arm64},
      {"web", Platform::Web, Architecture::Wasm32},
      {"web, threads", Platform::Web, Architecture::Wasm32, true},
  };
  std::vector<std::string> programs = listPrograms();
  ASSERT_FALSE(programs.empty());
  for (const TestTarget& target : targets) {
    for (const std::string& path : programs) {
      EXPECT_EQ(lowerAndVerify(path, target), "") << target.name << ": " << path;
    }
  }
}

}  // namespace rung
