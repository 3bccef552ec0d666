/*
 * Builds small modules by hand, lets separateLongLoops rewrite them, and checks what became of
 * their functions and blocks. The verifier runs before and after the rewriting, so a mistake in
 * the input is not taken for one of the result. One module has a function that is called once and
 * another that is called from a loop; the second module has a loop without an end. The built code
 * is not run: the checks look only at the shape of the module.
 */
#include "web/long_loops.h"

#include <gtest/gtest.h>

#include "lir/low_ir_builder.h"
#include "lir/low_ir_verifier.h"
#include "lir/symbol_names.h"

namespace rung {
namespace {

using enum LirValueType;

/// Adds up numbers until the sum is above the first parameter or there were as many as the second
/// one says; the result needs both ends of the loop.
Id<LirFunction> newSumFunction(LowIrModule& module, std::string_view name) {
  Id<LirFunction> function = lirNewFunction(module, Text(name), {Int64, Int64}, Int64);
  lirSetFunction(module, function);
  Id<LirBlock> entry = module.currentBlock;
  Id<LirNode> most = lirParam(module, 0, Int64), count = lirParam(module, 1, Int64);
  Id<LirNode> zero = lirIntConst(module, Int64, 0);
  Id<LirBlock> header = lirNewBlock(module), body = lirNewBlock(module);
  Id<LirBlock> early = lirNewBlock(module), end = lirNewBlock(module), next = lirNewBlock(module);
  lirBranch(module, header);
  module.currentBlock = header;
  // The values for the way back from `next` do not exist yet. Zeros hold their places until the
  // operands are set below.
  Id<LirNode> sum = lirAppendPhi(module, Int64, {entry, next}, {zero, zero});
  Id<LirNode> number = lirAppendPhi(module, Int64, {entry, next}, {zero, zero});
  // Phis are entered into the block by hand, and before anything else, because the assignment
  // replaces the whole list of nodes.
  module.blocks[header].nodes = {sum, number};
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::SignedLess, number, count), body,
                end);
  module.currentBlock = body;
  Id<LirNode> newSum = lirNewNode(module, LirOpKind::Add, Int64, sum, number);
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::SignedGreater, newSum, most), early,
                next);
  module.currentBlock = next;
  Id<LirNode> more =
      lirNewNode(module, LirOpKind::Add, Int64, number, lirIntConst(module, Int64, 1));
  lirBranch(module, header);
  lirSetOperands(module, sum, {zero, newSum});
  lirSetOperands(module, number, {zero, more});
  module.currentBlock = early;
  // With 5 and 10 the sums are 0, 1, 3 and 6, so this end gives 6 - 5 = 1. With 5 and 3 the other
  // end gives 3. One reads a value of the body, the other a phi of the header.
  lirReturn(module, lirNewNode(module, LirOpKind::Subtract, Int64, newSum, most));
  module.currentBlock = end;
  lirReturn(module, sum);
  return function;
}

TEST(LongLoops, LeaveFunctionsThatRunOnce) {
  LowIrModule module;
  Id<LirFunction> once = newSumFunction(module, "once"), often = newSumFunction(module, "often");
  Id<LirFunction> entry = lirNewFunction(module, Text(programEntryName), {}, None);
  lirSetFunction(module, entry);
  Id<LirNode> one = lirIntConst(module, Int64, 1);
  lirCallFunction(module, once, {one, one});
  Id<LirBlock> loop = lirNewBlock(module), end = lirNewBlock(module);
  lirBranch(module, loop);
  module.currentBlock = loop;
  Id<LirNode> sum = lirCallFunction(module, often, {one, one});
  // `often` has a single call too, but the call stands in a loop, so the function must stay whole.
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::Equal, sum, one), loop, end);
  module.currentBlock = end;
  lirReturn(module);
  lirAddExport(module, entry, Text("start"));
  ASSERT_EQ(verifyLowIr(module), "");

  int32_t functions = module.functions.size();
  size_t blocks = module.functions[often].blocks.size();
  separateLongLoops(module);
  EXPECT_EQ(verifyLowIr(module), "");
  ASSERT_EQ(module.functions.size(), functions + 2);  // of the entry and of `once`
  EXPECT_EQ(module.functions[often].blocks.size(), blocks);
  auto holds = [&module](Id<LirFunction> function, Id<LirBlock> block) {
    return std::ranges::count(module.functions[function].blocks, block) == 1;
  };
  Id<LirFunction> first{functions}, second{functions + 1};
  // The test leaves open which loop comes first, so it asks that exactly one of the two new
  // functions has the header. Block 1 is the header of `once`, made right after the entry block of
  // that function.
  EXPECT_NE(holds(first, Id<LirBlock>{1}), holds(second, Id<LirBlock>{1}));
  EXPECT_NE(holds(first, loop), holds(second, loop));
}

TEST(LongLoops, MayBeEndless) {
  LowIrModule module;
  Id<LirFunction> entry = lirNewFunction(module, Text(programEntryName), {}, None);
  lirSetFunction(module, entry);
  Id<LirBlock> loop = lirNewBlock(module);
  lirBranch(module, loop);
  module.currentBlock = loop;
  lirBranch(module, loop);
  lirAddExport(module, entry, Text("start"));
  ASSERT_EQ(verifyLowIr(module), "");
  separateLongLoops(module);
  EXPECT_EQ(verifyLowIr(module), "");
  // The entry and the function of its loop, although control never comes back from it.
  EXPECT_EQ(module.functions.size(), 2);
}

}  // namespace
}  // namespace rung
