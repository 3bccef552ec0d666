/*
 * Lowers the program to one low-level module and hands it to the step that the options select: a
 * listing, the virtual machine, library sources or a native program. The module and its codegen
 * state live in runLowLevelPhases, and the result of the chosen step is the exit code.
 */
#include "driver/low_level_phases.h"

#include "driver/library_build.h"
#include "driver/native_build.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "driver/virtual_machine_build.h"
#include "ir/ir_program.h"
#include "lir/low_ir_listing.h"
#include "lir/low_ir_verifier.h"
#include "lir/lower/module_lowering.h"

namespace rung {
namespace {

#if defined(__SANITIZE_ADDRESS__)
// The macro is defined in AddressSanitizer builds, so other builds skip the cost of verification.
constexpr bool verifiesLowIr = true;
#else
constexpr bool verifiesLowIr = false;
#endif

/// In the checked build a faulty module ends the compiler.
void verifyInCheckedBuild(const LowIrModule& module) {
  if (!verifiesLowIr) return;
  std::string fault = verifyLowIr(module);
  if (!fault.empty()) failCheck(fault.c_str());
}

// The exit code is 1 if the output file cannot be written; printing to the sink gives 0.
int64_t printListing(TargetBuild& build, const LowIrModule& module) {
  std::string listing = lirPrintModule(module);
  if (!build.options.outputPath.empty()) {
    return writeOutputText(build, build.options.outputPath, listing) ? 0 : 1;
  }
  printOutputLine(*build.options.sink, listing);
  return 0;
}

}  // namespace

int64_t runLowLevelPhases(TargetBuild& build, IrProgram& program) {
  const Options& options = build.options;
  LowIrModule module;
  CodegenState state = newCodegenState(*build.context, program, module);
  state.libraryBuild = options.buildLibrary;
  generateLirModule(state);
  markPhase(build.timer, "lower to low-level IR");
  // Stands before the branches, so that in the checked build no back end or listing gets a faulty
  // module.
  verifyInCheckedBuild(module);
  if (options.mode == BuildMode::PrintLowIr) return printListing(build, module);
  // Asked before buildLibrary, so the virtual machine wins if both options are set.
  if (options.useVirtualMachine) {
    return finishVirtualMachineBuild(build, module, state.entryFunction);
  }
  if (options.buildLibrary) return writeGeneratedSources(build, state);
  return finishNativeBuild(build, module, state.entryFunction);
}

}  // namespace rung
