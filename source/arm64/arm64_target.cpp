/*
 * Connects the AArch64 generator to the common code for native targets and adds the thunk that
 * starts a program.
 */
#include "arm64/arm64_target.h"

#include "arm64/arm64_generator.h"
#include "codegen/native_target.h"

namespace rung {
namespace {

class Arm64Target final : public NativeTargetWithThunks<Arm64Generator> {
 public:
  Arm64Target(LowIrModule& module, ObjectModule& object, Platform platform)
      : NativeTargetWithThunks(module, object, arm64Rules, platform) {
    // With threads, x28 is withheld from the generator for the whole module.
    if (module.usesThreads) generator_.reservedRegister = x28;
  }

  int64_t emitEntryThunk(Id<LirFunction> function) override {
    Arm64Emitter& emitter = generator_.emitter;
    padCode(16, 0);
    int64_t start = emitter.position();
    // The function receives the initial stack pointer as its first argument.
    emitMoveWithSp(emitter, x0, sp);
    emitMovImmediate(emitter, x29, 0);  // walks over the stack end here
    emitCallSymbol(emitter, generator_.module.functions[function].symbol);
    // Stops the program if the function ever returns, since there is no caller to go back to.
    emitTrap(emitter);
    return start;
  }

  int pointerBits() const override { return 64; }
};

}  // namespace

std::unique_ptr<CodeTarget> newArm64Target(LowIrModule& module, ObjectModule& object,
                                           Platform platform) {
  return std::make_unique<Arm64Target>(module, object, platform);
}

}  // namespace rung
