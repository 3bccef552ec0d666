/*
 * Emits the code that opens and closes stack frames, and works out where arguments, saved
 * registers and words of the thread block lie. `emitPrologue` runs in a fixed order: the check of
 * the stack limit, then the frame, then the parameters, which may need x29 to reach their slots.
 * `makeFrame` and `removeFrame` mirror each other and rely on `frameMemory` for the same
 * addresses. x16 and x17 serve as scratch registers throughout, so no incoming value may live in
 * them.
 */
#include <algorithm>

#include "arm64/arm64_generator.h"
#include "lir/runtime_layout.h"

namespace rung {
namespace {

constexpr int32_t smallFrame = 256;      // the limit leaves room for that much
constexpr int32_t uncheckedFrame = 128;  // of functions that call nothing
constexpr int32_t pageSize = 4096;

/// Compares the end of the new frame with the limit of the stack.
void emitStackLimitCheck(Arm64Generator& generator) {
  Arm64Emitter& emitter = generator.emitter;
  loadThreadWord(generator, x16, ThreadBlock::stackLimit);
  int end = sp;
  // A small frame compares sp itself, since the limit lies far enough above the real end. With 200
  // bytes sp is compared; with 1000 bytes it is sp - 1000 in x17.
  if (generator.frame.size > smallFrame) {
    emitAddImmediate(emitter, x17, sp, -int64_t(generator.frame.size));
    end = x17;
  }
  emitStackOp(emitter, Arm64Operation::Compare, xzr, end, x16);
  // Taken when the end lies below the limit, compared as unsigned addresses. The target is still
  // open, so the position is kept in `checkJump`.
  generator.checkJump = emitCondBranchPlaceholder(emitter, Arm64Condition::Lower);
}

/// Saves or restores two registers at once where they stand side by side.
void transferSaved(Arm64Generator& generator, std::vector<SavedRegister> saved, bool isFloat,
                   bool isSave) {
  Arm64Emitter& emitter = generator.emitter;
  Arm64Pair pair = isFloat  ? isSave ? Arm64Pair::StoreFloats : Arm64Pair::LoadFloats
                   : isSave ? Arm64Pair::StoreIntegers
                            : Arm64Pair::LoadIntegers;
  for (size_t i = 0; i < saved.size(); i++) {
    Arm64Memory place = frameMemory(generator, saved[i].displacement);
    // The list runs down from high to low displacements, so the next register lies 8 bytes below
    // this one and comes first in the pair. Registers at -8 and -16 become one pair at -16. A gap,
    // or an offset that does not fit a pair, falls back to single transfers.
    if (i + 1 < saved.size() && saved[i + 1].displacement == saved[i].displacement - 8 &&
        isPairOffset(place.offset - 8, 8)) {
      emitLoadStorePair(emitter, pair, saved[i + 1].number, saved[i].number, place.base,
                        place.offset - 8);
      i++;
    } else if (isFloat) {
      isSave ? emitFloatStore(emitter, saved[i].number, place, 8)
             : emitFloatLoad(emitter, saved[i].number, place, 8);
    } else {
      isSave ? emitStore(emitter, saved[i].number, place, 8)
             : emitLoad(emitter, saved[i].number, place, 8);
    }
  }
}

void transferCalleeSaved(Arm64Generator& generator, bool isSave) {
  std::vector<SavedRegister> integers;
  for (int reg : generator.frame.savedIntegers) {
    // The first saved integer register gets -8, the second -16, and so on. The floats bring their
    // own displacements in `savedFloats`.
    integers.push_back({reg, -8 * int32_t(integers.size() + 1)});
  }
  transferSaved(generator, integers, false, isSave);
  transferSaved(generator, generator.frame.savedFloats, true, isSave);
}

/// Moves the parameters to where the function wants them.
void placeParameters(Arm64Generator& generator) {
  Arm64Emitter& emitter = generator.emitter;
  std::vector<RegisterMove> integers;
  std::vector<RegisterMove> floats;
  std::vector<Id<LirNode>> onStack;
  for (Id<LirNode> id : generator.module.blocks[generator.blocks()[0]].nodes) {
    const LirNode& node = generator.at(id);
    ValueLocation location = generator.locations[id];
    if (node.kind != LirOpKind::Parameter || location.kind == LocationKind::None) continue;
    const ArgumentPlace& place = generator.parameterPlaces[size_t(node.immediate)];
    if (place.reg < 0) {
      // Waits until the register moves are done, because the wanted register may still hold
      // another incoming argument. One that is not wanted in a register needs no code.
      if (location.kind == LocationKind::Register) onStack.push_back(id);
    } else if (location.kind == LocationKind::Register) {
      (place.isFloat ? floats : integers).push_back({location.data, place.reg});
    } else if (place.isFloat) {
      // Stores are emitted at once, ahead of the moves below, which may overwrite the argument
      // registers.
      emitFloatStore(emitter, place.reg, frameMemory(generator, location.data), 8);
    } else {
      emitStore(emitter, place.reg, frameMemory(generator, location.data), 8);
    }
  }
  // The moves count as simultaneous: with x0 to x1 and x1 to x0, doing one after the other would
  // lose a value. The spare is x17 for integers and v17 for floats.
  emitParallelMoves(emitter, std::move(integers), x17, false);
  emitParallelMoves(emitter, std::move(floats), 17, true);
  for (Id<LirNode> id : onStack) {
    const LirNode& node = generator.at(id);
    int32_t offset = generator.parameterPlaces[size_t(node.immediate)].offset;
    Arm64Memory home = frameMemory(generator, offset);
    int reg = generator.locations[id].data;
    isFloatNode(node) ? emitFloatLoad(emitter, reg, home, sizeOf(node.type))
                      : emitLoad(emitter, reg, home, sizeOf(node.type));
  }
}

}  // namespace

void emitFrameAllocation(Arm64Emitter& emitter, int32_t size) {
  // Goes down a page at a time and writes to each, so that a large frame cannot step over a guard
  // page. A size of 10000 gives 2 rounds and leaves 1808 bytes for the single step below. Changes
  // x17.
  if (size >= pageSize) {
    emitMovImmediate(emitter, x17, size / pageSize);
    int64_t loop = emitter.position();
    emitAddImmediate(emitter, sp, sp, -pageSize);
    emitStore(emitter, xzr, {.base = sp}, 8);
    emitAddImmediate(emitter, x17, x17, -1);
    patchBranch(emitter, emitCompareBranchPlaceholder(emitter, x17, true), loop);
    size %= pageSize;
  }
  if (size > 0) emitAddImmediate(emitter, sp, sp, -size);
}

std::vector<ArgumentPlace> argumentPlaces(const Arm64Generator& generator,
                                          std::span<const LirValueType> types,
                                          const LirSignature* signature,
                                          LirCallConvention convention) {
  // The address of a large result travels in x8 and so takes none of the argument registers. A
  // null signature means no such address.
  bool hasResultAddress =
      signature != nullptr && signature->resultClass == LirResultClass::HiddenRegister;
  bool isPacked = generator.platform == Platform::MacOs && convention != LirCallConvention::Own;
  return platformPlaces(types, signature,
                        {.integers = arm64ArgumentRegisters,
                         .floats = arm64FloatArguments,
                         .resultAddress = hasResultAddress ? int(x8) : noRegister,
                         .packsStack = isPacked});
}

int32_t stackBytesOf(std::span<const ArgumentPlace> places) {
  int32_t bytes = 0;
  for (const ArgumentPlace& place : places) {
    // Each stack argument counts as 8 bytes from its offset, and the furthest end wins: offsets 0
    // and 8 give 16. With all arguments in registers the result is 0.
    if (place.reg < 0) bytes = std::max(bytes, place.offset + 8);
  }
  return bytes;
}

// Displacements count from sp as it was on entry, while x29 stands `outgoingBytes` above the new
// sp. With a frame of 96, 32 outgoing bytes and displacement -8 the offset is -8 + 96 - 32 = 56.
// Negative ones lie in the frame, others in the stack arguments of the caller.
Arm64Memory frameMemory(const Arm64Generator& generator, int32_t displacement) {
  return {.base = x29,
          .offset = int64_t(displacement) + generator.frame.size - generator.outgoingBytes};
}

void loadThreadBlockAddress(Arm64Generator& generator, int reg) {
  if (generator.reservedRegister != noRegister) {
    return emitMove(generator.emitter, reg, generator.reservedRegister);
  }
  emitSymbolAddress(generator.emitter, reg, generator.module.threadBlock);
}

void loadThreadWord(Arm64Generator& generator, int reg, int64_t word) {
  if (generator.reservedRegister != noRegister) {
    return emitLoad(generator.emitter, reg, {.base = generator.reservedRegister, .offset = word},
                    8);
  }
  emitLoadSymbolSlot(generator.emitter, reg, generator.module.threadBlock, word);
}

bool needsStackCheck(const Arm64Generator& generator) {
  const FunctionFrame& frame = generator.frame;
  // A function without calls may use up to 128 bytes unchecked; one that makes calls is checked
  // whatever its size. Functions with the platform's convention are left out.
  return generator.module.stackChecks && !frame.usesPlatformConvention &&
         !generator.module.noStackCheck.contains(generator.function) &&
         (frame.makesCalls || frame.size > uncheckedFrame);
}

void emitPrologue(Arm64Generator& generator) {
  Arm64Emitter& emitter = generator.emitter;
  generator.checkJump = -1;
  if (needsStackCheck(generator)) emitStackLimitCheck(generator);
  // Marks the place behind the check but before the frame, where sp and the argument registers are
  // still as the caller left them.
  generator.checkResume = emitter.position();
  if (hasFrame(generator, generator.currentBlock)) makeFrame(generator);
  placeParameters(generator);
}

void makeFrame(Arm64Generator& generator) {
  Arm64Emitter& emitter = generator.emitter;
  int32_t size = generator.frame.size;
  int32_t outgoing = generator.outgoingBytes;
  // One instruction can lower sp and store the pair only when the pair belongs at the very bottom
  // and the size fits its offset. Otherwise x29 and x30 go above the outgoing arguments, which
  // need the bottom for calls.
  if (outgoing == 0 && size <= largestFrameUpdate) {
    emitUpdatingPair(emitter, Arm64Pair::StoreIntegers, Arm64Update::Before, x29, x30, sp, -size);
    emitMoveWithSp(emitter, x29, sp);
  } else {
    emitFrameAllocation(emitter, size);
    emitAddImmediate(emitter, x16, sp, outgoing);
    emitLoadStorePair(emitter, Arm64Pair::StoreIntegers, x29, x30, x16, 0);
    emitMove(emitter, x29, x16);
  }
  // Comes last because the slots are addressed through x29.
  transferCalleeSaved(generator, true);
}

void removeFrame(Arm64Generator& generator) {
  Arm64Emitter& emitter = generator.emitter;
  int32_t outgoing = generator.outgoingBytes;
  int32_t rest = generator.frame.size - outgoing;
  // Has to run while x29 still points into this frame; the pair load below replaces it with the
  // caller's.
  transferCalleeSaved(generator, false);
  // x29 marks the end of the outgoing area, so this drops that area. With a frame of 96 and 32
  // outgoing bytes, 64 are left to release with the pair.
  if (outgoing > 0) emitMoveWithSp(emitter, sp, x29);
  if (rest <= largestFrameUpdate) {
    return emitUpdatingPair(emitter, Arm64Pair::LoadIntegers, Arm64Update::After, x29, x30, sp,
                            rest);
  }
  emitLoadStorePair(emitter, Arm64Pair::LoadIntegers, x29, x30, sp, 0);
  emitAddImmediate(emitter, sp, sp, rest);
}

void emitParallelMoves(Arm64Emitter& emitter, std::vector<RegisterMove> moves, int spare,
                       bool isFloat) {
  emitInOrder(std::move(moves), spare, [&emitter, isFloat](const RegisterMove& move) {
    isFloat ? emitFloatMove(emitter, move.to, move.from) : emitMove(emitter, move.to, move.from);
  });
}

void enterCallFrame(Arm64Generator& generator) {
  // A block that already has the frame needs nothing. Otherwise x29 and x30 are saved just around
  // the call, since the call overwrites x30. `leaveCallFrame` tests the same condition, so both
  // must run with the same `currentBlock`, or sp ends up shifted.
  if (hasFrame(generator, generator.currentBlock)) return;
  emitUpdatingPair(generator.emitter, Arm64Pair::StoreIntegers, Arm64Update::Before, x29, x30, sp,
                   -generator.frame.size);
  emitMoveWithSp(generator.emitter, x29, sp);
}

void leaveCallFrame(Arm64Generator& generator) {
  if (hasFrame(generator, generator.currentBlock)) return;
  emitUpdatingPair(generator.emitter, Arm64Pair::LoadIntegers, Arm64Update::After, x29, x30, sp,
                   generator.frame.size);
}

}  // namespace rung
