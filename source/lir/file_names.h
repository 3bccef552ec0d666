#pragma once

#include <span>
#include <string_view>

#include "lir/low_ir_module.h"

namespace rung {

/// Fills the table from which failures take the names of source files: how many follow, and the
/// address of each name. Those of the library, which no failure names, are 0, or missing at the
/// end.
void fillFileNames(LowIrModule& module, Id<LirGlobal> table,
                   std::span<const std::string_view> names);

}  // namespace rung
