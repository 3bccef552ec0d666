#include <algorithm>
#include <cmath>

#include "lir/symbol_names.h"
#include "support/arithmetic.h"
#include "support/text.h"
#include "vm/bytecode_opcode.h"
#include "vm/instruction_fusion.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

int64_t readSlot(const uint8_t* frame, int64_t offset) {
  int64_t value;
  std::memcpy(&value, frame + offset, sizeof(value));
  return value;
}

double readFloat(const uint8_t* frame, int64_t offset) {
  return std::bit_cast<double>(readSlot(frame, offset));
}

template <typename Value>
void writeSlot(uint8_t* frame, int64_t offset, Value value) {
  static_assert(sizeof(value) == 8);
  std::memcpy(frame + offset, &value, sizeof(value));
}

/// Copies the slots that the lower half of `slots` names to the first two of a callee.
void passTwo(uint8_t* arguments, const uint8_t* frame, uint64_t slots) {
  writeSlot(arguments, 0, readSlot(frame, uint16_t(slots)));
  writeSlot(arguments, 8, readSlot(frame, uint16_t(slots >> 16)));
}

void passFour(uint8_t* arguments, const uint8_t* frame, uint64_t slots) {
  passTwo(arguments, frame, slots);
  passTwo(arguments + 16, frame, slots >> 32);
}

/// Passes `count` arguments, whose slots stand from `position` on. The position behind them.
const uint64_t* passArguments(uint8_t* newFrame, const uint8_t* frame, const uint64_t* position,
                              int64_t count) {
  // The last word of slots is filled up with zeros. What they copy, the callee overwrites.
  for (; count > 0; count -= 4) {
    passFour(newFrame, frame, *position++);
    newFrame += 32;
  }
  return position;
}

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

double toFloat32(double value) { return double(float(value)); }

int64_t toSigned(double value) {
  if (value >= 0x1p63) return INT64_MAX;
  if (value < -0x1p63) return INT64_MIN;
  return std::isnan(value) ? 0 : int64_t(value);
}

uint64_t toUnsigned(double value) {
  if (value >= 0x1p64) return UINT64_MAX;
  return value > 0 ? uint64_t(value) : 0;
}

/// From the first byte to the last, so that an overlap repeats what was copied before.
void copyForward(GuestAddress to, GuestAddress from, uint64_t length) {
  if (to <= from || to - from >= length) {
    std::memmove(guestPointer(to), guestPointer(from), length);
    return;
  }
  for (uint64_t i = 0; i < length; i++) *guestPointer(to + i) = *guestPointer(from + i);
}

bool holdsRanges(const GuestMemory& memory, uint64_t to, uint64_t from, int64_t length) {
  return length > 0 && memory.holds(to, uint64_t(length)) && memory.holds(from, uint64_t(length));
}

/// An entry of the list that stands for the frames of the calls in progress.
struct ChainNode {
  GuestAddress next = 0;
  GuestAddress returnAddress = 0;
};

constexpr uint64_t maximumChain = 255;

/// Lists the return addresses, the nearest first, in the scratch area.
GuestAddress listReturnAddresses(VmContext& context, const CallRecord* callStackPointer) {
  const CallRecord* bottom = context.currentThread->callStack.data();
  GuestAddress at = context.scratchArea;
  GuestAddress end = at + maximumChain * sizeof(ChainNode);
  writeGuest(at, ChainNode{});
  while (callStackPointer != bottom && at != end) {
    const CallRecord& record = *--callStackPointer;
    if (record.returnAddress == nullptr) continue;
    if (at != context.scratchArea) writeGuest(at - sizeof(ChainNode), at);
    writeGuest(at, ChainNode{0, guestAddress(record.returnAddress)});
    at += sizeof(ChainNode);
  }
  return context.scratchArea;
}

int64_t trapAccess(VmContext& context, const char* what, GuestAddress address,
                   const uint64_t* position) {
  return raiseVmTrap(context, joinTexts(what, address, ", which lies outside the memory"),
                     position);
}

