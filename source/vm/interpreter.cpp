/*
 * Runs bytecode by jumping from handler to handler inside interpretBytecode. `position` points
 * behind the word being executed, `frame` at the slots of the running function, and
 * `callStackPointer` behind the newest call record. A call copies its arguments into a frame right
 * behind the caller's, pushes a record and goes on in the callee; leaveFunction pops that record
 * and writes the result into the caller's slot. An empty record marks where a run or a new piece
 * of stack begins. When frames or records run out, stackIsFull finds more room or reports an
 * overflow.
 */
#include <algorithm>

#include "lir/symbol_names.h"
#include "support/text.h"
#include "vm/fused_sequences.h"
#include "vm/sequence_counts.h"
#include "vm/simple_instructions.h"

namespace rung {
namespace {

/// Copies the slots that the lower half of `slots` names to the first two of a callee.
void passTwo(uint8_t* arguments, const uint8_t* frame, uint64_t slots) {
  // A slot is named by its byte offset in the frame, in 16 bits. For the word
  // 0x0020'0018'0010'0008 this copies slot 8 to offset 0 and slot 16 to offset 8.
  writeSlot(arguments, 0, readSlot(frame, uint16_t(slots)));
  writeSlot(arguments, 8, readSlot(frame, uint16_t(slots >> 16)));
}

void passFour(uint8_t* arguments, const uint8_t* frame, uint64_t slots) {
  // With the same word, the shift by 32 leaves slots 24 and 32, which land at offsets 16 and 24.
  passTwo(arguments, frame, slots);
  passTwo(arguments + 16, frame, slots >> 32);
}

/// Passes `count` arguments, whose slots stand from `position` on. The position behind them.
const uint64_t* passArguments(uint8_t* newFrame, const uint8_t* frame, const uint64_t* position,
                              int64_t count) {
  // The last word of slots is filled up with zeros. What they copy, the callee overwrites.
  for (; count > 0; count -= 4) {
    // One word names four slots of 8 bytes, hence the step of 32. Five arguments take two words,
    // and no arguments take none.
    passFour(newFrame, frame, *position++);
    newFrame += 32;
  }
  return position;
}

/// From the first byte to the last, so that an overlap repeats what was copied before.
void copyForward(GuestAddress to, GuestAddress from, uint64_t length) {
  // memmove gives the same bytes as a forward copy unless the target begins inside the source.
  // From 100 to 101 with length 4, the loop spreads byte 100 over 101 to 104.
  if (to <= from || to - from >= length) {
    std::memmove(guestPointer(to), guestPointer(from), length);
    return;
  }
  for (uint64_t i = 0; i < length; i++) *guestPointer(to + i) = *guestPointer(from + i);
}

bool holdsRanges(const GuestMemory& memory, uint64_t to, uint64_t from, int64_t length) {
  // The length must be positive before the casts, since a negative one would become a huge
  // unsigned number. Zero is refused too, so callers deal with it first.
  return length > 0 && memory.holds(to, uint64_t(length)) && memory.holds(from, uint64_t(length));
}

/// An entry of the list that stands for the frames of the calls in progress.
struct ChainNode {
  // The link has to stay the first field: listReturnAddresses overwrites it alone, at the start of
  // a node. Zero ends the list.
  GuestAddress next = 0;
  GuestAddress returnAddress = 0;
};

// 255 nodes of 16 bytes take 4080 bytes of the scratch area. Calls further out are left off the
// list.
constexpr uint64_t maximumChain = 255;

/// Lists the return addresses, the nearest first, in the scratch area.
GuestAddress listReturnAddresses(VmContext& context, const CallRecord* callStackPointer) {
  const CallRecord* bottom = context.currentThread->callStack.data();
  GuestAddress at = context.scratchArea;
  GuestAddress end = at + maximumChain * sizeof(ChainNode);
  // Without any caller this node of zeros is the whole list, so the result can be read in every
  // case.
  writeGuest(at, ChainNode{});
  while (callStackPointer != bottom && at != end) {
    const CallRecord& record = *--callStackPointer;
    // Empty records mark the start of a run or of a piece of stack. They are no calls and would
    // show up as address 0.
    if (record.returnAddress == nullptr) continue;
    // The previous node was written with 0 as its link and gets the real one only now that it has
    // a successor, so the last node always ends the list.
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

int64_t trapCall(VmContext& context, GuestAddress address, const uint64_t* position) {
  return raiseVmTrap(context, joinTexts("call of address ", address, ", which is no function,"),
                     position);
}

/// Names the innermost function of the program: those of the library tell its author nothing.
int64_t raiseStackOverflow(VmContext& context, const FunctionEntry* function,
                           const CallRecord* callStackPointer) {
  // Holds `function` by reference, so each test sees the caller that the loop has moved on to.
  auto isGenerated = [&] {
    return context.image.functions[size_t(function->index)].name.starts_with(runtimePrefix);
  };
  const CallRecord* bottom = context.currentThread->callStack.data();
  const FunctionEntry* innermost = function;
  while (isGenerated() && callStackPointer != bottom) {
    --callStackPointer;
    // Empty records carry no caller, so the walk passes over them with the function it has.
    if (callStackPointer->callerFunction != nullptr) function = callStackPointer->callerFunction;
  }
  // If even the outermost function bears the prefix, the one that was running is named after all.
  if (isGenerated()) function = innermost;
  // One word past the first instruction, which is where `position` stands while an instruction
  // runs.
  return raiseVmTrap(context, "stack overflow", function->code + 1);
}

}  // namespace

// Every instruction ends in a jump of its own to the next one, which processors predict far better
// than one jump that all share. That needs the addresses of labels, and macros to write it down.
#ifdef COUNT_SEQUENCES
#define COUNT countInstruction(position);
#else
#define COUNT
#endif
// The low 16 bits of a word are its opcode. `position` moves on before the jump, so a handler
// finds it at the words that follow its own.
#define NEXT                     \
  {                              \
    COUNT word = *position++;    \
    goto* labels[word & 0xffff]; \
  }
// Runs simple instructions, one or a sequence of them.
#define RUN(sequence)                                    \
  {                                                      \
    int64_t results[maximumParts];                       \
    switch (runSequence<sequence>(registers, results)) { \
      case Outcome::BadLoad: goto badLoad;               \
      case Outcome::BadStore: goto badStore;             \
      case Outcome::DivisionByZero: goto divisionByZero; \
      case Outcome::Return: goto leaveFunction;          \
      case Outcome::GoOn: break;                         \
    }                                                    \
    NEXT                                                 \
  }
// A single instruction is a sequence of one part, so it shares runSequence with the fused ones.
#define SIMPLE(name) \
  name:              \
  RUN((Sequence{{{BytecodeOpcode::name}}}))
#define FUSED(number) Fused##number : RUN(fusedSequences[number])
// An empty argument gives Fused0 to Fused9, and 20 gives Fused200 to Fused209.
#define TEN_SEQUENCES(tens) \
  FUSED(tens##0);           \
  FUSED(tens##1);           \
  FUSED(tens##2);           \
  FUSED(tens##3);           \
  FUSED(tens##4);           \
  FUSED(tens##5);           \
  FUSED(tens##6);           \
  FUSED(tens##7);           \
  FUSED(tens##8);           \
  FUSED(tens##9)
#define TEN_LABELS(tens)                                                                    \
  &&Fused##tens##0, &&Fused##tens##1, &&Fused##tens##2, &&Fused##tens##3, &&Fused##tens##4, \
      &&Fused##tens##5, &&Fused##tens##6, &&Fused##tens##7, &&Fused##tens##8, &&Fused##tens##9
// The other instructions.
#define RESULT(value)                               \
  {                                                 \
    writeSlot(frame, fieldD(word), int64_t(value)); \
    NEXT                                            \
  }
// Each use reads the slot again through `word`. Field D names the destination in some instructions
// and an operand in others, such as Copy and Return.
#define A readSlot(frame, fieldA(word))
#define B readSlot(frame, fieldB(word))
#define D readSlot(frame, fieldD(word))
// The limits are tested before `pass` moves `position`, so stackIsFull can still read the words of
// slots. `pass` must come before the record is stored, so that the return address lies behind
// those words. The new frame is found from the size of the caller, so `function` may change only
// afterwards.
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

// Runs `entry` until it returns, the program exits or a trap is raised. The empty record pushed
// first has no return address, which tells leaveFunction that it has reached the bottom.
int64_t interpretBytecode(VmContext& context, const FunctionEntry* entry, uint8_t* entryFrame,
                          CallRecord* callStackPointer) {
  // Indexed by opcode: first the listed instructions, then the two short calls, then the fused
  // sequences. An entry out of place would run the handler of another instruction.
  static const void* const labels[] = {
// clang-format off
#define LABEL(name) &&name,  // NOLINT(bugprone-macro-parentheses)
      BYTECODE_OPCODES(LABEL)
#undef LABEL
      &&CallWithTwo,
      &&CallWithFour,
      TEN_LABELS(),
      TEN_LABELS(1),
      TEN_LABELS(2),
      TEN_LABELS(3),
      TEN_LABELS(4),
      TEN_LABELS(5),
      TEN_LABELS(6),
      TEN_LABELS(7),
      TEN_LABELS(8),
      TEN_LABELS(9),
      TEN_LABELS(10),
      TEN_LABELS(11),
      TEN_LABELS(12),
      TEN_LABELS(13),
      TEN_LABELS(14),
      TEN_LABELS(15),
      TEN_LABELS(16),
      TEN_LABELS(17),
      TEN_LABELS(18),
      TEN_LABELS(19),
      TEN_LABELS(20),
      // clang-format on
  };
  // Compares the counts alone, so a wrong order would pass.
  static_assert(std::size(labels) == firstSequenceOpcode + fusedSequenceCount);

  // Nobody may take their addresses, or they move from registers to memory.
  Registers registers{entry->code, entryFrame, entry, context.memory};
  // These names refer to the members of `registers`, so the handlers below and runSequence work on
  // the same state.
  auto& [position, frame, function, memory, word, address] = registers;
  const FunctionEntry* callee = nullptr;

  *callStackPointer++ = {};
  NEXT;

Nothing:
  NEXT;
  SIMPLE(Move);
  SIMPLE(Constant);
  SIMPLE(SmallConstant);
  SIMPLE(Add);
  SIMPLE(Subtract);
  SIMPLE(Multiply);
  SIMPLE(DivideSigned);
  SIMPLE(DivideUnsigned);
  SIMPLE(RemainderSigned);
  SIMPLE(RemainderUnsigned);
  SIMPLE(And);
  SIMPLE(Or);
  SIMPLE(Xor);
  SIMPLE(ShiftLeft);
  SIMPLE(ShiftRight);
  SIMPLE(ShiftRightSigned);
  SIMPLE(AddImmediate);
  SIMPLE(MultiplyImmediate);
  SIMPLE(AndImmediate);
  SIMPLE(OrImmediate);
  SIMPLE(XorImmediate);
  SIMPLE(ShiftLeftImmediate);
  SIMPLE(ShiftRightImmediate);
  SIMPLE(ShiftRightSignedImmediate);
  SIMPLE(DivideImmediate);
  SIMPLE(RemainderImmediate);
  SIMPLE(AddFloat);
  SIMPLE(SubtractFloat);
  SIMPLE(MultiplyFloat);
  SIMPLE(DivideFloat);
  SIMPLE(AddFloat32);
  SIMPLE(SubtractFloat32);
  SIMPLE(MultiplyFloat32);
  SIMPLE(DivideFloat32);
  SIMPLE(Negate);
  SIMPLE(Not);
  SIMPLE(NegateFloat);
  SIMPLE(Equal);
  SIMPLE(NotEqual);
  SIMPLE(Less);
  SIMPLE(LessEqual);
  SIMPLE(Greater);
  SIMPLE(GreaterEqual);
  SIMPLE(LessUnsigned);
  SIMPLE(LessEqualUnsigned);
  SIMPLE(GreaterUnsigned);
  SIMPLE(GreaterEqualUnsigned);
  SIMPLE(EqualFloat);
  SIMPLE(NotEqualFloat);
  SIMPLE(LessFloat);
  SIMPLE(LessEqualFloat);
  SIMPLE(GreaterFloat);
  SIMPLE(GreaterEqualFloat);
  SIMPLE(EqualImmediate);
  SIMPLE(NotEqualImmediate);
  SIMPLE(LessImmediate);
  SIMPLE(LessEqualImmediate);
  SIMPLE(GreaterImmediate);
  SIMPLE(GreaterEqualImmediate);
  SIMPLE(SignExtend8);
  SIMPLE(SignExtend16);
  SIMPLE(SignExtend32);
  SIMPLE(ZeroExtend8);
  SIMPLE(ZeroExtend16);
  SIMPLE(ZeroExtend32);
  SIMPLE(FloatToSigned);
  SIMPLE(FloatToUnsigned);
  SIMPLE(SignedToFloat);
  SIMPLE(UnsignedToFloat);
  SIMPLE(SignedToFloat32);
  SIMPLE(UnsignedToFloat32);
  SIMPLE(RoundToFloat32);
  SIMPLE(Float32ToBits);
  SIMPLE(BitsToFloat32);
  SIMPLE(Select);
  SIMPLE(Load8);
  SIMPLE(Load16);
  SIMPLE(Load32);
  SIMPLE(Load64);
  SIMPLE(LoadFloat32);
  SIMPLE(Store8);
  SIMPLE(Store16);
  SIMPLE(Store32);
  SIMPLE(Store64);
  SIMPLE(StoreFloat32);
CopyConstant : {
  auto length = int64_t(*position);
  // The length is the word behind the instruction. Zero has to skip the test, because holdsRanges
  // refuses it.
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
    // There is only one range here, so it is given twice.
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(D), length)) goto badFill;
    // The byte is field A itself, whereas Fill takes it from the slot that field A names.
    std::memset(guestPointer(uint64_t(D)), int(fieldA(word) & 0xff), size_t(length));
  }
  position++;
  NEXT;
}
  SIMPLE(ObjectAddress);
  SIMPLE(Jump);
  SIMPLE(JumpIfTrue);
  SIMPLE(JumpIfFalse);
  SIMPLE(JumpEqual);
  SIMPLE(JumpNotEqual);
  SIMPLE(JumpLess);
  SIMPLE(JumpLessEqual);
  SIMPLE(JumpGreater);
  SIMPLE(JumpGreaterEqual);
  SIMPLE(JumpLessUnsigned);
  SIMPLE(JumpLessEqualUnsigned);
  SIMPLE(JumpGreaterUnsigned);
  SIMPLE(JumpGreaterEqualUnsigned);
  SIMPLE(JumpEqualImmediate);
  SIMPLE(JumpNotEqualImmediate);
  SIMPLE(JumpLessImmediate);
  SIMPLE(JumpLessEqualImmediate);
  SIMPLE(JumpGreaterImmediate);
  SIMPLE(JumpGreaterEqualImmediate);
Switch : {
  // The words here are the lowest case, the default target and then one target for each case. With
  // lowest case 5 and three cases, the value 6 gives choice 1 and takes position[3]. The value 4
  // wraps around to a huge choice and takes the default in position[1].
  uint64_t choice = uint64_t(D) - position[0];
  position =
      std::bit_cast<const uint64_t*>(position[choice < uint64_t(wideField(word)) ? choice + 2 : 1]);
  NEXT;
}

Call:
  callee = std::bit_cast<const FunctionEntry*>(*position++);
// Call, CallValue and stackIsFull meet here. They must have set `callee` and left `position` at
// the first word of slots.
enterCallee:
  if (callee->code == nullptr) [[unlikely]]
    goto noCode;
  ENTER_CALLEE(position = passArguments(newFrame, frame, position, fieldA(word)));
CallWithTwo:
  callee = std::bit_cast<const FunctionEntry*>(*position++);
  // One word of slots is read, without a loop. Field A must still hold the count, since
  // stackIsFull passes the arguments by it.
  ENTER_CALLEE(passTwo(newFrame, frame, *position++));
CallWithFour:
  callee = std::bit_cast<const FunctionEntry*>(*position++);
  ENTER_CALLEE(passFour(newFrame, frame, *position++));
CallValue:
  // Kept in `address` so that noFunction can name it.
  address = uint64_t(B);
  callee = findFunctionEntry(context, address);
  if (callee == nullptr) goto noFunction;
  goto enterCallee;
CallImport : {
  auto import = int64_t(*position++);
  const uint64_t* slots = position;
  // Rounds up to whole words, so five arguments take two. The host function gets at most the first
  // four, and those not given stay zero.
  position += (fieldA(word) + 3) / 4;
  int64_t arguments[4] = {};
  for (int64_t i = 0; i < std::min<int64_t>(fieldA(word), 4); i++) {
    arguments[i] = readSlot(frame, int64_t(*slots >> i * 16 & 0xffff));
  }
  // Switching threads is done here because it replaces the local state. The position saved is
  // already behind the slots, so the old thread later resumes after its call.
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
  // -1 could also be a proper result; what marks the failure is the text in context.error.
  if (!context.error.empty()) return -1;
  // `memory` is a copy and would go stale if the host function changed the original.
  memory = context.memory;
  RESULT(result);
}
Return:
  address = uint64_t(D);
leaveFunction : {
  const CallRecord& record = *--callStackPointer;
  // An empty record has two meanings. At the start of an added piece of stack, that piece is
  // removed and the real record below it is popped next. At the bottom of a thread, the first
  // thread ends the run with its value, while any other traps.
  if (record.returnAddress == nullptr) [[unlikely]] {
    if (removeStackSegment(context)) goto leaveFunction;
    if (context.currentThread == context.threads[0].get()) return int64_t(address);
    return raiseVmTrap(context, "a thread returned from its first function", position);
  }
  position = record.returnAddress;
  frame = record.callerFrame;
  function = record.callerFunction;
  writeSlot(frame, record.destination, int64_t(address));
  NEXT;
}
ReturnNothing:
  // Every return writes the caller's destination slot, so a function without a result leaves 0
  // there.
  address = 0;
  goto leaveFunction;
Trap:
  return raiseVmTrap(context, "the program reached a place that it should never reach", position);

  SIMPLE(SquareRoot);
  SIMPLE(Floor);
  SIMPLE(Ceiling);
  SIMPLE(Truncate);
Copy:
  // A negative length gets past this test and is then refused by holdsRanges.
  if (B != 0) {
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(A), B)) goto badCopy;
    copyForward(uint64_t(D), uint64_t(A), uint64_t(B));
  }
  NEXT;
MoveMemory:
  if (B != 0) {
    if (!holdsRanges(context.memory, uint64_t(D), uint64_t(A), B)) goto badCopy;
    // Unlike Copy, this keeps the source intact where the ranges overlap. Moving three bytes of
    // "abcd" up by one gives "aabc", while Copy gives "aaaa".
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
  // The two reserved opcodes keep their places in `labels`, so that the numbers behind them do not
  // shift.
  return raiseVmTrap(context, joinTexts("unknown instruction ", word & 0xffff), position);

  TEN_SEQUENCES();
  TEN_SEQUENCES(1);
  TEN_SEQUENCES(2);
  TEN_SEQUENCES(3);
  TEN_SEQUENCES(4);
  TEN_SEQUENCES(5);
  TEN_SEQUENCES(6);
  TEN_SEQUENCES(7);
  TEN_SEQUENCES(8);
  TEN_SEQUENCES(9);
  TEN_SEQUENCES(10);
  TEN_SEQUENCES(11);
  TEN_SEQUENCES(12);
  TEN_SEQUENCES(13);
  TEN_SEQUENCES(14);
  TEN_SEQUENCES(15);
  TEN_SEQUENCES(16);
  TEN_SEQUENCES(17);
  TEN_SEQUENCES(18);
  TEN_SEQUENCES(19);
  TEN_SEQUENCES(20);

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
  return trapCall(context, address, position);
noThread:
  return raiseVmTrap(context, "switch to a thread that does not exist", position);
// More room for records, or a new piece of stack for the frame of the callee, which ends with it.
stackIsFull : {
  // Records are dealt with first. After they have grown, enterCallee tests both limits again, and
  // a lack of stack leads back here.
  if (callStackPointer >= context.callStackLimit) {
    std::ptrdiff_t depth = callStackPointer - context.currentThread->callStack.data();
    if (!growCallStack(context)) return raiseStackOverflow(context, function, callStackPointer);
    // Growing may move the records, so the pointer is rebuilt from its depth.
    callStackPointer = context.currentThread->callStack.data() + depth;
    goto enterCallee;
  }
  uint8_t* newFrame = addStackSegment(context, callee->totalFrameBytes);
  if (newFrame == nullptr) return raiseStackOverflow(context, function, callStackPointer);
  // The arguments still come from the old frame. Two records follow, the caller's and an empty one
  // on top that makes leaveFunction remove this piece of stack. Storage must therefore reach at
  // least one record beyond callStackLimit.
  position = passArguments(newFrame, frame, position, fieldA(word));
  *callStackPointer++ = {position, frame, fieldD(word), function};
  *callStackPointer++ = {};
  function = callee;
  frame = newFrame;
  position = callee->code;
  memory = context.memory;
  NEXT;
}
}

#undef NEXT
#undef RUN
#undef SIMPLE
#undef FUSED
#undef TEN_SEQUENCES
#undef TEN_LABELS
#undef RESULT
#undef A
#undef B
#undef D
#undef ENTER_CALLEE

}  // namespace rung
