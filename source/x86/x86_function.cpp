#include <algorithm>

#include "x86/branch_relaxation.h"
#include "x86/x86_generator.h"

namespace rung {
namespace {

/// Of the objects in a frame; a larger one could end below address 0.
constexpr int64_t maximumFrame = int64_t(1) << 27;

/// Bytes that the function removes from the stack when it returns.
int32_t returnedBytes(const LowIrModule& module, const LirFunction& function) {
  bool removesPointer = function.signature && module.signatures[function.signature].resultClass ==
                                                  LirResultClass::HiddenPointerX86;
  if (removesPointer) return 4;
  if (function.convention == LirCallConvention::Platform) return 0;
  int32_t bytes = 0;
  for (LirValueType type : function.parameterTypes) {
    bytes += x86ArgumentBytes(type, function.convention != LirCallConvention::Own);
  }
  return bytes;
}

/// What the function needs of the stack, with the arguments of its calls and what they push.
int32_t neededBytes(const X86Generator& generator) {
  int32_t arguments = 0;
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    bool isOwnCall = isCall(node.kind) && LirCallConvention(node.code) == LirCallConvention::Own;
    if (isOwnCall) arguments = std::max(arguments, 8 * node.operands.count);
  });
  return generator.frame.size + arguments + 8;
}

/// Stands behind the function. When its frame does not fit on the stack, the function jumps here;
/// the call returns to the caller of the function, or three bytes further on to go on with it.
void emitGrowthStub(X86Generator& generator) {
  X86Emitter& emitter = generator.emitter;
  patchRel32(emitter, generator.checkJump, emitter.position());
  emitMovImm(emitter, eax, generator.neededBytes);
  emitMovImm(emitter, ecx, generator.argumentBytes);
  Id<LirFunction> growth = generator.module.growthRoutine;
  emitCallRel32(emitter, generator.module.functions[growth].symbol);
  emitBytes(emitter, {0xc2, generator.argumentBytes, generator.argumentBytes >> 8});  // ret
  patchRel32(emitter, emitJmpRel32(emitter), generator.checkResume);
}

}  // namespace

void generateFunction(X86Generator& generator, Id<LirFunction> function) {
  const LirFunction& row = generator.module.functions[function];
  if (row.blocks.empty()) return;
  X86Emitter& emitter = generator.emitter;
  if (objectBytesOf(generator.module, function) > maximumFrame) {
    return emitOverflowingFunction(emitter, generator.module, row);
  }
  bool isQuick = beginFunction(generator, function);
  bool isPlatform = row.convention != LirCallConvention::Own;
  generator.argumentBytes = returnedBytes(generator.module, row);
  generator.parameterPlaces = x86ArgumentPlaces(row.parameterTypes, isPlatform);
  generator.frame.usesPlatformConvention = isPlatform;
  // Above ebp stand the arguments, the return address and the old ebp.
  generator.frame.misalignment = isPlatform ? 8 : (generator.argumentBytes + 8) % 16;
  narrowIntegers(generator);
  planFrame(generator);
  placeFrame(generator, false);
  shareKeptRegisters(generator);
  threadJumps(generator);
  generator.neededBytes = neededBytes(generator);
  generator.epilogue = -1;
  emitter.jumpFixups.clear();
  emitter.alignmentPoints.clear();
  emitter.changed = 0;

  generator.functionAlignment = isQuick && !row.isRare ? loopAlignment : 1;
  while (emitter.position() % generator.functionAlignment != 0) emitPadding(emitter);
  int64_t start = emitter.position();
  defineSymbol(emitter.object, row.symbol, SectionKind::Code, start);
  emitPrologue(generator);
  emitAllBlocks(generator);
  if (emitEarlyReturn(generator, patchRel32)) {
    emitPop(emitter, ebp);  // all that the function has saved so early
    emitRet(emitter, generator.argumentBytes);
  }
  for (const auto& [field, target, leavesFrame] : generator.branchFixups) {
    patchRel32(emitter, field, offsetOf(generator, target));
  }
  if (generator.checkJump >= 0) emitGrowthStub(generator);
  relaxBranches(emitter.object, start, emitter.jumpFixups, emitter.alignmentPoints);
  emitter.object.functions.push_back(
      {start, emitter.position(), row.text, row.linkName, generator.functionAlignment});
}

}  // namespace rung
