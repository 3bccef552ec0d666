#pragma once

#include <cstdint>
#include <span>

#include "vm/bytecode_opcode.h"

namespace rung {

/// Instructions that the interpreter alone knows. Most do the work of the two or three that stand
/// from there on.
enum class FusedOpcode : uint16_t {
  CallWithTwo = bytecodeOpcodeCount,  // a `Call` with one or two arguments
  CallWithFour,                       // with three or four
  AddLoad8,
  AddLoad64,
  AddStore8,
  AddStore64,
  ShiftAdd,
  ShiftAddLoad32,
  ShiftAddLoad32Jump,
  AddMultiplyAdd,
  AndXorZeroExtend,
  ShiftAddLoad64,
  MultiplyAdd,
  MultiplyImmediateAdd,
  MultiplyAddImmediate,
  LoadAdd,
  LoadAddImmediateStore,
  LoadLoad8,
  LoadLoad64,
  LoadJumpEqual,
  LoadJumpNotEqual,
  LoadJumpLessEqualUnsigned,
  LoadJumpEqualImmediate,
  LoadJumpNotEqualImmediate,
  AddImmediateStore,
  AddImmediateJumpLess,
  AddImmediateJumpLessEqual,
  AddImmediateJumpLessImmediate,
  AddJumpLess,
  AddJumpGreaterEqualUnsigned,
  AddReturn,
  AddSelect,
  RemainderLess,
  ShiftRightXor,
  ShiftRightAnd,
  XorJumpGreater,
  MultiplyAddFloat,
  LoadMultiplyAddFloat,
  End,
};

constexpr int fusedOpcodeCount = int(FusedOpcode::End) - bytecodeOpcodeCount;

/// Changes the opcodes of calls and the first ones of such sequences. The words stay as they are
/// otherwise, so that a jump may still lead into the middle. The addresses of callees are in place.
void fuseInstructions(std::span<uint64_t> code);

}  // namespace rung
