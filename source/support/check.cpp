/*
 * Reports a broken internal rule on stderr and ends the process at once. `_Exit` runs no
 * destructors or exit handlers and may drop buffered output, hence the flushes before it.
 */
#include "support/check.h"

#include <cstdio>
#include <cstdlib>

namespace rung {

namespace {

[[noreturn]] void endProcess(const char* kind, const char* message, const char* file, int line) {
  std::fflush(stdout);
  std::fprintf(stderr, "internal error: %s%s (%s:%d)\n", kind, message, file, line);
  std::fflush(stderr);
  std::_Exit(checkExitCode);
}

}  // namespace

void failCheck(const char* fault, const char* file, int line) { endProcess("", fault, file, line); }

void failExpectation(const char* whatShouldHold, const char* file, int line) {
  endProcess("expected: ", whatShouldHold, file, line);
}

}  // namespace rung
