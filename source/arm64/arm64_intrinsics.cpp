/*
 * Turns the intrinsic nodes of the low-level code into ARM64 instructions. `selectIntrinsic` picks
 * the case; for many of them it loads the operands into fixed registers from x9 to x11, runs an
 * emitter that works on just those, and stores the result from the register where that emitter
 * leaves it. The registers in the load list, in the emitter and in `storeResult` therefore have to
 * change together. The block of the thread is kept in x28, which `emitSetThreadBlock` and
 * `selectEnterThreadBlock` fill.
 */
#include "arm64/arm64_generator.h"
#include "lir/runtime_layout.h"

namespace rung {
namespace {

void selectFloatUnary(Arm64Generator& generator, Id<LirNode> id, Arm64FloatUnary operation) {
  const LirNode& node = generator.at(id);
  int place = placeOf(generator, id, 16);
  int operand = floatIn(generator, lirOperand(generator.module, node, 0), 16);
  emitFloatUnary(generator.emitter, operation, place, operand, sizeOf(node.type));
  storeResult(generator, id, place);
}

void selectSystemCall(Arm64Generator& generator, Id<LirNode> id) {
  std::vector<RegisterValue> values;
  for (Id<LirNode> operand : lirOperands(generator.module, generator.at(id))) {
    // The first operand is the number of the call and goes to x8. The list then has one entry, so
    // the second operand gets 1 - 1 = x0, the third x1, and so on.
    values.push_back({operand, values.empty() ? int(x8) : int(values.size()) - 1});
  }
  loadRegisters(generator, values);
  emitSystemCall(generator.emitter);
  storeResult(generator, id, x0);
}

/// Saves or restores the registers that hold values and that functions of the platform destroy.
void transferScratch(Arm64Generator& generator, bool isSave) {
  Arm64Emitter& emitter = generator.emitter;
  // Offsets start at 0 from sp and grow by 8 in the order of the two lists. Saving and restoring
  // walk the same lists, so each register finds its own slot again as long as sp is the same both
  // times.
  Arm64Memory place{.base = sp};
  for (int reg : generator.machine.registers.scratchIntegers) {
    isSave ? emitStore(emitter, reg, place, 8) : emitLoad(emitter, reg, place, 8);
    place.offset += 8;
  }
  for (int reg : generator.machine.registers.scratchFloats) {
    isSave ? emitFloatStore(emitter, reg, place, 8) : emitFloatLoad(emitter, reg, place, 8);
    place.offset += 8;
  }
}

/// Makes x0 the block for a thread without one: the main block, or the new one in x9.
void emitFirstBlock(Arm64Generator& generator, bool hasNewBlock) {
  Arm64Emitter& emitter = generator.emitter;
  Id<LirSymbol> mainBlock = generator.module.mainThreadBlock;
  // Without a new block the thread shares the main one, which is not cleared here because it may
  // be in use.
  if (!hasNewBlock) return emitSymbolAddress(emitter, x0, mainBlock);
  emitMove(emitter, x0, x9);
  // x10 is the end of the block and x9 runs towards it, writing a zero word per round. The test
  // stands behind the store, so the size has to be a multiple of 8 above 0.
  emitAddImmediate(emitter, x10, x0, ThreadBlock::size);
  int64_t loop = emitter.position();
  emitUpdatingStore(emitter, Arm64Update::After, xzr, x9, 8, 8);
  emitRegisterOp(emitter, Arm64Operation::Compare, xzr, x9, x10);
  patchBranch(emitter, emitCondBranchPlaceholder(emitter, Arm64Condition::Lower), loop);
  // x10 can be used again from here on, as the loop no longer needs the end. These words come
  // after the loop, which would otherwise clear them.
  emitMovImmediate(emitter, x10, 1);
  emitStore(emitter, x10, {.base = x0, .offset = ThreadBlock::temporary}, 8);
  emitSymbolAddress(emitter, x10, mainBlock);
  emitStore(emitter, x10, {.base = x0, .offset = ThreadBlock::mainBlock}, 8);
}

/// In a function that foreign code called: finds the block of the thread, or gives it one.
void selectEnterThreadBlock(Arm64Generator& generator, const LirNode& node) {
  Arm64Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  const RegisterLists& registers = generator.machine.registers;
  bool hasNewBlock = !node.operands.empty();
  if (hasNewBlock) loadInteger(generator, x9, lirOperand(module, node, 0));
  auto savedBytes = int64_t(registers.scratchIntegers.size() + registers.scratchFloats.size()) * 8;
  // Room for the saved registers and one word for the new block, rounded up to 16 because sp must
  // stay aligned: 200 saved bytes give (200 + 8 + 15) & -16 = 208.
  int64_t area = (savedBytes + 8 + 15) & -16;
  emitAddImmediate(emitter, sp, sp, -area);
  transferScratch(generator, true);
  Arm64Memory newBlock{.base = sp, .offset = savedBytes};
  // The lookup below is a call that may destroy x9, so the new block waits on the stack.
  if (hasNewBlock) emitStore(emitter, x9, newBlock, 8);

  // Stays -1 when no lookup is emitted; then there is no branch to patch and control simply runs
  // through `emitFirstBlock`.
  int64_t hasBlock = -1;
  if (module.threadLookup) {
    emitSymbolAddress(emitter, x10, module.mainThreadBlock);
    emitLoad(emitter, x0, {.base = x10, .offset = ThreadBlock::threadKey}, 8);
    int64_t hasNoKey = emitCompareBranchPlaceholder(emitter, x0, false);
    // The word holds the key plus one, so that 0 can mean that there is no key yet. A stored 5
    // asks for key 4.
    emitAddImmediate(emitter, x0, x0, -1);
    emitLoadSymbolSlot(emitter, x16, module.threadLookup);
    emitCallRegister(emitter, x16);
    hasBlock = emitCompareBranchPlaceholder(emitter, x0, true);
    // Both a missing key and a lookup that returned 0 arrive here, and a block that was found
    // jumps past `emitFirstBlock` with its address in x0.
    patchBranch(emitter, hasNoKey, emitter.position());
  }
  if (hasNewBlock) emitLoad(emitter, x9, newBlock, 8);
  emitFirstBlock(generator, hasNewBlock);
  if (hasBlock >= 0) patchBranch(emitter, hasBlock, emitter.position());
  // Has to come before the restore, which may overwrite x0 with the value it had on entry.
  emitMove(emitter, x28, x0);
  transferScratch(generator, false);
  emitAddImmediate(emitter, sp, sp, area);
}

/// x10: address, x11: addend. Leaves the value before in x9.
void emitAtomicAdd(Arm64Emitter& emitter) {
  // The exclusive store puts a nonzero status in x17 when the address was not kept exclusive since
  // the load. The loop then starts over with a fresh load, so x9 is the value the sum was really
  // built on.
  int64_t loop = emitter.position();
  emitLoadExclusive(emitter, x9, x10);
  emitRegisterOp(emitter, Arm64Operation::Add, x16, x9, x11);
  emitStoreExclusive(emitter, x17, x16, x10);
  patchBranch(emitter, emitCompareBranchPlaceholder(emitter, x17, true, false), loop);
  emitFence(emitter);
}

/// x10: address, x11: expected, x9: new. Leaves the value before in x16.
void emitCompareAndSwap(Arm64Emitter& emitter) {
  int64_t loop = emitter.position();
  emitLoadExclusive(emitter, x16, x10);
  emitRegisterOp(emitter, Arm64Operation::Compare, xzr, x16, x11);
  // A different value leaves the loop without a store. The caller sees the outcome by comparing
  // x16 with what it expected: equal means that the new value was written.
  int64_t differs = emitCondBranchPlaceholder(emitter, Arm64Condition::NotEqual);
  emitStoreExclusive(emitter, x17, x9, x10);
  patchBranch(emitter, emitCompareBranchPlaceholder(emitter, x17, true, false), loop);
  int64_t done = emitBranchPlaceholder(emitter);
  patchBranch(emitter, differs, emitter.position());
  // The load has opened an exclusive access that no store will close on this path, so it is ended
  // here.
  emitClearExclusive(emitter);
  patchBranch(emitter, done, emitter.position());
  // Loads behind a failed or a finished exchange must not come before it.
  emitFence(emitter);
}

}  // namespace

void emitSetThreadBlock(Arm64Generator& generator, int block) {
  Arm64Emitter& emitter = generator.emitter;
  emitMove(emitter, x28, block);
  if (generator.module.platformThreadPointer) {
    // Where the platform supplies the thread pointer the flag is simply 1. Otherwise it is 1 when
    // the thread pointer is not zero, and 0 when it is.
    emitMovImmediate(emitter, x16, 1);
  } else {
    // The C library has set the thread pointer when there is one.
    emitLoadThreadPointer(emitter, x16);
    emitCompareImmediate(emitter, x16, 0, true);
    emitCondSet(emitter, x16, Arm64Condition::NotEqual);
  }
  emitStore(emitter, x16, {.base = x28, .offset = ThreadBlock::foreignThreads}, 8);
}

void selectIntrinsic(Arm64Generator& generator, Id<LirNode> id) {
  Arm64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  auto load = [&](std::initializer_list<int> registers) {
    // Operand i goes to the i-th register of the list, so the order of the list is the order of
    // the operands.
    for (int i = 0; int reg : registers) {
      loadInteger(generator, reg, lirOperand(generator.module, node, i++));
    }
  };
  auto callRoutine = [&](BlockRoutine routine) {
    // The routines for blocks of memory expect the target in x9, the source or the fill byte in
    // x10 and the count in x11.
    load({x9, x10, x11});
    emitBlockRoutineCall(generator, routine);
  };
  switch (intrinsicKind(node)) {
    case LirIntrinsicKind::SquareRoot:
      return selectFloatUnary(generator, id, Arm64FloatUnary::SquareRoot);
    case LirIntrinsicKind::Floor: return selectFloatUnary(generator, id, Arm64FloatUnary::Floor);
    case LirIntrinsicKind::Ceiling:
      return selectFloatUnary(generator, id, Arm64FloatUnary::Ceiling);
    case LirIntrinsicKind::Truncate:
      return selectFloatUnary(generator, id, Arm64FloatUnary::Truncate);
    case LirIntrinsicKind::FrameAddress: return storeResult(generator, id, x29);
    case LirIntrinsicKind::StackAddress:
      // Register number 31 means sp in some instructions and zero in others, so sp is copied to an
      // ordinary register before it is stored as a result.
      emitMoveWithSp(emitter, x9, sp);
      return storeResult(generator, id, x9);
    case LirIntrinsicKind::Trap: return emitTrap(emitter);
    case LirIntrinsicKind::CopyMemory: return callRoutine(BlockRoutine::CopyForward);
    case LirIntrinsicKind::MoveMemory: return callRoutine(BlockRoutine::CopyOverlap);
    case LirIntrinsicKind::FillMemory: return callRoutine(BlockRoutine::Fill);
    case LirIntrinsicKind::SystemCall: return selectSystemCall(generator, id);
    case LirIntrinsicKind::ReadThreadBlock:
      loadThreadBlockAddress(generator, x9);
      return storeResult(generator, id, x9);
    case LirIntrinsicKind::SetThreadBlock: load({x9}); return emitSetThreadBlock(generator, x9);
    case LirIntrinsicKind::EnterThreadBlock: return selectEnterThreadBlock(generator, node);
    // The register belongs to the caller again when the function returns.
    case LirIntrinsicKind::LeaveThreadBlock: return;
    case LirIntrinsicKind::AtomicAdd:
      load({x10, x11});
      emitAtomicAdd(emitter);
      return storeResult(generator, id, x9);
    case LirIntrinsicKind::AtomicCompareAndSwap:
      // The operands come as address, expected, new; the new value goes to x9 because x11 is taken
      // by the expected one.
      load({x10, x11, x9});
      emitCompareAndSwap(emitter);
      return storeResult(generator, id, x16);
    case LirIntrinsicKind::MemoryFence: emitFence(emitter); return emitYield(emitter);
  }
}

}  // namespace rung
