/*
 * Runs the test programs through the mid-level pipeline and verifies the IR after its stages. One
 * test goes from lowering through checks, flow reports and optimisation, so a fault shows up right
 * after the stage that caused it. The other lowers for the web and compares the suspend marks of
 * callers and callees.
 */
#include <gtest/gtest.h>

#include "driver/test_programs.h"
#include "ir/flow_reports.h"
#include "ir/ir_check.h"
#include "ir/ir_verifier.h"
#include "iropt/ir_optimizer.h"

namespace rung {
namespace {

/// With and without all handlers of events known.
class LoweringTest : public testing::TestWithParam<bool> {};

TEST_P(LoweringTest, GivesWellFormedIr) {
  std::vector<std::string> programs = listTestPrograms();
  ASSERT_FALSE(programs.empty());
  for (const std::string& path : programs) {
    SCOPED_TRACE(path);
    TestProgram test;
    test.context.target = {.platform = Platform::Linux, .architecture = Architecture::X64};
    // ASSERT leaves the whole test, so the programs after a failing one are not tried.
    ASSERT_TRUE(test.lower(path, false, GetParam())) << test.firstError();
    ASSERT_EQ(verifyIr(test.context, test.program), "");
    AnalysisState analysis(test.program, test.context);
    checkIr(analysis);
    ASSERT_EQ(verifyIr(test.context, test.program), "");
    FlowState flow(test.program, test.context);
    computeFlowSummaries(flow);
    reportFlowEffects(flow, flow);
    // The test programs are expected to pass the checks and flow reports without an error.
    EXPECT_EQ(test.firstError(), "");
    optimizeIr(test.context, test.program);
    ASSERT_EQ(verifyIr(test.context, test.program), "");
    // Runs on the optimised IR, so its result is verified separately.
    rewriteFieldUpdates(test.context, test.program);
    ASSERT_EQ(verifyIr(test.context, test.program), "");
  }
}

TEST(LoweringForWeb, MarksEveryCallerOfWhatMayWait) {
  for (const std::string& path : listTestPrograms()) {
    SCOPED_TRACE(path);
    TestProgram test;
    test.context.target = {.platform = Platform::Web, .architecture = Architecture::Wasm32};
    if (!test.lower(path)) continue;  // it needs a target with libraries
    for (const IrFunction& function : test.program.functions) {
      for (Id<IrBlock> block : function.blocks) {
        for (Id<IrNode> id : test.program.blocks[block].nodes) {
          const IrNode& node = test.program.nodes[id];
          if (node.kind != IrNodeKind::Call) continue;
          // The target of a call node is the index of the called function.
          const IrFunction& callee = test.program.functions[{node.target}];
          // Fails only for a caller without the mark whose callee has it; a marked caller may call
          // either kind.
          EXPECT_TRUE(function.maySuspend || !callee.maySuspend)
              << function.name.view() << " calls " << callee.name.view();
        }
      }
    }
  }
}

// Bool supplies false and true, so the programs run once with each setting.
INSTANTIATE_TEST_SUITE_P(Handlers, LoweringTest, testing::Bool());

}  // namespace
}  // namespace rung
