#include "support/check.h"

#include <cstdio>
#include <cstdlib>

namespace rung {

void failCheck(const char* message, const char* file, int line) {
  std::fflush(stdout);
  std::fprintf(stderr, "internal error: %s (%s:%d)\n", message, file, line);
  std::fflush(stderr);
  std::_Exit(checkExitCode);
}

}  // namespace rung
