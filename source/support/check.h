#pragma once

namespace rung {

/// The exit code of a failed internal check.
constexpr int checkExitCode = 101;

/// Ends the process at once with a message that names the place: the compiler itself is at fault.
[[noreturn]] void failCheck(const char* message, const char* file = __builtin_FILE(),
                            int line = __builtin_LINE());

/// What a fault of the compiler would break; stays on in every build.
inline void check(bool condition, const char* whatShouldHold,
                  const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
  if (!condition) [[unlikely]]
    failCheck(whatShouldHold, file, line);
}

}  // namespace rung
