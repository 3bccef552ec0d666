#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Function;

/// Reports locals that the function reads before they have a value, and fields without a default
/// that a constructor reads, or leaves, without one.
void checkInitialisation(const CheckerState& checker, Id<Function> function);

}  // namespace rung
