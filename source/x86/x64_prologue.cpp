#include <algorithm>

#include "support/text.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr int32_t stackLimitOffset = 600;  // in the `RuntimeBlock`
constexpr int32_t smallFrame = 256;        // the limit leaves room for that much
constexpr int32_t uncheckedFrame = 128;    // of functions that call nothing
constexpr int32_t pageSize = 4096;

struct ThreadSlot {
  X64Segment segment = X64Segment::Fs;
  int32_t displacement = 0;
};

ThreadSlot threadSlot(const X64Generator& generator) {
  return generator.isWindows() ? ThreadSlot{X64Segment::Gs, 0x28} : ThreadSlot{X64Segment::Fs, -8};
}

/// Compares the end of the new frame with the limit of the stack.
void emitStackLimitCheck(X64Generator& generator) {
  X64Emitter& emitter = generator.emitter;
  int32_t needed = generator.frame.size + 8;
  X64Memory limit{.displacement = stackLimitOffset, .symbol = generator.module.runtimeBlock};
  if (generator.module.usesThreads) {
    loadRuntimeBlockAddress(generator, r11);
    limit = {.base = r11, .displacement = stackLimitOffset};
  }
  if (needed <= smallFrame) {
    emitAluRegMem(emitter, X64Alu::Compare, rsp, limit, true);
  } else if (generator.module.usesThreads) {
    emitLoad(emitter, r11, limit, 8);
    emitLea(emitter, r11, {.base = r11, .displacement = needed});
    emitAluRegReg(emitter, X64Alu::Compare, rsp, r11, true);
  } else {
    emitLea(emitter, r11, {.base = rsp, .displacement = -needed});
    emitAluRegMem(emitter, X64Alu::Compare, r11, limit, true);
  }
  generator.checkJump = emitJccRel32(emitter, X64Condition::Below);
}

/// Touches each new page in order, so that the system can put memory there.
void emitFrameAllocation(X64Emitter& emitter, int32_t size) {
  if (size >= pageSize) {
    emitMovImm(emitter, r11, size / pageSize);
    int64_t loop = emitter.position();
    emitAluImm(emitter, X64Alu::Subtract, rsp, pageSize, true);
    emitTestMemReg(emitter, {.base = rsp}, rax);
    emitAluImm(emitter, X64Alu::Add, r11, -1, true);
    patchRel32(emitter, emitJccRel32(emitter, X64Condition::NotEqual), loop);
    size %= pageSize;
  }
  if (size > 0) emitAluImm(emitter, X64Alu::Subtract, rsp, size, true);
}

struct IncomingParameter {
  Id<LirNode> node{};
  int64_t index = 0;
};

std::vector<IncomingParameter> parametersOf(const X64Generator& generator) {
  std::vector<IncomingParameter> parameters;
  for (Id<LirBlock> block : generator.module.functions[generator.function].blocks) {
    for (Id<LirNode> id : generator.module.blocks[block].nodes) {
      const LirNode& node = generator.at(id);
      if (node.kind == LirOpKind::Parameter) parameters.push_back({id, node.immediate});
    }
  }
  return parameters;
}

