/*
 * Builds and removes the stack frame of a function. The prologue first compares the stack with its
 * limit, then sets ebp, saves registers, allocates the frame and loads the parameters that live in
 * registers. From then on ebp is the fixed point: the epilogue and resetStackPointer compute esp
 * from it, so neither depends on what esp was before. needsStackCheck reads the frame and
 * neededBytes, which have to be settled by then.
 */
#include <algorithm>

#include "lir/runtime_layout.h"
#include "x86/x86_generator.h"

namespace rung {
namespace {

// Below the limit stand 256 free bytes: for a small frame, for the frame of a function that calls
// nothing, and for what single operations push.
constexpr int32_t smallFrame = 100;
// A small frame of 100 bytes that calls such a function with 64 still leaves 92 of the 256 bytes.
constexpr int32_t uncheckedFrame = 64;

/// Compares the end of what the function needs with the limit of the stack.
void emitStackLimitCheck(X86Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  X86Memory limit{.displacement = int32_t(ThreadBlock::stackLimit),
                  .symbol = generator.module.threadBlock};
  // Up to 100 needed bytes, esp itself is compared and the frame may reach below the limit. From
  // 101 on, the end is computed in eax, which is free because arguments come on the stack.
  int reg = esp;
  if (generator.neededBytes > smallFrame) {
    reg = eax;
    emitLea(emitter, eax, {.base = esp, .displacement = -generator.neededBytes});
  }
  emitAluRegMem(emitter, X86Alu::Compare, reg, limit, false);
  generator.checkJump = emitJccRel32(emitter, X86Condition::Below);
}

int32_t savedBytes(const X86Generator& generator) {
  return 4 * int32_t(generator.frame.savedIntegers.size());
}

}  // namespace

bool needsStackCheck(const X86Generator& generator) {
  return generator.module.stackChecks && !generator.frame.usesPlatformConvention &&
         !generator.module.noStackCheck.contains(generator.function) &&
         (generator.frame.makesCalls || generator.neededBytes > uncheckedFrame);
}

void emitPrologue(X86Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  // The generator serves one function after another, so the jump of the last one must not remain.
  generator.checkJump = -1;
  if (needsStackCheck(generator)) emitStackLimitCheck(generator);
  // The frame has not begun here: esp still points to the return address, as the growth routine
  // expects when it copies the arguments.
  generator.checkResume = emitter.position();
  emitPush(emitter, ebp);
  emitMovRegReg(emitter, ebp, esp);
  emitEarlyTest(generator, emitJccRel32);
  for (int reg : generator.frame.savedIntegers) emitPush(emitter, reg);
  // The size of the frame includes the saved registers: of 40 bytes with three registers, 12 are
  // pushed and 28 remain.
  emitFrameAllocation(emitter, generator.frame.size - savedBytes(generator), eax);
  // Not all foreign code keeps the stack at a multiple of 16.
  if (generator.frame.usesPlatformConvention) {
    emitAluImm(emitter, X86Alu::And, esp, -16, false);
  }
  // This has to follow the pushes, since it overwrites ebx, esi and edi, which hold values of the
  // caller until then.
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    ValueLocation location = generator.locations[id];
    if (node.kind != LirOpKind::Parameter || location.kind != LocationKind::Register) return;
    int32_t offset = generator.parameterPlaces[size_t(node.immediate)].offset;
    X86Memory home = frameHalf(x86Rules.firstStackArgument + offset);
    isFloatNode(node) ? emitSseLoad(emitter, location.data, home, sizeOf(node.type))
                      : emitLoad(emitter, location.data, home, 4);
  });
}

void emitEpilogue(X86Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  const std::vector<int>& saved = generator.frame.savedIntegers;
  if (saved.empty()) {
    emitMovRegReg(emitter, esp, ebp);
  } else {
    emitLea(emitter, esp, {.base = ebp, .displacement = -savedBytes(generator)});
    std::for_each(saved.rbegin(), saved.rend(), [&emitter](int reg) { emitPop(emitter, reg); });
  }
  emitPop(emitter, ebp);
  emitRet(emitter, generator.argumentBytes);
}

// Has to repeat the rounding of the prologue, or esp would differ from its value at the start of
// the body.
void resetStackPointer(X86Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  emitLea(emitter, esp, {.base = ebp, .displacement = -generator.frame.size});
  if (generator.frame.usesPlatformConvention) {
    emitAluImm(emitter, X86Alu::And, esp, -16, false);
  }
}

}  // namespace rung