/// Names the innermost function of the program: those of the library tell its author nothing.
int64_t raiseStackOverflow(VmContext& context, const FunctionEntry* function,
                           const CallRecord* callStackPointer) {
  auto isGenerated = [&] {
    return context.image.functions[size_t(function->index)].name.starts_with(runtimePrefix);
  };
  const CallRecord* bottom = context.currentThread->callStack.data();
  const FunctionEntry* innermost = function;
  while (isGenerated() && callStackPointer != bottom) {
    --callStackPointer;
    if (callStackPointer->callerFunction != nullptr) function = callStackPointer->callerFunction;
  }
  if (isGenerated()) function = innermost;
  return raiseVmTrap(context, "stack overflow", function->code + 1);
}

}  // namespace

// Every instruction ends in a jump of its own to the next one, which processors predict far better
// than one jump that all share. That needs the addresses of labels, and macros to write it down.
#define NEXT                     \
  {                              \
    word = *position++;          \
    goto* labels[word & 0xffff]; \
  }
#define RESULT(value)                      \
  {                                        \
    writeSlot(frame, fieldD(word), value); \
    NEXT                                   \
  }
#define A readSlot(frame, fieldA(word))
#define B readSlot(frame, fieldB(word))
#define D readSlot(frame, fieldD(word))
#define FLOAT_A readFloat(frame, fieldA(word))
#define FLOAT_B readFloat(frame, fieldB(word))
#define JUMP_IF(condition)                                                             \
  {                                                                                    \
    position = (condition) ? std::bit_cast<const uint64_t*>(*position) : position + 1; \
    NEXT                                                                               \
  }
// Declares `at`, where a value of the type can be read or written.
#define CHECK_ACCESS(pointer, Type, failure)            \
  auto at = GuestAddress((pointer) + immediateB(word)); \
  if (at - base > size - sizeof(Type)) [[unlikely]] {   \
    address = at;                                       \
    goto failure;                                       \
  }
#define LOAD(pointer, Type, convert)     \
  {                                      \
    CHECK_ACCESS(pointer, Type, badLoad) \
    RESULT(convert(readGuest<Type>(at))) \
  }
#define STORE(pointer, Type, value)       \
  {                                       \
    CHECK_ACCESS(pointer, Type, badStore) \
    writeGuest(at, Type(value));          \
    NEXT                                  \
  }
// The first part of a fused instruction: the next part finds the result in `link`, too.
#define LINK(value)                       \
  {                                       \
    link = int64_t(value);                \
    writeSlot(frame, fieldD(word), link); \
    word = *position++;                   \
  }
#define LINK_LOAD(pointer, Type)         \
  {                                      \
    CHECK_ACCESS(pointer, Type, badLoad) \
    LINK(readGuest<Type>(at))            \
  }
#define ENTER_CALLEE(pass)                                                       \
  {                                                                              \
    uint8_t* newFrame = frame + function->totalFrameBytes;                       \
    if (guestAddress(newFrame) + callee->totalFrameBytes > context.stackLimit || \
        callStackPointer >= context.callStackLimit) [[unlikely]]                 \
      goto stackIsFull;                                                          \
    pass;                                                                        \
    *callStackPointer++ = {position, frame, fieldD(word), function};             \
    function = callee;                                                           \
    frame = newFrame;                                                            \
    position = callee->code;                                                     \
    NEXT                                                                         \
  }

