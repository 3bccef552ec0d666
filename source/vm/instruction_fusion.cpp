/*
 * Rewrites opcodes in finished bytecode so that listed runs of instructions and short calls get
 * opcodes of their own. `fuseInstructions` makes two passes: the first turns operands around so
 * that the result of the instruction before stands first, and the second picks the new opcode
 * through `withShortCall` or `withSequence`. `withSequence` tries the table rows for the opcode,
 * and `matches` compares the opcodes and, through `findWriter`, where the operands come from. Only
 * the first word of a run changes for it; each later instruction is then tried as the start of a
 * run itself.
 */
#include "vm/instruction_fusion.h"

#include <array>

#include "vm/fused_sequences.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

/// The operands of an instruction by the place of their field in its word.
enum class Field : uint8_t { D = 16, A = 32, B = 48 };

uint64_t fieldAt(uint64_t word, Field field) { return word >> int(field) & 0xffff; }

uint64_t withSwappedFields(uint64_t word, Field a, Field b) {
  // Holds the bits in which the fields differ, and flipping them in both swaps the two: 8 and 24
  // differ in 16, so 8 becomes 24 and 24 becomes 8.
  uint64_t difference = fieldAt(word, a) ^ fieldAt(word, b);
  return word ^ difference << int(a) ^ difference << int(b);
}

/// Writes "a + b" as "b + a" and "a < b" as "b > a" where b is the result of the instruction
/// before.
uint64_t withLinkFirst(uint64_t word, uint64_t link) {
  BytecodeOpcode opcode = opcodeOf(word);
  if ((opcode == Add || opcode == Xor) && fieldB(word) == int64_t(link)) {
    return withSwappedFields(word, Field::A, Field::B);
  }
  // Indexed by the distance from `JumpEqual`, so the rows must follow the order of the opcodes.
  constexpr BytecodeOpcode mirrored[] = {
      JumpEqual,        JumpNotEqual,          JumpGreater,         JumpGreaterEqual,
      JumpLess,         JumpLessEqual,         JumpGreaterUnsigned, JumpGreaterEqualUnsigned,
      JumpLessUnsigned, JumpLessEqualUnsigned,
  };
  if (opcode < JumpEqual || opcode > JumpGreaterEqualUnsigned || fieldA(word) != int64_t(link)) {
    return word;
  }
  word = withSwappedFields(word, Field::D, Field::A);
  return word - uint64_t(opcode) + uint64_t(mirrored[int(opcode) - int(JumpEqual)]);
}

/// Which of the instructions wrote the slot last; -1: none.
int findWriter(std::span<const uint64_t> instructions, uint64_t slot) {
  auto i = int(instructions.size()) - 1;
  // An instruction without a result has an operand in D, which must not pass for a slot it wrote.
  while (i >= 0 && (hasNoResult(opcodeOf(instructions[size_t(i)])) ||
                    fieldAt(instructions[size_t(i)], Field::D) != slot)) {
    i--;
  }
  return i;
}

/// Whether the code begins with this sequence.
bool matches(const Sequence& sequence, std::span<const uint64_t> code) {
  uint64_t instructions[maximumParts];
  size_t position = 0;
  for (size_t i = 0; i < maximumParts; i++) {
    const auto& [opcode, first, second] = sequence.parts[i];
    if (opcode == Nothing) return true;
    if (position >= code.size() || opcodeOf(code[position]) != opcode) return false;
    uint64_t word = instructions[i] = code[position];
    auto comesFrom = [&](int source, Field field) {
      // Only the parts before this one are searched, so an instruction that overwrites its own
      // operand is not taken for its source.
      return source == any || findWriter({instructions, i}, fieldAt(word, field)) == source;
    };
    if (!comesFrom(first, hasNoResult(opcode) ? Field::D : Field::A) ||
        !comesFrom(second, hasNoResult(opcode) ? Field::A : Field::B)) {
      return false;
    }
    position += size_t(extraWordCount(word)) + 1;
  }
  return true;
}

