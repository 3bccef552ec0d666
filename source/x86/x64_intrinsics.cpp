#include "x86/x64_generator.h"

namespace rung {
namespace {

// Words of the `RuntimeBlock`.
constexpr int32_t mainBlockWord = 848;
constexpr int32_t threadPointerTarget = 2440;
constexpr int32_t threadPointerOwner = 2448;
constexpr int32_t threadLookupKey = 2456;  // plus 1; 0 when there is none
constexpr int32_t temporaryBlockWord = 2520;
constexpr int32_t runtimeBlockSize = 4096;

// The system call that reads and sets the thread pointer.
constexpr int archPrctl = 158;
constexpr int setThreadPointer = 0x1002;
constexpr int getThreadPointer = 0x1003;

void selectRounding(X64Generator& generator, Id<LirNode> id, int mode) {
  const LirNode& node = generator.at(id);
  int place = resultRegister(generator, id, 0);
  int operand = floatIn(generator, lirOperand(generator.module, node, 0), 0);
  emitRoundX64(generator.emitter, place, operand, sizeOf(node.type), mode);
  storeResult(generator, id, place);
}

void selectSystemCall(X64Generator& generator, Id<LirNode> id) {
  X64Emitter& emitter = generator.emitter;
  std::span<const Id<LirNode>> operands = lirOperands(generator.module, generator.at(id));
  emitPushX64(emitter, rsi);
  emitPushX64(emitter, rdi);
  for (size_t i = 7; i-- > 0;) {
    if (i < operands.size()) {
      emitPushX64(emitter, integerIn(generator, operands[i], rax));
    } else {
      emitPushImmX64(emitter, 0);
    }
  }
  for (int reg : {rax, rdi, rsi, rdx, r10, r8, r9}) emitPopX64(emitter, reg);
  emitSyscallX64(emitter);
  emitPopX64(emitter, rdi);
  emitPopX64(emitter, rsi);
  storeResult(generator, id, rax);
}

void emitThreadPointerCall(X64Emitter& emitter, int operation, int32_t word) {
  emitMovImmX64(emitter, rdi, operation);
  emitLeaX64(emitter, rsi, {.base = r10, .displacement = word});
  emitMovImmX64(emitter, rax, archPrctl);
  emitSyscallX64(emitter);
}

/// Makes rax the block for a thread without one: the main block, or the new one that the operand
/// names.
void emitFirstBlock(X64Generator& generator, const LirNode& node) {
  X64Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  if (node.operands.empty()) {
    return emitLeaX64(emitter, rax, {.symbol = module.mainRuntimeBlock});
  }
  Id<LirNode> block = lirOperand(module, node, 0);
  loadInteger(generator, r10, block);
  emitMovImmX64(emitter, r11, 0);
  emitMovImmX64(emitter, rcx, runtimeBlockSize);
  emitBlockRoutineCall(generator, BlockRoutine::Fill);
  loadInteger(generator, rax, block);
  emitStoreImmX64(emitter, {.base = rax, .displacement = temporaryBlockWord}, 8, 1);
  emitLeaX64(emitter, rcx, {.symbol = module.mainRuntimeBlock});
  emitStoreX64(emitter, rcx, {.base = rax, .displacement = mainBlockWord}, 8);
}

/// Asks the C library for the block of this thread: rax, 0 when there is none.
void emitThreadLookup(X64Generator& generator) {
  X64Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  constexpr int integers[] = {rdi, rsi, r8, r9};  // hold values, and the library destroys them
  constexpr int firstFloat = 4;                   // so do all from here on
  constexpr int32_t savedBytes = 32 + (16 - firstFloat) * 16;
  emitLeaX64(emitter, rax, {.symbol = module.mainRuntimeBlock});
  emitLoadX64(emitter, rax, {.base = rax, .displacement = threadLookupKey}, 8);
  emitTestRegRegX64(emitter, rax, rax, true);
  int64_t hasNoKey = emitJccRel32X64(emitter, X64Condition::Equal);
  emitAluImmX64(emitter, X64Alu::Subtract, rsp, savedBytes, true);
  auto integerSlot = [](int i) { return X64Memory{.base = rsp, .displacement = 8 * i}; };
  auto floatSlot = [](int xmm) {
    return X64Memory{.base = rsp, .displacement = 32 + 16 * (xmm - firstFloat)};
  };
  for (int i = 0; i < 4; i++) emitStoreX64(emitter, integers[i], integerSlot(i), 8);
  for (int i = firstFloat; i < 16; i++) emitMovupsStoreX64(emitter, i, floatSlot(i));
  emitLeaX64(emitter, rdi, {.base = rax, .displacement = -1});
  emitCallMemRipX64(emitter, module.threadLookup);
  for (int i = 0; i < 4; i++) emitLoadX64(emitter, integers[i], integerSlot(i), 8);
  for (int i = firstFloat; i < 16; i++) emitMovupsLoadX64(emitter, i, floatSlot(i));
  emitAluImmX64(emitter, X64Alu::Add, rsp, savedBytes, true);
  patchRel32X64(emitter, hasNoKey, emitter.position());
}

/// In a function that foreign code called: finds the block of the thread, or gives it one.
void selectEnterContext(X64Generator& generator, const LirNode& node) {
  X64Emitter& emitter = generator.emitter;
  bool usesRegister = generator.keepsBlockInRegister();
  if (!usesRegister) {
    loadThreadSlotX64(generator, rax);
  } else if (generator.module.threadLookup) {
    emitThreadLookup(generator);
  } else {
    emitMovImmX64(emitter, rax, 0);
  }
  emitTestRegRegX64(emitter, rax, rax, true);
  int64_t done = emitJccRel32X64(emitter, X64Condition::NotEqual);
  emitFirstBlock(generator, node);
  if (!usesRegister) storeThreadSlotX64(generator, rax);
  patchRel32X64(emitter, done, emitter.position());
  if (usesRegister) emitMovRegRegX64(emitter, r15, rax);
}

/// Takes back the block that `selectEnterContext` put in place.
void selectLeaveContext(X64Generator& generator, const LirNode& node) {
  X64Emitter& emitter = generator.emitter;
  loadInteger(generator, r10, lirOperand(generator.module, node, 0));
  loadThreadSlotX64(generator, rax);
  emitAluRegRegX64(emitter, X64Alu::Compare, rax, r10, true);
  int64_t done = emitJccRel32X64(emitter, X64Condition::NotEqual);
  emitMovImmX64(emitter, rax, 0);
  storeThreadSlotX64(generator, rax);
  patchRel32X64(emitter, done, emitter.position());
}

void selectBlockRoutine(X64Generator& generator, const LirNode& node, BlockRoutine routine) {
  std::span<const Id<LirNode>> operands = lirOperands(generator.module, node);
  loadInteger(generator, r10, operands[0]);
  loadInteger(generator, r11, operands[1]);
  loadInteger(generator, rcx, operands[2]);
  emitBlockRoutineCall(generator, routine);
}

}  // namespace

void emitSetContextX64(X64Generator& generator) {
  X64Emitter& emitter = generator.emitter;
  if (generator.keepsBlockInRegister()) {
    emitMovRegRegX64(emitter, r15, r10);
    return emitStoreImmX64(emitter, {.base = r10, .displacement = threadPointerOwner}, 8, 1);
  }
  if (generator.isWindows()) return storeThreadSlotX64(generator, r10);
  // A program without the C library has no thread pointer yet.
  emitPushX64(emitter, rdi);
  emitPushX64(emitter, rsi);
  emitThreadPointerCall(emitter, getThreadPointer, threadPointerOwner);
  X64Memory owner{.base = r10, .displacement = threadPointerOwner};
  emitLoadX64(emitter, rax, owner, 8);
  emitTestRegRegX64(emitter, rax, rax, true);
  int64_t hasOne = emitJccRel32X64(emitter, X64Condition::NotEqual);
  emitThreadPointerCall(emitter, setThreadPointer, threadPointerTarget);
  int64_t done = emitJmpRel32X64(emitter);
  patchRel32X64(emitter, hasOne, emitter.position());
  emitStoreImmX64(emitter, owner, 8, 1);
  patchRel32X64(emitter, done, emitter.position());
  emitPopX64(emitter, rsi);
  emitPopX64(emitter, rdi);
  storeThreadSlotX64(generator, r10);
}

void selectIntrinsicX64(X64Generator& generator, Id<LirNode> id) {
  X64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  auto operand = [&](int i) { return lirOperand(generator.module, node, i); };
  switch (intrinsicKind(node)) {
    case LirIntrinsicKind::SquareRoot: {
      int place = resultRegister(generator, id, 0);
      emitSseArithX64(emitter, X64Sse::SquareRoot, place, floatIn(generator, operand(0), 0),
                      sizeOf(node.type));
      return storeResult(generator, id, place);
    }
    case LirIntrinsicKind::Floor: return selectRounding(generator, id, 9);
    case LirIntrinsicKind::Ceiling: return selectRounding(generator, id, 10);
    case LirIntrinsicKind::Truncate: return selectRounding(generator, id, 11);
    case LirIntrinsicKind::FrameAddress: return storeResult(generator, id, rbp);
    case LirIntrinsicKind::StackAddress: return storeResult(generator, id, rsp);
    case LirIntrinsicKind::Trap: return emitUd2(emitter);
    case LirIntrinsicKind::CopyMemory:
      return selectBlockRoutine(generator, node, BlockRoutine::CopyForward);
    case LirIntrinsicKind::MoveMemory:
      return selectBlockRoutine(generator, node, BlockRoutine::CopyOverlap);
    case LirIntrinsicKind::FillMemory:
      return selectBlockRoutine(generator, node, BlockRoutine::Fill);
    case LirIntrinsicKind::SystemCall: return selectSystemCall(generator, id);
    case LirIntrinsicKind::ReadContext:
      loadRuntimeBlockAddressX64(generator, rax);
      return storeResult(generator, id, rax);
    case LirIntrinsicKind::SetContext:
      loadInteger(generator, r10, operand(0));
      return emitSetContextX64(generator);
    case LirIntrinsicKind::EnterContext: return selectEnterContext(generator, node);
    case LirIntrinsicKind::LeaveContext:
      // The register belongs to the caller again when the function returns.
      if (!generator.keepsBlockInRegister()) selectLeaveContext(generator, node);
      return;
    case LirIntrinsicKind::AtomicAdd:
      loadInteger(generator, r10, operand(0));
      loadInteger(generator, rax, operand(1));
      emitLockXaddX64(emitter, {.base = r10}, rax);
      return storeResult(generator, id, rax);
    case LirIntrinsicKind::AtomicCompareAndSwap:
      loadInteger(generator, r10, operand(0));
      loadInteger(generator, rax, operand(1));
      loadInteger(generator, r11, operand(2));
      emitLockCmpxchgX64(emitter, {.base = r10}, r11);
      return storeResult(generator, id, rax);
    case LirIntrinsicKind::MemoryFence: emitMfenceX64(emitter); return emitPauseX64(emitter);
  }
}

}  // namespace rung
