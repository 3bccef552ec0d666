/*
 * Emits x86-64 instructions for the intrinsic nodes of the low-level program. `selectIntrinsic`
 * picks the case, brings the operands into fixed registers such as r10, r11, rcx and rax, and
 * stores what the instruction leaves behind. The larger part deals with the block of data that
 * belongs to a thread: its address is kept either in r15 or in a slot reached through a segment
 * register, and `keepsBlockInRegister` decides which. Entering finds or creates the block, setting
 * installs the one in r10, and leaving clears the slot again.
 */
#include "lir/runtime_layout.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

// The system call that reads and sets the thread pointer.
constexpr int archPrctl = 158;
constexpr int setThreadPointer = 0x1002;
constexpr int getThreadPointer = 0x1003;

// Moves the operands through the stack, so that loading one register cannot destroy an operand
// that still waits in another. rsi and rdi are saved below them, since both are overwritten here
// and may hold values of the function.
void selectSystemCall(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  std::span<const Id<LirNode>> operands = lirOperands(generator.module, generator.at(id));
  emitPush(emitter, rsi);
  emitPush(emitter, rdi);
  // Runs from operand 6 down to 0, so operand 0 ends on top. With three operands it pushes four
  // zeros, then operands 2, 1 and 0; the pops below give them to rsi, rdi and rax, and the other
  // registers become 0.
  for (size_t i = 7; i-- > 0;) {
    if (i < operands.size()) {
      emitPush(emitter, integerIn(generator, operands[i], rax));
    } else {
      emitPushImm(emitter, 0);
    }
  }
  for (int reg : {rax, rdi, rsi, rdx, r10, r8, r9}) emitPop(emitter, reg);
  emitSyscall(emitter);
  emitPop(emitter, rdi);
  emitPop(emitter, rsi);
  storeResult(generator, id, rax);
}

// Expects the block in r10 and passes the address of one of its words. Reading makes the kernel
// write the thread pointer into that word; setting makes the address itself the thread pointer.
// rax, rdi and rsi are overwritten here, rcx and r11 by the system call, but r10 survives for the
// next call.
void emitThreadPointerCall(X86Emitter& emitter, int operation, int32_t word) {
  emitMovImm(emitter, rdi, operation);
  emitLea(emitter, rsi, {.base = r10, .displacement = word});
  emitMovImm(emitter, rax, archPrctl);
  emitSyscall(emitter);
}

/// Makes rax the block for a thread without one: the main block, or the new one that the operand
/// names.
void emitFirstBlock(X64Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  if (node.operands.empty()) {
    return emitLea(emitter, rax, {.symbol = module.mainThreadBlock});
  }
  // The memory may hold anything, so it is filled with zeros before any field is set; a store made
  // earlier would be wiped out.
  Id<LirNode> block = lirOperand(module, node, 0);
  loadInteger(generator, r10, block);
  emitMovImm(emitter, r11, 0);
  emitMovImm(emitter, rcx, ThreadBlock::size);
  emitBlockRoutineCall(generator, BlockRoutine::Fill);
  // The address is loaded anew instead of relying on what the routine leaves in r10.
  loadInteger(generator, rax, block);
  emitStoreImm(emitter, {.base = rax, .displacement = ThreadBlock::temporary}, 8, 1);
  emitLea(emitter, rcx, {.symbol = module.mainThreadBlock});
  emitStore(emitter, rcx, {.base = rax, .displacement = ThreadBlock::mainBlock}, 8);
}

