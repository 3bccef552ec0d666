/*
 * Generates the code of one function, and describes the registers and calls of the architecture to
 * the shared planner. Planning comes first: argument places, then the shared frame plan, then the
 * decisions about frame and branch ranges made here, which read both. Emission follows, with an
 * optional growth stub ahead of the entry, then the prologue and the blocks. Branches, jump table
 * entries and the jumps to and from the stub are patched last, when their targets have positions.
 * All of this works on the one generator, whose state for the previous function has to be reset or
 * overwritten.
 */
#include <algorithm>

#include "arm64/arm64_generator.h"

namespace rung {
namespace {

// Five instructions of 4 bytes, as `emitGrowthStub` emits them. The alignment of the entry counts
// on this number, so both must change together.
constexpr int stubSize = 20;

/// Up to these sums of nodes, operands and copied pieces of 32 bytes, branches that reach 32 KiB or
/// 1 MiB are enough.
constexpr int64_t nearBranchNodes = 400;
constexpr int64_t plainBranchNodes = 4000;

constexpr int32_t frameRecordBytes = 16;  // x29 and x30

// The shared planner hands its callbacks a plain `FunctionPlan`; the cast holds only because the
// plans here are part of an `Arm64Generator`.
const Arm64Generator& generatorOf(const FunctionPlan& plan) {
  return static_cast<const Arm64Generator&>(plan);
}

int32_t outgoingBytesOf(const FunctionPlan& plan, const LirNode& call) {
  std::vector<LirValueType> types;
  std::span<const Id<LirNode>> operands = lirOperands(plan.module, call);
  for (Id<LirNode> argument : operands.first(size_t(lirCallArgumentCount(plan.module, call)))) {
    types.push_back(plan.at(argument).type);
  }
  // Up to eight arguments fit into registers whatever their mix of integers and floats, so the
  // places need not be worked out. A call with a signature takes the full way.
  if (types.size() <= std::size(arm64ArgumentRegisters) && !lirCallSignature(call)) return 0;
  int32_t bytes = stackBytesOf(argumentPlaces(generatorOf(plan), types, signatureOf(plan, call),
                                              LirCallConvention(call.code)));
  // Rounds up to the 16 bytes by which sp must be aligned: 24 becomes 39 & -16 = 32.
  return (bytes + 15) & -16;
}

int32_t argumentBytesOf(const FunctionPlan& plan, const LirNode& call) {
  return frameRecordBytes + outgoingBytesOf(plan, call);
}

/// Foreign calls keep what switches the stack back.
int32_t callAreaBytesOf(const FunctionPlan&, const LirNode& call) {
  return LirCallConvention(call.code) == LirCallConvention::Own ? 0 : 8;
}

/// Whether the operation needs x30 or the frame.
bool needsFrameRecord(const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return true;
    case LirOpKind::Copy:
    // Larger blocks go through a routine, whose call overwrites x30. 128 bytes are still unrolled,
    // 129 are not.
    case LirOpKind::Fill: return node.immediate > arm64UnrolledBytes;
    case LirOpKind::Intrinsic:
      // Lists the kinds without a default case, so that a compiler that checks switches over enums
      // can point out a new one.
      switch (intrinsicKind(node)) {
        case LirIntrinsicKind::CopyMemory:
        case LirIntrinsicKind::MoveMemory:
        case LirIntrinsicKind::FillMemory:
        case LirIntrinsicKind::FrameAddress:
        case LirIntrinsicKind::StackAddress:
        case LirIntrinsicKind::EnterThreadBlock: return true;
        case LirIntrinsicKind::SquareRoot:
        case LirIntrinsicKind::Floor:
        case LirIntrinsicKind::Ceiling:
        case LirIntrinsicKind::Truncate:
        case LirIntrinsicKind::Trap:
        case LirIntrinsicKind::SystemCall:
        case LirIntrinsicKind::ReadThreadBlock:
        case LirIntrinsicKind::SetThreadBlock:
        case LirIntrinsicKind::AtomicAdd:
        case LirIntrinsicKind::AtomicCompareAndSwap:
        case LirIntrinsicKind::MemoryFence:
        case LirIntrinsicKind::LeaveThreadBlock: return false;
      }
      failCheck("unknown intrinsic");
    default: return false;
  }
}

/// What the shared plan leaves open.
void planArm64Frame(Arm64Generator& generator) {
  generator.outgoingBytes = 0;
  bool needsFrame =
      generator.frame.size > frameRecordBytes || generator.frame.usesPlatformConvention;
  int64_t size = 0;
  // A frame can be made later than at the entry only if nothing has to check the stack and one
  // pair instruction can move sp by the whole size.
  bool mayBeLate = !needsStackCheck(generator) && generator.frame.size <= largestFrameUpdate;
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    // Calls alone do not rule out a late frame, but other operations that need x30 or the frame
    // do.
    mayBeLate &= isCall(node.kind) || !needsFrameRecord(node);
    size += 1 + node.operands.count + node.blocks.count;
    if (node.kind == LirOpKind::Copy || node.kind == LirOpKind::Fill) {
      // Unrolled blocks add to the estimate by their size: 100 bytes count 3 more. Anything above
      // the limit adds 4, since a routine does the work.
      size += std::min(node.immediate, arm64UnrolledBytes) / 32;
    }
    needsFrame |= needsFrameRecord(node);
    if (isCall(node.kind)) {
      generator.outgoingBytes = std::max(generator.outgoingBytes, outgoingBytesOf(generator, node));
    }
    // A negative register means that the caller passed the parameter on the stack. If it has a
    // location, the function needs its frame from the start; one without a location changes
    // nothing.
    bool isOnStack = node.kind == LirOpKind::Parameter &&
                     generator.parameterPlaces[size_t(node.immediate)].reg < 0;
    if (isOnStack && generator.locations[id].kind != LocationKind::None) {
      needsFrame = true;
      mayBeLate = false;
    }
  });
  placeFrame(generator, mayBeLate && generator.outgoingBytes == 0);
  // Comes after `placeFrame`, so that its choice for the blocks does not replace this one.
  if (!needsFrame) {
    for (Id<LirBlock> block : generator.blocks()) generator.frames[block] = BlockFrame::None;
  }
  // A size of 4000 still counts on plain conditional branches, 4001 does not. Between 401 and
  // 4000, only the branches that test a bit are taken to fall short.
  generator.hasLongBranches = size > plainBranchNodes;
  generator.hasNearBranches = size <= nearBranchNodes;
}

