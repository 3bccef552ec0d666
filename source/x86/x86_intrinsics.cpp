/*
 * Selects the instructions for intrinsics in one switch over their kinds. Addresses and the result
 * of a system call pass through edx:eax to storePair, a square root goes through storeFloat. Block
 * operations load three operands into the registers that the runtime routines expect and store no
 * result. The kinds for thread blocks, atomic operations and fences end in a trap, except for
 * reading the thread block, whose address is a symbol.
 */
#include "x86/x86_generator.h"

namespace rung {
namespace {

/// The number goes into eax, the arguments into the other registers.
void selectSystemCall(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  constexpr int registers[] = {eax, ebx, ecx, edx, esi, edi, ebp};
  std::span<const Id<LirNode>> operands = lirOperands(generator.module, generator.at(id));
  for (int reg : {ebx, esi, edi, ebp}) emitPush(emitter, reg);
  // All operands are pushed before a register gets its new value, since operands can live in ebx,
  // esi or edi and slots are found through ebp. With three operands the last is pushed first, so
  // the pops fill eax, ebx and ecx in this order. There are registers for at most seven.
  for (size_t i = operands.size(); i-- > 0;) pushLow(generator, operands[i]);
  for (size_t i = 0; i < operands.size(); i++) emitPop(emitter, registers[i]);
  emitInt80(emitter);
  // ebp has to be back before storePair, which may need it to find the slot of the result.
  for (int reg : {ebp, edi, esi, ebx}) emitPop(emitter, reg);
  emitCqo(emitter);
  storePair(generator, id);
}

void selectBlockRoutine(X86Generator& generator, const LirNode& node, X86Routine routine) {
  std::span<const Id<LirNode>> operands = lirOperands(generator.module, node);
  loadLow(generator, eax, operands[0]);
  loadLow(generator, edx, operands[1]);
  // The count comes last, because lowerHalf can make an address in ecx.
  loadLow(generator, ecx, operands[2]);
  emitRoutineCall(generator, routine);
}

void storeAddress(X86Generator& generator, Id<LirNode> id) {
  // Addresses extend without a sign: 0xFFFF0000 becomes 0x00000000FFFF0000.
  emitMovImm(generator.emitter, edx, 0);
  storePair(generator, id);
}

}  // namespace

void selectIntrinsic(X86Generator& generator, Id<LirNode> id) {
  X86Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(id);
  switch (intrinsicKind(node)) {
    case LirIntrinsicKind::SquareRoot: {
      int place = resultRegister(generator, id, 0);
      int operand = floatIn(generator, lirOperand(generator.module, node, 0), 0);
      emitSseArith(emitter, X86Sse::SquareRoot, place, operand, sizeOf(node.type));
      return storeFloat(generator, id, place);
    }
    case LirIntrinsicKind::Floor: return selectRounding(generator, id, 9);
    case LirIntrinsicKind::Ceiling: return selectRounding(generator, id, 10);
    case LirIntrinsicKind::Truncate: return selectRounding(generator, id, 11);
    case LirIntrinsicKind::FrameAddress:
      emitMovRegReg(emitter, eax, ebp);
      return storeAddress(generator, id);
    case LirIntrinsicKind::StackAddress:
      emitMovRegReg(emitter, eax, esp);
      return storeAddress(generator, id);
    case LirIntrinsicKind::CopyMemory:
      return selectBlockRoutine(generator, node, X86Routine::CopyForward);
    case LirIntrinsicKind::MoveMemory:
      return selectBlockRoutine(generator, node, X86Routine::CopyOverlap);
    case LirIntrinsicKind::FillMemory: return selectBlockRoutine(generator, node, X86Routine::Fill);
    case LirIntrinsicKind::SystemCall: return selectSystemCall(generator, id);
    case LirIntrinsicKind::ReadThreadBlock:
      emitMovSymbol(emitter, eax, generator.module.threadBlock);
      return storeAddress(generator, id);
    // Programs for this processor have one thread.
    case LirIntrinsicKind::SetThreadBlock:
    case LirIntrinsicKind::EnterThreadBlock:
    case LirIntrinsicKind::LeaveThreadBlock:
    case LirIntrinsicKind::AtomicAdd:
    case LirIntrinsicKind::AtomicCompareAndSwap:
    case LirIntrinsicKind::MemoryFence:
    case LirIntrinsicKind::Trap: return emitTrap(emitter);
  }
}

}  // namespace rung
