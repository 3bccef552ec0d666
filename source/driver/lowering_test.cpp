#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "analysis/call_graph.h"
#include "analysis/lint.h"
#include "analysis/variable_flags.h"
#include "check/checker_state.h"
#include "ir/flow_reports.h"
#include "ir/ir_check.h"
#include "ir/ir_verifier.h"
#include "ir/lower_program.h"
#include "loader/program_loading.h"

namespace rung {
namespace {

std::vector<std::string> listExamples() {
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

/// With and without all handlers of events known.
class LoweringTest : public testing::TestWithParam<bool> {};

TEST_P(LoweringTest, GivesWellFormedIr) {
  std::vector<std::string> programs = listExamples();
  ASSERT_FALSE(programs.empty());
  for (const std::string& path : programs) {
    SCOPED_TRACE(path);
    DiagnosticStore diagnostics;
    CompilationContext context(diagnostics);
    context.target = {.platform = Platform::Linux, .architecture = Architecture::X64};
    LoaderState loader{.context = context, .codeGenerationMode = true};
    ASSERT_TRUE(loadProgram(loader, path));
    CheckerState checker(context);
    checkProgram(checker);
    lintSyntaxTree(checker);
    checkCallGraphProperty(context);
    inferVariableFlags(context);
    ASSERT_EQ(diagnostics.errorCount, 0);
    IrProgram program;
    LoweringState lowering{.context = context,
                           .program = program,
                           .handlersAreKnown = GetParam(),
                           .rootDirectory = loader.rootDirectory};
    lowerProgram(lowering);
    ASSERT_EQ(verifyIr(context, program), "");
    AnalysisState analysis(program, context);
    checkIr(analysis);
    ASSERT_EQ(verifyIr(context, program), "");
    FlowState flow(program, context);
    computeFlowSummaries(flow);
    reportFlowEffects(flow);
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      if (diagnostic.kind == DiagnosticKind::Error) ADD_FAILURE() << diagnostic.message;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Handlers, LoweringTest, testing::Bool());

}  // namespace
}  // namespace rung