/// Stands for a function whose frame would be larger than any stack.
void emitOverflowingFunction(Arm64Generator& generator, Id<LirFunction> id) {
  Arm64Emitter& emitter = generator.emitter;
  const LowIrModule& module = generator.module;
  defineHere(generator, id);
  int64_t start = emitter.position();
  emitUpdatingPair(emitter, Arm64Pair::StoreIntegers, Arm64Update::Before, x29, x30, sp, -16);
  emitMoveWithSp(emitter, x29, sp);
  if (module.stackOverflowFunction) {
    emitCallSymbol(emitter, module.functions[module.stackOverflowFunction].symbol);
  } else {
    // Runs into the page below the stack, as other functions do.
    int64_t loop = emitter.position();
    // Each turn lowers sp by 16 and writes there, so the loop ends only when a store faults.
    emitUpdatingStore(emitter, Arm64Update::Before, xzr, sp, -16, 8);
    patchBranch(emitter, emitBranchPlaceholder(emitter), loop);
  }
  emitTrap(emitter);
  endRoutine(generator, id, start);
}

/// Stands before the function. When its frame does not fit on the stack, the function jumps here;
/// the call returns to the caller of the function, or 8 bytes further on to go on with it.
/// Returns the position of the last jump.
int64_t emitGrowthStub(Arm64Generator& generator) {
  Arm64Emitter& emitter = generator.emitter;
  GrowthKey key{generator.frame.size, stackBytesOf(generator.parameterPlaces)};
  Id<LirFunction> thunk = generator.growthThunks.find(generator.module, key);
  // The call below overwrites x30, which here still holds the return address into the caller of
  // the function.
  emitUpdatingPair(emitter, Arm64Pair::StoreIntegers, Arm64Update::Before, x29, x30, sp, -16);
  emitCallSymbol(emitter, generator.module.functions[thunk].symbol);
  // This load and the return are the 8 bytes that the call skips when the function is to go on; it
  // then lands on the jump behind them. No instruction may be added or removed between the call
  // and that jump.
  emitUpdatingPair(emitter, Arm64Pair::LoadIntegers, Arm64Update::After, x29, x30, sp, 16);
  emitReturn(emitter);
  return emitBranchPlaceholder(emitter);
}

void emitBlocks(Arm64Generator& generator) {
  emitBlocks(
      generator, generator.earlyReturn.isOnlyWay ? generator.earlyReturn.block : Id<LirBlock>{},
      [&generator] { generator.lastAccess = {}; }, [&generator] { makeFrame(generator); },
      [&generator](Id<LirNode> node) { selectInstruction(generator, node); },
      [&generator] { emitTrap(generator.emitter); });
}

}  // namespace

