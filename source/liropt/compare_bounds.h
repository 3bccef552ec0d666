#pragma once

#include "liropt/lir_optimizer.h"

namespace rung {

/// What a compare with a constant says: the value is not below, or not above, the limit.
struct CompareBound {
  int64_t limit = 0;
  Id<LirNode> value{};  // none: the compare says nothing of this kind
  bool isSigned = false;
};

CompareBound lowerBoundOf(const LirOptimizer& optimizer, Id<LirNode> compare);
CompareBound upperBoundOf(const LirOptimizer& optimizer, Id<LirNode> compare);

}  // namespace rung