int64_t interpretBytecode(VmContext& context, const FunctionEntry* function, uint8_t* frame,
                          CallRecord* callStackPointer) {
  static const void* const labels[] = {
      &&Nothing,
      &&Move,
      &&Constant,
      &&SmallConstant,
      &&Add,
      &&Subtract,
      &&Multiply,
      &&DivideSigned,
      &&DivideUnsigned,
      &&RemainderSigned,
      &&RemainderUnsigned,
      &&And,
      &&Or,
      &&Xor,
      &&ShiftLeft,
      &&ShiftRight,
      &&ShiftRightSigned,
      &&AddImmediate,
      &&MultiplyImmediate,
      &&AndImmediate,
      &&OrImmediate,
      &&XorImmediate,
      &&ShiftLeftImmediate,
      &&ShiftRightImmediate,
      &&ShiftRightSignedImmediate,
      &&DivideImmediate,
      &&RemainderImmediate,
      &&AddFloat,
      &&SubtractFloat,
      &&MultiplyFloat,
      &&DivideFloat,
      &&AddFloat32,
      &&SubtractFloat32,
      &&MultiplyFloat32,
      &&DivideFloat32,
      &&Negate,
      &&Not,
      &&NegateFloat,
      &&Equal,
      &&NotEqual,
      &&Less,
      &&LessEqual,
      &&Greater,
      &&GreaterEqual,
      &&LessUnsigned,
      &&LessEqualUnsigned,
      &&GreaterUnsigned,
      &&GreaterEqualUnsigned,
      &&EqualFloat,
      &&NotEqualFloat,
      &&LessFloat,
      &&LessEqualFloat,
      &&GreaterFloat,
      &&GreaterEqualFloat,
      &&EqualImmediate,
      &&NotEqualImmediate,
      &&LessImmediate,
      &&LessEqualImmediate,
      &&GreaterImmediate,
      &&GreaterEqualImmediate,
      &&SignExtend8,
      &&SignExtend16,
      &&SignExtend32,
      &&ZeroExtend8,
      &&ZeroExtend16,
      &&ZeroExtend32,
      &&FloatToSigned,
      &&FloatToUnsigned,
      &&SignedToFloat,
      &&UnsignedToFloat,
      &&SignedToFloat32,
      &&UnsignedToFloat32,
      &&RoundToFloat32,
      &&Float32ToBits,
      &&BitsToFloat32,
      &&Select,
      &&Load8,
      &&Load16,
      &&Load32,
      &&Load64,
      &&LoadFloat32,
      &&Store8,
      &&Store16,
      &&Store32,
      &&Store64,
      &&StoreFloat32,
      &&CopyConstant,
      &&FillConstant,
      &&ObjectAddress,
      &&Jump,
      &&JumpIfTrue,
      &&JumpIfFalse,
      &&JumpEqual,
      &&JumpNotEqual,
      &&JumpLess,
      &&JumpLessEqual,
      &&JumpGreater,
      &&JumpGreaterEqual,
      &&JumpLessUnsigned,
      &&JumpLessEqualUnsigned,
      &&JumpGreaterUnsigned,
      &&JumpGreaterEqualUnsigned,
      &&JumpEqualImmediate,
      &&JumpNotEqualImmediate,
      &&JumpLessImmediate,
      &&JumpLessEqualImmediate,
      &&JumpGreaterImmediate,
      &&JumpGreaterEqualImmediate,
      &&Switch,
      &&Call,
      &&CallValue,
      &&CallImport,
      &&Return,
      &&ReturnNothing,
      &&Trap,
      &&SquareRoot,
      &&Floor,
      &&Ceiling,
      &&Truncate,
      &&Copy,
      &&MoveMemory,
      &&Fill,
      &&CallChain,
      &&FrameAddress,
      &&Reserved124,
      &&Reserved125,
      &&CallWithTwo,
      &&CallWithFour,
      &&AddLoad8,
      &&AddLoad64,
      &&AddStore8,
      &&AddStore64,
      &&ShiftAdd,
      &&ShiftAddLoad32,
      &&ShiftAddLoad32Jump,
      &&AddMultiplyAdd,
      &&AndXorZeroExtend,
      &&ShiftAddLoad64,
      &&MultiplyAdd,
      &&MultiplyImmediateAdd,
      &&MultiplyAddImmediate,
      &&LoadAdd,
      &&LoadAddImmediateStore,
      &&LoadLoad8,
      &&LoadLoad64,
      &&LoadJumpEqual,
      &&LoadJumpNotEqual,
      &&LoadJumpLessEqualUnsigned,
      &&LoadJumpEqualImmediate,
      &&LoadJumpNotEqualImmediate,
      &&AddImmediateStore,
      &&AddImmediateJumpLess,
      &&AddImmediateJumpLessEqual,
      &&AddImmediateJumpLessImmediate,
      &&AddJumpLess,
      &&AddJumpGreaterEqualUnsigned,
      &&AddReturn,
      &&AddSelect,
      &&RemainderLess,
      &&ShiftRightXor,
      &&ShiftRightAnd,
      &&XorJumpGreater,
      &&MultiplyAddFloat,
      &&LoadMultiplyAddFloat,
  };
  static_assert(std::size(labels) == bytecodeOpcodeCount + fusedOpcodeCount);

  GuestAddress base = context.memory.base;
  uint64_t size = context.memory.size;
  const uint64_t* position = function->code;
  const FunctionEntry* callee = nullptr;
  GuestAddress address = 0;
  uint64_t word = 0;
  int64_t link = 0;

  *callStackPointer++ = {};
  NEXT;

Nothing:
  NEXT;
Move:
  RESULT(A);
Constant:
  writeSlot(frame, fieldD(word), *position++);
  NEXT;
SmallConstant:
  RESULT(wideImmediate(word));

Add:
  RESULT(uint64_t(A) + uint64_t(B));
Subtract:
  RESULT(uint64_t(A) - uint64_t(B));
Multiply:
  RESULT(uint64_t(A) * uint64_t(B));
DivideSigned:
  if (B == 0) goto divisionByZero;
  RESULT(divideWrapping(A, B));
DivideUnsigned:
  if (B == 0) goto divisionByZero;
  RESULT(uint64_t(A) / uint64_t(B));
RemainderSigned:
  if (B == 0) goto divisionByZero;
  RESULT(remainderWrapping(A, B));
RemainderUnsigned:
  if (B == 0) goto divisionByZero;
  RESULT(uint64_t(A) % uint64_t(B));
And:
  RESULT(A & B);
Or:
  RESULT(A | B);
Xor:
  RESULT(A ^ B);
ShiftLeft:
  RESULT(uint64_t(A) << (B & 63));
ShiftRight:
  RESULT(uint64_t(A) >> (B & 63));
ShiftRightSigned:
  RESULT(A >> (B & 63));

AddImmediate:
  RESULT(uint64_t(A) + uint64_t(immediateB(word)));
MultiplyImmediate:
  RESULT(uint64_t(A) * uint64_t(immediateB(word)));
AndImmediate:
  RESULT(A & immediateB(word));
OrImmediate:
  RESULT(A | immediateB(word));
XorImmediate:
  RESULT(A ^ immediateB(word));
ShiftLeftImmediate:
  RESULT(uint64_t(A) << (fieldB(word) & 63));
ShiftRightImmediate:
  RESULT(uint64_t(A) >> (fieldB(word) & 63));
ShiftRightSignedImmediate:
  RESULT(A >> (fieldB(word) & 63));
DivideImmediate:
  if (immediateB(word) == 0) goto divisionByZero;
  RESULT(divideWrapping(A, immediateB(word)));
RemainderImmediate:
  if (immediateB(word) == 0) goto divisionByZero;
  RESULT(remainderWrapping(A, immediateB(word)));

AddFloat:
  RESULT(FLOAT_A + FLOAT_B);
SubtractFloat:
  RESULT(FLOAT_A - FLOAT_B);
MultiplyFloat:
  RESULT(FLOAT_A * FLOAT_B);
DivideFloat:
  RESULT(FLOAT_A / FLOAT_B);
AddFloat32:
  RESULT(toFloat32(FLOAT_A + FLOAT_B));
SubtractFloat32:
  RESULT(toFloat32(FLOAT_A - FLOAT_B));
MultiplyFloat32:
  RESULT(toFloat32(FLOAT_A * FLOAT_B));
DivideFloat32:
  RESULT(toFloat32(FLOAT_A / FLOAT_B));

Negate:
  RESULT(0 - uint64_t(A));
Not:
  RESULT(~A);
NegateFloat:
  RESULT(uint64_t(A) ^ uint64_t(1) << 63);

Equal:
  RESULT(int64_t(A == B));
NotEqual:
  RESULT(int64_t(A != B));
Less:
  RESULT(int64_t(A < B));
LessEqual:
  RESULT(int64_t(A <= B));
Greater:
  RESULT(int64_t(A > B));
GreaterEqual:
  RESULT(int64_t(A >= B));
LessUnsigned:
  RESULT(int64_t(uint64_t(A) < uint64_t(B)));
LessEqualUnsigned:
  RESULT(int64_t(uint64_t(A) <= uint64_t(B)));
GreaterUnsigned:
  RESULT(int64_t(uint64_t(A) > uint64_t(B)));
GreaterEqualUnsigned:
  RESULT(int64_t(uint64_t(A) >= uint64_t(B)));
EqualFloat:
  RESULT(int64_t(FLOAT_A == FLOAT_B));
NotEqualFloat:
  RESULT(int64_t(FLOAT_A != FLOAT_B));
LessFloat:
  RESULT(int64_t(FLOAT_A < FLOAT_B));
LessEqualFloat:
  RESULT(int64_t(FLOAT_A <= FLOAT_B));
GreaterFloat:
  RESULT(int64_t(FLOAT_A > FLOAT_B));
GreaterEqualFloat:
  RESULT(int64_t(FLOAT_A >= FLOAT_B));
EqualImmediate:
  RESULT(int64_t(A == immediateB(word)));
NotEqualImmediate:
  RESULT(int64_t(A != immediateB(word)));
LessImmediate:
  RESULT(int64_t(A < immediateB(word)));
LessEqualImmediate:
  RESULT(int64_t(A <= immediateB(word)));
GreaterImmediate:
  RESULT(int64_t(A > immediateB(word)));
GreaterEqualImmediate:
  RESULT(int64_t(A >= immediateB(word)));

SignExtend8:
  RESULT(int64_t(int8_t(A)));
SignExtend16:
  RESULT(int64_t(int16_t(A)));
SignExtend32:
  RESULT(int64_t(int32_t(A)));
ZeroExtend8:
  RESULT(int64_t(uint8_t(A)));
ZeroExtend16:
  RESULT(int64_t(uint16_t(A)));
ZeroExtend32:
  RESULT(int64_t(uint32_t(A)));
FloatToSigned:
  RESULT(toSigned(FLOAT_A));
FloatToUnsigned:
  RESULT(toUnsigned(FLOAT_A));
SignedToFloat:
  RESULT(double(A));
UnsignedToFloat:
  RESULT(double(uint64_t(A)));
SignedToFloat32:
  RESULT(double(float(A)));
UnsignedToFloat32:
  RESULT(double(float(uint64_t(A))));
RoundToFloat32:
  RESULT(toFloat32(FLOAT_A));
Float32ToBits:
  RESULT(uint64_t(std::bit_cast<uint32_t>(float(FLOAT_A))));
BitsToFloat32:
  RESULT(double(std::bit_cast<float>(uint32_t(A))));
Select : {
  int64_t chosen = A != 0 ? fieldB(word) : int64_t(*position);
  position++;
  RESULT(readSlot(frame, chosen));
}

Load8:
  LOAD(A, uint8_t, uint64_t);
Load16:
  LOAD(A, uint16_t, uint64_t);
Load32:
  LOAD(A, uint32_t, uint64_t);
Load64:
  LOAD(A, uint64_t, uint64_t);
LoadFloat32:
  LOAD(A, float, double);
Store8:
  STORE(A, uint8_t, D);
Store16:
  STORE(A, uint16_t, D);
Store32:
  STORE(A, uint32_t, D);
Store64:
  STORE(A, int64_t, D);
StoreFloat32:
  STORE(A, float, readFloat(frame, fieldD(word)));

CopyConstant : {
  auto length = int64_t(*position);
  if (length != 0) {
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(A), length)) goto badCopy;
    copyForward(uint64_t(D), uint64_t(A), uint64_t(length));
  }
  position++;
  NEXT;
}
FillConstant : {
  auto length = int64_t(*position);
  if (length != 0) {
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(D), length)) goto badFill;
    std::memset(guestPointer(uint64_t(D)), int(fieldA(word) & 0xff), size_t(length));
  }
  position++;
  NEXT;
}
ObjectAddress:
  RESULT(guestAddress(frame) + function->slotFrameBytes + uint64_t(wideField(word)));

