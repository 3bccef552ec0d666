#pragma once

#include <cstdint>
#include <span>

#include "vm/bytecode_opcode.h"

namespace rung {

/// Instructions that the interpreter alone knows: each does the work of the two or three that stand
/// from there on, where every one uses the result of the one before.
enum class FusedOpcode : uint16_t {
  AddLoad8 = bytecodeOpcodeCount,
  AddLoad32,
  AddLoad64,
  AddStore8,
  AddStore64,
  IndexLoad32,
  IndexLoad64,
  ShiftAdd,
  LoadIncrementStore,
  LoadAdd,
  LoadLoad64,
  LoadLoad8,
  MultiplyAddFloat,
  AddJumpLess,
  AddJumpGreaterEqualUnsigned,
  CountJumpLess,
  CountJumpLessImmediate,
  LoadJumpEqualImmediate,
  LoadJumpNotEqualImmediate,
  End,
};

constexpr int fusedOpcodeCount = int(FusedOpcode::End) - bytecodeOpcodeCount;

/// Changes the first opcodes of such sequences. Their words stay as they are otherwise, so that a
/// jump may still lead into the middle.
void fuseInstructions(std::span<uint64_t> code);

}  // namespace rung
