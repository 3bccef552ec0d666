#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "support/kind_table.h"
#include "x86/common_routine.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr int cloneCall = 56;
constexpr int cloneFlags = 0xd0f00;

struct Routine : CommonRoutine<X64Generator> {
  void copyWord(const X86Memory& to, const X86Memory& from, int scratch) {
    load(scratch, from);
    store(to, scratch);
  }
  void loadBlock(int reg) { loadThreadBlockAddress(generator, reg); }
  void alignStack() {
    emitAluImm(emitter, X86Alu::And, rsp, -16, true);
    subtract(rsp, 32);
  }
};

// --- Fibers and threads ---

constexpr int keptRegisters[] = {rbp, rbx, rsi, rdi, r12, r13, r14, r15};

/// rcx: the record of the fiber that stops, rdx: of the one that goes on.
void emitFiberSwitch(Routine r) {
  for (int reg : keptRegisters) emitPush(r.emitter, reg);
  r.subtract(rsp, 168);
  for (int i = 0; i < 10; i++) emitMovupsStore(r.emitter, 6 + i, at(rsp, 16 * i));
  r.store(at(rcx), rsp);
  r.loadBlock(r11);
  constexpr int64_t words[][2] = {{ThreadBlock::stackLimit, Fiber::savedLimit},
                                  {ThreadBlock::segment, Fiber::savedSegment},
                                  {ThreadBlock::segmentEnd, Fiber::savedSegmentEnd}};
  for (auto [blockWord, fiberWord] : words) {
    r.copyWord(at(rcx, fiberWord), at(r11, blockWord), rax);
    r.copyWord(at(r11, blockWord), at(rdx, fiberWord), rax);
  }
  r.load(rsp, at(rdx));
  for (int i = 0; i < 10; i++) emitMovupsLoad(r.emitter, 6 + i, at(rsp, 16 * i));
  r.add(rsp, 168);
  if (r.generator.keepsBlockInRegister()) {
    r.add(rsp, 8);
  } else {
    emitPop(r.emitter, r15);
  }
  for (int reg : {r14, r13, r12, rdi, rsi, rbx, rbp}) emitPop(r.emitter, reg);
  r.ret();
}

/// Calls a function that never returns, on a fresh stack.
void emitFirstCall(Routine r, Id<LirFunction> function) {
  emitMovImm(r.emitter, rbp, 0);
  r.alignStack();
  r.call(function);
  emitTrap(r.emitter);
}

/// rcx: top of the new stack, rdx: the `ThreadBlock` of the thread.
void emitCloneStart(Routine r) {
  emitPush(r.emitter, rdi);
  emitPush(r.emitter, rsi);
  r.move(rsi, rcx);
  r.move(r9, rdx);
  emitLea(r.emitter, r8, at(rdx, ThreadBlock::threadPlace));
  emitMovImm(r.emitter, rdi, cloneFlags);
  emitMovImm(r.emitter, rdx, 0);
  emitMovImm(r.emitter, r10, 0);
  emitMovImm(r.emitter, rax, cloneCall);
  emitSyscall(r.emitter);
  emitTestRegReg(r.emitter, rax, rax, true);
  int64_t child = r.jumpIf(X86Condition::Equal);
  emitPop(r.emitter, rsi);
  emitPop(r.emitter, rdi);
  r.ret();
  r.land(child);
  r.move(rcx, r9);
  emitFirstCall(r, r.generator.module.threadEntryFunction);
}

/// Where a thread of the C library or of Windows begins, with its `ThreadBlock` as argument.
void emitThreadStart(Routine r) {
  r.move(r10, r.generator.isWindows() ? rcx : rdi);
  emitSetThreadBlock(r.generator);
  r.move(rcx, r10);
  emitFirstCall(r, r.generator.module.threadEntryFunction);
}

// --- Growing stacks ---

constexpr int argumentRegisters[] = {rcx, rdx, r8, r9};
constexpr int32_t argumentSaveArea = 96;

