#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Module;

/// Makes the names of the import at an index of the module's imports visible in its file.
void bindImport(CheckerState& state, Id<Module> module, int index);
void checkUnusedImports(CheckerState& state);

}  // namespace rung
