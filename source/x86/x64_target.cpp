#include "x86/x64_target.h"

#include "codegen/native_target.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

int32_t argumentBytes(const FunctionPlan&, const LirNode& call) { return 8 * call.operands.count; }

class X64Target final : public NativeTargetWithThunks<X64Generator> {
 public:
  X64Target(LowIrModule& module, ObjectModule& object, Platform platform)
      : NativeTargetWithThunks(
            module, object, platform == Platform::Windows ? x64WindowsRules : x64Rules, platform) {
    if (module.usesThreads && module.x64PlatformThreadPointer) generator_.reservedRegister = r15;
  }

  int64_t emitEntryThunk(Id<LirFunction> function) override {
    X86Emitter& emitter = generator_.emitter;
    padCode(16, 0);
    int64_t start = emitter.position();
    emitMovRegReg(emitter, rcx, rsp);
    emitMovImm(emitter, rbp, 0);  // walks over the stack end here
    emitAluImm(emitter, X86Alu::And, rsp, -16, true);
    emitAluImm(emitter, X86Alu::Subtract, rsp, 32, true);
    emitCallRel32(emitter, generator_.module.functions[function].symbol);
    emitTrap(emitter);
    return start;
  }

  int pointerBits() const override { return 64; }
};

}  // namespace

const MachineRules x64Rules{
    .registers = {.savedIntegers = {r15, r14, r13, r12, rdi, rsi, rbx},
                  .savedFloats = {15, 14, 13, 12, 11, 10},
                  .scratchIntegers = {r9, r8},
                  .scratchFloats = {5, 4, 3, 2, 9, 8, 7, 6},
                  .guardedIntegers = {rcx, r10, rdx, r11}},
    .calls = {.parametersCross = false, .lastUsesCross = false},
    .savedFloatBytes = 16,
    .fitsInstruction = fitsInt32,
    // So that sums of them fit into an instruction.
    .minimumDisplacement = -(1 << 24),
    .maximumDisplacement = 1 << 24,
    .addressDepth = 10,
    .maximumScale = 3,
    .foldOperands = foldX64Operands,
    .jumpsOnFloatEquality = true,
    .addsInMemory = true,
    .testsMasks = true,
    .testsCommonBits = true,
    .leavesResults = true,
    .argumentRegisters = x64ArgumentRegisters,
    .homeBytes = 32,
    .hasHomes = true,
    .argumentBytes = argumentBytes,
    .callAreaBytes = platformAreaSize,
    .planClobbers = planClobbers,
};

const MachineRules x64WindowsRules = [] {
  MachineRules rules = x64Rules;
  rules.registers.savedFloats = {15, 14, 13, 12, 11, 10, 9, 8, 7, 6};
  rules.registers.scratchFloats = {5, 4, 3, 2};
  return rules;
}();

std::vector<ArgumentPlace> ownPlaces(std::span<const LirValueType> types) {
  std::vector<ArgumentPlace> places;
  for (size_t i = 0; i < types.size(); i++) {
    ArgumentPlace place{.isFloat = isFloat(types[i]), .offset = int32_t(8 * i)};
    if (i < 4) place.reg = place.isFloat ? int(i) : x64ArgumentRegisters[i];
    places.push_back(place);
  }
  return places;
}

std::unique_ptr<CodeTarget> newX64Target(LowIrModule& module, ObjectModule& object,
                                         Platform platform) {
  return std::make_unique<X64Target>(module, object, platform);
}

}  // namespace rung
