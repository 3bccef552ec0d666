#pragma once

namespace rung {

/// The exit code of a failed internal check.
constexpr int checkExitCode = 101;

/// Ends the process at once with a message that names the place: the compiler itself is at fault.
/// `fault` says what is wrong: "no such row".
[[noreturn]] void failCheck(const char* fault, const char* file = __builtin_FILE(),
                            int line = __builtin_LINE());
/// The same with what should hold in place of what is wrong.
[[noreturn]] void failExpectation(const char* whatShouldHold, const char* file, int line);

/// What a fault of the compiler would break; stays on in every build.
inline void check(bool condition, const char* whatShouldHold, const char* file = __builtin_FILE(),
                  int line = __builtin_LINE()) {
  if (!condition) [[unlikely]]
    failExpectation(whatShouldHold, file, line);
}

}  // namespace rung
