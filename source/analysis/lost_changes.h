#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Function;

/// Warns about changes of a record or an array in a variable that nothing reads afterwards: those
/// who take the variable for the object in a list or of the caller do not see that it is a copy.
void checkLostChanges(const CheckerState& checker, Id<Function> function);

}  // namespace rung
