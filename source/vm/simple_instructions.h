/*
 * Executes the instructions that calculate, load, store, jump or return, alone or fused into a
 * sequence. runSequence is instantiated for one sequence and calls itself for the next part at
 * compile time; `calculate`, `readValue` and `writeValue` do the work of a part, chosen by its
 * opcode. Operands come from 8-byte slots in the frame or straight from the result of an earlier
 * part. What cannot be done here, such as a bad access, goes back to the caller as an Outcome,
 * with the address in the registers where there is one.
 */
#pragma once

#include <bit>
#include <cmath>

#include "support/arithmetic.h"
#include "vm/instruction_fusion.h"
#include "vm/vm_context.h"

namespace rung {

// The offset counts bytes, not slots. Copying with memcpy asks nothing of the alignment or of the
// type that was stored there.
inline int64_t readSlot(const uint8_t* frame, int64_t offset) {
  int64_t value;
  std::memcpy(&value, frame + offset, sizeof(value));
  return value;
}

inline void writeSlot(uint8_t* frame, int64_t offset, int64_t value) {
  std::memcpy(frame + offset, &value, sizeof(value));
}

// Does not check the address: the caller has to, as runSequence does before it loads or stores.
template <typename Value>
Value readGuest(GuestAddress address) {
  Value value;
  std::memcpy(&value, guestPointer(address), sizeof(value));
  return value;
}

template <typename Value>
void writeGuest(GuestAddress address, Value value) {
  std::memcpy(guestPointer(address), &value, sizeof(value));
}

inline double toFloat32(double value) { return double(float(value)); }

// Values out of range stop at the nearest limit, because the plain cast is undefined for them:
// 1e300 gives INT64_MAX. NaN fails both comparisons and becomes 0. The lower limit itself,
// -0x1p63, fits and is simply cast.
inline int64_t toSigned(double value) {
  if (value >= 0x1p63) return INT64_MAX;
  if (value < -0x1p63) return INT64_MIN;
  return std::isnan(value) ? 0 : int64_t(value);
}

inline uint64_t toUnsigned(double value) {
  if (value >= 0x1p64) return UINT64_MAX;
  // NaN and negative values fail the comparison and give 0.
  return value > 0 ? uint64_t(value) : 0;
}

/// The result of an instruction that only calculates, and the condition of a jump.
template <BytecodeOpcode opcode>
int64_t calculate(int64_t a, int64_t b) {
  using enum BytecodeOpcode;
  auto unsignedA = uint64_t(a);
  auto unsignedB = uint64_t(b);
  auto floatA = std::bit_cast<double>(a);
  auto floatB = std::bit_cast<double>(b);
  auto bits = [](double value) { return std::bit_cast<int64_t>(value); };
  switch (opcode) {
    case Move: return a;
    case Add:
    case AddImmediate: return a + b;
    case Subtract: return a - b;
    case Multiply:
    case MultiplyImmediate: return a * b;
    case DivideSigned:
    case DivideImmediate: return divideWrapping(a, b);
    // The divisor must not be 0 here; runSequence leaves with DivisionByZero before it calculates.
    case DivideUnsigned: return int64_t(unsignedA / unsignedB);
    case RemainderSigned:
    case RemainderImmediate: return remainderWrapping(a, b);
    case RemainderUnsigned: return int64_t(unsignedA % unsignedB);
    case And:
    case AndImmediate: return a & b;
    case Or:
    case OrImmediate: return a | b;
    case Xor:
    case XorImmediate: return a ^ b;
    case ShiftLeft:
    // Only the low six bits of the count matter, so a shift by 65 moves by 1. Without the mask,
    // counts from 64 on would be undefined.
    case ShiftLeftImmediate: return int64_t(unsignedA << (b & 63));
    case ShiftRight:
    case ShiftRightImmediate: return int64_t(unsignedA >> (b & 63));
    case ShiftRightSigned:
    case ShiftRightSignedImmediate: return a >> (b & 63);
    case AddFloat: return bits(floatA + floatB);
    case SubtractFloat: return bits(floatA - floatB);
    case MultiplyFloat: return bits(floatA * floatB);
    case DivideFloat: return bits(floatA / floatB);
    // 32-bit floats are held as doubles. A double has more than twice the digits of a float, so
    // calculating in double and rounding once more gives the same as calculating in float.
    case AddFloat32: return bits(toFloat32(floatA + floatB));
    case SubtractFloat32: return bits(toFloat32(floatA - floatB));
    case MultiplyFloat32: return bits(toFloat32(floatA * floatB));
    case DivideFloat32: return bits(toFloat32(floatA / floatB));
    case Negate: return -a;
    case Not: return ~a;
    // Flips just the sign bit, which turns 0.0 into -0.0; subtracting from zero would not.
    case NegateFloat: return a ^ INT64_MIN;
    case Equal:
    case EqualImmediate:
    case JumpEqual:
    case JumpEqualImmediate: return a == b;
    case NotEqual:
    case NotEqualImmediate:
    case JumpNotEqual:
    case JumpNotEqualImmediate: return a != b;
    case Less:
    case LessImmediate:
    case JumpLess:
    case JumpLessImmediate: return a < b;
    case LessEqual:
    case LessEqualImmediate:
    case JumpLessEqual:
    case JumpLessEqualImmediate: return a <= b;
    case Greater:
    case GreaterImmediate:
    case JumpGreater:
    case JumpGreaterImmediate: return a > b;
    case GreaterEqual:
    case GreaterEqualImmediate:
    case JumpGreaterEqual:
    case JumpGreaterEqualImmediate: return a >= b;
    case LessUnsigned:
    case JumpLessUnsigned: return unsignedA < unsignedB;
    case LessEqualUnsigned:
    case JumpLessEqualUnsigned: return unsignedA <= unsignedB;
    case GreaterUnsigned:
    case JumpGreaterUnsigned: return unsignedA > unsignedB;
    case GreaterEqualUnsigned:
    case JumpGreaterEqualUnsigned: return unsignedA >= unsignedB;
    case EqualFloat: return floatA == floatB;
    case NotEqualFloat: return floatA != floatB;
    case LessFloat: return floatA < floatB;
    case LessEqualFloat: return floatA <= floatB;
    case GreaterFloat: return floatA > floatB;
    case GreaterEqualFloat: return floatA >= floatB;
    case Jump: return 1;
    case JumpIfTrue: return a != 0;
    case JumpIfFalse: return a == 0;
    case SignExtend8: return int8_t(a);
    case SignExtend16: return int16_t(a);
    case SignExtend32: return int32_t(a);
    case ZeroExtend8: return uint8_t(a);
    case ZeroExtend16: return uint16_t(a);
    case ZeroExtend32: return uint32_t(a);
    case FloatToSigned: return toSigned(floatA);
    case FloatToUnsigned: return int64_t(toUnsigned(floatA));
    case SignedToFloat: return bits(double(a));
    case UnsignedToFloat: return bits(double(unsignedA));
    // Goes from the integer to float directly. By way of double it would be rounded twice, which
    // can give another result.
    case SignedToFloat32: return bits(double(float(a)));
    case UnsignedToFloat32: return bits(double(float(unsignedA)));
    case RoundToFloat32: return bits(toFloat32(floatA));
    // The bits are unsigned, so the upper half of the result is zero: -1.0 gives 0xBF800000, a
    // positive number.
    case Float32ToBits: return std::bit_cast<uint32_t>(float(floatA));
    case BitsToFloat32: return bits(double(std::bit_cast<float>(uint32_t(a))));
    case SquareRoot: return bits(std::sqrt(floatA));
    case Floor: return bits(std::floor(floatA));
    case Ceiling: return bits(std::ceil(floatA));
    case Truncate: return bits(std::trunc(floatA));
    default: failCheck(joinTexts("instruction ", int(opcode), " does not calculate").c_str());
  }
}

// Narrow integers are filled up with zeros: the byte 0xFF loads as 255, and a signed value needs a
// SignExtend behind the load. A 32-bit float is widened to the double that the slots hold.
template <BytecodeOpcode opcode>
int64_t readValue(GuestAddress address) {
  switch (opcode) {
    case BytecodeOpcode::Load8: return readGuest<uint8_t>(address);
    case BytecodeOpcode::Load16: return readGuest<uint16_t>(address);
    case BytecodeOpcode::Load32: return readGuest<uint32_t>(address);
    case BytecodeOpcode::LoadFloat32:
      return std::bit_cast<int64_t>(double(readGuest<float>(address)));
    default: return readGuest<int64_t>(address);
  }
}

template <BytecodeOpcode opcode>
void writeValue(GuestAddress address, int64_t value) {
  switch (opcode) {
    case BytecodeOpcode::Store8: return writeGuest(address, uint8_t(value));
    case BytecodeOpcode::Store16: return writeGuest(address, uint16_t(value));
    case BytecodeOpcode::Store32: return writeGuest(address, uint32_t(value));
    case BytecodeOpcode::StoreFloat32:
      return writeGuest(address, float(std::bit_cast<double>(value)));
    default: return writeGuest(address, value);
  }
}

// The default stands for the 32-bit accesses, integer and float. An access of another size needs a
// case here, or the bounds check in runSequence works with 4 bytes.
constexpr uint64_t accessSize(BytecodeOpcode opcode) {
  switch (opcode) {
    case BytecodeOpcode::Load8:
    case BytecodeOpcode::Store8: return 1;
    case BytecodeOpcode::Load16:
    case BytecodeOpcode::Store16: return 2;
    case BytecodeOpcode::Load64:
    case BytecodeOpcode::Store64: return 8;
    default: return 4;
  }
}

/// What the interpreter keeps at hand.
struct Registers {
  const uint64_t* position = nullptr;  // behind the last word that was read
  uint8_t* frame = nullptr;
  const FunctionEntry* function = nullptr;
  GuestMemory memory;
  uint64_t word = 0;         // the instruction
  GuestAddress address = 0;  // that cannot be accessed, or the value that is returned
};

// After anything but GoOn the sequence has ended at the part concerned, and the results of the
// parts before it are already in their slots.
enum class Outcome : uint8_t { GoOn, BadLoad, BadStore, DivisionByZero, Return };

/// Runs the sequence from one of its parts on, whose first word was read. Results go from part to
/// part in registers; the slots get them, too, since others may read them later. Static functions
/// with one call each become a part of the interpreter.
template <Sequence sequence, int index = 0>
static Outcome runSequence(Registers& registers, int64_t (&results)[maximumParts]) {
  using enum BytecodeOpcode;
  constexpr SequencePart part = sequence.parts[index];
  constexpr BytecodeOpcode opcode = part.opcode;
  uint64_t word = registers.word;
  uint8_t* frame = registers.frame;
  // A source other than `any` is the index of the earlier part whose result is used, which saves
  // reading the slot.
  auto operand = [&](int source, int64_t slot) {
    return source == any ? readSlot(frame, slot) : results[source];
  };
  auto first = [&] {
    // An instruction without a result has no use for field D as a target, so its operands move up:
    // the first is in D and the second in A instead of A and B.
    return operand(part.first, hasNoResult(opcode) ? fieldD(word) : fieldA(word));
  };
  auto second = [&] {
    if (hasImmediateA(opcode)) return immediateA(word);
    if (hasImmediateB(opcode)) return immediateB(word);
    return operand(part.second, hasNoResult(opcode) ? fieldA(word) : fieldB(word));
  };

  if constexpr (opcode == Return) {
    registers.address = uint64_t(first());
    return Outcome::Return;
  } else if constexpr (isJump(opcode)) {
    if (calculate<opcode>(first(), second())) {
      // The word behind a jump is the address of its target. A taken jump leaves the sequence at
      // once; one that is not taken has to step over that word, or it would be read as the next
      // instruction.
      registers.position = std::bit_cast<const uint64_t*>(*registers.position);
      return Outcome::GoOn;
    }
    registers.position++;
  } else if constexpr (isLoad(opcode) || isStore(opcode)) {
    auto address = GuestAddress((isLoad(opcode) ? first() : second()) + immediateB(word));
    // One unsigned comparison covers both ends. With a base of 4096 and a size of 100, a load of 8
    // bytes may start at offset 92 at most, and address 4095 wraps round to a huge offset. The
    // memory must be at least as large as the access, or the right side would wrap, too.
    if (address - registers.memory.base > registers.memory.size - accessSize(opcode)) [[unlikely]] {
      registers.address = address;
      return isLoad(opcode) ? Outcome::BadLoad : Outcome::BadStore;
    }
    if constexpr (isLoad(opcode)) {
      results[index] = readValue<opcode>(address);
    } else {
      writeValue<opcode>(address, first());
    }
  } else if constexpr (opcode == Constant) {
    results[index] = int64_t(*registers.position++);
  } else if constexpr (opcode == SmallConstant) {
    results[index] = wideImmediate(word);
  } else if constexpr (opcode == ObjectAddress) {
    // The objects of a frame lie behind its slots, so the slot bytes are added before the offset.
    results[index] = int64_t(guestAddress(frame) + registers.function->slotFrameBytes +
                             uint64_t(wideField(word)));
  } else if constexpr (opcode == Select) {
    // The third operand has no field in the instruction; the word behind it holds its slot. It is
    // read from the frame even if an earlier part made it, which works because each result is
    // written to its slot before the next part runs.
    int64_t other = readSlot(frame, int64_t(*registers.position++));
    results[index] = first() != 0 ? second() : other;
  } else {
    if (isDivision(opcode) && second() == 0) return Outcome::DivisionByZero;
    results[index] = calculate<opcode>(first(), second());
  }
  if constexpr (!hasNoResult(opcode)) writeSlot(frame, fieldD(word), results[index]);
  // By now the part has consumed its extra word, if it has one, so the position is at the first
  // word of the next part.
  if constexpr (index + 1 < sequence.length()) {
    registers.word = *registers.position++;
    return runSequence<sequence, index + 1>(registers, results);
  }
  return Outcome::GoOn;
}

}  // namespace rung
