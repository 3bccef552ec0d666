#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Functions of value records get the address of their receiver. Some begin with a copy of it, as
/// those that give back a changed record. They take the record itself, as they take other
/// arguments, and callers can hand on one that they have no more use for. `isCandidate`: every call
/// of the function is a node of the program.
void takeReceiversByValue(ReferenceState& state, const SideColumn<IrFunction, bool>& isCandidate);

}  // namespace rung
