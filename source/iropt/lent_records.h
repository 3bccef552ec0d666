#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// Lets maps borrow the records that are put into them. What a record was read from often stands
/// there still, and then none of its references has to be counted.
void lendRecordsToMaps(ReferenceState& state, std::span<const Id<IrNode>> copies);

}  // namespace rung