Jump:
  position = std::bit_cast<const uint64_t*>(*position);
  NEXT;
JumpIfTrue:
  JUMP_IF(D != 0);
JumpIfFalse:
  JUMP_IF(D == 0);
JumpEqual:
  JUMP_IF(D == A);
JumpNotEqual:
  JUMP_IF(D != A);
JumpLess:
  JUMP_IF(D < A);
JumpLessEqual:
  JUMP_IF(D <= A);
JumpGreater:
  JUMP_IF(D > A);
JumpGreaterEqual:
  JUMP_IF(D >= A);
JumpLessUnsigned:
  JUMP_IF(uint64_t(D) < uint64_t(A));
JumpLessEqualUnsigned:
  JUMP_IF(uint64_t(D) <= uint64_t(A));
JumpGreaterUnsigned:
  JUMP_IF(uint64_t(D) > uint64_t(A));
JumpGreaterEqualUnsigned:
  JUMP_IF(uint64_t(D) >= uint64_t(A));
JumpEqualImmediate:
  JUMP_IF(D == immediateA(word));
JumpNotEqualImmediate:
  JUMP_IF(D != immediateA(word));
JumpLessImmediate:
  JUMP_IF(D < immediateA(word));
JumpLessEqualImmediate:
  JUMP_IF(D <= immediateA(word));