/// Asks the C library for the block of this thread: rax, 0 when there is none.
void emitThreadLookup(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  constexpr int integers[] = {rdi, rsi, r8, r9};  // hold values, and the library destroys them
  constexpr int firstFloat = 2;                   // so do all from here on
  // 32 + 14 * 16 = 256 bytes: four integers, then xmm2 to xmm15. As a multiple of 16 it leaves the
  // alignment of rsp as it was.
  constexpr int32_t savedBytes = 32 + (16 - firstFloat) * 16;
  emitLea(emitter, rax, {.symbol = module.mainThreadBlock});
  emitLoad(emitter, rax, {.base = rax, .displacement = ThreadBlock::threadKey}, 8);
  emitTestRegReg(emitter, rax, rax, true);
  // A key of 0 means that there is none. The jump leaves that 0 in rax as the answer and passes
  // over both changes of rsp, so the stack is level on either path.
  int64_t hasNoKey = emitJccRel32(emitter, X86Condition::Equal);
  emitAluImm(emitter, X86Alu::Subtract, rsp, savedBytes, true);
  auto integerSlot = [](int i) { return X86Memory{.base = rsp, .displacement = 8 * i}; };
  auto floatSlot = [](int xmm) {
    return X86Memory{.base = rsp, .displacement = 32 + 16 * (xmm - firstFloat)};
  };
  for (int i = 0; i < 4; i++) emitStore(emitter, integers[i], integerSlot(i), 8);
  for (int i = firstFloat; i < 16; i++) emitMovupsStore(emitter, i, floatSlot(i));
  // The block stores the key plus 1, which keeps 0 free for "no key": a stored 1 asks for key 0.
  emitLea(emitter, rdi, {.base = rax, .displacement = -1});
  emitCallSlot(emitter, module.threadLookup);
  // The result of the call stays in rax, which none of these loads touches.
  for (int i = 0; i < 4; i++) emitLoad(emitter, integers[i], integerSlot(i), 8);
  for (int i = firstFloat; i < 16; i++) emitMovupsLoad(emitter, i, floatSlot(i));
  emitAluImm(emitter, X86Alu::Add, rsp, savedBytes, true);
  patchRel32(emitter, hasNoKey, emitter.position());
}

/// In a function that foreign code called: finds the block of the thread, or gives it one.
void selectEnterThreadBlock(X64Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  bool usesRegister = generator.keepsBlockInRegister();
  if (!usesRegister) {
    loadThreadSlot(generator, rax);
  } else if (generator.module.threadLookup) {
    emitThreadLookup(generator);
  } else {
    // Without a lookup no earlier block can be found, so the code below always takes the first
    // block.
    emitMovImm(emitter, rax, 0);
  }
  emitTestRegReg(emitter, rax, rax, true);
  int64_t done = emitJccRel32(emitter, X86Condition::NotEqual);
  emitFirstBlock(generator, node);
  // A block that was found came from the slot already; only a new one has to be written there.
  if (!usesRegister) storeThreadSlot(generator, rax);
  patchRel32(emitter, done, emitter.position());
  // Stands behind the jump target, because r15 needs the block whether it was found or made.
  if (usesRegister) emitMovRegReg(emitter, r15, rax);
}

/// Takes back the block that `selectEnterThreadBlock` put in place.
void selectLeaveThreadBlock(X64Generator& generator, const LirNode& node) {
  X86Emitter& emitter = generator.emitter;
  // The slot is cleared only while it still holds the block of the operand. If another block has
  // been put there since, it stays.
  loadInteger(generator, r10, lirOperand(generator.module, node, 0));
  loadThreadSlot(generator, rax);
  emitAluRegReg(emitter, X86Alu::Compare, rax, r10, true);
  int64_t done = emitJccRel32(emitter, X86Condition::NotEqual);
  emitMovImm(emitter, rax, 0);
  storeThreadSlot(generator, rax);
  patchRel32(emitter, done, emitter.position());
}

// Uses the registers in which `emitFirstBlock` hands over its fill: address in r10, second value
// in r11, size in rcx. The loads run one after another, so a later operand must not lie in a
// register that is already loaded.
void selectBlockRoutine(X64Generator& generator, const LirNode& node, BlockRoutine routine) {
  std::span<const Id<LirNode>> operands = lirOperands(generator.module, node);
  loadInteger(generator, r10, operands[0]);
  loadInteger(generator, r11, operands[1]);
  loadInteger(generator, rcx, operands[2]);
  emitBlockRoutineCall(generator, routine);
}

}  // namespace

