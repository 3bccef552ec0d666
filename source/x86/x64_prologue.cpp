/*
 * Emits the code that runs at the start and end of a function and around calls made without a full
 * frame. `emitPrologue` checks the stack limit, builds the frame and then moves the parameters;
 * `removeFrame` undoes `makeFrame`, and `leaveCallFrame` undoes `enterCallFrame`, in exactly the
 * opposite order. They share the sizes and register lists in `generator.frame`, and
 * `emitter.hasFramePointer` records whether rbp points to a frame. Helpers for the thread slot and
 * for moving many registers at once complete it.
 */
#include <algorithm>

#include "lir/runtime_layout.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr int32_t smallFrame = 256;      // the limit leaves room for that much
constexpr int32_t uncheckedFrame = 128;  // of functions that call nothing

struct ThreadSlot {
  X86Segment segment = X86Segment::Fs;
  int32_t displacement = 0;
};

// Loading and storing both go through this choice, so they always agree on where the thread keeps
// its block.
ThreadSlot threadSlot(const X64Generator& generator) {
  return generator.isWindows() ? ThreadSlot{X86Segment::Gs, 0x28} : ThreadSlot{X86Segment::Fs, -8};
}

/// Compares the end of the new frame with the limit of the stack.
void emitStackLimitCheck(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  // The 8 bytes are for rbp, which is pushed in addition to the frame; the saved registers are
  // already part of its size.
  int32_t needed = generator.frame.size + 8;
  X86Memory limit{.displacement = int32_t(ThreadBlock::stackLimit),
                  .symbol = generator.module.threadBlock};
  if (generator.module.usesThreads) {
    loadThreadBlockAddress(generator, r11);
    limit = {.base = r11, .displacement = int32_t(ThreadBlock::stackLimit)};
  }
  // A small frame can compare rsp itself, because the limit leaves 256 bytes below it. A size of
  // 248 still counts as small, since 248 + 8 = 256.
  if (needed <= smallFrame) {
    emitAluRegMem(emitter, X86Alu::Compare, rsp, limit, true);
  } else if (generator.module.usesThreads) {
    // r11 holds the address of the block and is then reused for the limit. Adding the needed bytes
    // to the limit asks the same question as subtracting them from rsp, without another register.
    emitLoad(emitter, r11, limit, 8);
    emitLea(emitter, r11, {.base = r11, .displacement = needed});
    emitAluRegReg(emitter, X86Alu::Compare, rsp, r11, true);
  } else {
    emitLea(emitter, r11, {.base = rsp, .displacement = -needed});
    emitAluRegMem(emitter, X86Alu::Compare, r11, limit, true);
  }
  // Addresses are unsigned, hence `Below`. The target is still open, and `checkJump` keeps the
  // place to fill in.
  generator.checkJump = emitJccRel32(emitter, X86Condition::Below);
}

/// Moves the parameters to where the function wants them.
void placeParameters(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  std::vector<RegisterMove> integers;
  std::vector<RegisterMove> floats;
  std::vector<Id<LirNode>> fromStack;
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    if (node.kind != LirOpKind::Parameter) return;
    ValueLocation location = generator.locations[id];
    ArgumentPlace place = generator.parameterPlaces[size_t(node.immediate)];
    if (location.kind == LocationKind::None) return;
    // A parameter that came on the stack and does not want a register needs no code here.
    if (place.reg < 0) {
      if (location.kind == LocationKind::Register) fromStack.push_back(id);
    } else if (location.kind == LocationKind::Register) {
      (place.isFloat ? floats : integers).push_back({location.data, place.reg});
    } else if (place.isFloat) {
      // Stores to the frame are emitted at once, while the argument registers still hold what the
      // caller passed. Moves between registers are collected, since one may overwrite the source
      // of another.
      emitSseStore(emitter, place.reg, frameSlot(location.data), 8);
    } else {
      emitStore(emitter, place.reg, frameSlot(location.data), 8);
    }
  });
  emitIntegerMoves(emitter, std::move(integers));
  emitFloatMoves(emitter, std::move(floats));
  // Loads from the stack come last, because their targets may be registers whose arguments had to
  // be moved away first.
  for (Id<LirNode> id : fromStack) {
    const LirNode& node = generator.at(id);
    int32_t offset = generator.parameterPlaces[size_t(node.immediate)].offset;
    X86Memory home = frameSlot(x64Rules.firstStackArgument + offset);
    if (isFloatNode(node)) {
      emitSseLoad(emitter, generator.locations[id].data, home, sizeOf(node.type));
    } else {
      emitLoad(emitter, generator.locations[id].data, home, 8);
    }
  }
}