JumpGreaterImmediate:
  JUMP_IF(D > immediateA(word));
JumpGreaterEqualImmediate:
  JUMP_IF(D >= immediateA(word));
Switch : {
  uint64_t choice = uint64_t(D) - position[0];
  position =
      std::bit_cast<const uint64_t*>(position[choice < uint64_t(wideField(word)) ? choice + 2 : 1]);
  NEXT;
}

Call:
  callee = std::bit_cast<const FunctionEntry*>(*position++);
enterCallee:
  if (callee->code == nullptr) [[unlikely]]
    goto noCode;
  ENTER_CALLEE(position = passArguments(newFrame, frame, position, fieldA(word)));
CallWithTwo:
  callee = std::bit_cast<const FunctionEntry*>(*position++);
  ENTER_CALLEE(passTwo(newFrame, frame, *position++));
CallWithFour:
  callee = std::bit_cast<const FunctionEntry*>(*position++);
  ENTER_CALLEE(passFour(newFrame, frame, *position++));
CallValue:
  address = uint64_t(B);
  callee = findFunctionEntry(context, address);
  if (callee == nullptr) goto noFunction;
  goto enterCallee;
CallImport : {
  auto import = int64_t(*position++);
  const uint64_t* slots = position;
  position += (fieldA(word) + 3) / 4;
  int64_t arguments[4] = {};
  for (int64_t i = 0; i < std::min<int64_t>(fieldA(word), 4); i++) {
    arguments[i] = readSlot(frame, int64_t(*slots >> i * 16 & 0xffff));
  }
  if (context.imports[size_t(import)] == HostFunction::SwitchThread) {
    GuestThread& running = *context.currentThread;
    running.savedPosition = position;
    running.savedFrame = frame;
    running.savedFunction = function;
    running.callStackPointer = callStackPointer;
    if (!switchGuestThread(context, arguments[0], arguments[1])) goto noThread;
    const GuestThread& next = *context.currentThread;
    position = next.savedPosition;
    frame = next.savedFrame;
    function = next.savedFunction;
    callStackPointer = next.callStackPointer;
    NEXT;
  }
  int64_t result = dispatchImportCall(context, import, arguments);
  if (context.exitRequested) return context.exitCode;
  if (!context.error.empty()) return -1;
  size = context.memory.size;
  RESULT(result);
}
Return:
  address = uint64_t(D);
