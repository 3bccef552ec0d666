#pragma once

#include <cstdint>

namespace rung {

/// The instructions of the virtual machine. A word holds the opcode in bits 0-15 and the fields D,
/// A and B of 16 bits behind it; raw words follow some of them. A field names a slot of the frame
/// by its byte offset, unless the comment says otherwise: `imm` is a signed number of 16 bits in
/// the field itself, A:B the number of 32 bits in both, and +K the next raw word. "= x" is stored
/// in slot D.
///
/// Slots hold 64 bits. Floats of 32 bits are kept as the float of 64 bits with the same value.
enum class BytecodeOpcode : uint16_t {
  Nothing,
  Move,           // = A
  Constant,       // = +K
  SmallConstant,  // = A:B, signed
  Add,
  Subtract,
  Multiply,
  DivideSigned,
  DivideUnsigned,
  RemainderSigned,
  RemainderUnsigned,
  And,
  Or,
  Xor,
  ShiftLeft,  // by the low 6 bits of B, like the others
  ShiftRight,
  ShiftRightSigned,
  AddImmediate,  // = A and imm in B, up to `RemainderImmediate`
  MultiplyImmediate,
  AndImmediate,
  OrImmediate,
  XorImmediate,
  ShiftLeftImmediate,
  ShiftRightImmediate,
  ShiftRightSignedImmediate,
  DivideImmediate,
  RemainderImmediate,
  AddFloat,
  SubtractFloat,
  MultiplyFloat,
  DivideFloat,
  AddFloat32,
  SubtractFloat32,
  MultiplyFloat32,
  DivideFloat32,
  Negate,
  Not,
  NegateFloat,
  Equal,  // comparisons give 1 or 0
  NotEqual,
  Less,
  LessEqual,
  Greater,
  GreaterEqual,
  LessUnsigned,
  LessEqualUnsigned,
  GreaterUnsigned,
  GreaterEqualUnsigned,
  EqualFloat,
  NotEqualFloat,
  LessFloat,
  LessEqualFloat,
  GreaterFloat,
  GreaterEqualFloat,
  EqualImmediate,  // A with imm in B
  NotEqualImmediate,
  LessImmediate,
  LessEqualImmediate,
  GreaterImmediate,
  GreaterEqualImmediate,
  SignExtend8,
  SignExtend16,
  SignExtend32,
  ZeroExtend8,
  ZeroExtend16,
  ZeroExtend32,
  FloatToSigned,  // towards zero; too large values give the nearest number, NaN gives 0
  FloatToUnsigned,
  SignedToFloat,
  UnsignedToFloat,
  SignedToFloat32,
  UnsignedToFloat32,
  RoundToFloat32,
  Float32ToBits,
  BitsToFloat32,
  Select,  // = B when A is not 0, else the slot that +K names
  Load8,   // = memory at A plus imm in B, zero-extended
  Load16,
  Load32,
  Load64,
  LoadFloat32,
  Store8,  // memory at A plus imm in B = D
  Store16,
  Store32,
  Store64,
  StoreFloat32,
  CopyConstant,   // copy +K bytes to the address D from the address A
  FillConstant,   // fill +K bytes at the address D with the byte in the field A
  ObjectAddress,  // = the address of the stack object at offset A:B
  Jump,           // to +K
  JumpIfTrue,     // D is not 0
  JumpIfFalse,
  JumpEqual,  // D with A
  JumpNotEqual,
  JumpLess,
  JumpLessEqual,
  JumpGreater,
  JumpGreaterEqual,
  JumpLessUnsigned,
  JumpLessEqualUnsigned,
  JumpGreaterUnsigned,
  JumpGreaterEqualUnsigned,
  JumpEqualImmediate,  // D with imm in A
  JumpNotEqualImmediate,
  JumpLessImmediate,
  JumpLessEqualImmediate,
  JumpGreaterImmediate,
  JumpGreaterEqualImmediate,
  Switch,  // +lowest value, +default target, then A:B targets, chosen by D
  Call,    // = +function, with as many arguments as the field A says; their slots follow, four to a
           // word
  CallValue,   // the same for the function whose address is in B
  CallImport,  // = +index of the import
  Return,      // D
  ReturnNothing,
  Trap,
  SquareRoot,
  Floor,
  Ceiling,
  Truncate,
  Copy,        // B bytes to the address D from the address A, front to back
  MoveMemory,  // the same for ranges that overlap
  Fill,        // B bytes at the address D with the low byte of A
  CallChain,   // = the address of a list of the return addresses on the call stack
  FrameAddress,
  Reserved124,
  Reserved125,
  Last = Reserved125,
};

constexpr int bytecodeOpcodeCount = 126;
static_assert(int(BytecodeOpcode::Last) + 1 == bytecodeOpcodeCount);

constexpr uint64_t bytecodeWord(BytecodeOpcode opcode, int64_t d = 0, int64_t a = 0,
                                int64_t b = 0) {
  return uint64_t(opcode) | uint64_t(d & 0xffff) << 16 | uint64_t(a & 0xffff) << 32 |
         uint64_t(b) << 48;
}
/// With one number of 32 bits in the fields A and B.
constexpr uint64_t bytecodeWideWord(BytecodeOpcode opcode, int64_t d, int64_t ab) {
  return bytecodeWord(opcode, d, ab, ab >> 16);
}

constexpr BytecodeOpcode opcodeOf(uint64_t word) { return BytecodeOpcode(word & 0xffff); }
constexpr int64_t fieldD(uint64_t word) { return int64_t(word >> 16 & 0xffff); }
constexpr int64_t fieldA(uint64_t word) { return int64_t(word >> 32 & 0xffff); }
constexpr int64_t fieldB(uint64_t word) { return int64_t(word >> 48); }
constexpr int64_t immediateA(uint64_t word) { return int16_t(word >> 32); }
constexpr int64_t immediateB(uint64_t word) { return int64_t(word) >> 48; }
constexpr int64_t wideField(uint64_t word) { return int64_t(word >> 32); }
constexpr int64_t wideImmediate(uint64_t word) { return int64_t(word) >> 32; }

constexpr bool isJump(BytecodeOpcode opcode) {
  return opcode >= BytecodeOpcode::Jump && opcode <= BytecodeOpcode::JumpGreaterEqualImmediate;
}
constexpr bool isLoad(BytecodeOpcode opcode) {
  return opcode >= BytecodeOpcode::Load8 && opcode <= BytecodeOpcode::LoadFloat32;
}
constexpr bool isStore(BytecodeOpcode opcode) {
  return opcode >= BytecodeOpcode::Store8 && opcode <= BytecodeOpcode::StoreFloat32;
}
/// Whether a simple instruction leaves its slot D alone.
constexpr bool hasNoResult(BytecodeOpcode opcode) {
  return isJump(opcode) || isStore(opcode) || opcode == BytecodeOpcode::Return;
}
constexpr bool isDivision(BytecodeOpcode opcode) {
  return (opcode >= BytecodeOpcode::DivideSigned && opcode <= BytecodeOpcode::RemainderUnsigned) ||
         opcode == BytecodeOpcode::DivideImmediate || opcode == BytecodeOpcode::RemainderImmediate;
}
/// Whether the field B of an instruction that only calculates is a number.
constexpr bool hasImmediateB(BytecodeOpcode opcode) {
  return (opcode >= BytecodeOpcode::AddImmediate && opcode <= BytecodeOpcode::RemainderImmediate) ||
         (opcode >= BytecodeOpcode::EqualImmediate &&
          opcode <= BytecodeOpcode::GreaterEqualImmediate);
}

/// How many raw words belong to the instruction that begins with this word.
int64_t extraWordCount(uint64_t word);

}  // namespace rung
