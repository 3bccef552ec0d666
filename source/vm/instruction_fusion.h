#pragma once

#include <cstdint>
#include <span>

#include "vm/bytecode_opcode.h"

namespace rung {

constexpr int maximumParts = 8;

/// Stands for an operand that may come from anywhere.
constexpr int8_t any = -1;

/// A simple instruction as a part of a sequence, with the earlier parts whose results its operands
/// are. The operands of an instruction without a result are D and A, of the others A and B.
struct SequencePart {
  BytecodeOpcode opcode = BytecodeOpcode::Nothing;
  int8_t first = any;
  int8_t second = any;
};

/// Simple instructions that the interpreter runs at once. `Nothing` stands behind the last one.
struct Sequence {
  SequencePart parts[maximumParts];

  constexpr int length() const {
    int count = 0;
    while (count < maximumParts && parts[count].opcode != BytecodeOpcode::Nothing) count++;
    return count;
  }
};

/// The other opcodes that only the interpreter knows: a `Call` with one or two arguments, and one
/// with three or four.
constexpr int callWithTwo = bytecodeOpcodeCount;
constexpr int callWithFour = callWithTwo + 1;
constexpr int firstSequenceOpcode = callWithFour + 1;

/// Changes the opcodes of calls and of instructions that begin such a sequence. The words stay as
/// they are otherwise, so that a jump may still lead into the middle. The addresses of callees are
/// in place.
void fuseInstructions(std::span<uint64_t> code);

#ifdef COUNT_SEQUENCES
/// The simple instructions that begin there.
Sequence sequenceAt(const uint64_t* code, int length);
#endif

}  // namespace rung