/// Behind saved registers the frame of a call needs the return address of the function once more,
/// or twice to lie straight.
int repeatedAddresses(const X64Generator& generator) {
  size_t saved = generator.frame.savedIntegers.size();
  if (saved == 0 || !hasFrame(generator, generator.currentBlock)) return 0;
  // If rsp was a multiple of 16 before the call, it is 8 off on entry. One saved register, one
  // repeated address and rbp add 24 bytes, two saved registers need two addresses and add 40;
  // either way rbp ends on a multiple of 16.
  return saved % 2 == 0 ? 2 : 1;
}

}  // namespace

void loadThreadSlot(X64Generator& generator, int to) {
  ThreadSlot slot = threadSlot(generator);
  emitSegmentLoad(generator.emitter, to, slot.segment, slot.displacement);
}

void storeThreadSlot(X64Generator& generator, int from) {
  ThreadSlot slot = threadSlot(generator);
  emitSegmentStore(generator.emitter, from, slot.segment, slot.displacement);
}

// Changes only the given register. Without threads there is one block at a fixed place; otherwise
// its address is in r15 or in the slot of the thread.
void loadThreadBlockAddress(X64Generator& generator, int reg) {
  if (!generator.module.usesThreads) {
    emitLea(generator.emitter, reg, {.symbol = generator.module.threadBlock});
  } else if (generator.keepsBlockInRegister()) {
    emitMovRegReg(generator.emitter, reg, r15);
  } else {
    loadThreadSlot(generator, reg);
  }
}

bool needsStackCheck(const X64Generator& generator) {
  const FunctionFrame& frame = generator.frame;
  // A function without calls may use up to 128 bytes unchecked: a frame of 120 passes, one of 128
  // needs 136 and is checked.
  return generator.module.stackChecks && !frame.usesPlatformConvention &&
         !generator.module.noStackCheck.contains(generator.function) &&
         (frame.makesCalls || frame.size + 8 > uncheckedFrame);
}

void emitPrologue(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  // -1 means that there is no check and so no jump to fill in.
  generator.checkJump = -1;
  // Runs before anything is pushed, so the jump leaves with the stack and the argument registers
  // as the caller set them.
  if (needsStackCheck(generator)) emitStackLimitCheck(generator);
  generator.checkResume = emitter.position();
  emitter.hasFramePointer = hasFrame(generator, generator.currentBlock);
  if (emitter.hasFramePointer) makeFrame(generator);
  if (generator.frame.usesPlatformConvention) {
    emitPlatformParameters(generator);
  } else {
    placeParameters(generator);
  }
}

void makeFrame(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  const FunctionFrame& frame = generator.frame;
  if (!generator.onlySavesRegisters) {
    emitPush(emitter, rbp);
    emitMovRegReg(emitter, rbp, rsp);
    emitter.hasFramePointer = true;
  }
  for (int reg : frame.savedIntegers) emitPush(emitter, reg);
  if (generator.onlySavesRegisters) return;
  // The pushes above have already taken their share: of a frame of 64 bytes with three saved
  // registers, 40 remain.
  int32_t rest = frame.size - int32_t(frame.savedIntegers.size()) * 8;
  if (frame.usesPlatformConvention) {
    emitAluImm(emitter, X86Alu::Subtract, rsp, rest, true);
  } else {
    emitFrameAllocation(emitter, rest, r11);
  }
  // These slots lie in the space just taken, so the stores have to follow the allocation.
  for (const SavedRegister& saved : frame.savedFloats) {
    emitMovupsStore(emitter, saved.number, frameSlot(saved.displacement));
  }
}

