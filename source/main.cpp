/*
 * Runs the command line on a stack of 1 GiB, without the program's own name among the arguments,
 * and ends the process with the code it returns.
 */
#include "driver/command_line.h"
#include "platform/console_sink.h"
#include "platform/memory.h"
#include "platform/platform.h"

int main(int count, char** words) {
  using namespace rung;
  platform::prepareProcess();
  platform::Words arguments(words + (count > 0 ? 1 : 0), words + count);
  // Later phases recurse as deep as the source nests.
  int64_t code = platform::runOnLargeStack(size_t(1) << 30, [&] {
    platform::useSmallBlocks();
    platform::ConsoleSink sink;
    return runCommandLine(sink, arguments);
  });
  platform::endProcess(code);
}
