#include <algorithm>

#include "lir/symbol_names.h"
#include "x86/branch_relaxation.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr int64_t stubSize = 8;  // once its jump is short

/// Stands before the function. When its frame does not fit on the stack, the function jumps here;
/// the call returns to the caller of the function, or one byte further on to go on with it.
void emitGrowthStub(X64Generator& generator, int64_t& resumeJump) {
  X86Emitter& emitter = generator.emitter;
  const LirFunction& function = generator.module.functions[generator.function];
  int64_t stackArguments = std::max<int64_t>(int64_t(function.parameterTypes.size()) - 4, 0);
  Id<LirFunction> thunk =
      generator.growthThunks.find(generator.module, {generator.frame.size + 8, stackArguments * 8});
  emitCallRel32(emitter, generator.module.functions[thunk].symbol);
  emitRet(emitter);
  resumeJump = emitJmpRel32(emitter);
}

/// Makes the jumps short and corrects what else depends on places in the code.
void relaxFunction(X64Generator& generator, int64_t start) {
  X86Emitter& emitter = generator.emitter;
  // Distances between places in the code, which the old code gives.
  struct Distance {
    int64_t field = 0;
    int64_t target = 0;
  };
  std::vector<Distance> tables;
  for (int64_t field : generator.tableAddressFields) {
    tables.push_back({field, field + 4 + int32_t(readU32(emitter.object.code, field))});
  }
  CodeShift shift =
      relaxBranches(emitter.object, start, emitter.jumpFixups, emitter.alignmentPoints);
  auto moved = [&shift](int64_t position) { return position - shift.before(position); };
  for (auto [field, target] : tables) patchRel32(emitter, moved(field), moved(target));
  for (const TableFixup& fixup : generator.tableFixups) {
    int64_t target = offsetOf(generator, fixup.target);
    patchU32(emitter.object.code, moved(fixup.field),
             uint32_t(target - shift.beforeTarget(target) - moved(fixup.table)));
  }
}

/// Instructions hold 32 bits as a number with a sign.
void signConstants(LowIrModule& module, const LirFunction& function) {
  lirForEachNode(module, function, [&module](Id<LirNode> id) {
    LirNode& node = module.nodes[id];
    if (node.kind == LirOpKind::IntConstant && node.type == LirValueType::Int32) {
      node.immediate = int32_t(node.immediate);
    }
  });
}

}  // namespace

void generateFunction(X64Generator& generator, Id<LirFunction> function) {
  const LirFunction& row = generator.module.functions[function];
  if (row.blocks.empty()) return;
  X86Emitter& emitter = generator.emitter;
  if (objectBytesOf(generator.module, function) > maximumObjectBytes) {
    return emitOverflowingFunction(emitter, generator.module, row);
  }
  signConstants(generator.module, row);
  bool isQuick = beginFunction(generator, function);
  bool isForeign = !generator.isWindows() && row.convention != LirCallConvention::Own;
  generator.frame.usesPlatformConvention = isForeign;
  generator.parameterPlaces =
      isForeign ? std::vector(row.parameterTypes.size(), ArgumentPlace{.offset = -1})
                : ownPlaces(row.parameterTypes);
  planFrame(generator);
  generator.onlySavesRegisters = !needsStackCheck(generator) && onlySavesRegisters(generator);
  placeFrame(generator, !needsStackCheck(generator));
  if (!generator.onlySavesRegisters) shareKeptRegisters(generator);
  threadJumps(generator);
  generator.tableFixups.clear();
  generator.tableAddressFields.clear();
  generator.epilogue = -1;
  generator.returnsByJump = false;
  emitter.jumpFixups.clear();
  emitter.alignmentPoints.clear();
  emitter.changed = 0;
  forgetFlags(emitter);  // the code before may have become shorter

  bool hasStub = needsStackCheck(generator);
  // In the program's own loops it counts where they lie in the lines of the cache.
  // The start of the program often has all of it inside.
  bool isOwn = !row.text.empty() || row.linkName.view() == programEntryName;
  generator.functionAlignment = row.isRare ? 1
                                : !isQuick ? 16
                                : !isOwn   ? loopAlignment
                                           : 2 * loopAlignment;
  raiseAlignment(emitter.object, SectionKind::Code, generator.functionAlignment);
  while ((emitter.position() + (hasStub ? stubSize : 0)) % generator.functionAlignment != 0) {
    emitPadding(emitter);
  }
  int64_t start = emitter.position();
  int64_t resumeJump = -1;
  if (hasStub) emitGrowthStub(generator, resumeJump);
  generator.earlyReturn = {};
  generator.currentBlock = generator.blocks()[0];
  if (hasFrame(generator, generator.currentBlock)) emitEarlyTest(generator, emitJccRel32);
  emitPrologue(generator);
  emitAllBlocks(generator);
  if (emitEarlyReturn(generator, patchRel32)) emitRet(emitter);

  emitter.hasFramePointer = true;
  settleBranches(
      generator, [&](int64_t field, int64_t place) { patchRel32(emitter, field, place); },
      [&](int64_t place) {
        removeFrame(generator);
        patchRel32(emitter, emitJmpRel32(emitter), place);
      });
  if (hasStub) {
    patchRel32(emitter, generator.checkJump, start);
    patchRel32(emitter, resumeJump, generator.checkResume);
  }
  relaxFunction(generator, start);
  int64_t entry = start;
  if (hasStub) entry += emitter.object.code[size_t(start + 6)] == 0xeb ? stubSize : stubSize + 3;
  defineSymbol(emitter.object, row.symbol, SectionKind::Code, entry);
  emitter.object.functions.push_back(
      {start, emitter.position(), row.text, row.linkName, generator.functionAlignment});
}

}  // namespace rung