leaveFunction : {
  const CallRecord& record = *--callStackPointer;
  if (record.returnAddress == nullptr) [[unlikely]] {
    if (removeStackSegment(context)) goto leaveFunction;
    if (context.currentThread == context.threads[0].get()) return int64_t(address);
    return raiseVmTrap(context, "a thread returned from its first function", position);
  }
  position = record.returnAddress;
  frame = record.callerFrame;
  function = record.callerFunction;
  writeSlot(frame, record.destination, address);
  NEXT;
}
ReturnNothing:
  address = 0;
  goto leaveFunction;
Trap:
  return raiseVmTrap(context, "the program reached a place that it should never reach", position);

SquareRoot:
  RESULT(std::sqrt(FLOAT_A));
Floor:
  RESULT(std::floor(FLOAT_A));
Ceiling:
  RESULT(std::ceil(FLOAT_A));
Truncate:
  RESULT(std::trunc(FLOAT_A));

Copy:
  if (B != 0) {
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(A), B)) goto badCopy;
    copyForward(uint64_t(D), uint64_t(A), uint64_t(B));
  }
  NEXT;
MoveMemory:
  if (B != 0) {
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(A), B)) goto badCopy;
    std::memmove(guestPointer(uint64_t(D)), guestPointer(uint64_t(A)), size_t(B));
  }
  NEXT;