/// r10: bytes of the frame, r11: bytes of its arguments on the stack. Entered from the stub before
/// a function, which has returned neither to its caller nor begun its frame.
void emitStackGrowth(Routine r) {
  const LowIrModule& module = r.generator.module;
  X86Emitter& emitter = r.emitter;
  emitPush(emitter, rbp);
  r.loadBlock(rax);
  emitAluRegMem(emitter, X86Alu::Compare, rsp, at(rax, ThreadBlock::segment), true);
  int64_t below = r.jumpIf(X86Condition::Below);
  emitAluRegMem(emitter, X86Alu::Compare, rsp, at(rax, ThreadBlock::segmentEnd), true);
  int64_t above = r.jumpIf(X86Condition::AboveOrEqual);
  r.move(rbp, rsp);
  emitLea(emitter, r10, {.base = r10, .displacement = StackSegment::growthReserve, .index = r11});
  emitPush(emitter, r11);

  // The segment that served the last growth from here is used again when it is large enough.
  r.load(r11, at(rax, ThreadBlock::segment));
  r.load(r11, at(r11, StackSegment::next));
  emitTestRegReg(emitter, r11, r11, true);
  int64_t noSegment = r.jumpIf(X86Condition::Equal);
  emitAluRegMem(emitter, X86Alu::Compare, r10, at(r11, StackSegment::size), true);
  int64_t tooSmall = r.jumpIf(X86Condition::Above);
  r.copyWord(at(r11, StackSegment::savedLimit), at(rax, ThreadBlock::stackLimit), r10);
  r.copyWord(at(r11, StackSegment::savedEnd), at(rax, ThreadBlock::segmentEnd), r10);
  r.store(at(rax, ThreadBlock::segment), r11);
  r.store(at(r11, StackSegment::savedFrame), rbp);
  r.copyWord(at(r11, StackSegment::caller), at(rbp, 16), r10);
  r.load(r10, at(r11, StackSegment::size));
  r.alu(X86Alu::Add, r10, r11);
  r.store(at(rax, ThreadBlock::segmentEnd), r10);
  r.add(r11, StackSegment::reserve);
  r.store(at(rax, ThreadBlock::stackLimit), r11);
  int64_t enter = r.jump();

  r.land(noSegment);
  r.land(tooSmall);
  r.subtract(rsp, argumentSaveArea);
  for (int i = 0; i < 4; i++) {
    r.store(at(rsp, 8 * i), argumentRegisters[i]);
    emitMovupsStore(emitter, i, at(rsp, 32 + 16 * i));
  }
  emitLea(emitter, rcx, at(r10, -StackSegment::growthReserve));
  r.load(rdx, at(rax, ThreadBlock::stackLimit));
  r.load(r8, at(rax, ThreadBlock::segment));
  r.load(r9, at(rax, ThreadBlock::segmentEnd));
  r.copyWord(at(rax, ThreadBlock::stackLimit), at(rax, ThreadBlock::systemStackLimit), r11);
  r.clear(at(rax, ThreadBlock::segment));
  r.clear(at(rax, ThreadBlock::segmentEnd));
  r.move(r11, rsp);
  r.load(rsp, at(rax, ThreadBlock::systemStackTop));
  emitPush(emitter, r11);
  // Leave out the stub here, too: a failure stands where the function was called.
  emitPushMem(emitter, at(rbp, 16));
  emitPushMem(emitter, at(rbp));
  r.move(rbp, rsp);
  r.subtract(rsp, 40);
  r.call(module.segmentAllocFunction);
  r.load(rsp, at(rbp, 16));
  emitLea(emitter, rbp, at(rsp, argumentSaveArea + 8));
  r.move(r10, rax);
  r.loadBlock(rax);
  r.load(r11, at(rax, ThreadBlock::segment));
  r.store(at(r11, StackSegment::savedFrame), rbp);
  r.copyWord(at(r11, StackSegment::caller), at(rbp, 16), rcx);
  for (int i = 0; i < 4; i++) {
    r.load(argumentRegisters[i], at(rsp, 8 * i));
    emitMovupsLoad(emitter, i, at(rsp, 32 + 16 * i));
  }
  r.add(rsp, argumentSaveArea);

  // r10: the end of the segment. The arguments on the stack follow the function there.
  r.land(enter);
  emitPop(emitter, r11);
  r.alu(X86Alu::Subtract, r10, r11);
  r.subtract(r10, 40);
  emitAluImm(emitter, X86Alu::And, r10, -16, true);
  r.subtract(r10, 8);
  emitTestRegReg(emitter, r11, r11, true);
  int64_t noArguments = r.jumpIf(X86Condition::Equal);
  int64_t copy = emitter.position();
  r.copyWord({.base = r10, .displacement = 32, .index = r11},
             {.base = rbp, .displacement = 48, .index = r11}, rax);
  r.subtract(r11, 8);
  r.jumpBack(r.jumpIf(X86Condition::NotEqual), copy);
  r.land(noArguments);
  r.load(rax, at(rbp, 8));
  r.add(rax, 1);  // behind the return of the stub stands its jump to the function
  emitLea(emitter, rsp, at(r10, 8));
  r.load(rbp, at(rbp));
  emitCallReg(emitter, rax);

  // The function has returned.
  defineHere(r.generator, module.growthReturnRoutine);
  r.loadBlock(r11);
  r.load(r10, at(r11, ThreadBlock::segment));
  r.copyWord(at(r11, ThreadBlock::stackLimit), at(r10, StackSegment::savedLimit), rcx);
  r.copyWord(at(r11, ThreadBlock::segmentEnd), at(r10, StackSegment::savedEnd), rcx);
  r.copyWord(at(r11, ThreadBlock::segment), at(r10, StackSegment::previous), rcx);
  r.load(rsp, at(r10, StackSegment::savedFrame));
  emitPop(emitter, rbp);
  r.ret();

  // On the main stack there is no more room; on a foreign one the function just runs.
  r.land(below);
  r.land(above);
  emitAluRegMem(emitter, X86Alu::Compare, rsp, at(rax, ThreadBlock::mainStackLow), true);
  int64_t foreignBelow = r.jumpIf(X86Condition::Below);
  emitAluRegMem(emitter, X86Alu::Compare, rsp, at(rax, ThreadBlock::mainStackHigh), true);
  int64_t foreignAbove = r.jumpIf(X86Condition::AboveOrEqual);
  r.copyWord(at(rax, ThreadBlock::stackLimit), at(rax, ThreadBlock::mainStackLow), r11);
  emitPop(emitter, rbp);  // leave out the stub, so that the call of the function is the innermost
  r.store(at(rsp), rbp);
  r.move(rbp, rsp);
  r.alignStack();
  r.call(module.stackOverflowFunction);
  emitTrap(emitter);
  r.land(foreignBelow);
  r.land(foreignAbove);
  emitPop(emitter, rbp);
  emitPop(emitter, r11);
  r.add(r11, 1);
  emitJmpReg(emitter, r11);
}

