#pragma once

namespace rung {

struct CheckerState;

/// A library build writes a C header. Reports names that C does not take, or that two things would
/// share there.
void checkLibraryNames(CheckerState& state);

}  // namespace rung