/// Moves the parameters to where the function wants them.
void placeParameters(X64Generator& generator) {
  X64Emitter& emitter = generator.emitter;
  std::vector<RegisterMove> integers;
  std::vector<RegisterMove> floats;
  std::vector<IncomingParameter> parameters = parametersOf(generator);
  for (const auto& [id, index] : parameters) {
    X64Location location = generator.locations[id];
    bool isFloat = isFloatNode(generator.at(id));
    if (index >= 4 || location.kind == X64LocationKind::None) continue;
    if (location.kind == X64LocationKind::Register) {
      int from = isFloat ? int(index) : x64ArgumentRegisters[index];
      (isFloat ? floats : integers).push_back({location.data, from});
    } else if (isFloat) {
      emitSseStore(emitter, int(index), frameSlot(location.data), 8);
    } else {
      emitStore(emitter, x64ArgumentRegisters[index], frameSlot(location.data), 8);
    }
  }
  emitParallelMoves(emitter, std::move(integers), rax, false);
  emitParallelMoves(emitter, std::move(floats), 4, true);
  for (const auto& [id, index] : parameters) {
    X64Location location = generator.locations[id];
    if (index < 4 || location.kind != X64LocationKind::Register) continue;
    const LirNode& node = generator.at(id);
    X64Memory home = frameSlot(int32_t(16 + 8 * index));
    if (isFloatNode(node)) {
      emitSseLoad(emitter, location.data, home, sizeOf(node.type));
    } else {
      emitLoad(emitter, location.data, home, 8);
    }
  }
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

void loadRuntimeBlockAddress(X64Generator& generator, int reg) {
  if (!generator.module.usesThreads) {
    emitLea(generator.emitter, reg, {.symbol = generator.module.runtimeBlock});
  } else if (generator.keepsBlockInRegister()) {
    emitMovRegReg(generator.emitter, reg, r15);
  } else {
    loadThreadSlot(generator, reg);
  }
}

bool needsStackCheck(const X64Generator& generator) {
  const X64Frame& frame = generator.frame;
  return generator.module.stackChecks && !frame.usesPlatformConvention &&
         !generator.module.noStackCheck.contains(generator.function) &&
         (frame.makesCalls || frame.size + 8 > uncheckedFrame);
}

Id<LirFunction> growthThunk(X64Generator& generator, int64_t frameBytes, int64_t argumentBytes) {
  Id<LirFunction>& thunk = generator.growthThunks[frameBytes << 16 | argumentBytes];
  if (!thunk) {
    thunk = lirNewFunction(generator.module,
                           Text(joinTexts("rt_grow_", frameBytes, '_', argumentBytes)), {},
                           LirValueType::None);
  }
  return thunk;
}

void emitPrologue(X64Generator& generator) {
  X64Emitter& emitter = generator.emitter;
  const X64Frame& frame = generator.frame;
  generator.checkJump = -1;
  if (needsStackCheck(generator)) emitStackLimitCheck(generator);
  generator.checkResume = emitter.position();
  emitPush(emitter, rbp);
  emitMovRegReg(emitter, rbp, rsp);
  for (int reg : frame.pushed) emitPush(emitter, reg);
  int32_t rest = frame.size - int32_t(frame.pushed.size()) * 8;
  if (frame.usesPlatformConvention) {
    emitAluImm(emitter, X64Alu::Subtract, rsp, rest, true);
  } else {
    emitFrameAllocation(emitter, rest);
  }
  for (const SavedRegister& saved : frame.savedFloats) {
    emitMovupsStore(emitter, saved.number, frameSlot(saved.displacement));
  }
  if (frame.usesPlatformConvention) {
    emitPlatformParameters(generator);
  } else {
    placeParameters(generator);
  }
}

void emitEpilogue(X64Generator& generator) {
  X64Emitter& emitter = generator.emitter;
  const X64Frame& frame = generator.frame;
  for (const SavedRegister& saved : frame.savedFloats) {
    emitMovupsLoad(emitter, saved.number, frameSlot(saved.displacement));
  }
  int32_t rest = frame.size - int32_t(frame.pushed.size()) * 8;
  emitAluImm(emitter, X64Alu::Add, rsp, rest, true);
  std::for_each(frame.pushed.rbegin(), frame.pushed.rend(),
                [&emitter](int reg) { emitPop(emitter, reg); });
  emitPop(emitter, rbp);
}

void emitParallelMoves(X64Emitter& emitter, std::vector<RegisterMove> moves, int spare,
                       bool isFloat) {
  emitInOrder(std::move(moves), spare, [&emitter, isFloat](const RegisterMove& move) {
    isFloat ? emitMovaps(emitter, move.to, move.from) : emitMovRegReg(emitter, move.to, move.from);
  });
}

}  // namespace rung