constexpr int64_t savedWords[][2] = {
    {ThreadBlock::stackLimit, -16}, {ThreadBlock::segment, -24}, {ThreadBlock::segmentEnd, -32}};

/// Leaves in r11 what `emitFromSystemStack` needs; 0 when the system stack was in use already.
void emitToSystemStack(Routine r) {
  emitMovImm(r.emitter, r11, 0);
  r.loadBlock(rax);
  emitAluMemImm(r.emitter, X86Alu::Compare, at(rax, ThreadBlock::segment), 0, 8);
  int64_t done = r.jumpIf(X86Condition::Equal);
  emitPop(r.emitter, r10);
  r.load(r11, at(rax, ThreadBlock::systemStackTop));
  r.store(at(r11, -8), rsp);
  for (auto [blockWord, place] : savedWords) r.copyWord(at(r11, place), at(rax, blockWord), rcx);
  r.copyWord(at(rax, ThreadBlock::stackLimit), at(rax, ThreadBlock::systemStackLimit), rcx);
  r.clear(at(rax, ThreadBlock::segment));
  r.clear(at(rax, ThreadBlock::segmentEnd));
  emitLea(r.emitter, rsp, at(r11, -StackSegment::reserve));
  emitJmpReg(r.emitter, r10);
  r.land(done);
  r.ret();
}

/// Keeps the results of the foreign function: rax, rdx, xmm0 and xmm1.
void emitFromSystemStack(Routine r) {
  emitTestRegReg(r.emitter, r11, r11, true);
  int64_t done = r.jumpIf(X86Condition::Equal);
  emitPop(r.emitter, r10);
  r.load(rsp, at(r11, -8));
  r.loadBlock(rcx);
  emitPush(r.emitter, r10);
  for (auto [blockWord, place] : savedWords) r.copyWord(at(rcx, blockWord), at(r11, place), r10);
  r.ret();
  r.land(done);
  r.ret();
}

