/*
 * Compares the ways to run a program on randomly written low-level IR. Each program mixes the
 * values it shows into one 64-bit number, and an interpreter for the IR supplies the expected one.
 * The virtual machine must return the same number, with and without the optimiser. Executables for
 * three architectures must exit with that number folded into a byte, with locals left alone,
 * promoted or fully optimised. Each run writes its program anew from the same number, because
 * preparing and compiling work on the module itself.
 */
#include "testing/random_programs.h"

#include <gtest/gtest.h>

#include <optional>

#include "link/codegen_unit.h"
#include "link/elf_writer.h"
#include "lir/low_ir_listing.h"
#include "lir/low_ir_verifier.h"
#include "lir/symbol_names.h"
#include "liropt/lir_optimizer.h"
#include "platform/platform.h"
#include "testing/test_machine.h"
#include "vm/virtual_machine.h"

namespace rung {
namespace {

using enum LirValueType;

/// A program that gathers all that it shows in one number.
struct GatheringProgram {
  // Must stand before the writer, which is built from it: members are initialised in the order of
  // their declaration.
  LowIrModule module;
  RandomProgram writer;
  Id<LirSymbol> gathered{};

  // Lets the writer make the random functions, then fills in the bodies of the two it leaves to
  // its user. The one that observes a value v replaces the gathered number g by m ^ (m >> 29),
  // where m = (g ^ v) * constant, so the order of the values counts as well as the values. The one
  // for failures traps and never returns.
  explicit GatheringProgram(uint64_t number) : writer{module, {number}} {
    writer.write();
    gathered = module.globals[lirNewGlobal(module, Text("gathered"), {}, 8, 8, false)].symbol;
    lirSetFunction(module, writer.observe);
    Id<LirNode> mixed = binary(LirOpKind::Xor, load(Int64, gathered), lirParam(module, 0, Int64));
    mixed = binary(LirOpKind::Multiply, mixed, lirIntConst(module, Int64, 0x9e37'79b9'7f4a'7c15));
    mixed = binary(LirOpKind::Xor, mixed, shifted(mixed, 29));
    lirStore(module, Int64, mixed, lirGlobalAddress(module, gathered));
    lirReturn(module, mixed);
    lirSetFunction(module, writer.fail);
    lirIntrinsic(module, LirIntrinsicKind::Trap, None, {});
    lirUnreachable(module);
  }
  Id<LirNode> binary(LirOpKind kind, Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, kind, Int64, a, b);
  }
  Id<LirNode> shifted(Id<LirNode> value, int64_t count) {
    return binary(LirOpKind::LogicalShiftRight, value, lirIntConst(module, Int64, count));
  }
  Id<LirNode> load(LirValueType type, Id<LirSymbol> global, int64_t offset = 0) {
    return lirLoad(module, type, lirAddOffset(module, lirGlobalAddress(module, global), offset));
  }

  /// Calls the program and gives the number.
  Id<LirNode> callAll() {
    const RandomProgram::Callee& program = writer.callees.back();
    const LirFunction& function = module.functions[program.function];
    std::vector<Id<LirNode>> arguments;
    size_t record = 0;
    for (LirValueType type : function.parameterTypes) {
      // Each pointer parameter gets the next record of the callee. Floats get 2.5, and integers
      // get 3 in first place and -77 elsewhere, so that negative values occur too.
      if (type == Pointer) {
        arguments.push_back(lirGlobalAddress(module, writer.globals[program.records[record++]]));
      } else if (isFloat(type)) {
        arguments.push_back(lirFloatConst(module, type, 2.5));
      } else {
        arguments.push_back(lirIntConst(module, type, arguments.empty() ? 3 : -77));
      }
    }
    Id<LirNode> result = lirCallFunction(module, program.function, arguments);
    if (function.resultType != None) writer.observed(result);
    // Changes that the program left in its records count as shown, so a lost or misplaced store
    // alters the number. Reading field by field leaves out padding.
    for (size_t layout = 0; layout < writer.globals.size(); layout++) {
      for (const auto& [offset, type] : RandomProgram::recordFields[layout]) {
        writer.observed(load(type, writer.globals[layout], offset));
      }
    }
    return load(Int64, gathered);
  }
  Id<LirFunction> writeMain() {
    Id<LirFunction> main = lirNewFunction(module, Text("main"), {}, Int64);
    module.functions[main].keep = true;
    lirSetFunction(module, main);
    lirReturn(module, callAll());
    return main;
  }
  /// The start of a process, whose exit code has all bits of the number folded into one byte.
  Id<LirFunction> writeEntry(int64_t exitCall) {
    Id<LirFunction> entry = lirNewFunction(module, Text(programEntryName), {Pointer}, None);
    lirSetFunction(module, entry);
    Id<LirNode> code = callAll();
    // After the three steps the lowest byte is the exclusive or of all eight bytes:
    // 0x0100000000000002 ends in 0x01000002, then 0x0102, then 0x03. A difference in the high half
    // can thus still reach the exit code.
    for (int64_t count : {32, 16, 8}) code = binary(LirOpKind::Xor, code, shifted(code, count));
    Id<LirNode> zero = lirIntConst(module, Int64, 0);
    Id<LirNode> exit = lirIntConst(module, Int64, exitCall);
    // The call number comes first, then its arguments, of which only the exit code matters here.
    lirIntrinsic(module, LirIntrinsicKind::SystemCall, Int64,
                 {exit, code, zero, zero, zero, zero, zero});
    lirUnreachable(module);
    return entry;
  }
};

void optimize(LowIrModule& module) { runLirOptimizer(module, {.makeSwitches = true}); }
// Stands in for the optimiser where the module should be compiled as written.
void keep(LowIrModule&) {}

int64_t runInVirtualMachine(uint64_t number, void (*prepare)(LowIrModule&)) {
  GatheringProgram program(number);
  Id<LirFunction> main = program.writeMain();
  prepare(program.module);
  BytecodeJob job{program.module, {"test"}};
  std::optional<ProgramImage> image = compileBytecodeImage(job, main);
  // Without an image the result is -1, which the comparison with the expected number then shows as
  // a failure.
  return image ? runProgramImage(*image, {"test"}, job.errors) : -1;
}

/// A processor of this or another kind, and what runs programs for it here.
struct Machine {
  const char* name;
  Architecture architecture;
  int64_t exitCall;  // ends the process
  const char* runner;
};

constexpr Machine machines[] = {{"x64", Architecture::X64, 231, ""},
                                {"arm64", Architecture::Arm64, 94, "qemu-aarch64"},
                                {"x86", Architecture::X86, 252, "qemu-i386"}};

int64_t runNatively(const Machine& machine, uint64_t number, void (*prepare)(LowIrModule&),
                    const std::string& path) {
  GatheringProgram program(number);
  Id<LirFunction> entry = program.writeEntry(machine.exitCall);
  prepare(program.module);
  CodegenUnit unit(program.module, {Platform::Linux, machine.architecture});
  generateNativeCode(unit, entry);
  platform::writeWholeFile(path, textOf(writeExecutableImage(unit, entry)),
                           platform::WriteMode::Executable);
  // An empty runner means that the file is started directly; otherwise the emulator gets its path
  // as an argument.
  if (*machine.runner == 0) return platform::runProcess({path});
  return platform::runProcess({machine.runner, path});
}

}  // namespace

// Other numbers of --gtest_random_seed make other programs.
TEST(RandomPrograms, DoTheSameOnAllRoads) {
  constexpr uint64_t count = 20;
  std::string directory = platform::createPrivateDirectory(platform::temporaryDirectory(), "rung-");
  // Seeds take separate ranges: seed 0 covers 0 to 19, seed 3 covers 60 to 79. The trace shows the
  // number to repeat.
  uint64_t first = uint64_t(GTEST_FLAG_GET(random_seed)) * count;
  for (uint64_t number = first; number < first + count; number++) {
    GatheringProgram program(number);
    Id<LirFunction> main = program.writeMain();
    ASSERT_EQ(verifyLowIr(program.module), "");
    TestMachine machine(program.module);
    auto expected = int64_t(machine.run(main, {}));
    // A program that faults in the interpreter has no result to compare, so the other roads are
    // not tried.
    if (!machine.fault.empty()) continue;
    SCOPED_TRACE("program " + std::to_string(number));
    EXPECT_EQ(runInVirtualMachine(number, keep), expected);
    EXPECT_EQ(runInVirtualMachine(number, optimize), expected);
    int64_t code = expected;
    // Repeats the folding of the process entry. The unsigned shift fills with zeros, like the
    // logical shift there; a signed one would smear the sign of a negative number.
    for (int bits : {32, 16, 8}) code ^= int64_t(uint64_t(code) >> bits);
    code &= 255;
    for (const Machine& target : machines) {
      SCOPED_TRACE(target.name);
      EXPECT_EQ(runNatively(target, number, keep, directory + "/plain"), code);
      EXPECT_EQ(runNatively(target, number, promoteLocals, directory + "/promoted"), code);
      EXPECT_EQ(runNatively(target, number, optimize, directory + "/optimised"), code);
    }
    // One differing program is enough to look into; leaving the loop still reaches the removal of
    // the directory.
    if (HasFailure()) break;
  }
  platform::deleteTree(directory);
}

}  // namespace rung
