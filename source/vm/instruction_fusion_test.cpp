/*
 * Tests that fusing keeps the results of programs and that each table row can be reached.
 * `RandomProgram` strings random sequences from the table together, and `run` builds an image from
 * them, either as they are or with a `Nothing` before each instruction. The first test compares
 * the outcomes of both forms, including the message if the program was stopped. The second builds
 * each row with just the links it asks for and looks at the opcode that comes out.
 */
#include "vm/instruction_fusion.h"

#include <gtest/gtest.h>

#include <random>

#include "vm/fused_sequences.h"
#include "vm/virtual_machine.h"

namespace rung {
namespace {

/// Instructions with random operands. Slots 0 to 3 hold small numbers at first, 4 to 7 addresses,
/// as does all memory.
struct RandomProgram {
  std::mt19937 random;
  std::vector<std::vector<uint64_t>> instructions;  // jumps name an instruction

  explicit RandomProgram(uint32_t seed) : random(seed) {
    for (int i = 0; i < 4; i++) add(fusedSequences[pick(fusedSequenceCount)]);
    instructions.push_back({bytecodeWord(Return, pick(8) * 8)});
  }

  int64_t pick(int64_t count) { return int64_t(random() % uint64_t(count)); }

  void add(const Sequence& sequence) {
    // Fills the working slots afresh from slots 64 to 120, which no sequence writes, so that the
    // addresses are usable again whatever the sequence before left there.
    for (int64_t i = 0; i < 8; i++) {
      instructions.push_back({bytecodeWord(Move, i * 8, 64 + i * 8)});
    }
    int64_t results[maximumParts] = {};
    for (int i = 0; i < sequence.length(); i++) {
      const auto& [opcode, first, second] = sequence.parts[i];
      bool isAddress = isUsedAsAddress(sequence, i);
      auto slot = [&](int source, bool hasAddress) {
        return source == any ? (hasAddress ? 32 : 0) + pick(4) * 8 : results[source];
      };
      // A result that a later load or store uses as its address goes to slots 32 to 56, any other
      // to 0 to 24.
      results[i] = (isAddress ? 32 : 0) + pick(4) * 8;
      int64_t a = slot(first, isLoad(opcode));
      int64_t b = slot(second, isStore(opcode) || (isAddress && first != any));
      // Offsets are 0 to 24 in steps of 8. Other numbers are 1 to 7, so that an immediate divisor
      // is never zero.
      int64_t number = isLoad(opcode) || isStore(opcode) ? pick(4) * 8 : 1 + pick(7);
      if (hasNoResult(opcode)) {
        bool hasNumber = hasImmediateA(opcode);
        instructions.push_back({bytecodeWord(opcode, a, hasNumber ? number : b, number)});
      } else {
        bool hasNumber = isLoad(opcode) || hasImmediateB(opcode);
        instructions.push_back({bytecodeWord(opcode, results[i], a, hasNumber ? number : b)});
      }
      uint64_t next = instructions.size();
      // Leads to one of the three instructions that follow and never back, so that a program
      // cannot loop.
      if (isJump(opcode)) instructions.back().push_back(next + uint64_t(pick(3)));
      if (opcode == Constant) instructions.back().push_back(uint64_t(pick(100)));
      if (opcode == Select) instructions.back().push_back(uint64_t(pick(8) * 8));
    }
  }

  static bool isUsedAsAddress(const Sequence& sequence, int part) {
    return std::any_of(sequence.parts, std::end(sequence.parts), [&](const SequencePart& user) {
      return (isLoad(user.opcode) && user.first == part) ||
             (isStore(user.opcode) && user.second == part);
    });
  }

  /// What it returns, or why it was stopped. With something between the instructions, there is
  /// nothing to fuse.
  std::string run(bool isSpread) const {
    ProgramImage image;
    image.platform = imagePlatform;
    image.architecture = imageArchitecture;
    image.data.resize(4096);
    for (int64_t i = 0; i < 512; i++) {
      image.dataFixups.push_back({.site = i * 8, .extra = 1024 + i % 7 * 64});
    }
    for (int64_t i = 0; i < 4; i++) {
      image.code.push_back(bytecodeWideWord(SmallConstant, 64 + i * 8, i));
      // The `Constant` is about to be added at the current end of the code, so its value word lies
      // one further.
      image.codeFixups.push_back({.site = int64_t(image.code.size()) + 1, .extra = 1024 + i * 64});
      image.code.insert(image.code.end(), {bytecodeWord(Constant, 96 + i * 8), 0});
    }
    std::vector<uint64_t> starts;
    for (const std::vector<uint64_t>& words : instructions) {
      if (isSpread) image.code.push_back(bytecodeWord(Nothing));
      starts.push_back(image.code.size());
      image.code.insert(image.code.end(), words.begin(), words.end());
    }
    // Needs a loop of its own, since jumps lead forward to starts that were unknown before. A
    // target past the end becomes the final `Return`.
    for (size_t i = 0; i < instructions.size(); i++) {
      if (!isJump(opcodeOf(instructions[i][0]))) continue;
      uint64_t site = starts[i] + 1;
      image.code[site] = starts[std::min(image.code[site], starts.size() - 1)];
      image.jumpTargetSites.push_back(int64_t(site));
    }
    // The highest slot in use is 120, so 128 bytes are just enough.
    image.functions = {{0, 128, 0, "main", 0}};
    std::vector<std::string> errors;
    int64_t result = runProgramImage(image, {"test"}, errors);
    return errors.empty() ? std::to_string(result) : errors[0];
  }
};

}  // namespace

TEST(InstructionFusion, ChangesNoResult) {
  int finished = 0;
  for (uint32_t seed = 0; seed < 400; seed++) {
    RandomProgram program(seed);
    // The second run finds its memory at the same address, since the first has given it back.
    std::string result = program.run(true);
    ASSERT_EQ(program.run(false), result) << "seed " << seed;
    finished += !result.starts_with("the program was stopped");
  }
  // Two runs that are stopped alike count as equal too, so enough programs have to reach their end
  // for the comparison to say something about results.
  EXPECT_GT(finished, 150);
}

TEST(InstructionFusion, FindsEverySequence) {
  for (int row = 0; row < fusedSequenceCount; row++) {
    const Sequence& sequence = fusedSequences[row];
    std::vector<uint64_t> code;
    // Each result gets a slot of its own from 80 on, and free operands read slot 8, which nothing
    // writes, so the links are exactly those of the row.
    auto slot = [](int part) { return part == any ? 8 : 80 + part * 8; };
    for (int i = 0; i < sequence.length(); i++) {
      const auto& [opcode, first, second] = sequence.parts[i];
      int64_t a = slot(first);
      int64_t b = slot(second);
      code.push_back(hasNoResult(opcode) ? bytecodeWord(opcode, a, b)
                                         : bytecodeWord(opcode, slot(i), a, b));
      code.resize(code.size() + size_t(extraWordCount(code.back())));
    }
    fuseInstructions(code);
    // Fails as well if an earlier row matches the same code and hides this one.
    EXPECT_EQ(code[0] & 0xffff, uint64_t(firstSequenceOpcode + row));
  }
}

}  // namespace rung
