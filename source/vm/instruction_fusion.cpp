#include "vm/instruction_fusion.h"

#include <algorithm>
#include <utility>

namespace rung {
namespace {

/// The operands of an instruction by the place of their field in its word.
enum class Field : uint8_t { D = 16, A = 32, B = 48 };

struct FusedPart {
  BytecodeOpcode opcode = BytecodeOpcode::Nothing;
  Field link{};  // the operand that is the result of the part before
};

struct Fusion {
  FusedOpcode fused;
  FusedPart parts[3];
};

using enum BytecodeOpcode;

/// The longest come first.
constexpr Fusion fusions[] = {
    {FusedOpcode::IndexLoad32, {{ShiftLeftImmediate}, {Add, Field::A}, {Load32, Field::A}}},
    {FusedOpcode::IndexLoad64, {{ShiftLeftImmediate}, {Add, Field::A}, {Load64, Field::A}}},
    {FusedOpcode::LoadIncrementStore, {{Load64}, {AddImmediate, Field::A}, {Store64, Field::D}}},
    {FusedOpcode::AddLoad8, {{Add}, {Load8, Field::A}}},
    {FusedOpcode::AddLoad32, {{Add}, {Load32, Field::A}}},
    {FusedOpcode::AddLoad64, {{Add}, {Load64, Field::A}}},
    {FusedOpcode::AddStore8, {{Add}, {Store8, Field::A}}},
    {FusedOpcode::AddStore64, {{Add}, {Store64, Field::A}}},
    {FusedOpcode::ShiftAdd, {{ShiftLeftImmediate}, {Add, Field::A}}},
    {FusedOpcode::LoadAdd, {{Load64}, {Add, Field::A}}},
    {FusedOpcode::LoadLoad64, {{Load64}, {Load64, Field::A}}},
    {FusedOpcode::LoadLoad8, {{Load64}, {Load8, Field::A}}},
    {FusedOpcode::MultiplyAddFloat, {{MultiplyFloat}, {AddFloat, Field::B}}},
    {FusedOpcode::AddJumpLess, {{Add}, {JumpLess, Field::D}}},
    {FusedOpcode::AddJumpGreaterEqualUnsigned, {{Add}, {JumpGreaterEqualUnsigned, Field::D}}},
    {FusedOpcode::CountJumpLess, {{AddImmediate}, {JumpLess, Field::D}}},
    {FusedOpcode::CountJumpLessImmediate, {{AddImmediate}, {JumpLessImmediate, Field::D}}},
    {FusedOpcode::LoadJumpEqualImmediate, {{Load64}, {JumpEqualImmediate, Field::D}}},
    {FusedOpcode::LoadJumpNotEqualImmediate, {{Load64}, {JumpNotEqualImmediate, Field::D}}},
};

uint64_t fieldAt(uint64_t word, Field field) { return word >> int(field) & 0xffff; }

uint64_t withSwappedFields(uint64_t word, Field a, Field b) {
  uint64_t difference = fieldAt(word, a) ^ fieldAt(word, b);
  return word ^ difference << int(a) ^ difference << int(b);
}

/// Writes "a + b" as "b + a" and "a < b" as "b > a" where b is the result of the instruction
/// before.
uint64_t withLinkFirst(uint64_t word, uint64_t link) {
  BytecodeOpcode opcode = opcodeOf(word);
  if (opcode == Add && fieldB(word) == int64_t(link)) {
    return withSwappedFields(word, Field::A, Field::B);
  }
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

bool matches(const Fusion& fusion, std::span<const uint64_t> words) {
  for (size_t i = 0; i < std::size(fusion.parts); i++) {
    const auto& [opcode, link] = fusion.parts[i];
    if (opcode == Nothing) return true;
    if (i == words.size() || opcodeOf(words[i]) != opcode) return false;
    if (i > 0 && fieldAt(words[i], link) != fieldAt(words[i - 1], Field::D)) return false;
  }
  return true;
}

}  // namespace

void fuseInstructions(std::span<uint64_t> code) {
  uint64_t link = UINT64_MAX;
  for (size_t i = 0; i < code.size(); i += size_t(extraWordCount(code[i])) + 1) {
    code[i] = withLinkFirst(code[i], link);
    link = extraWordCount(code[i]) == 0 ? fieldAt(code[i], Field::D) : UINT64_MAX;
  }
  for (size_t i = 0; i < code.size();) {
    size_t next = i + size_t(extraWordCount(code[i])) + 1;
    for (const Fusion& fusion : fusions) {
      if (!matches(fusion, code.subspan(i))) continue;
      code[i] += uint64_t(fusion.fused) - uint64_t(fusion.parts[0].opcode);
      break;
    }
    i = next;
  }
}

}  // namespace rung