Fill:
  if (B != 0) {
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(D), B)) goto badFill;
    std::memset(guestPointer(uint64_t(D)), int(A & 0xff), size_t(B));
  }
  NEXT;
CallChain:
  RESULT(listReturnAddresses(context, callStackPointer));
FrameAddress:
  RESULT(guestAddress(frame));
Reserved124:
Reserved125:
  return raiseVmTrap(context, joinTexts("unknown instruction ", word & 0xffff), position);

// Two or three instructions at once.
AddLoad8:
  LINK(A + B);
  LOAD(link, uint8_t, uint64_t);
AddLoad64:
  LINK(A + B);
  LOAD(link, uint64_t, uint64_t);
AddStore8:
  LINK(A + B);
  STORE(link, uint8_t, D);
AddStore64:
  LINK(A + B);
  STORE(link, int64_t, D);
ShiftAdd:
  LINK(uint64_t(A) << (fieldB(word) & 63));
  RESULT(link + B);
ShiftAddLoad32:
  LINK(uint64_t(A) << (fieldB(word) & 63));
  LINK(link + B);
  LOAD(link, uint32_t, uint64_t);
ShiftAddLoad32Jump:
  LINK(uint64_t(A) << (fieldB(word) & 63));
  LINK(link + B);
  LINK_LOAD(link, uint32_t);
  JUMP_IF(link != immediateA(word));
AddMultiplyAdd:
  LINK(A + immediateB(word));
  LINK(uint64_t(link) * uint64_t(immediateB(word)));
  RESULT(link + B);
AndXorZeroExtend:
  LINK(A & B);
  LINK(link ^ B);
  RESULT(uint64_t(uint32_t(link)));
ShiftAddLoad64:
  LINK(uint64_t(A) << (fieldB(word) & 63));
  LINK(link + B);
  LOAD(link, uint64_t, uint64_t);
MultiplyAdd:
  LINK(uint64_t(A) * uint64_t(B));
  RESULT(link + B);
MultiplyImmediateAdd:
  LINK(uint64_t(A) * uint64_t(immediateB(word)));
  RESULT(link + B);
MultiplyAddImmediate:
  LINK(uint64_t(A) * uint64_t(B));
  RESULT(link + immediateB(word));
LoadAdd:
  LINK_LOAD(A, uint64_t);
  RESULT(link + B);
LoadAddImmediateStore:
  LINK_LOAD(A, uint64_t);
  LINK(link + immediateB(word));
  STORE(A, int64_t, link);
LoadLoad8:
  LINK_LOAD(A, uint64_t);
  LOAD(link, uint8_t, uint64_t);
LoadLoad64:
  LINK_LOAD(A, uint64_t);
  LOAD(A, uint64_t, uint64_t);
LoadJumpEqual:
  LINK_LOAD(A, uint64_t);
  JUMP_IF(link == A);
LoadJumpNotEqual:
  LINK_LOAD(A, uint64_t);
  JUMP_IF(link != A);
LoadJumpLessEqualUnsigned:
  LINK_LOAD(A, uint64_t);
  JUMP_IF(uint64_t(link) <= uint64_t(A));
