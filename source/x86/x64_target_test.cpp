#include "x86/x64_target.h"

#include <gtest/gtest.h>

#include "lir/low_ir_builder.h"
#include "x86/x64_generator.h"

namespace rung {

TEST(X64Target, KnowsTheNamesOfItsRoutines) {
  const struct {
    const char* name;
    bool isKnown;
  } cases[] = {
      {"rt_copy_forward", true}, {"rt_copy_fill", true},    {"rt_copy_none", false},
      {"rt_grow_40_0", true},    {"rt_grow_136_24", true},  {"rt_grow_", false},
      {"rt_grow_40", false},     {"rt_grow_40_8_8", false}, {"rt_grow_-40_8", false},
      {"rt_grow_40_x", false},   {"rt_grow_x_8", false},
  };
  LowIrModule module;
  ObjectModule object;
  std::unique_ptr<CodeTarget> target = newX64Target(module, object, Platform::Linux);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(target->knowsHelper(c.name), c.isKnown);
    EXPECT_EQ(module.functions.size(), 0);
  }
  Id<LirSymbol> thunk = target->helperSymbol("rt_grow_40_0");
  EXPECT_EQ(target->helperSymbol("rt_grow_40_0"), thunk);
  EXPECT_NE(target->helperSymbol("rt_grow_40_8"), thunk);
  EXPECT_EQ(target->helperSymbol("rt_copy_fill"), target->helperSymbol("rt_copy_fill"));
}

TEST(X64Target, KeepsEachFloatConstantOnce) {
  LowIrModule module;
  ObjectModule object;
  std::unique_ptr<CodeTarget> target = newX64Target(module, object, Platform::Linux);
  EXPECT_FALSE(target->constantPoolSymbol());
  EXPECT_EQ(target->constantPoolOffset(0x3f800000), 0);
  EXPECT_EQ(target->constantPoolOffset(0x3ff0000000000000), 8);
  EXPECT_EQ(target->constantPoolOffset(0x3f800000), 0);
  EXPECT_TRUE(target->constantPoolSymbol());
}

TEST(X64Target, AlignsFunctions) {
  LowIrModule module;
  module.stackChecks = true;
  ObjectModule object;
  std::unique_ptr<CodeTarget> target = newX64Target(module, object, Platform::Linux);
  target->padCode(16, 3);
  Id<LirFunction> empty = lirNewFunction(module, Text("empty"), {}, LirValueType::None);
  target->compileFunction(empty);
  EXPECT_EQ(object.code.size(), 3u);

  Id<LirFunction> leaf = lirNewFunction(module, Text("leaf"), {}, LirValueType::None);
  lirSetFunction(module, leaf);
  lirReturn(module);
  target->compileFunction(leaf);
  EXPECT_EQ(object.symbols[size_t(module.functions[leaf].symbol.index)].offset, 16);
  EXPECT_EQ(target->codeAlignment().alignment, 16);

  Id<LirFunction> loop = lirNewFunction(module, Text("loop"), {}, LirValueType::None);
  lirSetFunction(module, loop);
  Id<LirBlock> body = lirNewBlock(module);
  lirBranch(module, body);
  module.currentBlock = body;
  lirBranch(module, body);
  target->compileFunction(loop);
  EXPECT_EQ(object.symbols[size_t(module.functions[loop].symbol.index)].offset % 32, 0);
  EXPECT_EQ(target->codeAlignment().alignment, 32);
}

TEST(X64Target, KeepsTheBlockToWhichBothWaysLead) {
  LowIrModule module;
  ObjectModule object;
  std::unique_ptr<CodeTarget> target = newX64Target(module, object, Platform::Linux);
  Id<LirFunction> function =
      lirNewFunction(module, Text("same"), {LirValueType::Int64}, LirValueType::None);
  lirSetFunction(module, function);
  Id<LirBlock> end = lirNewBlock(module);
  Id<LirNode> isZero =
      lirIntCompare(module, LirCompareCode::Equal, lirParam(module, 0, LirValueType::Int64),
                    lirIntConst(module, LirValueType::Int64, 0));
  lirCondBranch(module, isZero, end, end);
  module.currentBlock = end;
  lirReturn(module);
  target->compileFunction(function);
  EXPECT_EQ(object.code.back(), 0xc3);
}

TEST(X64Target, NoticesInstructionsThatSpoilValues) {
  LowIrModule module;
  ObjectModule object;
  X64Generator generator{{module, object, x64Rules, Platform::Linux}, {object}};
  Id<LirFunction> function = lirNewFunction(
      module, Text("divide"), {LirValueType::Int64, LirValueType::Int64}, LirValueType::Int64);
  lirSetFunction(module, function);
  Id<LirNode> dividend = lirParam(module, 0, LirValueType::Int64);
  Id<LirNode> divisor = lirParam(module, 1, LirValueType::Int64);
  Id<LirNode> quotient =
      lirNewNode(module, LirOpKind::SignedDivide, LirValueType::Int64, dividend, divisor);
  lirReturn(module, quotient);
  generateFunction(generator, function);

  generator.emitter.changed = integerBit(rcx) | integerBit(rdx);
  checkChangedRegisters(generator, quotient);
  for (uint32_t changed : {integerBit(r10), integerBit(rbx), floatBit(4)}) {
    generator.emitter.changed = changed;
    EXPECT_DEATH(checkChangedRegisters(generator, quotient), "leaves the values of others alone");
  }
  // A divisor from memory goes to rcx first.
  generator.emitter.changed = 0;
  generator.locations[divisor] = {LocationKind::Slot, -8};
  generator.locations[dividend] = {LocationKind::Register, rcx};
  EXPECT_DEATH(selectDivision(generator, quotient), "still in its register");
}

}  // namespace rung
