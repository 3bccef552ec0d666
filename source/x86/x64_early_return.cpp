/*
 * Tests the condition of an early return before the frame is built and emits the returning code
 * separately; earlyReturnJump links the two, so emitEarlyTest has to run before emitEarlyReturn.
 */
#include "x86/x64_generator.h"

namespace rung {

void emitEarlyTest(X64Generator& generator) {
  generator.earlyReturn = generator.framesCalls ? EarlyReturn{} : findEarlyReturn(generator);
  if (!generator.earlyReturn.test) return;
  const LirNode& branch =
      generator.at(generator.module.blocks[generator.earlyReturn.test].nodes.back());
  emitBeforeFrame(generator, [&] {
    X86Condition condition = emitIntegerCompare(generator, generator.at(branch.a));
    // The jump is taken when the function returns, so a test that returns on false is turned
    // round.
    if (!generator.earlyReturn.returnsWhenTrue) condition = opposite(condition);
    generator.earlyReturnJump = emitJccRel32(generator.emitter, condition);
  });
}

void emitEarlyReturn(X64Generator& generator) {
  if (!generator.earlyReturn.block) return;
  X86Emitter& emitter = generator.emitter;
  // The forward jump gets its target only now.
  patchRel32(emitter, generator.earlyReturnJump, emitter.position());
  Id<LirNode> last = generator.module.blocks[generator.earlyReturn.block].nodes.back();
  Id<LirNode> value = generator.at(last).a;
  emitBeforeFrame(generator, [&] {
    if (!value) return;
    isFloatNode(generator.at(value)) ? loadFloat(generator, 0, value)
                                     : loadInteger(generator, rax, value);
  });
  emitRet(emitter);
}

}  // namespace rung
