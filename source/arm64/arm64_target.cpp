#include "arm64/arm64_target.h"

#include "arm64/arm64_generator.h"

namespace rung {
namespace {

class Arm64Target final : public CodeTarget {
 public:
  Arm64Target(LowIrModule& module, ObjectModule& object, Platform platform)
      : generator_{{module, object, arm64Rules}, platform, {object}} {
    if (module.usesThreads) generator_.reservedRegister = x28;
  }

  void compileFunction(Id<LirFunction> function) override {
    generateFunction(generator_, function);
  }
  void finishCode() override { emitRuntimeRoutines(generator_); }
  int64_t emitEntryThunk(Id<LirFunction> function) override {
    Arm64Emitter& emitter = generator_.emitter;
    padCode(16, 0);
    int64_t start = emitter.position();
    emitMoveWithSp(emitter, x0, sp);
    emitMovImmediate(emitter, x29, 0);  // walks over the stack end here
    emitCallSymbol(emitter, generator_.module.functions[function].symbol);
    emitTrap(emitter);
    return start;
  }

  int pointerBits() const override { return 64; }

  CodeAlignment codeAlignment() const override { return {16, 16}; }
  void padCode(int64_t alignment, int64_t remainder) override {
    check(alignment > 0, "code has an alignment");
    while (generator_.emitter.position() % alignment != remainder) emitTrap(generator_.emitter);
  }
  bool knowsHelper(std::string_view name) const override {
    return BlockRoutines::ofName(name) || GrowthThunks::keyOf(name);
  }
  Id<LirSymbol> helperSymbol(std::string_view name) override {
    std::optional<GrowthKey> key = GrowthThunks::keyOf(name);
    Id<LirFunction> function =
        key ? generator_.growthThunks.find(generator_.module, *key)
            : generator_.blockRoutines.find(generator_.module, *BlockRoutines::ofName(name));
    return generator_.module.functions[function].symbol;
  }
  Id<LirSymbol> constantPoolSymbol() const override {
    return generator_.floatPool.symbol(generator_.module);
  }
  std::optional<int64_t> constantPoolOffset(uint64_t bits) override {
    return generator_.floatPool.offsetOf(generator_.module, bits);
  }

 private:
  Arm64Generator generator_;
};

}  // namespace

std::unique_ptr<CodeTarget> newArm64Target(LowIrModule& module, ObjectModule& object,
                                           Platform platform) {
  return std::make_unique<Arm64Target>(module, object, platform);
}

}  // namespace rung
