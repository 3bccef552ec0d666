#include "arm64/arm64_generator.h"
#include "lir/runtime_layout.h"

namespace rung {
namespace {

constexpr int cloneCall = 220;
// The new thread shares memory, files, directories, signal handlers and semaphores.
constexpr int cloneFlags = 0x50f00;

/// Short names for what the routines are made of.
struct Routine {
  Arm64Generator& generator;
  Arm64Emitter& emitter;

  void load(int to, int base, int64_t offset = 0) {
    emitLoad(emitter, to, {.base = base, .offset = offset}, 8);
  }
  void store(int from, int base, int64_t offset = 0) {
    emitStore(emitter, from, {.base = base, .offset = offset}, 8);
  }
  void copyWord(int toBase, int64_t to, int fromBase, int64_t from, int scratch) {
    load(scratch, fromBase, from);
    store(scratch, toBase, to);
  }
  void pair(Arm64Pair kind, int first, int second, int64_t offset) {
    emitLoadStorePair(emitter, kind, first, second, sp, offset);
  }
  void add(int to, int from, int64_t value) { emitAddImmediate(emitter, to, from, value); }
  void move(int to, int from) { emitMove(emitter, to, from); }
  void compare(int a, int b) { emitRegisterOp(emitter, Arm64Operation::Compare, xzr, a, b); }
  void loadBlock(int reg) { loadThreadBlockAddress(generator, reg); }
  /// These return the position for `land` or `jumpBack`.
  int64_t jumpIf(Arm64Condition condition) { return emitCondBranchPlaceholder(emitter, condition); }
  int64_t jumpIfZero(int reg) { return emitCompareBranchPlaceholder(emitter, reg, false); }
  int64_t jump() { return emitBranchPlaceholder(emitter); }
  void land(int64_t jump) { patchBranch(emitter, jump, emitter.position()); }
  void jumpBack(int64_t jump, int64_t target) { patchBranch(emitter, jump, target); }
  void call(Id<LirFunction> function) {
    emitCallSymbol(emitter, generator.module.functions[function].symbol);
  }
  void ret() { emitReturn(emitter); }
};

// --- Fibers and threads ---

constexpr int64_t fiberArea = 160;

/// x19 to x30 and v8 to v15 at the stack pointer.
void transferKeptRegisters(Routine r, bool isSave) {
  Arm64Pair integers = isSave ? Arm64Pair::StoreIntegers : Arm64Pair::LoadIntegers;
  Arm64Pair floats = isSave ? Arm64Pair::StoreFloats : Arm64Pair::LoadFloats;
  for (int i = 0; i < 6; i++) {
    // x28 holds the block of the thread, which stays the same.
    if (!isSave && i == 4 && r.generator.reservedRegister != noRegister) {
      r.load(x27, sp, 64);
    } else {
      r.pair(integers, x19 + 2 * i, x20 + 2 * i, 16 * i);
    }
  }
  for (int i = 0; i < 4; i++) r.pair(floats, 8 + 2 * i, 9 + 2 * i, 96 + 16 * i);
}

/// x0: the record of the fiber that stops, x1: of the one that goes on.
void emitFiberSwitch(Routine r) {
  r.add(sp, sp, -fiberArea);
  transferKeptRegisters(r, true);
  emitMoveWithSp(r.emitter, x9, sp);
  r.store(x9, x0, Fiber::savedStack);
  if (r.generator.module.threadBlock) {
    r.loadBlock(x16);
    constexpr int64_t words[][2] = {{ThreadBlock::stackLimit, Fiber::savedLimit},
                                    {ThreadBlock::segment, Fiber::savedSegment},
                                    {ThreadBlock::segmentEnd, Fiber::savedSegmentEnd}};
    for (auto [blockWord, fiberWord] : words) {
      r.copyWord(x0, fiberWord, x16, blockWord, x9);
      r.copyWord(x16, blockWord, x1, fiberWord, x9);
    }
  }
  r.load(x9, x1, Fiber::savedStack);
  emitMoveWithSp(r.emitter, sp, x9);
  transferKeptRegisters(r, false);
  r.add(sp, sp, fiberArea);
  r.ret();
}

/// Calls a function that never returns, on a fresh stack.
void emitFirstCall(Routine r, Id<LirFunction> function) {
  emitMovImmediate(r.emitter, x29, 0);
  emitMovImmediate(r.emitter, x30, 0);
  r.call(function);
  emitTrap(r.emitter);
}

/// x0: top of the new stack, x1: the `ThreadBlock` of the thread.
void emitCloneStart(Routine r) {
  r.move(x9, x1);
  r.move(x1, x0);
  emitMovImmediate(r.emitter, x0, cloneFlags);
  for (int reg : {x2, x3, x4}) emitMovImmediate(r.emitter, reg, 0);
  emitMovImmediate(r.emitter, x8, cloneCall);
  emitSystemCall(r.emitter);
  int64_t child = r.jumpIfZero(x0);
  r.ret();
  r.land(child);
  r.move(x28, x9);
  r.move(x0, x9);
  emitFirstCall(r, r.generator.module.threadEntryFunction);
}

/// Where a thread of the C library begins, with its `ThreadBlock` as argument.
void emitThreadStart(Routine r) {
  r.move(x28, x0);
  emitFirstCall(r, r.generator.module.threadEntryFunction);
}

// --- Growing stacks ---

// What the growth routine keeps while it makes room, at the stack pointer.
constexpr int64_t growthArea = 176;
constexpr int64_t argumentBytesPlace = 88;
constexpr int64_t stubPlace = 72;  // where the stub goes on
constexpr int64_t callerFrame = growthArea;
constexpr int64_t callerReturn = growthArea + 8;
constexpr int64_t firstStackArgument = growthArea + 16;

void transferArguments(Routine r, bool isSave) {
  Arm64Pair integers = isSave ? Arm64Pair::StoreIntegers : Arm64Pair::LoadIntegers;
  Arm64Pair floats = isSave ? Arm64Pair::StoreFloats : Arm64Pair::LoadFloats;
  for (int i = 0; i < 4; i++) r.pair(integers, 2 * i, 2 * i + 1, 16 * i);
  isSave ? r.store(x8, sp, 64) : r.load(x8, sp, 64);
  for (int i = 0; i < 4; i++) r.pair(floats, 2 * i, 2 * i + 1, 96 + 16 * i);
}

/// x16: bytes of the frame, x17: bytes of its arguments on the stack. Entered from the stub before
/// a function, which has pushed x29 and x30 and whose next instruction but one leads on to the
/// function.
void emitStackGrowth(Routine r) {
  const LowIrModule& module = r.generator.module;
  Arm64Emitter& emitter = r.emitter;
  emitMoveWithSp(emitter, x9, sp);
  r.loadBlock(x10);
  r.load(x11, x10, ThreadBlock::segment);
  r.compare(x9, x11);
  int64_t below = r.jumpIf(Arm64Condition::Lower);
  r.load(x11, x10, ThreadBlock::segmentEnd);
  r.compare(x9, x11);
  int64_t above = r.jumpIf(Arm64Condition::HigherOrSame);
  r.add(sp, sp, -growthArea);
  r.pair(Arm64Pair::StoreIntegers, x9, x30, 160);
  r.store(x30, sp, stubPlace);
  emitRegisterOp(emitter, Arm64Operation::Add, x16, x16, x17);
  r.add(x16, x16, StackSegment::growthReserve);

  // The segment that served the last growth from here is used again when it is large enough.
  r.load(x11, x10, ThreadBlock::segment);
  r.load(x11, x11, StackSegment::next);
  int64_t noSegment = r.jumpIfZero(x11);
  r.load(x9, x11, StackSegment::size);
  r.compare(x16, x9);
  int64_t tooSmall = r.jumpIf(Arm64Condition::Higher);
  r.copyWord(x11, StackSegment::savedLimit, x10, ThreadBlock::stackLimit, x9);
  r.copyWord(x11, StackSegment::savedEnd, x10, ThreadBlock::segmentEnd, x9);
  r.store(x11, x10, ThreadBlock::segment);
  emitMoveWithSp(emitter, x9, sp);
  r.store(x9, x11, StackSegment::savedFrame);
  r.copyWord(x11, StackSegment::caller, sp, callerReturn, x9);
  r.load(x9, x11, StackSegment::size);
  emitRegisterOp(emitter, Arm64Operation::Add, x9, x9, x11);
  r.store(x9, x10, ThreadBlock::segmentEnd);
  r.add(x11, x11, StackSegment::reserve);
  r.store(x11, x10, ThreadBlock::stackLimit);
  int64_t enter = r.jump();

  r.land(noSegment);
  r.land(tooSmall);
  transferArguments(r, true);
  r.pair(Arm64Pair::StoreIntegers, x16, x17, argumentBytesPlace - 8);
  r.add(x29, sp, 160);
  r.add(x0, x16, -StackSegment::growthReserve);
  r.load(x1, x10, ThreadBlock::stackLimit);
  r.load(x2, x10, ThreadBlock::segment);
  r.load(x3, x10, ThreadBlock::segmentEnd);
  r.copyWord(x10, ThreadBlock::stackLimit, x10, ThreadBlock::systemStackLimit, x9);
  r.store(xzr, x10, ThreadBlock::segment);
  r.store(xzr, x10, ThreadBlock::segmentEnd);
  emitMoveWithSp(emitter, x9, sp);
  r.load(x11, x10, ThreadBlock::systemStackTop);
  emitMoveWithSp(emitter, sp, x11);
  emitUpdatingStore(emitter, Arm64Update::Before, x9, sp, -16, 8);
  r.call(module.segmentAllocFunction);
  emitUpdatingLoad(emitter, Arm64Update::After, x9, sp, 16, 8);
  emitMoveWithSp(emitter, sp, x9);
  r.loadBlock(x10);
  r.load(x11, x10, ThreadBlock::segment);
  r.store(x9, x11, StackSegment::savedFrame);
  r.copyWord(x11, StackSegment::caller, sp, callerReturn, x9);
  r.move(x9, x0);
  transferArguments(r, false);
  r.load(x17, sp, argumentBytesPlace);

  // x9: the end of the segment. The arguments on the stack follow the function there.
  r.land(enter);
  emitRegisterOp(emitter, Arm64Operation::Subtract, x9, x9, x17);
  emitLogicalImmediate(emitter, Arm64Operation::And, x9, x9, -16, true);
  int64_t noArguments = r.jumpIfZero(x17);
  r.add(x12, sp, firstStackArgument);
  r.move(x13, x9);
  int64_t copy = emitter.position();
  emitUpdatingLoad(emitter, Arm64Update::After, x11, x12, 8, 8);
  emitUpdatingStore(emitter, Arm64Update::After, x11, x13, 8, 8);
  r.add(x17, x17, -8);
  r.jumpBack(emitCompareBranchPlaceholder(emitter, x17, true), copy);
  r.land(noArguments);
  r.load(x16, sp, stubPlace);
  r.add(x16, x16, 8);
  r.load(x29, sp, callerFrame);
  emitMoveWithSp(emitter, sp, x9);
  emitCallRegister(emitter, x16);

  // The function has returned.
  defineHere(r.generator, module.growthReturnRoutine);
  r.loadBlock(x10);
  r.load(x11, x10, ThreadBlock::segment);
  r.copyWord(x10, ThreadBlock::stackLimit, x11, StackSegment::savedLimit, x9);
  r.copyWord(x10, ThreadBlock::segmentEnd, x11, StackSegment::savedEnd, x9);
  r.copyWord(x10, ThreadBlock::segment, x11, StackSegment::previous, x9);
  r.load(x9, x11, StackSegment::savedFrame);
  emitMoveWithSp(emitter, sp, x9);
  r.load(x30, sp, stubPlace);
  r.add(sp, sp, growthArea);
  r.ret();

  // On the main stack there is no more room; on a foreign one the function just runs.
  r.land(below);
  r.land(above);
  r.load(x11, x10, ThreadBlock::mainStackLow);
  r.compare(x9, x11);
  int64_t foreignBelow = r.jumpIf(Arm64Condition::Lower);
  r.load(x11, x10, ThreadBlock::mainStackHigh);
  r.compare(x9, x11);
  int64_t foreignAbove = r.jumpIf(Arm64Condition::HigherOrSame);
  r.copyWord(x10, ThreadBlock::stackLimit, x10, ThreadBlock::mainStackLow, x11);
  emitMoveWithSp(emitter, x29, sp);
  emitJumpSymbol(emitter, module.functions[module.stackOverflowFunction].symbol);
  r.land(foreignBelow);
  r.land(foreignAbove);
  r.add(x16, x30, 8);
  emitUpdatingPair(emitter, Arm64Pair::LoadIntegers, Arm64Update::After, x29, x30, sp, 16);
  emitJumpRegister(emitter, x16);
}

constexpr int64_t savedWords[][2] = {
    {ThreadBlock::stackLimit, -16}, {ThreadBlock::segment, -24}, {ThreadBlock::segmentEnd, -32}};

/// Leaves in x17 what `emitFromSystemStack` needs; 0 when the system stack was in use already.
/// Changes x9 and x16 only.
void emitToSystemStack(Routine r) {
  emitMovImmediate(r.emitter, x17, 0);
  r.loadBlock(x16);
  r.load(x9, x16, ThreadBlock::segment);
  int64_t done = r.jumpIfZero(x9);
  r.load(x17, x16, ThreadBlock::systemStackTop);
  emitMoveWithSp(r.emitter, x9, sp);
  r.store(x9, x17, -8);
  for (auto [blockWord, place] : savedWords) r.copyWord(x17, place, x16, blockWord, x9);
  r.copyWord(x16, ThreadBlock::stackLimit, x16, ThreadBlock::systemStackLimit, x9);
  r.store(xzr, x16, ThreadBlock::segment);
  r.store(xzr, x16, ThreadBlock::segmentEnd);
  r.add(x9, x17, -StackSegment::reserve);
  emitMoveWithSp(r.emitter, sp, x9);
  r.land(done);
  r.ret();
}

/// Keeps the results of the foreign function.
void emitFromSystemStack(Routine r) {
  int64_t done = r.jumpIfZero(x17);
  r.loadBlock(x16);
  for (auto [blockWord, place] : savedWords) r.copyWord(x16, blockWord, x17, place, x9);
  r.load(x9, x17, -8);
  emitMoveWithSp(r.emitter, sp, x9);
  r.land(done);
  r.ret();
}

// --- Blocks of memory: x9 to, x10 from or byte, x11 count ---

/// Runs `step` for pieces of `size` bytes while the count holds one.
template <typename Step>
void emitPieces(Routine r, int size, Step step) {
  emitCompareImmediate(r.emitter, x11, size, true);
  int64_t done = r.jumpIf(Arm64Condition::Lower);
  int64_t loop = r.emitter.position();
  step();
  r.add(x11, x11, -size);
  emitCompareImmediate(r.emitter, x11, size, true);
  r.jumpBack(r.jumpIf(Arm64Condition::HigherOrSame), loop);
  r.land(done);
}

/// Runs `step` once when the count has the bit of this size.
template <typename Step>
void emitPiece(Routine r, int size, Step step) {
  int64_t done = emitBitBranchPlaceholder(r.emitter, x11, std::countr_zero(uint32_t(size)), false);
  step();
  r.land(done);
}

/// Copies from the first byte on, or down from the last.
void emitCopy(Routine r, bool isForward) {
  Arm64Emitter& emitter = r.emitter;
  Arm64Update update = isForward ? Arm64Update::After : Arm64Update::Before;
  int sign = isForward ? 1 : -1;
  emitPieces(r, 32, [&] {
    emitUpdatingPair(emitter, Arm64Pair::LoadVectors, update, 16, 17, x10, sign * 32);
    emitUpdatingPair(emitter, Arm64Pair::StoreVectors, update, 16, 17, x9, sign * 32);
  });
  emitPiece(r, 16, [&] {
    emitUpdatingPair(emitter, Arm64Pair::LoadIntegers, update, x16, x17, x10, sign * 16);
    emitUpdatingPair(emitter, Arm64Pair::StoreIntegers, update, x16, x17, x9, sign * 16);
  });
  for (int size : {8, 4, 2, 1}) {
    emitPiece(r, size, [&] {
      emitUpdatingLoad(emitter, update, x17, x10, sign * size, size);
      emitUpdatingStore(emitter, update, x17, x9, sign * size, size);
    });
  }
  r.ret();
}

void emitSingleWordCopy(Routine r) {
  emitCompareImmediate(r.emitter, x11, 8, true);
  int64_t other = r.jumpIf(Arm64Condition::NotEqual);
  r.copyWord(x9, 0, x10, 0, x17);
  r.ret();
  r.land(other);
}

void emitForwardCopy(Routine r) {
  emitSingleWordCopy(r);
  emitCopy(r, true);
}

void emitOverlappingCopy(Routine r) {
  emitSingleWordCopy(r);
  r.compare(x9, x10);
  int64_t isBackward = r.jumpIf(Arm64Condition::Higher);
  emitCopy(r, true);
  r.land(isBackward);
  emitRegisterOp(r.emitter, Arm64Operation::Add, x9, x9, x11);
  emitRegisterOp(r.emitter, Arm64Operation::Add, x10, x10, x11);
  emitCopy(r, false);
}

void emitFill(Routine r) {
  Arm64Emitter& emitter = r.emitter;
  emitExtend(emitter, x10, x10, 1, false);
  emitMovImmediate(emitter, x17, 0x0101010101010101);
  emitMultiply(emitter, x10, x10, x17);
  auto storePair = [&] {
    emitUpdatingPair(emitter, Arm64Pair::StoreIntegers, Arm64Update::After, x10, x10, x9, 16);
  };
  emitPieces(r, 32, [&] {
    storePair();
    storePair();
  });
  emitPiece(r, 16, storePair);
  for (int size : {8, 4, 2, 1}) {
    emitPiece(r, size,
              [&] { emitUpdatingStore(emitter, Arm64Update::After, x10, x9, size, size); });
  }
  r.ret();
}

void emitGrowthThunks(Arm64Generator& generator) {
  generator.growthThunks.forEach([&generator](Id<LirFunction> thunk, GrowthKey key) {
    emitRoutine(generator, thunk, [&generator, key](Routine r) {
      emitMovImmediate(r.emitter, x16, key.frameBytes);
      emitMovImmediate(r.emitter, x17, key.argumentBytes);
      Id<LirFunction> growth = generator.module.growthRoutine;
      emitJumpSymbol(r.emitter, generator.module.functions[growth].symbol);
    });
  });
}

}  // namespace

void emitRuntimeRoutines(Arm64Generator& generator) {
  const LowIrModule& module = generator.module;
  auto emit = [&generator](Id<LirFunction> routine, auto body) {
    emitRoutine(generator, routine, body);
  };
  emit(module.fiberSwitchRoutine, emitFiberSwitch);
  emit(module.cloneStartRoutine, emitCloneStart);
  emit(module.threadTrampoline, emitThreadStart);
  emit(module.growthRoutine, emitStackGrowth);
  emitGrowthThunks(generator);
  emit(module.toSystemStackRoutine, emitToSystemStack);
  emit(module.fromSystemStackRoutine, emitFromSystemStack);
  emit(generator.blockRoutines[BlockRoutine::CopyForward], emitForwardCopy);
  emit(generator.blockRoutines[BlockRoutine::CopyOverlap], emitOverlappingCopy);
  emit(generator.blockRoutines[BlockRoutine::Fill], emitFill);
  emit(module.fiberEntryRoutine,
       [&module](Routine r) { emitFirstCall(r, module.fiberMainFunction); });
}

}  // namespace rung
