#pragma once

#include "iropt/holder_flow.h"

namespace rung {

/// Operations that give an element with a reference of its own and can lend it instead.
bool canLendResult(const IrNode& node);

/// Marks the releases of a variable that only take back what the function has added to objects
/// before. `copy` gives it one of its values.
void markGroupReleases(ReferenceState& state, HolderFlow& flow, Id<IrNode> copy);

/// Leaves out the retains and releases of a variable that holds now one value, now another, all of
/// which somebody else keeps. `copy` is one of the retains, or of the operations that can lend.
/// False when they have to stay.
bool borrowVariable(ReferenceState& state, HolderFlow& flow, Id<IrNode> copy);

}  // namespace rung
