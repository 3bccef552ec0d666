/*
 * Compiles small functions for Linux and checks the machine code, plus one test of how arguments
 * are placed on the stack. Each compiling test builds its function block by block through
 * module.currentBlock, then calls compileFunction and looks at object.code. The first two make a
 * block so long that short branches can't cross it; their size checks prove that the code really
 * got that long.
 */
#include "arm64/arm64_target.h"

#include <gtest/gtest.h>

#include "codegen/function_plan.h"
#include "lir/low_ir_builder.h"

namespace rung {

TEST(Arm64Target, ReachesBlocksBehindAMegabyteOfCode) {
  LowIrModule module;
  ObjectModule object;
  std::unique_ptr<CodeTarget> target = newArm64Target(module, object, Platform::Linux);
  Id<LirFunction> function = lirNewFunction(
      module, Text("long"), {LirValueType::Int64, LirValueType::Pointer}, LirValueType::None);
  lirSetFunction(module, function);
  Id<LirNode> value = lirParam(module, 0, LirValueType::Int64);
  Id<LirNode> address = lirParam(module, 1, LirValueType::Pointer);
  Id<LirBlock> body = lirNewBlock(module);
  Id<LirBlock> end = lirNewBlock(module);
  Id<LirNode> isZero = lirIntCompare(module, LirCompareCode::Equal, value,
                                     lirIntConst(module, LirValueType::Int64, 0));
  lirCondBranch(module, isZero, end, body);
  module.currentBlock = body;
  // At four bytes or more each, 300,000 stores take at least 1,200,000 bytes, beyond the 1,048,576
  // that a conditional branch reaches. The branch before the loop must cross them forwards and the
  // one after it backwards.
  for (int i = 0; i < 300'000; i++) lirStore(module, LirValueType::Int32, value, address);
  lirCondBranch(module, isZero, body, end);
  module.currentBlock = end;
  lirStore(module, LirValueType::Int64, value, address);
  lirReturn(module);
  target->compileFunction(function);
  EXPECT_GT(object.code.size(), 1u << 20);
}

// Copies between places far down in the frame are the operations with the most code.
TEST(Arm64Target, TestsBitsBeforeManyLargeCopies) {
  LowIrModule module;
  ObjectModule object;
  std::unique_ptr<CodeTarget> target = newArm64Target(module, object, Platform::Linux);
  Id<LirFunction> function =
      lirNewFunction(module, Text("copies"), {LirValueType::Int64}, LirValueType::None);
  lirSetFunction(module, function);
  Id<LirNode> value = lirParam(module, 0, LirValueType::Int64);
  lirNewStackSlot(module, 8, 8);
  Id<LirNode> first = lirNewStackSlot(module, 128, 8);
  Id<LirNode> second = lirNewStackSlot(module, 128, 8);
  lirNewStackSlot(module, 100'000, 16);
  Id<LirBlock> body = lirNewBlock(module);
  Id<LirBlock> end = lirNewBlock(module);
  // A test for a negative number needs only the sign bit. The AArch64 branch that tests one bit
  // reaches just 32 KiB, far less than other conditional branches.
  Id<LirNode> isNegative = lirIntCompare(module, LirCompareCode::SignedLess, value,
                                         lirIntConst(module, LirValueType::Int64, 0));
  lirCondBranch(module, isNegative, end, body);
  module.currentBlock = body;
  // To pass 32,768 bytes, the 380 copies must take more than 86 bytes of code each.
  for (int i = 0; i < 380; i++) lirCopy(module, first, second, 128);
  lirBranch(module, end);
  module.currentBlock = end;
  lirReturn(module);
  target->compileFunction(function);
  EXPECT_GT(object.code.size(), 1u << 15);
}

TEST(Arm64Target, KeepsTheConstantsOfLoopsInRegisters) {
  using enum LirValueType;
  LowIrModule module;
  ObjectModule object;
  std::unique_ptr<CodeTarget> target = newArm64Target(module, object, Platform::Linux);
  Id<LirFunction> function = lirNewFunction(module, Text("divide"), {Int64}, Int64);
  lirSetFunction(module, function);
  Id<LirNode> number = lirParam(module, 0, Int64);
  Id<LirBlock> loop = lirNewBlock(module);
  Id<LirBlock> end = lirNewBlock(module);
  lirBranch(module, loop);
  module.currentBlock = loop;
  Id<LirNode> quotient =
      lirNewNode(module, LirOpKind::SignedDivide, Int64, number, lirIntConst(module, Int64, 1000));
  Id<LirNode> isLarge = lirIntCompare(module, LirCompareCode::SignedGreater, quotient, number);
  lirCondBranch(module, isLarge, loop, end);
  module.currentBlock = end;
  lirReturn(module, quotient);
  target->compileFunction(function);
  // Instructions are four bytes each, and the upper ten bits tell a load from the rest. A constant
  // fetched from memory inside the loop would show up here.
  for (size_t at = 0; at < object.code.size(); at += 4) {
    EXPECT_NE(readU32(object.code, int64_t(at)) >> 22, 0x3e5u) << "a load at " << at;
  }
}

// As a compiler for macOS reads them.
TEST(Arm64Target, PacksArgumentsOnTheStack) {
  using enum LirValueType;
  // With a single integer register, the first argument takes it and gets the offset -1. All others
  // go to the stack.
  constexpr int registers[] = {0};
  std::vector<LirValueType> types = {Int64,   Int8,    Int16, Int32,  Int8,
                                     Float32, Float32, Int8,  Pointer};
  auto offsets = [&](bool packsStack) {
    std::vector<int> result;
    for (const ArgumentPlace& place :
         platformPlaces(types, nullptr, {.integers = registers, .packsStack = packsStack})) {
      result.push_back(place.offset);
    }
    return result;
  };
  // Packed arguments are aligned only to their own size: the Int16 after the byte at 0 goes to 2,
  // and the float after the byte at 8 goes to 12. Unpacked, each one takes 8 bytes.
  EXPECT_EQ(offsets(true), (std::vector<int>{-1, 0, 2, 4, 8, 12, 16, 20, 24}));
  EXPECT_EQ(offsets(false), (std::vector<int>{-1, 0, 8, 16, 24, 32, 40, 48, 56}));
}

}  // namespace rung