LoadJumpEqualImmediate:
  LINK_LOAD(A, uint64_t);
  JUMP_IF(link == immediateA(word));
LoadJumpNotEqualImmediate:
  LINK_LOAD(A, uint64_t);
  JUMP_IF(link != immediateA(word));
AddImmediateStore:
  LINK(A + immediateB(word));
  STORE(A, int64_t, link);
AddImmediateJumpLess:
  LINK(A + immediateB(word));
  JUMP_IF(link < A);
AddImmediateJumpLessEqual:
  LINK(A + immediateB(word));
  JUMP_IF(link <= A);
AddImmediateJumpLessImmediate:
  LINK(A + immediateB(word));
  JUMP_IF(link < immediateA(word));
AddJumpLess:
  LINK(A + B);
  JUMP_IF(link < A);
AddJumpGreaterEqualUnsigned:
  LINK(A + B);
  JUMP_IF(uint64_t(link) >= uint64_t(A));
AddReturn:
  address = uint64_t(A + B);
  goto leaveFunction;
AddSelect:
  LINK(A + B);
  if (A == 0) link = readSlot(frame, int64_t(*position));
  position++;
  RESULT(link);
RemainderLess:
  if (B == 0) goto divisionByZero;
  LINK(remainderWrapping(A, B));
  RESULT(int64_t(link < immediateB(word)));
ShiftRightXor:
  LINK(uint64_t(A) >> (fieldB(word) & 63));
  RESULT(link ^ B);
ShiftRightAnd:
  LINK(A >> (B & 63));
  RESULT(link & immediateB(word));
XorJumpGreater:
  LINK(A ^ B);
  JUMP_IF(link > A);
MultiplyAddFloat:
  LINK(std::bit_cast<int64_t>(FLOAT_A * FLOAT_B));
  RESULT(FLOAT_A + std::bit_cast<double>(link));
LoadMultiplyAddFloat:
  LINK_LOAD(A, uint64_t);
  LINK(std::bit_cast<int64_t>(FLOAT_A * FLOAT_B));
  RESULT(FLOAT_A + std::bit_cast<double>(link));

badLoad:
  return trapAccess(context, "load from address ", address, position);
badStore:
  return trapAccess(context, "store to address ", address, position);
badCopy:
  return raiseVmTrap(context, "copy outside the memory", position);
badFill:
  return raiseVmTrap(context, "fill outside the memory", position);
divisionByZero:
  return raiseVmTrap(context, "division by zero", position);
noCode:
  return raiseVmTrap(context,
                     joinTexts("call of '", context.image.functions[size_t(callee->index)].name,
                               "', which has no code,"),
                     position);
noFunction:
  return raiseVmTrap(context, joinTexts("call of address ", address, ", which is no function,"),
                     position);
noThread:
  return raiseVmTrap(context, "switch to a thread that does not exist", position);
// More room for records, or a new piece of stack for the frame of the callee, which ends with it.
stackIsFull : {
  if (callStackPointer >= context.callStackLimit) {
    std::ptrdiff_t depth = callStackPointer - context.currentThread->callStack.data();
    if (!growCallStack(context)) return raiseStackOverflow(context, function, callStackPointer);
    callStackPointer = context.currentThread->callStack.data() + depth;
    goto enterCallee;
  }
  uint8_t* newFrame = addStackSegment(context, callee->totalFrameBytes);
  if (newFrame == nullptr) return raiseStackOverflow(context, function, callStackPointer);
  position = passArguments(newFrame, frame, position, fieldA(word));
  *callStackPointer++ = {position, frame, fieldD(word), function};
  *callStackPointer++ = {};
  function = callee;
  frame = newFrame;
  position = callee->code;
  size = context.memory.size;
  NEXT;
}
}

#undef NEXT
#undef RESULT
#undef A
#undef B
#undef D
#undef FLOAT_A
#undef FLOAT_B
#undef JUMP_IF
#undef LOAD
#undef STORE
#undef LINK_LOAD
#undef LINK
#undef CHECK_ACCESS
#undef ENTER_CALLEE

}  // namespace rung
