#include "x86/x64_target.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "lir/low_ir_builder.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

bool hasInstruction(const ObjectModule& object, std::initializer_list<uint8_t> bytes) {
  return std::search(object.code.begin(), object.code.end(), bytes.begin(), bytes.end()) !=
         object.code.end();
}

}  // namespace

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

TEST(X64Target, ReadsOperandsWhereTheyStandInMemory) {
  // "index < list.count ? list.count + index : 0"; a store may change what the compare reads.
  for (bool isWritten : {false, true}) {
    SCOPED_TRACE(isWritten);
    LowIrModule module;
    ObjectModule object;
    std::unique_ptr<CodeTarget> target = newX64Target(module, object, Platform::Linux);
    Id<LirFunction> function = lirNewFunction(
        module, Text("sum"), {LirValueType::Pointer, LirValueType::Int64}, LirValueType::Int64);
    lirSetFunction(module, function);
    Id<LirNode> list = lirParam(module, 0, LirValueType::Pointer);
    Id<LirNode> index = lirParam(module, 1, LirValueType::Int64);
    auto count = [&] {
      return lirLoad(module, LirValueType::Int64, lirAddOffset(module, list, 24));
    };
    Id<LirNode> limit = count();
    if (isWritten) lirStore(module, LirValueType::Int64, index, list);
    Id<LirBlock> inside = lirNewBlock(module);
    Id<LirBlock> outside = lirNewBlock(module);
    lirCondBranch(module, lirIntCompare(module, LirCompareCode::SignedLess, index, limit), inside,
                  outside);
    module.currentBlock = inside;
    lirReturn(module, lirNewNode(module, LirOpKind::Add, LirValueType::Int64, count(), index));
    module.currentBlock = outside;
    lirReturn(module, lirIntConst(module, LirValueType::Int64, 0));
    target->compileFunction(function);
    EXPECT_EQ(hasInstruction(object, {0x48, 0x3b, 0x51, 0x18}), !isWritten);  // cmp rdx, [rcx + 24]
    EXPECT_TRUE(hasInstruction(object, {0x48, 0x03, 0x41, 0x18}));            // add rax, [rcx + 24]
  }
}

TEST(X64Target, ChangesValuesWhereTheyStandInMemory) {
  for (LirOpKind kind : {LirOpKind::Add, LirOpKind::Subtract}) {
    SCOPED_TRACE(int(kind));
    LowIrModule module;
    ObjectModule object;
    std::unique_ptr<CodeTarget> target = newX64Target(module, object, Platform::Linux);
    Id<LirFunction> function = lirNewFunction(
        module, Text("change"), {LirValueType::Pointer, LirValueType::Int64}, LirValueType::None);
    lirSetFunction(module, function);
    Id<LirNode> address = lirParam(module, 0, LirValueType::Pointer);
    Id<LirNode> value = lirParam(module, 1, LirValueType::Int64);
    Id<LirNode> old = lirLoad(module, LirValueType::Int64, address);
    lirStore(module, LirValueType::Int64, lirNewNode(module, kind, LirValueType::Int64, value, old),
             address);
    lirReturn(module);
    target->compileFunction(function);
    bool isChange = hasInstruction(object, {0x48, 0x01, 0x11});  // add [rcx], rdx
    EXPECT_EQ(isChange, kind == LirOpKind::Add);                 // "value - old" is none
  }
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

  generator.emitter.changed = integerBit(rax) | integerBit(rdx);
  checkChangedRegisters(generator, quotient);
  for (uint32_t changed : {integerBit(rcx), integerBit(r10), integerBit(rbx), floatBit(4)}) {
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
