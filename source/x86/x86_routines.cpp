#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "support/kind_table.h"
#include "x86/common_routine.h"
#include "x86/x86_generator.h"

namespace rung {
namespace {

constexpr KindTable<X86Routine, std::string_view> routineNames({
    {X86Routine::CopyForward, copyForwardName},
    {X86Routine::CopyOverlap, copyOverlapName},
    {X86Routine::Fill, copyFillName},
    {X86Routine::DivideUnsigned, divideUnsignedName},
    {X86Routine::DivideSigned, divideSignedName},
});

struct Routine : CommonRoutine<X86Generator> {
  using CommonRoutine::alu;

  /// A word of the `ThreadBlock`; only its lower half counts.
  X86Memory word(int64_t offset) {
    return {.displacement = int32_t(offset), .symbol = generator.module.threadBlock};
  }
  void copyWord(const X86Memory& to, const X86Memory& from) {
    emitPushMem(emitter, from);
    emitPopMem(emitter, to);
  }
  void alu(X86Alu operation, int to, const X86Memory& from) {
    emitAluRegMem(emitter, operation, to, from, false);
  }
  void test(int reg) { emitTestRegReg(emitter, reg, reg, false); }
  void alignStack() { emitAluImm(emitter, X86Alu::And, esp, -16, false); }
};

// --- Fibers ---

/// On the stack: the record of the fiber that stops, and of the one that goes on.
void emitFiberSwitch(Routine r) {
  for (int reg : {ebp, ebx, esi, edi}) r.push(reg);
  r.load(ecx, at(esp, 20));
  r.load(edx, at(esp, 28));
  r.store(at(ecx), esp);
  constexpr int64_t words[][2] = {{ThreadBlock::stackLimit, Fiber::savedLimit},
                                  {ThreadBlock::segment, Fiber::savedSegment},
                                  {ThreadBlock::segmentEnd, Fiber::savedSegmentEnd}};
  for (auto [blockWord, fiberWord] : words) {
    r.copyWord(at(ecx, fiberWord), r.word(blockWord));
    r.copyWord(r.word(blockWord), at(edx, fiberWord));
  }
  r.load(esp, at(edx));
  for (int reg : {edi, esi, ebx, ebp}) r.pop(reg);
  r.ret(16);
}

void emitFiberEntry(Routine r) {
  emitMovImm(r.emitter, ebp, 0);
  r.alignStack();
  r.call(r.generator.module.fiberMainFunction);
  emitTrap(r.emitter);
}

// --- Growing stacks ---

/// eax: bytes that the function needs, ecx: bytes of its arguments. Called from the stub behind a
/// function that has not begun its frame.
void emitStackGrowth(Routine r) {
  const LowIrModule& module = r.generator.module;
  X86Emitter& emitter = r.emitter;
  r.push(ebp);
  r.move(ebp, esp);  // above: the place in the stub, the caller of the function, its arguments
  r.alu(X86Alu::Compare, esp, r.word(ThreadBlock::segment));
  int64_t below = r.jumpIf(X86Condition::Below);
  r.alu(X86Alu::Compare, esp, r.word(ThreadBlock::segmentEnd));
  int64_t above = r.jumpIf(X86Condition::AboveOrEqual);
  r.push(ecx);
  emitLea(emitter, edx,
          {.base = eax, .displacement = int32_t(StackSegment::growthReserve), .index = ecx});

  // The segment that served the last growth from here is used again when it is large enough.
  r.load(ecx, r.word(ThreadBlock::segment));
  r.load(ecx, at(ecx, StackSegment::next));
  r.test(ecx);
  int64_t noSegment = r.jumpIf(X86Condition::Equal);
  r.alu(X86Alu::Compare, edx, at(ecx, StackSegment::size));
  int64_t tooSmall = r.jumpIf(X86Condition::Above);
  r.copyWord(at(ecx, StackSegment::savedLimit), r.word(ThreadBlock::stackLimit));
  r.copyWord(at(ecx, StackSegment::savedEnd), r.word(ThreadBlock::segmentEnd));
  r.store(r.word(ThreadBlock::segment), ecx);
  r.store(at(ecx, StackSegment::savedFrame), ebp);
  r.copyWord(at(ecx, StackSegment::caller), at(ebp, 8));
  r.load(eax, at(ecx, StackSegment::size));
  r.alu(X86Alu::Add, eax, ecx);
  r.store(r.word(ThreadBlock::segmentEnd), eax);
  r.add(ecx, StackSegment::reserveX86);
  r.store(r.word(ThreadBlock::stackLimit), ecx);
  int64_t enter = r.jump();

  r.land(noSegment);
  r.land(tooSmall);
  r.subtract(edx, StackSegment::growthReserve);
  r.load(ecx, r.word(ThreadBlock::segment));
  r.load(esp, r.word(ThreadBlock::systemStackTop));
  // Leave out the stub here, too: a failure stands where the function was called.
  r.push(ebp);
  r.push(ebp);
  emitPushMem(emitter, at(ebp, 8));
  emitPushMem(emitter, at(ebp));
  r.move(ebp, esp);
  auto pushArgument = [&](auto push) {
    emitPushImm(emitter, 0);
    push();
  };
  pushArgument([&] { emitPushMem(emitter, r.word(ThreadBlock::segmentEnd)); });
  pushArgument([&] { r.push(ecx); });
  pushArgument([&] { emitPushMem(emitter, r.word(ThreadBlock::stackLimit)); });
  pushArgument([&] { r.push(edx); });
  r.copyWord(r.word(ThreadBlock::stackLimit), r.word(ThreadBlock::systemStackLimit));
  r.clear(r.word(ThreadBlock::segment));
  r.clear(r.word(ThreadBlock::segmentEnd));
  r.call(module.segmentAllocFunction);
  r.load(ebp, at(ebp, 8));
  emitLea(emitter, esp, at(ebp, -4));
  r.load(ecx, r.word(ThreadBlock::segment));
  r.store(at(ecx, StackSegment::savedFrame), ebp);
  r.copyWord(at(ecx, StackSegment::caller), at(ebp, 8));

  // eax: the end of the segment. The arguments follow the function there.
  r.land(enter);
  r.pop(ecx);
  emitAluImm(emitter, X86Alu::And, eax, -16, false);
  r.alu(X86Alu::Subtract, eax, ecx);
  r.test(ecx);
  int64_t noArguments = r.jumpIf(X86Condition::Equal);
  int64_t copy = emitter.position();
  r.load(edx, {.base = ebp, .displacement = 8, .index = ecx});
  r.store({.base = eax, .displacement = -4, .index = ecx}, edx);
  r.subtract(ecx, 4);
  r.jumpBack(r.jumpIf(X86Condition::NotEqual), copy);
  r.land(noArguments);
  r.load(edx, at(ebp, 4));
  r.add(edx, 3);  // behind the return of the stub stands its jump to the function
  r.move(esp, eax);
  r.load(ebp, at(ebp));
  emitCallReg(emitter, edx);

  // The function has returned.
  defineHere(r.generator, module.growthReturnRoutine);
  r.load(ecx, r.word(ThreadBlock::segment));
  r.copyWord(r.word(ThreadBlock::stackLimit), at(ecx, StackSegment::savedLimit));
  r.copyWord(r.word(ThreadBlock::segmentEnd), at(ecx, StackSegment::savedEnd));
  r.copyWord(r.word(ThreadBlock::segment), at(ecx, StackSegment::previous));
  r.load(esp, at(ecx, StackSegment::savedFrame));
  r.pop(ebp);
  r.ret();

  // On the main stack there is no more room; on a foreign one the function just runs.
  r.land(below);
  r.land(above);
  r.alu(X86Alu::Compare, esp, r.word(ThreadBlock::mainStackLow));
  int64_t foreignBelow = r.jumpIf(X86Condition::Below);
  r.alu(X86Alu::Compare, esp, r.word(ThreadBlock::mainStackHigh));
  int64_t foreignAbove = r.jumpIf(X86Condition::AboveOrEqual);
  r.copyWord(r.word(ThreadBlock::stackLimit), r.word(ThreadBlock::mainStackLow));
  r.pop(ebp);  // leave out the stub, so that the call of the function is the innermost
  r.store(at(esp), ebp);
  r.move(ebp, esp);
  r.alignStack();
  r.call(module.stackOverflowFunction);
  emitTrap(emitter);
  r.land(foreignBelow);
  r.land(foreignAbove);
  r.pop(ebp);
  r.pop(ecx);
  r.add(ecx, 3);
  emitJmpReg(emitter, ecx);
}

constexpr int64_t savedWords[][2] = {
    {ThreadBlock::stackLimit, -8}, {ThreadBlock::segment, -12}, {ThreadBlock::segmentEnd, -16}};

/// Leaves in ecx what `emitFromSystemStack` needs; 0 when the system stack was in use already.
void emitToSystemStack(Routine r) {
  emitMovImm(r.emitter, ecx, 0);
  emitAluMemImm(r.emitter, X86Alu::Compare, r.word(ThreadBlock::segment), 0, 4);
  int64_t done = r.jumpIf(X86Condition::Equal);
  r.pop(edx);
  r.load(ecx, r.word(ThreadBlock::systemStackTop));
  r.store(at(ecx, -4), esp);
  for (auto [blockWord, place] : savedWords) r.copyWord(at(ecx, place), r.word(blockWord));
  r.copyWord(r.word(ThreadBlock::stackLimit), r.word(ThreadBlock::systemStackLimit));
  r.clear(r.word(ThreadBlock::segment));
  r.clear(r.word(ThreadBlock::segmentEnd));
  emitLea(r.emitter, esp, at(ecx, -StackSegment::reserve));
  emitJmpReg(r.emitter, edx);
  r.land(done);
  r.ret();
}

/// Keeps the results of the foreign function: eax, edx and the old float stack.
void emitFromSystemStack(Routine r) {
  r.test(ecx);
  int64_t done = r.jumpIf(X86Condition::Equal);
  emitPopMem(r.emitter, at(ecx, -20));
  r.load(esp, at(ecx, -4));
  for (auto [blockWord, place] : savedWords) r.copyWord(r.word(blockWord), at(ecx, place));
  emitJmpMem(r.emitter, at(ecx, -20));
  r.land(done);
  r.ret();
}

// --- Blocks of memory: eax to, edx from or byte, ecx count ---

constexpr int32_t largeBlock = 256;  // from here on the processor's own loop is faster

/// rep movsb or rep stosb.
void emitProcessorLoop(Routine r, bool copies) {
  r.push(edi);
  r.move(edi, eax);
  if (copies) {
    r.push(esi);
    r.move(esi, edx);
    emitRepMovsb(r.emitter);
    r.pop(esi);
  } else {
    r.move(eax, edx);
    emitRepStosb(r.emitter);
  }
  r.pop(edi);
  r.ret();
}

/// Runs `step` for pieces of `size` bytes while the count holds one.
template <typename Step>
void emitPieces(Routine r, int32_t size, Step step) {
  int64_t first = r.jump();
  int64_t loop = r.emitter.position();
  step(size);
  r.subtract(ecx, size);
  r.land(first);
  emitAluImm(r.emitter, X86Alu::Compare, ecx, size, false);
  r.jumpBack(r.jumpIf(X86Condition::AboveOrEqual), loop);
}

void emitForwardCopy(Routine r) {
  emitAluImm(r.emitter, X86Alu::Compare, ecx, largeBlock, false);
  int64_t small = r.jumpIf(X86Condition::Below);
  emitProcessorLoop(r, true);
  r.land(small);
  r.push(ebx);
  for (int32_t size : {4, 1}) {
    emitPieces(r, size, [&r](int32_t bytes) {
      emitLoad(r.emitter, ebx, at(edx), bytes);
      emitStore(r.emitter, ebx, at(eax), bytes);
      r.add(edx, bytes);
      r.add(eax, bytes);
    });
  }
  r.pop(ebx);
  r.ret();
}

void emitBackwardCopy(Routine r) {
  r.push(ebx);
  for (int32_t size : {4, 1}) {
    emitPieces(r, size, [&r](int32_t bytes) {
      emitLoad(r.emitter, ebx, {.base = edx, .displacement = -bytes, .index = ecx}, bytes);
      emitStore(r.emitter, ebx, {.base = eax, .displacement = -bytes, .index = ecx}, bytes);
    });
  }
  r.pop(ebx);
  r.ret();
}

void emitOverlappingCopy(Routine r) {
  r.alu(X86Alu::Compare, eax, edx);
  int64_t backward = r.jumpIf(X86Condition::Above);
  emitForwardCopy(r);
  r.land(backward);
  emitBackwardCopy(r);
}

void emitFill(Routine r) {
  emitExtendReg(r.emitter, edx, edx, 1, false);
  emitImulImm(r.emitter, edx, edx, 0x01010101);
  emitAluImm(r.emitter, X86Alu::Compare, ecx, largeBlock, false);
  int64_t small = r.jumpIf(X86Condition::Below);
  emitProcessorLoop(r, false);
  r.land(small);
  for (int32_t size : {4, 1}) {
    emitPieces(r, size, [&r](int32_t bytes) {
      emitStore(r.emitter, edx, at(eax), bytes);
      r.add(eax, bytes);
    });
  }
  r.ret();
}

// --- Division of 64 bits ---

/// Both numbers, from the lowest address on.
constexpr int64_t dividendLow = 4;
constexpr int64_t dividendHigh = 8;
constexpr int64_t divisorLow = 12;
constexpr int64_t divisorHigh = 16;

void emitUnsignedDivision(Routine r) {
  X86Emitter& emitter = r.emitter;
  constexpr int64_t pushed = 12;
  auto argument = [](int64_t place) { return at(esp, pushed + place); };
  for (int reg : {ebx, esi, edi}) r.push(reg);
  auto finish = [&r] {
    for (int reg : {edi, esi, ebx}) r.pop(reg);
    r.ret();
  };
  r.load(eax, argument(dividendLow));
  r.load(edx, argument(dividendHigh));
  r.load(ebx, argument(divisorLow));
  r.load(ecx, argument(divisorHigh));
  r.test(ecx);
  int64_t large = r.jumpIf(X86Condition::NotEqual);

  // Divides digit by digit.
  r.move(esi, eax);
  r.move(eax, edx);
  emitMovImm(emitter, edx, 0);
  emitGroup3(emitter, X86Group3::Divide, ebx, false);
  r.move(edi, eax);
  r.move(eax, esi);
  emitGroup3(emitter, X86Group3::Divide, ebx, false);
  r.store(argument(dividendLow), edx);
  r.clear(argument(dividendHigh));
  r.move(edx, edi);
  finish();

  // The quotient has one digit. Both numbers lose as many bits as the divisor has above the lower
  // digit; the quotient of what is left is right or 1 too much.
  r.land(large);
  r.move(edi, ecx);
  emitBsr(emitter, ecx, edi);
  emitShiftPairCl(emitter, false, ebx, edi);
  emitShiftCl(emitter, X86Shift::LogicalRight, edi, false);
  emitShiftPairImm(emitter, false, ebx, edi, 1);
  emitShiftPairCl(emitter, false, eax, edx);
  emitShiftCl(emitter, X86Shift::LogicalRight, edx, false);
  emitShiftPairImm(emitter, false, eax, edx, 1);
  emitShiftImm(emitter, X86Shift::LogicalRight, edx, 1, false);
  emitGroup3(emitter, X86Group3::Divide, ebx, false);
  r.move(esi, eax);
  // edx:eax = divisor * quotient, and ecx what does not fit there.
  emitGroup3Mem(emitter, X86Group3::Multiply, argument(divisorHigh));
  r.move(ecx, eax);
  r.move(edi, edx);
  r.move(eax, esi);
  emitGroup3Mem(emitter, X86Group3::Multiply, argument(divisorLow));
  r.alu(X86Alu::Add, edx, ecx);
  emitAluImm(emitter, X86Alu::AddWithCarry, edi, 0, false);
  // The remainder: negative when the quotient is too large.
  r.load(ebx, argument(dividendLow));
  r.load(ecx, argument(dividendHigh));
  r.alu(X86Alu::Subtract, ebx, eax);
  r.alu(X86Alu::SubtractWithBorrow, ecx, edx);
  emitMovImm32(emitter, eax, 0);
  r.alu(X86Alu::SubtractWithBorrow, eax, edi);
  int64_t isRight = r.jumpIf(X86Condition::Equal);
  r.subtract(esi, 1);
  r.alu(X86Alu::Add, ebx, argument(divisorLow));
  r.alu(X86Alu::AddWithCarry, ecx, argument(divisorHigh));
  r.land(isRight);
  r.store(argument(dividendLow), ebx);
  r.store(argument(dividendHigh), ecx);
  r.move(eax, esi);
  emitMovImm(emitter, edx, 0);
  finish();
}

/// Changes the sign of a number in memory.
void emitNegate(Routine r, int64_t low) {
  emitGroup3Mem(r.emitter, X86Group3::Negate, at(esp, low));
  emitAluMemImm(r.emitter, X86Alu::AddWithCarry, at(esp, low + 4), 0, 4);
  emitGroup3Mem(r.emitter, X86Group3::Negate, at(esp, low + 4));
}

/// Divides the numbers without their signs.
void emitSignedDivision(Routine r) {
  X86Emitter& emitter = r.emitter;
  constexpr int quotientSign = 1;
  constexpr int remainderSign = 2;
  constexpr int64_t pushed = 4;
  r.push(ebx);
  emitMovImm(emitter, ebx, 0);
  auto removeSign = [&](int64_t low, int signs) {
    emitAluMemImm(emitter, X86Alu::Compare, at(esp, pushed + low + 4), 0, 4);
    int64_t isPositive = r.jumpIf(X86Condition::GreaterOrEqual);
    emitNegate(r, pushed + low);
    emitAluImm(emitter, X86Alu::Xor, ebx, signs, false);
    r.land(isPositive);
  };
  removeSign(dividendLow, quotientSign | remainderSign);
  removeSign(divisorLow, quotientSign);
  // Each push takes the next lower half.
  for (int i = 0; i < 4; i++) emitPushMem(emitter, at(esp, pushed + divisorHigh));
  emitRoutineCall(r.generator, X86Routine::DivideUnsigned);
  emitPopMem(emitter, at(esp, 12 + pushed + dividendLow));
  emitPopMem(emitter, at(esp, 8 + pushed + dividendHigh));
  r.add(esp, 8);
  emitTestImm(emitter, ebx, remainderSign, false);
  int64_t keepsRemainder = r.jumpIf(X86Condition::Equal);
  emitNegate(r, pushed + dividendLow);
  r.land(keepsRemainder);
  emitTestImm(emitter, ebx, quotientSign, false);
  int64_t keepsQuotient = r.jumpIf(X86Condition::Equal);
  emitGroup3(emitter, X86Group3::Negate, eax, false);
  emitAluImm(emitter, X86Alu::AddWithCarry, edx, 0, false);
  emitGroup3(emitter, X86Group3::Negate, edx, false);
  r.land(keepsQuotient);
  r.pop(ebx);
  r.ret();
}

}  // namespace

std::optional<X86Routine> routineOfName(std::string_view name) {
  for (int i = 0; i <= int(X86Routine::Last); i++) {
    if (routineNames[X86Routine(i)] == name) return X86Routine(i);
  }
  return {};
}

Id<LirFunction> routineFunction(X86Generator& generator, X86Routine routine) {
  Id<LirFunction>& function = generator.routines[size_t(routine)];
  if (!function) {
    function =
        lirNewFunction(generator.module, Text(routineNames[routine]), {}, LirValueType::None);
  }
  return function;
}

void emitRoutineCall(X86Generator& generator, X86Routine routine) {
  for (int reg : {eax, ecx, edx}) noteChange(generator.emitter, reg);
  Id<LirFunction> function = routineFunction(generator, routine);
  emitCallRel32(generator.emitter, generator.module.functions[function].symbol);
}

void emitRuntimeRoutines(X86Generator& generator) {
  const LowIrModule& module = generator.module;
  generator.emitter.jumpFixups.clear();
  emitRoutine(generator, module.fiberSwitchRoutine, emitFiberSwitch);
  emitRoutine(generator, module.fiberEntryRoutine, emitFiberEntry);
  emitRoutine(generator, module.growthRoutine, emitStackGrowth);
  emitRoutine(generator, module.toSystemStackRoutine, emitToSystemStack);
  emitRoutine(generator, module.fromSystemStackRoutine, emitFromSystemStack);
  auto emitKnown = [&generator](X86Routine routine, void (*emit)(Routine)) {
    emitRoutine(generator, generator.routines[size_t(routine)], emit);
  };
  emitKnown(X86Routine::CopyForward, emitForwardCopy);
  emitKnown(X86Routine::CopyOverlap, emitOverlappingCopy);
  emitKnown(X86Routine::Fill, emitFill);
  emitKnown(X86Routine::DivideSigned, emitSignedDivision);  // calls the next one
  emitKnown(X86Routine::DivideUnsigned, emitUnsignedDivision);
}

}  // namespace rung
