#include "x86/x64_target.h"

#include <charconv>

#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr std::string_view growthPrefix = "rt_grow_";

struct GrowthKey {
  int64_t frameBytes = -1;  // -1: the name is not that of a thunk
  int64_t argumentBytes = -1;
};

GrowthKey growthKeyOf(std::string_view name) {
  if (!name.starts_with(growthPrefix)) return {};
  const char* end = name.data() + name.size();
  GrowthKey key;
  auto [middle, firstError] =
      std::from_chars(name.data() + growthPrefix.size(), end, key.frameBytes);
  if (firstError != std::errc() || middle == end || *middle != '_') return {};
  auto [last, secondError] = std::from_chars(middle + 1, end, key.argumentBytes);
  bool isValid =
      secondError == std::errc() && last == end && key.frameBytes >= 0 && key.argumentBytes >= 0;
  return isValid ? key : GrowthKey{};
}

std::optional<BlockRoutine> blockRoutineOfName(std::string_view name) {
  if (name == "rt_copy_forward") return BlockRoutine::CopyForward;
  if (name == "rt_copy_overlap") return BlockRoutine::CopyOverlap;
  if (name == "rt_copy_fill") return BlockRoutine::Fill;
  return {};
}

class X64Target final : public CodeTarget {
 public:
  X64Target(LowIrModule& module, ObjectModule& object, Platform platform)
      : generator_{module, platform, {object}} {}

  void compileFunction(Id<LirFunction> function) override {
    generateFunction(generator_, function);
  }
  void finishCode() override { emitRuntimeRoutines(generator_); }
  int64_t emitEntryThunk(Id<LirFunction> function) override {
    X64Emitter& emitter = generator_.emitter;
    padCode(16, 0);
    int64_t start = emitter.position();
    emitMovRegReg(emitter, rcx, rsp);
    emitMovImm(emitter, rbp, 0);  // walks over the stack end here
    emitAluImm(emitter, X64Alu::And, rsp, -16, true);
    emitAluImm(emitter, X64Alu::Subtract, rsp, 32, true);
    emitCallRel32(emitter, generator_.module.functions[function].symbol);
    emitUd2(emitter);
    return start;
  }

  int pointerBits() const override { return 64; }

  CodeAlignment codeAlignment() const override {
    return {generator_.functionAlignment, generator_.functionAlignment};
  }
  void padCode(int64_t alignment, int64_t remainder) override {
    check(alignment > 0, "code has an alignment");
    while (generator_.emitter.position() % alignment != remainder) {
      emitByte(generator_.emitter, 0xcc);
    }
  }
  bool knowsHelper(std::string_view name) const override {
    return blockRoutineOfName(name) || growthKeyOf(name).frameBytes >= 0;
  }
  Id<LirSymbol> helperSymbol(std::string_view name) override {
    GrowthKey key = growthKeyOf(name);
    Id<LirFunction> function = key.frameBytes >= 0
                                   ? growthThunk(generator_, key.frameBytes, key.argumentBytes)
                                   : blockRoutine(generator_, *blockRoutineOfName(name));
    return generator_.module.functions[function].symbol;
  }
  Id<LirSymbol> constantPoolSymbol() const override {
    if (!generator_.floatPool) return {};
    return generator_.module.globals[generator_.floatPool].symbol;
  }
  std::optional<int64_t> constantPoolOffset(uint64_t bits) override {
    return lookupFloatConstantOffset(generator_, bits);
  }

 private:
  X64Generator generator_;
};

}  // namespace

std::unique_ptr<CodeTarget> newX64Target(LowIrModule& module, ObjectModule& object,
                                         Platform platform) {
  return std::make_unique<X64Target>(module, object, platform);
}

}  // namespace rung
