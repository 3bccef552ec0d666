/*
 * Joins the shared native back end to x86 with 32 bits. The table of machine rules describes the
 * registers, stack and addressing to the shared code, and the target class adds the entry thunk,
 * the pointer width and the lookup of helper routines. newX86Target is the only way in from
 * outside.
 */
#include "x86/x86_target.h"

#include "codegen/native_target.h"
#include "x86/x86_generator.h"

namespace rung {
namespace {

class X86Target final : public NativeTarget<X86Generator> {
 public:
  X86Target(LowIrModule& module, ObjectModule& object, Platform platform)
      : NativeTarget(module, object, x86Rules, platform, false) {}

  int64_t emitEntryThunk(Id<LirFunction> function) override {
    X86Emitter& emitter = generator_.emitter;
    padCode(16, 0);
    int64_t start = emitter.position();
    // The old stack pointer is saved before esp is aligned, as the callee receives it.
    emitMovRegReg(emitter, eax, esp);
    emitMovImm(emitter, ebp, 0);  // walks over the stack end here
    emitAluImm(emitter, X86Alu::And, esp, -16, false);
    // The two pushes form one argument of 8 bytes: the old stack pointer below an upper half of 0.
    emitPushImm(emitter, 0);
    emitPush(emitter, eax);
    emitCallRel32(emitter, generator_.module.functions[function].symbol);
    // Reached only if the function returns.
    emitTrap(emitter);
    return start;
  }

  int pointerBits() const override { return 32; }

  bool knowsHelper(std::string_view name) const override { return routineOfName(name).has_value(); }
  Id<LirSymbol> helperSymbol(std::string_view name) override {
    // The name must have passed knowsHelper, because the optional is read unchecked.
    return generator_.module.functions[routineFunction(generator_, *routineOfName(name))].symbol;
  }
};

bool fitsInstruction(int64_t) { return true; }                              // halves of numbers do
int32_t noArgumentBytes(const FunctionPlan&, const LirNode&) { return 0; }  // they are pushed
/// What a call of foreign code keeps of the change to the system stack.
int32_t callAreaBytes(const FunctionPlan& plan, const LirNode& call) {
  return plan.module.stackChecks && LirCallConvention(call.code) != LirCallConvention::Own ? 8 : 0;
}

}  // namespace

// eax, ecx and edx are not listed since selection works in them. The scale is a shift count, so 3
// means times 8.
const MachineRules x86Rules{
    .registers = {.savedIntegers = {esi, edi, ebx}, .scratchFloats = {2, 3, 4, 5, 6, 7}},
    .calls = {.parametersCross = false, .lastUsesCross = false},
    .registerBytes = 4,
    .fitsInstruction = fitsInstruction,
    // So that sums of them are right with their sign.
    .minimumDisplacement = -(1 << 24),
    .maximumDisplacement = 1 << 24,
    .addressDepth = 10,
    .maximumScale = 3,
    .addsInMemory = true,
    .testsMasks = true,
    .readsResult = readsResult,
    .firstStackArgument = 8,
    .readsStackEarly = true,
    .argumentBytes = noArgumentBytes,
    .callAreaBytes = callAreaBytes,
};

std::unique_ptr<CodeTarget> newX86Target(LowIrModule& module, ObjectModule& object,
                                         Platform platform) {
  return std::make_unique<X86Target>(module, object, platform);
}

}  // namespace rung
