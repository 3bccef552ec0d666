#include "vm/instruction_fusion.h"

#include <algorithm>
#include <utility>

#include "vm/vm_context.h"

namespace rung {
namespace {

/// The operands of an instruction by the place of their field in its word.
enum class Field : uint8_t { None, D = 16, A = 32, B = 48 };

struct FusedPart {
  BytecodeOpcode opcode = BytecodeOpcode::Nothing;
  Field link = Field::None;  // the operand that must be the result of the part before
};

struct Fusion {
  FusedOpcode fused;
  FusedPart parts[4];
};

using enum BytecodeOpcode;

/// The longest come first.
constexpr Fusion fusions[] = {
    {FusedOpcode::ShiftAddLoad32Jump,
     {{ShiftLeftImmediate},
      {Add, Field::A},
      {Load32, Field::A},
      {JumpNotEqualImmediate, Field::D}}},
    {FusedOpcode::AddMultiplyAdd, {{AddImmediate}, {MultiplyImmediate, Field::A}, {Add, Field::A}}},
    {FusedOpcode::AndXorZeroExtend, {{And}, {Xor, Field::A}, {ZeroExtend32, Field::A}}},
    {FusedOpcode::ShiftAddLoad32, {{ShiftLeftImmediate}, {Add, Field::A}, {Load32, Field::A}}},
    {FusedOpcode::ShiftAddLoad64, {{ShiftLeftImmediate}, {Add, Field::A}, {Load64, Field::A}}},
    {FusedOpcode::LoadAddImmediateStore, {{Load64}, {AddImmediate, Field::A}, {Store64, Field::D}}},
    {FusedOpcode::LoadMultiplyAddFloat, {{Load64}, {MultiplyFloat}, {AddFloat, Field::B}}},
    {FusedOpcode::AddLoad8, {{Add}, {Load8, Field::A}}},
    {FusedOpcode::AddLoad64, {{Add}, {Load64, Field::A}}},
    {FusedOpcode::AddStore8, {{Add}, {Store8, Field::A}}},
    {FusedOpcode::AddStore64, {{Add}, {Store64, Field::A}}},
    {FusedOpcode::ShiftAdd, {{ShiftLeftImmediate}, {Add, Field::A}}},
    {FusedOpcode::MultiplyAdd, {{Multiply}, {Add, Field::A}}},
    {FusedOpcode::MultiplyImmediateAdd, {{MultiplyImmediate}, {Add, Field::A}}},
    {FusedOpcode::MultiplyAddImmediate, {{Multiply}, {AddImmediate, Field::A}}},
    {FusedOpcode::LoadAdd, {{Load64}, {Add, Field::A}}},
    {FusedOpcode::LoadLoad8, {{Load64}, {Load8, Field::A}}},
    {FusedOpcode::LoadLoad64, {{Load64}, {Load64}}},
    {FusedOpcode::LoadJumpEqual, {{Load64}, {JumpEqual, Field::D}}},
    {FusedOpcode::LoadJumpNotEqual, {{Load64}, {JumpNotEqual, Field::D}}},
    {FusedOpcode::LoadJumpLessEqualUnsigned, {{Load64}, {JumpLessEqualUnsigned, Field::D}}},
    {FusedOpcode::LoadJumpEqualImmediate, {{Load64}, {JumpEqualImmediate, Field::D}}},
    {FusedOpcode::LoadJumpNotEqualImmediate, {{Load64}, {JumpNotEqualImmediate, Field::D}}},
    {FusedOpcode::AddImmediateStore, {{AddImmediate}, {Store64, Field::D}}},
    {FusedOpcode::AddImmediateJumpLess, {{AddImmediate}, {JumpLess, Field::D}}},
    {FusedOpcode::AddImmediateJumpLessEqual, {{AddImmediate}, {JumpLessEqual, Field::D}}},
    {FusedOpcode::AddImmediateJumpLessImmediate, {{AddImmediate}, {JumpLessImmediate, Field::D}}},
    {FusedOpcode::AddJumpLess, {{Add}, {JumpLess, Field::D}}},
    {FusedOpcode::AddJumpGreaterEqualUnsigned, {{Add}, {JumpGreaterEqualUnsigned, Field::D}}},
    {FusedOpcode::AddReturn, {{Add}, {Return, Field::D}}},
    {FusedOpcode::AddSelect, {{Add}, {Select, Field::B}}},
    {FusedOpcode::RemainderLess, {{RemainderSigned}, {LessImmediate, Field::A}}},
    {FusedOpcode::ShiftRightXor, {{ShiftRightImmediate}, {Xor, Field::A}}},
    {FusedOpcode::ShiftRightAnd, {{ShiftRightSigned}, {AndImmediate, Field::A}}},
    {FusedOpcode::XorJumpGreater, {{Xor}, {JumpGreater, Field::D}}},
    {FusedOpcode::MultiplyAddFloat, {{MultiplyFloat}, {AddFloat, Field::B}}},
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
  if ((opcode == Add || opcode == Xor) && fieldB(word) == int64_t(link)) {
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
    if (link != Field::None && fieldAt(words[i], link) != fieldAt(words[i - 1], Field::D)) {
      return false;
    }
  }
  return true;
}

uint64_t withShortCall(uint64_t word, uint64_t callee) {
  int64_t arguments = fieldA(word);
  if (opcodeOf(word) != Call || arguments < 1 || arguments > 4 ||
      std::bit_cast<const FunctionEntry*>(callee)->code == nullptr) {
    return word;
  }
  FusedOpcode fused = arguments <= 2 ? FusedOpcode::CallWithTwo : FusedOpcode::CallWithFour;
  return word + uint64_t(fused) - uint64_t(Call);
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
    if (next < code.size()) code[i] = withShortCall(code[i], code[i + 1]);
    for (const Fusion& fusion : fusions) {
      if (!matches(fusion, code.subspan(i))) continue;
      code[i] += uint64_t(fusion.fused) - uint64_t(fusion.parts[0].opcode);
      break;
    }
    i = next;
  }
}

}  // namespace rung