// Values that only live between calls get the first registers, so that the arguments stay where
// they come.
const MachineRules arm64Rules{
    .registers = {.savedIntegers = {x28, x27, x26, x25, x24, x23, x22, x21, x20, x19},
                  .savedFloats = {15, 14, 13, 12, 11, 10, 9, 8},
                  .scratchIntegers = {x15, x14, x13, x12, x8, x7, x6, x5, x4, x3, x2, x1, x0},
                  .scratchFloats = {31, 30, 29, 28, 27, 26, 25, 24, 23, 22, 21,
                                    20, 19, 18, 7,  6,  5,  4,  3,  2,  1,  0}},
    .calls = {.parametersCross = false, .lastUsesCross = false, .platformArgumentsCross = true},
    .fitsInstruction = isAddImmediate,
    .minimumDisplacement = -256,
    .maximumDisplacement = 32760,
    .addressDepth = 10,
    .maximumScale = 3,
    .foldOperands = foldArm64Operands,
    .testsFloatEquality = true,
    .testsMasks = true,
    .argumentRegisters = arm64ArgumentRegisters,
    .sharesArgumentNumbers = false,
    .resultRegister = x0,
    .homeBytes = frameRecordBytes,
    .firstStackArgument = 0,
    .argumentBytes = argumentBytesOf,
    .callAreaBytes = callAreaBytesOf,
};

void generateFunction(Arm64Generator& generator, Id<LirFunction> id) {
  const LirFunction& function = generator.module.functions[id];
  // Without blocks there is nothing to emit, and no symbol is defined here either.
  if (function.blocks.empty()) return;
  if (objectBytesOf(generator.module, id) > maximumObjectBytes) {
    return emitOverflowingFunction(generator, id);
  }
  Arm64Emitter& emitter = generator.emitter;
  beginFunction(generator, id);
  keepConstants(generator);
  // `planArm64Frame` reads the convention and the parameter places, so both must be set before it
  // runs.
  generator.frame.usesPlatformConvention = function.convention != LirCallConvention::Own;
  generator.parameterPlaces = argumentPlaces(
      generator, function.parameterTypes,
      function.signature ? &generator.module.signatures[function.signature] : nullptr,
      function.convention);
  planFrame(generator);
  planArm64Frame(generator);
  shareKeptRegisters(generator);
  threadJumps(generator);
  generator.tableFixups.clear();
  generator.epilogue = -1;
  generator.returnsByJump = false;

  bool hasStub = needsStackCheck(generator);
  generator.functionAlignment = function.isRare ? 4 : 16;
  // Pads so that the entry behind the stub is aligned, not the stub itself. At position 40 with a
  // stub, 60 is no multiple of 16; one padding of 4 bytes puts the stub at 44 and the entry at 64.
  while ((emitter.position() + (hasStub ? stubSize : 0)) % generator.functionAlignment != 0) {
    emitPadding(emitter);
  }
  int64_t start = emitter.position();
  int64_t resumeJump = hasStub ? emitGrowthStub(generator) : -1;
  // The symbol stands behind the stub, so callers enter at the function and only a failed stack
  // check jumps back to `start`.
  defineHere(generator, id);
  generator.earlyReturn = {};
  generator.currentBlock = generator.blocks()[0];
  // The test goes ahead of the prologue, so that its way out does not pay for a frame. A first
  // block without a frame has nothing to save.
  if (hasFrame(generator, generator.currentBlock))
    emitEarlyTest(generator, emitCondBranchPlaceholder);
  emitPrologue(generator);
  emitBlocks(generator);
  if (emitEarlyReturn(generator, patchBranch)) emitReturn(emitter);

  settleBranches(
      generator, [&](int64_t position, int64_t place) { patchBranch(emitter, position, place); },
      [&](int64_t place) {
        // Serves jumps that leave with the frame still in place: it is removed here, and a new
        // jump goes on to the target.
        removeFrame(generator);
        patchBranch(emitter, emitBranchPlaceholder(emitter), place);
      });
  // An entry is relative to its table, so it can be negative: a block at 352 with its table at 400
  // gives -48, stored as 0xFFFFFFD0.
  for (auto [field, table, target] : generator.tableFixups) {
    patchU32(emitter.object.code, field, uint32_t(offsetOf(generator, target) - table));
  }
  // Closes the loop around the stub: the check jumps back to it, and its last jump returns to
  // where the check resumes. Both positions exist only once prologue and stub are emitted.
  if (hasStub) {
    patchBranch(emitter, generator.checkJump, start);
    patchBranch(emitter, resumeJump, generator.checkResume);
  }
  endRoutine(generator, id, start, generator.functionAlignment);
}

}  // namespace rung
