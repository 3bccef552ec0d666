#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// Leaves out the retains and releases of a variable that holds now one value, now another, all of
/// which somebody else keeps. `copy` is one of the retains. False when they have to stay.
bool borrowVariable(ReferenceState& state, HolderFlow& flow, Id<IrNode> copy);

}  // namespace rung