// Expects the address of the block in r10. Besides storing it, this notes in `foreignThreads`
// whether the thread pointer came from elsewhere, except on Windows with the slot.
void emitSetThreadBlock(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  if (generator.keepsBlockInRegister()) {
    emitMovRegReg(emitter, r15, r10);
    return emitStoreImm(emitter, {.base = r10, .displacement = ThreadBlock::foreignThreads}, 8, 1);
  }
  if (generator.isWindows()) return storeThreadSlot(generator, r10);
  X86Memory owner{.base = r10, .displacement = ThreadBlock::foreignThreads};
  emitLoad(emitter, rax, owner, 8);
  emitTestRegReg(emitter, rax, rax, true);
  // Leaves before the two pushes, so its target lies behind the two pops.
  int64_t isKnown = emitJccRel32(emitter, X86Condition::NotEqual);
  // A program without the C library has no thread pointer yet.
  emitPush(emitter, rdi);
  emitPush(emitter, rsi);
  emitThreadPointerCall(emitter, getThreadPointer, ThreadBlock::foreignThreads);
  // The kernel has just written the thread pointer into this word. If it is 0, the block supplies
  // one and the word stays 0; otherwise the 1 below replaces the address.
  emitLoad(emitter, rax, owner, 8);
  emitTestRegReg(emitter, rax, rax, true);
  int64_t hasOne = emitJccRel32(emitter, X86Condition::NotEqual);
  emitThreadPointerCall(emitter, setThreadPointer, ThreadBlock::threadPlace);
  int64_t done = emitJmpRel32(emitter);
  patchRel32(emitter, hasOne, emitter.position());
  emitStoreImm(emitter, owner, 8, 1);
  patchRel32(emitter, done, emitter.position());
  emitPop(emitter, rsi);
  emitPop(emitter, rdi);
  patchRel32(emitter, isKnown, emitter.position());
  // Comes last because the slot is addressed relative to the thread pointer, which must exist by
  // now.
  storeThreadSlot(generator, r10);
}

void selectIntrinsic(X64Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  auto operand = [&](int i) { return lirOperand(generator.module, node, i); };
  switch (intrinsicKind(node)) {
    case LirIntrinsicKind::SquareRoot: {
      int place = resultRegister(generator, id, 0);
      emitSseArith(emitter, X86Sse::SquareRoot, place, floatIn(generator, operand(0), 0),
                   sizeOf(node.type));
      return storeResult(generator, id, place);
    }
    case LirIntrinsicKind::Floor: return selectRounding(generator, id, 9);
    case LirIntrinsicKind::Ceiling: return selectRounding(generator, id, 10);
    case LirIntrinsicKind::Truncate: return selectRounding(generator, id, 11);
    case LirIntrinsicKind::FrameAddress: return storeResult(generator, id, rbp);
    case LirIntrinsicKind::StackAddress: return storeResult(generator, id, rsp);
    case LirIntrinsicKind::Trap: return emitTrap(emitter);
    case LirIntrinsicKind::CopyMemory:
      return selectBlockRoutine(generator, node, BlockRoutine::CopyForward);
    case LirIntrinsicKind::MoveMemory:
      return selectBlockRoutine(generator, node, BlockRoutine::CopyOverlap);
    case LirIntrinsicKind::FillMemory:
      return selectBlockRoutine(generator, node, BlockRoutine::Fill);
    case LirIntrinsicKind::SystemCall: return selectSystemCall(generator, id);
    case LirIntrinsicKind::ReadThreadBlock:
      loadThreadBlockAddress(generator, rax);
      return storeResult(generator, id, rax);
    case LirIntrinsicKind::SetThreadBlock:
      loadInteger(generator, r10, operand(0));
      return emitSetThreadBlock(generator);
    case LirIntrinsicKind::EnterThreadBlock: return selectEnterThreadBlock(generator, node);
    case LirIntrinsicKind::LeaveThreadBlock:
      // The register belongs to the caller again when the function returns.
      if (!generator.keepsBlockInRegister()) selectLeaveThreadBlock(generator, node);
      return;
    case LirIntrinsicKind::AtomicAdd:
      loadInteger(generator, r10, operand(0));
      loadInteger(generator, rax, operand(1));
      // The exchange leaves the old content of memory in rax, so the result is the value before
      // the addition.
      emitLockXadd(emitter, {.base = r10}, rax);
      return storeResult(generator, id, rax);
    case LirIntrinsicKind::AtomicCompareAndSwap:
      loadInteger(generator, r10, operand(0));
      loadInteger(generator, rax, operand(1));
      loadInteger(generator, r11, operand(2));
      // The instruction compares memory with rax and writes r11 only if they are equal; rax ends
      // with the old content either way. Expecting 5 and writing 7, memory of 5 becomes 7 and the
      // result is 5; memory of 6 stays and the result is 6.
      emitLockCmpxchg(emitter, {.base = r10}, r11);
      return storeResult(generator, id, rax);
    case LirIntrinsicKind::MemoryFence: emitMfence(emitter); return emitPause(emitter);
  }
}

}  // namespace rung
