/*
 * Builds small modules by hand and checks that rewriteSuspendingFunctions leaves code without
 * waiting calls as it was, and that a function it does change still passes the verifier.
 * SuspendingModule sets the module's unwind symbols and functions; a test then adds blocks through
 * the module's current function and block, marks waiting calls with callWait, runs the rewriting
 * and counts calls by symbol. Nothing is executed: the tests look at the shape of the code, not at
 * the values that it would restore.
 */
#include "web/suspending_functions.h"

#include <gtest/gtest.h>

#include "lir/low_ir_builder.h"
#include "lir/low_ir_module.h"
#include "lir/low_ir_verifier.h"

namespace rung {
namespace {

using enum LirValueType;

/// A module with the functions that the rewriting calls, and one that waits.
struct SuspendingModule {
  LowIrModule module;
  Id<LirFunction> wait{};

  SuspendingModule() {
    Id<LirGlobal> block = lirNewGlobal(module, Text("block"), {}, 4096, 8, false);
    module.unwindBlock = module.globals[block].symbol;
    // Each helper gets a body that only returns, with 0 where there is a result. lirSetFunction
    // moves the module's current function along, so a test has to choose its own function before
    // it adds nodes.
    auto declare = [&](std::string_view name, LirList<LirValueType> parameters,
                       LirValueType result) {
      Id<LirFunction> function = lirNewFunction(module, Text(name), parameters, result);
      lirSetFunction(module, function);
      for (size_t i = 0; i < parameters.size(); i++) lirParam(module, int64_t(i), parameters[i]);
      lirReturn(module, result == None ? Id<LirNode>{} : lirIntConst(module, result, 0));
      return function;
    };
    module.unwindPushFunction = declare("push", {Int64}, Pointer);
    module.unwindPopFunction = declare("pop", {Int64}, Pointer);
    module.unwindPeekFunction = declare("peek", {}, Int64);
    wait = declare("wait", {Int64}, Int64);
  }
  // The body of `wait` returns at once, so the mark set here is what makes the call a waiting one.
  Id<LirNode> callWait(Id<LirNode> value) {
    Id<LirNode> call = lirCallFunction(module, wait, {value});
    module.nodes[call].maySuspend = true;
    return call;
  }
  /// How often the function's code has calls of the other one.
  int countCalls(Id<LirFunction> function, Id<LirFunction> callee) const {
    int count = 0;
    for (Id<LirBlock> block : module.functions[function].blocks) {
      for (Id<LirNode> id : module.blocks[block].nodes) {
        const LirNode& node = module.nodes[id];
        // The comparison adds 1 for each direct call with the callee's symbol. Indirect calls name
        // no symbol here and are not counted.
        count += node.kind == LirOpKind::Call && node.symbol == module.functions[callee].symbol;
      }
    }
    return count;
  }
};

TEST(SuspendingFunctions, LeavesOthersAlone) {
  SuspendingModule test;
  // `unwindBlock` is set in this module, but no call is marked, so there must be no new blocks.
  int32_t blocks = test.module.blocks.size();
  rewriteSuspendingFunctions(test.module);
  EXPECT_EQ(test.module.blocks.size(), blocks);
}

TEST(SuspendingFunctions, SavesValuesAcrossNestedLoops) {
  SuspendingModule test;
  LowIrModule& module = test.module;
  Id<LirFunction> function = lirNewFunction(module, Text("f"), {Int64}, Int64);
  lirSetFunction(module, function);
  Id<LirNode> limit = lirParam(module, 0, Int64);
  Id<LirNode> zero = lirIntConst(module, Int64, 0);
  Id<LirBlock> entry = module.currentBlock;
  Id<LirBlock> outer = lirNewBlock(module), inner = lirNewBlock(module);
  Id<LirBlock> innerAgain = lirNewBlock(module), innerEnd = lirNewBlock(module);
  Id<LirBlock> outerAgain = lirNewBlock(module), end = lirNewBlock(module);
  auto isLess = [&](Id<LirNode> a, Id<LirNode> b) {
    return lirIntCompare(module, LirCompareCode::SignedLess, a, b);
  };
  lirBranch(module, outer);
  // The phi needs `more`, which does not exist yet, so zeros hold the operand places until
  // lirSetOperands fills them in below. The operands follow the order of the listed blocks.
  Id<LirNode> sum = lirAppendPhi(module, Int64, {entry, outerAgain}, {zero, zero});
  module.blocks[outer].nodes.push_back(sum);
  module.currentBlock = outer;
  Id<LirNode> first = test.callWait(sum);
  lirBranch(module, inner);
  Id<LirNode> part = lirAppendPhi(module, Int64, {outer, innerAgain}, {first, zero});
  module.blocks[inner].nodes.push_back(part);
  module.currentBlock = inner;
  // The call is an argument and so is added before the sum. `part` is therefore needed after the
  // wait, as are `sum` and `limit`, and all three have to be saved.
  Id<LirNode> more = lirNewNode(module, LirOpKind::Add, Int64, part, test.callWait(sum));
  lirCondBranch(module, isLess(more, limit), innerAgain, innerEnd);
  module.currentBlock = innerAgain;
  lirBranch(module, inner);
  module.currentBlock = innerEnd;
  lirCondBranch(module, isLess(sum, more), outerAgain, end);
  module.currentBlock = outerAgain;
  lirBranch(module, outer);
  module.currentBlock = end;
  lirReturn(module, more);
  lirSetOperands(module, part, {first, more});
  lirSetOperands(module, sum, {zero, more});
  ASSERT_EQ(verifyLowIr(module), "");

  rewriteSuspendingFunctions(module);
  EXPECT_EQ(verifyLowIr(module), "");
  // The waiting calls must neither be lost nor doubled, and each brings one push and one pop of
  // its saved values.
  EXPECT_EQ(test.countCalls(function, test.wait), 2);
  EXPECT_EQ(test.countCalls(function, module.unwindPushFunction), 2);
  EXPECT_EQ(test.countCalls(function, module.unwindPopFunction), 2);
  // Only in the outer loop there are two ways to go on.
  EXPECT_EQ(test.countCalls(function, module.unwindPeekFunction), 1);
}

}  // namespace
}  // namespace rung
