#pragma once

#include "support/table.h"

namespace rung {

struct CheckerState;
struct Local;
struct SyntaxNode;

/// Whether an expression is a place that can be written.
struct PlaceResult {
  bool isPlace = false;
  Id<Local> rootLocal{};         // when the place is this local, or lies inside its value
  bool isPlainReceiver = false;  // "self" of a value record, or a place in it
};

/// Looks at an expression that has its type already. With `report`, says why it is no place.
PlaceResult analyzePlace(CheckerState& state, Id<SyntaxNode> node, bool report);

}  // namespace rung
