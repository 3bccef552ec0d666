#pragma once

#include "iropt/reference_state.h"

namespace rung {

/// `References`: records that go back to where they came from change nothing, see
/// `NodeMarks::returnsRecord`.
enum class ChangeView : uint8_t { All, References };

/// Finds what the nodes may change, with all that they call.
void collectChanges(ReferenceState& state, std::span<const Id<IrNode>> nodes,
                    ChangeView view = ChangeView::All);

/// The local is an array of the function's own, `[above, here, below]`, that changes only where the
/// function stores an element.
bool isOwnArray(const ReferenceState& state, Id<IrLocal> local);

/// Nothing in the range adds entries to a map while a loop goes through it by way of one of the
/// locals. Otherwise the loop has to count as a holder of the map, which then numbers its entries.
/// Calls `collectChanges` for that.
bool isWalkedInPeace(ReferenceState& state, std::span<const Id<IrLocal>> locals,
                     std::span<const Id<IrNode>> range);

// Whether a value outlives the code that `collectChanges` has looked at last.

/// Nothing there changes the place.
bool isLocationKept(const ReferenceState& state, AbstractLocation location);
/// The places inside a record value keep their references.
bool areFieldsKept(const ReferenceState& state, Id<Type> type);
/// No part of a value of the type is written, wherever it stands.
bool isContentKept(const ReferenceState& state, Id<Type> type);
/// Something else than the local keeps its value, or the local itself does.
bool isValueStable(const ReferenceState& state, Id<IrLocal> value, int depth = 0);

}  // namespace rung
