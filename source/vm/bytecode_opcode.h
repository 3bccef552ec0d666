#pragma once

#include <cstdint>

namespace rung {

// One list for the enumeration and for the labels of the interpreter. Loads, stores, jumps,
// divisions and instructions with a number in a field stand together: the questions below the
// enumeration ask for their first and last. Compares, and jumps that compare, have the order of
// `LirCompareCode`, operations on floats that of `LirOpKind`, loads and stores that of their sizes.
// An instruction with raw words (+K) also needs a line in `extraWordCount`.
#define BYTECODE_OPCODES(ROW)                                                                      \
  ROW(Nothing)                                                                                     \
  ROW(Move)          /* = A */                                                                     \
  ROW(Constant)      /* = +K */                                                                    \
  ROW(SmallConstant) /* = A:B, signed */                                                           \
  ROW(Add)                                                                                         \
  ROW(Subtract)                                                                                    \
  ROW(Multiply)                                                                                    \
  ROW(DivideSigned)                                                                                \
  ROW(DivideUnsigned)                                                                              \
  ROW(RemainderSigned)                                                                             \
  ROW(RemainderUnsigned)                                                                           \
  ROW(And)                                                                                         \
  ROW(Or)                                                                                          \
  ROW(Xor)                                                                                         \
  ROW(ShiftLeft) /* by the low 6 bits of B, like the others */                                     \
  ROW(ShiftRight)                                                                                  \
  ROW(ShiftRightSigned)                                                                            \
  ROW(AddImmediate) /* = A and imm in B, up to `RemainderImmediate` */                             \
  ROW(MultiplyImmediate)                                                                           \
  ROW(AndImmediate)                                                                                \
  ROW(OrImmediate)                                                                                 \
  ROW(XorImmediate)                                                                                \
  ROW(ShiftLeftImmediate)                                                                          \
  ROW(ShiftRightImmediate)                                                                         \
  ROW(ShiftRightSignedImmediate)                                                                   \
  ROW(DivideImmediate)                                                                             \
  ROW(RemainderImmediate)                                                                          \
  ROW(AddFloat)                                                                                    \
  ROW(SubtractFloat)                                                                               \
  ROW(MultiplyFloat)                                                                               \
  ROW(DivideFloat)                                                                                 \
  ROW(AddFloat32)                                                                                  \
  ROW(SubtractFloat32)                                                                             \
  ROW(MultiplyFloat32)                                                                             \
  ROW(DivideFloat32)                                                                               \
  ROW(Negate)                                                                                      \
  ROW(Not)                                                                                         \
  ROW(NegateFloat)                                                                                 \
  ROW(Equal) /* comparisons give 1 or 0 */                                                         \
  ROW(NotEqual)                                                                                    \
  ROW(Less)                                                                                        \
  ROW(LessEqual)                                                                                   \
  ROW(Greater)                                                                                     \
  ROW(GreaterEqual)                                                                                \
  ROW(LessUnsigned)                                                                                \
  ROW(LessEqualUnsigned)                                                                           \
  ROW(GreaterUnsigned)                                                                             \
  ROW(GreaterEqualUnsigned)                                                                        \
  ROW(EqualFloat)                                                                                  \
  ROW(NotEqualFloat)                                                                               \
  ROW(LessFloat)                                                                                   \
  ROW(LessEqualFloat)                                                                              \
  ROW(GreaterFloat)                                                                                \
  ROW(GreaterEqualFloat)                                                                           \
  ROW(EqualImmediate) /* A with imm in B */                                                        \
  ROW(NotEqualImmediate)                                                                           \
  ROW(LessImmediate)                                                                               \
  ROW(LessEqualImmediate)                                                                          \
  ROW(GreaterImmediate)                                                                            \
  ROW(GreaterEqualImmediate)                                                                       \
  ROW(SignExtend8)                                                                                 \
  ROW(SignExtend16)                                                                                \
  ROW(SignExtend32)                                                                                \
  ROW(ZeroExtend8)                                                                                 \
  ROW(ZeroExtend16)                                                                                \
  ROW(ZeroExtend32)                                                                                \
  ROW(FloatToSigned) /* towards zero; too large values give the nearest number, NaN gives 0 */     \
  ROW(FloatToUnsigned)                                                                             \
  ROW(SignedToFloat)                                                                               \
  ROW(UnsignedToFloat)                                                                             \
  ROW(SignedToFloat32)                                                                             \
  ROW(UnsignedToFloat32)                                                                           \
  ROW(RoundToFloat32)                                                                              \
  ROW(Float32ToBits)                                                                               \
  ROW(BitsToFloat32)                                                                               \
  ROW(Select) /* = B when A is not 0, else the slot that +K names */                               \
  ROW(Load8)  /* = memory at A plus imm in B, zero-extended */                                     \
  ROW(Load16)                                                                                      \
  ROW(Load32)                                                                                      \
  ROW(Load64)                                                                                      \
  ROW(LoadFloat32)                                                                                 \
  ROW(Store8) /* memory at A plus imm in B = D */                                                  \
  ROW(Store16)                                                                                     \
  ROW(Store32)                                                                                     \
  ROW(Store64)                                                                                     \
  ROW(StoreFloat32)                                                                                \
  ROW(CopyConstant)  /* copy +K bytes to the address D from the address A */                       \
  ROW(FillConstant)  /* fill +K bytes at the address D with the byte in the field A */             \
  ROW(ObjectAddress) /* = the address of the stack object at offset A:B */                         \
  ROW(Jump)          /* to +K */                                                                   \
  ROW(JumpIfTrue)    /* D is not 0 */                                                              \
  ROW(JumpIfFalse)                                                                                 \
  ROW(JumpEqual) /* D with A */                                                                    \
  ROW(JumpNotEqual)                                                                                \
  ROW(JumpLess)                                                                                    \
  ROW(JumpLessEqual)                                                                               \
  ROW(JumpGreater)                                                                                 \
  ROW(JumpGreaterEqual)                                                                            \
  ROW(JumpLessUnsigned)                                                                            \
  ROW(JumpLessEqualUnsigned)                                                                       \
  ROW(JumpGreaterUnsigned)                                                                         \
  ROW(JumpGreaterEqualUnsigned)                                                                    \
  ROW(JumpEqualImmediate) /* D with imm in A */                                                    \
  ROW(JumpNotEqualImmediate)                                                                       \
  ROW(JumpLessImmediate)                                                                           \
  ROW(JumpLessEqualImmediate)                                                                      \
  ROW(JumpGreaterImmediate)                                                                        \
  ROW(JumpGreaterEqualImmediate)                                                                   \
  ROW(Switch) /* +lowest value, +default target, then A:B targets, chosen by D */                  \
  ROW(Call)   /* = +function, with as many arguments as the field A says; their slots follow, four \
                 to a word */                                                                      \
  ROW(CallValue)  /* the same for the function whose address is in B */                            \
  ROW(CallImport) /* = +index of the import */                                                     \
  ROW(Return)     /* D */                                                                          \
  ROW(ReturnNothing)                                                                               \
  ROW(Trap)                                                                                        \
  ROW(SquareRoot)                                                                                  \
  ROW(Floor)                                                                                       \
  ROW(Ceiling)                                                                                     \
  ROW(Truncate)                                                                                    \
  ROW(Copy)       /* B bytes to the address D from the address A, front to back */                 \
  ROW(MoveMemory) /* the same for ranges that overlap */                                           \
  ROW(Fill)       /* B bytes at the address D with the low byte of A */                            \
  ROW(CallChain)  /* = the address of a list of the return addresses on the call stack */          \
  ROW(FrameAddress)                                                                                \
  ROW(Reserved124) /* no program holds these two */                                                \
  ROW(Reserved125)

/// The instructions of the virtual machine. A word holds the opcode in bits 0-15 and the fields D,
/// A and B of 16 bits behind it; raw words follow some of them. A field names a slot of the frame
/// by its byte offset, unless the comment says otherwise: `imm` is a signed number of 16 bits in
/// the field itself, A:B the number of 32 bits in both, and +K the next raw word. "= x" is stored
/// in slot D.
///
/// Slots hold 64 bits. Floats of 32 bits are kept as the float of 64 bits with the same value.
enum class BytecodeOpcode : uint16_t {
#define ENUMERATOR(name) name,
  BYTECODE_OPCODES(ENUMERATOR)
#undef ENUMERATOR
      Last = Reserved125,
};

constexpr int bytecodeOpcodeCount = int(BytecodeOpcode::Last) + 1;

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

/// Whether the field A of a jump is a number.
constexpr bool hasImmediateA(BytecodeOpcode opcode) {
  return opcode >= BytecodeOpcode::JumpEqualImmediate &&
         opcode <= BytecodeOpcode::JumpGreaterEqualImmediate;
}

/// How many raw words belong to the instruction that begins with this word.
constexpr int64_t extraWordCount(uint64_t word) {
  switch (opcodeOf(word)) {
    case BytecodeOpcode::Constant:
    case BytecodeOpcode::Select:
    case BytecodeOpcode::CopyConstant:
    case BytecodeOpcode::FillConstant: return 1;
    case BytecodeOpcode::Switch: return wideField(word) + 2;
    case BytecodeOpcode::Call:
    case BytecodeOpcode::CallImport: return (fieldA(word) + 3) / 4 + 1;
    case BytecodeOpcode::CallValue: return (fieldA(word) + 3) / 4;
    default: return isJump(opcodeOf(word));
  }
}

}  // namespace rung