// --- Blocks of memory: r10 to, r11 from or byte, rcx count ---

// From here on the processor's own loops are faster.
constexpr int32_t largeCopy = 768;
constexpr int32_t largeFill = 1024;

/// rep movsb or rep stosb with the byte in al.
void emitProcessorLoop(Routine r, bool copies) {
  emitPush(r.emitter, rdi);
  r.move(rdi, r10);
  if (copies) {
    emitPush(r.emitter, rsi);
    r.move(rsi, r11);
  }
  copies ? emitRepMovsb(r.emitter) : emitRepStosb(r.emitter);
  if (copies) emitPop(r.emitter, rsi);
  emitPop(r.emitter, rdi);
  r.ret();
}

/// Runs `step` for pieces of `size` bytes while the count holds one.
template <typename Step>
void emitPieces(Routine r, int32_t size, Step step) {
  int64_t loop = r.emitter.position();
  emitAluImm(r.emitter, X86Alu::Compare, rcx, size, true);
  int64_t done = r.jumpIf(X86Condition::Below);
  step(size);
  r.subtract(rcx, size);
  r.jumpBack(r.jump(), loop);
  r.land(done);
}

/// Copies a piece from each end, which may overlap. All loads come before the stores.
void emitCopyOfEnds(Routine r, int size) {
  emitLoad(r.emitter, rax, at(r11), size);
  X86Memory last{.base = r11, .displacement = -size, .index = rcx};
  emitLoad(r.emitter, r11, last, size);
  emitStore(r.emitter, rax, at(r10), size);
  last.base = r10;
  emitStore(r.emitter, r11, last, size);
  r.ret();
}

/// Up to 16 bytes, wherever they go.
void emitShortCopy(Routine r) {
  emitAluImm(r.emitter, X86Alu::Compare, rcx, 16, true);
  int64_t isLong = r.jumpIf(X86Condition::Above);
  for (int size : {8, 4, 2}) {
    emitAluImm(r.emitter, X86Alu::Compare, rcx, size, true);
    int64_t less = r.jumpIf(X86Condition::Below);
    emitCopyOfEnds(r, size);
    r.land(less);
  }
  emitTestRegReg(r.emitter, rcx, rcx, true);
  int64_t nothing = r.jumpIf(X86Condition::Equal);
  emitLoad(r.emitter, rax, at(r11), 1);
  emitStore(r.emitter, rax, at(r10), 1);
  r.land(nothing);
  r.ret();
  r.land(isLong);
}

/// More than 16 bytes. The last piece reaches back over the one before it, and is read first.
/// `isOftenLong`: parts of lists move; most texts are short.
void emitForwardCopy(Routine r, bool isOftenLong) {
  emitAluImm(r.emitter, X86Alu::Compare, rcx, largeCopy, true);
  int64_t small = r.jumpIf(X86Condition::Below);
  emitProcessorLoop(r, true);
  r.land(small);
  emitMovupsLoad(r.emitter, 1, {.base = r11, .displacement = -16, .index = rcx});
  emitLea(r.emitter, rcx, {.base = r10, .displacement = -16, .index = rcx});
  if (isOftenLong) {
    constexpr int32_t size = 64;
    emitLea(r.emitter, rax, {.base = rcx, .displacement = -size});
    int64_t start = r.emitter.position();
    r.alu(X86Alu::Compare, r10, rax);
    int64_t rest = r.jumpIf(X86Condition::AboveOrEqual);
    for (int32_t offset = 0; offset < size; offset += 16) {
      emitMovupsLoad(r.emitter, 0, {.base = r11, .displacement = offset});
      emitMovupsStore(r.emitter, 0, {.base = r10, .displacement = offset});
    }
    r.add(r11, size);
    r.add(r10, size);
    r.jumpBack(r.jump(), start);
    r.land(rest);
  }
  int64_t loop = r.emitter.position();
  emitMovupsLoad(r.emitter, 0, at(r11));
  emitMovupsStore(r.emitter, 0, at(r10));
  r.add(r11, 16);
  r.add(r10, 16);
  r.alu(X86Alu::Compare, r10, rcx);
  r.jumpBack(r.jumpIf(X86Condition::Below), loop);
  emitMovupsStore(r.emitter, 1, at(rcx));
  r.ret();
}

