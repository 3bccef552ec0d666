#pragma once

#include "liropt/passes.h"

namespace rung {

/// Finds which of two definitions of a value counts at some place, for passes that let control come
/// to the users of values past the blocks that compute them.
class TwoDefinitions {
 public:
  explicit TwoDefinitions(LirOptimizer& optimizer) : optimizer_(optimizer) {}

  /// The value is computed in one block, and in another one as `copied`.
  void add(Id<LirNode> value, Id<LirBlock> original, Id<LirBlock> copy, Id<LirNode> copied) {
    values_.add(value, {original, copy, copied});
  }
  /// Asks for an up-to-date block graph. Nodes in the block of a copy use the copied value.
  void repairUses();

 private:
  struct Places {
    Id<LirBlock> original{};
    Id<LirBlock> copy{};
    Id<LirNode> copied{};
  };

  Id<LirNode> atEndOf(Id<LirNode> value, Id<LirBlock> block);
  Id<LirNode> atStartOf(Id<LirNode> value, Id<LirBlock> block);
  void repairPhi(Id<LirNode> phi);
  void repairNode(Id<LirNode> node, Id<LirBlock> block);

  LirOptimizer& optimizer_;
  Map<Id<LirNode>, Places> values_{};
  Map<std::pair<Id<LirNode>, Id<LirBlock>>, Id<LirNode>> atStart_{};
  std::vector<std::pair<Id<LirBlock>, Id<LirNode>>> phis_{};
};

}  // namespace rung
