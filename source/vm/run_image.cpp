/*
 * Loads a program image into a fresh context, runs its entry function on the main stack and turns
 * the outcome into an exit code. An error of loading or of running gives 1 and a text in `errors`.
 * The host handles are closed before the outcome is looked at, so a program that was stopped gives
 * them back, too.
 */
#include <cstring>

#include "platform/broken_pipe.h"
#include "support/text.h"
#include "vm/sequence_counts.h"
#include "vm/virtual_machine.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

int64_t runEntryFunction(VmContext& context) {
  const FunctionEntry* entry = &context.functions[size_t(context.image.entryFunction)];
  if (entry->code == nullptr) return raiseVmTrap(context, "the program has no code", nullptr);
  // Compares with the room that is left instead of adding to the base, so a huge frame size cannot
  // overflow a sum.
  if (entry->totalFrameBytes > context.stackLimit - context.mainStackBase) {
    return raiseVmTrap(context, "stack overflow", entry->code + 1);
  }
  return interpretBytecode(context, entry, guestPointer(context.mainStackBase),
                           context.currentThread->callStack.data());
}

}  // namespace

int64_t runProgramImage(const ProgramImage& image, const std::vector<std::string>& arguments,
                        std::vector<std::string>& errors) {
  VmContext context(image);
  HostServices& host = context.host;
  host.arguments = arguments;
  host.files = host.environment = host.processes = host.network = true;
  std::string error = loadProgramImage(context);
  if (!error.empty()) {
    errors.push_back(error);
    return 1;
  }
  platform::endOnBrokenPipe();
  int64_t result = runEntryFunction(context);
  closeHostHandles(host);
#ifdef COUNT_SEQUENCES
  writeSequenceCounts();
#endif
  // Comes before the exit request: a stopped program gives 1 whatever exit code was set.
  if (!context.error.empty()) {
    errors.push_back(joinTexts("the program was stopped: ", context.error));
    return 1;
  }
  return context.exitRequested ? context.exitCode : result;
}

}  // namespace rung