struct SequenceRange {
  int begin = 0;
  int end = 0;
};

/// The sequences by the opcode that they begin with.
constexpr auto sequencesFrom = [] {
  std::array<SequenceRange, bytecodeOpcodeCount> ranges{};
  for (int i = 0; i < fusedSequenceCount; i++) {
    SequenceRange& range = ranges[size_t(fusedSequences[i].parts[0].opcode)];
    // An end of 0 means that no row was seen yet. Rows 3 to 5 with the same first opcode give 3
    // and 6; an opcode without rows keeps an empty range.
    if (range.end == 0) range.begin = i;
    range.end = i + 1;
  }
  return ranges;
}();

uint64_t withSequence(uint64_t word, std::span<const uint64_t> code) {
#ifdef COUNT_SEQUENCES
  return word;  // only plain instructions can be counted
#endif
  BytecodeOpcode opcode = opcodeOf(word);
  auto [begin, end] = sequencesFrom[size_t(opcode)];
  for (int i = begin; i < end; i++) {
    // The first match wins, so a longer sequence has to stand before a row that equals its
    // beginning.
    if (matches(fusedSequences[i], code)) {
      return word + uint64_t(firstSequenceOpcode + i) - uint64_t(opcode);
    }
  }
  return word;
}

uint64_t withShortCall(uint64_t word, uint64_t callee) {
  int64_t arguments = fieldA(word);
  // Two arguments give `callWithTwo`, three give `callWithFour`; none or more than four leave the
  // plain `Call`. So does a callee whose `code` is still null at this moment.
  if (arguments < 1 || arguments > 4 ||
      std::bit_cast<const FunctionEntry*>(callee)->code == nullptr) {
    return word;
  }
  return word + uint64_t(arguments <= 2 ? callWithTwo : callWithFour) - uint64_t(Call);
}

}  // namespace

#ifdef COUNT_SEQUENCES
Sequence sequenceAt(const uint64_t* code, int length) {
  using enum BytecodeOpcode;
  Sequence sequence;
  uint64_t instructions[maximumParts];
  for (int i = 0; i < length; i++) {
    uint64_t word = instructions[i] = *code;
    BytecodeOpcode opcode = opcodeOf(word);
    auto source = [&](Field field) {
      return int8_t(findWriter({instructions, size_t(i)}, fieldAt(word, field)));
    };
    SequencePart& part = sequence.parts[i] = {opcode};
    code += extraWordCount(word) + 1;
    // These have no slots as operands, and their fields could equal a slot number by chance.
    if (opcode == Constant || opcode == SmallConstant || opcode == ObjectAddress ||
        opcode == Jump) {
      continue;
    }
    part.first = source(hasNoResult(opcode) ? Field::D : Field::A);
    bool hasImmediate =
        isLoad(opcode) || hasImmediateB(opcode) || opcode == Return || hasImmediateA(opcode);
    if (!hasImmediate) part.second = source(hasNoResult(opcode) ? Field::A : Field::B);
  }
  return sequence;
}
#endif

void fuseInstructions(std::span<uint64_t> code) {
  uint64_t link = UINT64_MAX;
  for (size_t i = 0; i < code.size();) {
    auto extra = size_t(extraWordCount(code[i]));
    code[i] = withLinkFirst(code[i], link);
    // After an instruction with raw words there is no link: the value lies beyond any 16-bit slot
    // number.
    link = extra == 0 ? fieldAt(code[i], Field::D) : UINT64_MAX;
    i += extra + 1;
  }
  for (size_t i = 0; i < code.size();) {
    // Taken while the opcode is still plain. The pass runs from front to back because matching
    // reads the words ahead, which must not have changed their opcodes yet.
    size_t next = i + size_t(extraWordCount(code[i])) + 1;
    bool isCall = opcodeOf(code[i]) == Call;
    code[i] = isCall ? withShortCall(code[i], code[i + 1]) : withSequence(code[i], code.subspan(i));
    i = next;
  }
}

}  // namespace rung