/// More than 16 bytes, from the end. The first piece reaches over the one behind it, and is read
/// first.
void emitBackwardCopy(Routine r) {
  emitMovupsLoad(r.emitter, 1, at(r11));
  for (int32_t size : {64, 16}) {
    emitPieces(r, size, [&r](int32_t bytes) {
      for (int32_t end = 16; end <= bytes; end += 16) {
        emitMovupsLoad(r.emitter, 0, {.base = r11, .displacement = -end, .index = rcx});
        emitMovupsStore(r.emitter, 0, {.base = r10, .displacement = -end, .index = rcx});
      }
    });
  }
  emitMovupsStore(r.emitter, 1, at(r10));
  r.ret();
}

void emitOverlappingCopy(Routine r) {
  emitShortCopy(r);
  r.alu(X86Alu::Compare, r10, r11);
  int64_t backward = r.jumpIf(X86Condition::Above);
  emitForwardCopy(r, true);
  r.land(backward);
  emitBackwardCopy(r);
}

void emitFill(Routine r) {
  emitExtendReg(r.emitter, r11, r11, 1, false);
  emitMovImm(r.emitter, rax, 0x0101010101010101);
  emitImulRegReg(r.emitter, rax, r11);
  emitAluImm(r.emitter, X86Alu::Compare, rcx, largeFill, true);
  int64_t small = r.jumpIf(X86Condition::Below);
  emitProcessorLoop(r, false);
  r.land(small);
  emitAluImm(r.emitter, X86Alu::Compare, rcx, 16, true);
  int64_t isShort = r.jumpIf(X86Condition::Below);
  emitMovGprToXmm(r.emitter, 0, rax, 8);
  emitUnpcklpd(r.emitter, 0, 0);
  emitLea(r.emitter, rcx, {.base = r10, .displacement = -16, .index = rcx});
  int64_t loop = r.emitter.position();
  emitMovupsStore(r.emitter, 0, at(r10));
  r.add(r10, 16);
  r.alu(X86Alu::Compare, r10, rcx);
  r.jumpBack(r.jumpIf(X86Condition::Below), loop);
  emitMovupsStore(r.emitter, 0, at(rcx));  // reaches back over the one before it
  r.ret();
  r.land(isShort);
  for (int32_t size : {8, 4, 1}) {
    emitPieces(r, size, [&r](int32_t bytes) {
      emitStore(r.emitter, rax, at(r10), bytes);
      r.add(r10, bytes);
    });
  }
  r.ret();
}

void emitGrowthThunks(X64Generator& generator) {
  generator.growthThunks.forEach([&generator](Id<LirFunction> thunk, GrowthKey key) {
    emitRoutine(generator, thunk, [&generator, key](Routine r) {
      emitMovImm(r.emitter, r10, key.frameBytes);
      emitMovImm(r.emitter, r11, key.argumentBytes);
      Id<LirFunction> growth = generator.module.growthRoutine;
      emitJmpSymbol(r.emitter, generator.module.functions[growth].symbol);
    });
  });
}

}  // namespace

void emitRuntimeRoutines(X64Generator& generator) {
  const LowIrModule& module = generator.module;
  generator.emitter.jumpFixups.clear();
  emitRoutine(generator, module.fiberSwitchRoutine, emitFiberSwitch);
  emitRoutine(generator, module.cloneStartRoutine, emitCloneStart);
  emitRoutine(generator, module.threadTrampoline, emitThreadStart);
  emitRoutine(generator, module.growthRoutine, emitStackGrowth);
  emitGrowthThunks(generator);
  emitRoutine(generator, module.toSystemStackRoutine, emitToSystemStack);
  emitRoutine(generator, module.fromSystemStackRoutine, emitFromSystemStack);
  emitRoutine(generator, generator.blockRoutines[BlockRoutine::CopyForward], [](Routine r) {
    emitShortCopy(r);
    emitForwardCopy(r, false);
  });
  emitRoutine(generator, generator.blockRoutines[BlockRoutine::CopyOverlap], emitOverlappingCopy);
  emitRoutine(generator, generator.blockRoutines[BlockRoutine::Fill], emitFill);
  emitRoutine(generator, module.fiberEntryRoutine,
              [&module](Routine r) { emitFirstCall(r, module.fiberMainFunction); });
}

}  // namespace rung
