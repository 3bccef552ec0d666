#include "vm/instruction_fusion.h"

#include <gtest/gtest.h>

#include <random>

#include "vm/virtual_machine.h"

namespace rung {
namespace {

using enum BytecodeOpcode;

constexpr BytecodeOpcode usedOpcodes[] = {
    Add,
    Multiply,
    RemainderSigned,
    Xor,
    ShiftRightSigned,
    AddImmediate,
    AndImmediate,
    ShiftLeftImmediate,
    ShiftRightImmediate,
    MultiplyImmediate,
    AddFloat,
    MultiplyFloat,
    LessImmediate,
    Select,
    Load8,
    Load32,
    Load64,
    Store8,
    Store64,
    JumpEqual,
    JumpNotEqual,
    JumpLess,
    JumpLessEqual,
    JumpGreater,
    JumpGreaterEqualUnsigned,
    JumpLessEqualUnsigned,
    JumpEqualImmediate,
    JumpNotEqualImmediate,
    JumpLessImmediate,
    Return,
};

struct RandomProgram {
  std::mt19937 random;
  std::vector<std::vector<uint64_t>> instructions;  // jumps name an instruction
  int64_t lastResult = 0;

  explicit RandomProgram(uint32_t seed) : random(seed) {
    for (int i = 0; i < 60; i++) add(usedOpcodes[pick(std::size(usedOpcodes))]);
    instructions.push_back({bytecodeWord(Return, lastResult)});
  }

  int64_t pick(size_t count) { return int64_t(random() % count); }
  /// Slots 0 to 3 hold small numbers at first, 4 to 7 addresses.
  int64_t slot() { return pick(3) > 0 ? lastResult : pick(8) * 8; }
  int64_t address() { return pick(3) > 0 ? lastResult : 32 + pick(4) * 8; }

  void add(BytecodeOpcode opcode) {
    bool isJump = opcode >= JumpEqual && opcode <= JumpLessImmediate;
    bool isAccess = opcode >= Load8 && opcode <= Store64;
    int64_t a = isAccess ? address() : slot();
    int64_t b = isAccess                                            ? pick(4) * 8
                : opcode >= AddImmediate && opcode <= LessImmediate ? pick(8)
                                                                    : slot();
    int64_t d = isJump || opcode == Store64 || opcode == Return ? slot() : pick(8) * 8;
    instructions.push_back({bytecodeWord(opcode, d, a, b)});
    if (opcode == Select) instructions.back().push_back(uint64_t(slot()));
    if (isJump) instructions.back().push_back(instructions.size() + uint64_t(pick(3)));
    if (!isJump) lastResult = d;
  }

  /// With something between the instructions, there is nothing to fuse.
  int64_t run(bool isSpread) const {
    ProgramImage image;
    image.platform = imagePlatform;
    image.architecture = imageArchitecture;
    image.data.resize(4096, 1);
    for (int64_t i = 0; i < 4; i++) {
      image.code.push_back(bytecodeWideWord(SmallConstant, i * 8, i * 8));
      image.codeFixups.push_back({.site = int64_t(image.code.size()) + 1, .extra = 1024 + i * 64});
      image.code.insert(image.code.end(), {bytecodeWord(Constant, 32 + i * 8), 0});
    }
    std::vector<uint64_t> starts;
    for (const std::vector<uint64_t>& words : instructions) {
      if (isSpread) image.code.push_back(bytecodeWord(Nothing));
      starts.push_back(image.code.size());
      image.code.insert(image.code.end(), words.begin(), words.end());
    }
    for (size_t i = 0; i < instructions.size(); i++) {
      BytecodeOpcode opcode = opcodeOf(instructions[i][0]);
      if (opcode < JumpEqual || opcode > JumpLessImmediate) continue;
      uint64_t site = starts[i] + 1;
      image.code[site] = starts[std::min(image.code[site], starts.size() - 1)];
      image.jumpTargetSites.push_back(int64_t(site));
    }
    image.functions = {{0, 64, 0, "main", 0}};
    std::vector<std::string> errors;
    int64_t result = runProgramImage(image, {"test"}, errors);
    return errors.empty() ? result : -1;
  }
};

}  // namespace

TEST(InstructionFusion, ChangesNoResult) {
  int finished = 0;
  for (uint32_t seed = 0; seed < 300; seed++) {
    RandomProgram program(seed);
    // The second run finds its memory at the same address, since the first has given it back.
    int64_t result = program.run(true);
    ASSERT_EQ(program.run(false), result) << "seed " << seed;
    finished += result != -1;
  }
  EXPECT_GT(finished, 30);
}

}  // namespace rung
