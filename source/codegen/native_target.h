#pragma once

#include "codegen/code_target.h"
#include "codegen/float_pool.h"
#include "codegen/function_plan.h"
#include "codegen/runtime_routines.h"

namespace rung {

/// What the native back ends answer in the same way. `Generator` is the state of the back end; its
/// header declares `generateFunction`, `emitRuntimeRoutines` and `emitPadding`.
template <typename Generator>
class NativeTarget : public CodeTarget {
 public:
  void compileFunction(Id<LirFunction> function) final { generateFunction(generator_, function); }
  void finishCode() final { emitRuntimeRoutines(generator_); }

  CodeAlignment codeAlignment() const final {
    return {generator_.functionAlignment, generator_.functionAlignment};
  }
  void padCode(int64_t alignment, int64_t remainder) final {
    check(alignment > 0, "code has an alignment");
    while (generator_.emitter.position() % alignment != remainder) emitPadding(generator_.emitter);
  }

  Id<LirSymbol> constantPoolSymbol() const final {
    return generator_.floatPool.symbol(generator_.module);
  }
  std::optional<int64_t> constantPoolOffset(uint64_t bits) final {
    return generator_.floatPool.offsetOf(generator_.module, bits);
  }
  std::optional<int64_t> constantPairOffset(uint64_t bits) final {
    return generator_.floatPool.offsetOfPair(generator_.module, bits);
  }

 protected:
  /// `emitter`: what its emitter needs besides the object.
  NativeTarget(LowIrModule& module, ObjectModule& object, const MachineRules& rules,
               Platform platform, auto... emitter)
      : generator_{{module, object, rules, platform}, {object, emitter...}} {}

  Generator generator_;
};

/// Of back ends whose routines are growth thunks and `BlockRoutines`.
template <typename Generator>
class NativeTargetWithThunks : public NativeTarget<Generator> {
 public:
  bool knowsHelper(std::string_view name) const final {
    return BlockRoutines::ofName(name) || GrowthThunks::keyOf(name);
  }
  Id<LirSymbol> helperSymbol(std::string_view name) final {
    Generator& generator = this->generator_;
    std::optional<GrowthKey> key = GrowthThunks::keyOf(name);
    Id<LirFunction> function =
        key ? generator.growthThunks.find(generator.module, *key)
            : generator.blockRoutines.find(generator.module, *BlockRoutines::ofName(name));
    return generator.module.functions[function].symbol;
  }

 protected:
  using NativeTarget<Generator>::NativeTarget;
};

}  // namespace rung