void removeFrame(X64Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  const FunctionFrame& frame = generator.frame;
  if (!generator.onlySavesRegisters) {
    // The floats are read back while their slots still belong to the frame, before rsp moves up.
    for (const SavedRegister& saved : frame.savedFloats) {
      emitMovupsLoad(emitter, saved.number, frameSlot(saved.displacement));
    }
    int32_t rest = frame.size - int32_t(frame.savedIntegers.size()) * 8;
    emitAluImm(emitter, X86Alu::Add, rsp, rest, true);
  }
  // The last register pushed is on top, so the list is read backwards, and rbp follows at the end.
  std::for_each(frame.savedIntegers.rbegin(), frame.savedIntegers.rend(),
                [&emitter](int reg) { emitPop(emitter, reg); });
  if (!generator.onlySavesRegisters) emitPop(emitter, rbp);
}

void enterCallFrame(X64Generator& generator) {
  bool isFramed = hasFrame(generator, generator.currentBlock);
  // A complete frame already serves for calls. The rest is for blocks with no frame or with saved
  // registers only.
  if (isFramed && !generator.onlySavesRegisters) return;
  X86Emitter& emitter = generator.emitter;
  for (int i = 0; i < repeatedAddresses(generator); i++) {
    auto saved = int32_t(generator.frame.savedIntegers.size());
    // The first push reaches over the saved registers to the return address, and a second one
    // copies the copy on top. With two saved registers these are [rsp + 16] and then [rsp]. The
    // address thus lies right above rbp, as in an ordinary frame.
    emitPushMem(emitter, {.base = rsp, .displacement = i == 0 ? saved * 8 : 0});
  }
  emitPush(emitter, rbp);
  emitMovRegReg(emitter, rbp, rsp);
  emitter.hasFramePointer = true;
  emitAluImm(emitter, X86Alu::Subtract, rsp, generator.frame.size, true);
}

void leaveCallFrame(X64Generator& generator) {
  // The same condition as in `enterCallFrame`, so both act or neither does; the block must not
  // change in between.
  if (hasFrame(generator, generator.currentBlock) && !generator.onlySavesRegisters) return;
  X86Emitter& emitter = generator.emitter;
  emitAluImm(emitter, X86Alu::Add, rsp, generator.frame.size, true);
  emitPop(emitter, rbp);
  emitter.hasFramePointer = false;
  int addresses = repeatedAddresses(generator);
  // The repeated addresses are skipped rather than popped, which leaves all other registers alone.
  if (addresses > 0) emitAluImm(emitter, X86Alu::Add, rsp, addresses * 8, true);
}

// The moves count as happening at the same time. rax is given as the spare register, so it must
// not hold anything that is still needed.
void emitIntegerMoves(X86Emitter& emitter, std::vector<RegisterMove> moves) {
  emitInOrder(std::move(moves), int(rax),
              [&emitter](const RegisterMove& move) { emitMovRegReg(emitter, move.to, move.from); });
}

void emitFloatMoves(X86Emitter& emitter, std::vector<RegisterMove> moves) {
  auto isMove = [&moves](int to, int from) {
    return std::any_of(moves.begin(), moves.end(), [&](const RegisterMove& move) {
      return move.to == to && move.from == from;
    });
  };
  // Values live in xmm2 and xmm3, too: only these two can change places, and no register is spare.
  if (isMove(2, 3) && isMove(3, 2)) {
    // Three exclusive ors exchange a and b without a third register: xmm2 becomes a ^ b, xmm3
    // becomes a, and xmm2 becomes b.
    emitXorps(emitter, 2, 3);
    emitXorps(emitter, 3, 2);
    emitXorps(emitter, 2, 3);
    for (RegisterMove& move : moves) {
      // The contents have changed places, so each move that reads one of the two must now read the
      // other: 5 - 2 = 3 and 5 - 3 = 2. The exchange itself turns into moves of a register to
      // itself.
      if (move.from == 2 || move.from == 3) move.from = 5 - move.from;
    }
  }
  constexpr int noSpare = -1;
  emitInOrder(std::move(moves), noSpare,
              [&emitter](const RegisterMove& move) { emitMovaps(emitter, move.to, move.from); });
}

}  // namespace rung
