#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// Makes views of the current function's locals that hold records which stay where they were read
/// while the locals are in use: see `IrLocal::isView`.
void makeRecordViews(ReferenceState& state, HolderFlow& flow);

}  // namespace rung
