#include "x86/common_selection.h"

#include "support/arithmetic.h"

namespace rung {

void emitUnrolledFill(X86Emitter& emitter, const X86Memory& to, int64_t byte, int64_t count) {
  if (byte == 0 && count > 15) {
    emitXorps(emitter, 0, 0);
    for (int64_t offset = 0; offset < count; offset += 16) {
      emitMovupsStore(emitter, 0, withOffset(to, int32_t(std::min(offset, count - 16))));
    }
    return;
  }
  int64_t bytes = multiplyWrapping(byte, 0x0101010101010101);
  emitMovImm(emitter, rax, emitter.is64 ? bytes : int64_t(uint32_t(bytes)));
  forEachPiece(count, emitter.is64 ? 8 : 4, [&](int32_t offset, int size) {
    emitStore(emitter, rax, withOffset(to, offset), size);
  });
}

void emitFrameAllocation(X86Emitter& emitter, int32_t size, int scratch) {
  constexpr int32_t pageSize = 4096;
  bool wide = emitter.is64;
  if (size >= pageSize) {
    emitMovImm(emitter, scratch, size / pageSize);
    int64_t loop = emitter.position();
    emitAluImm(emitter, X86Alu::Subtract, rsp, pageSize, wide);
    emitTestMemReg(emitter, {.base = rsp}, rax, true);
    emitAluImm(emitter, X86Alu::Subtract, scratch, 1, wide);
    patchRel32(emitter, emitJccRel32(emitter, X86Condition::NotEqual), loop);
    size %= pageSize;
  }
  if (size > 0) emitAluImm(emitter, X86Alu::Subtract, rsp, size, wide);
}

void emitOverflowingFunction(X86Emitter& emitter, const LowIrModule& module,
                             const LirFunction& function) {
  int64_t start = emitter.position();
  defineSymbol(emitter.object, function.symbol, SectionKind::Code, start);
  emitPush(emitter, rbp);
  emitMovRegReg(emitter, rbp, rsp);
  int64_t loop = emitter.position();
  emitAluImm(emitter, X86Alu::Subtract, rsp, 32, emitter.is64);
  if (Id<LirFunction> report = module.stackOverflowFunction) {
    emitAluImm(emitter, X86Alu::And, rsp, -16, emitter.is64);
    emitCallRel32(emitter, module.functions[report].symbol);
  } else {
    // Runs into the page below the stack, as other functions do.
    emitTestMemReg(emitter, {.base = rsp}, rax, true);
    patchRel32(emitter, emitJmpRel32(emitter), loop);
  }
  emitTrap(emitter);
  emitter.object.functions.push_back({start, emitter.position(), function.text, function.linkName});
}

void emitPhiMove(X86Emitter& emitter, const PhiMove& move) {
  const auto& [to, from] = move;
  auto isSlot = [](const PhiPlace& place) { return place.location.kind == LocationKind::Slot; };
  int size = emitter.is64 ? 8 : 4;  // of a register for integers
  int32_t toData = to.location.data;
  int32_t fromData = from.location.data;
  bool isWide = to.isWide || from.isWide;
  int floatSize = isWide ? 16 : 8;
  if (isSlot(to) && isSlot(from)) {
    emitLoad(emitter, rax, frameSlot(fromData), size);
    if (!emitter.is64) emitLoad(emitter, rdx, frameSlot(fromData + 4), size);
    emitStore(emitter, rax, frameSlot(toData), size);
    if (!emitter.is64) emitStore(emitter, rdx, frameSlot(toData + 4), size);
    if (!isWide) return;
    emitLoad(emitter, rax, frameSlot(fromData + 8), size);
    emitStore(emitter, rax, frameSlot(toData + 8), size);
  } else if (isSlot(to)) {
    from.isFloat ? emitSseStore(emitter, fromData, frameSlot(toData), floatSize)
                 : emitStore(emitter, fromData, frameSlot(toData), size);
  } else if (isSlot(from)) {
    to.isFloat ? emitSseLoad(emitter, toData, frameSlot(fromData), floatSize)
               : emitLoad(emitter, toData, frameSlot(fromData), size);
  } else if (to.isFloat && from.isFloat) {
    emitMovaps(emitter, toData, fromData);
  } else if (to.isFloat) {
    emitMovGprToXmm(emitter, toData, fromData, size);
  } else if (from.isFloat) {
    emitMovXmmToGpr(emitter, toData, fromData, size);
  } else {
    emitMovRegReg(emitter, toData, fromData);
  }
}

}  // namespace rung
