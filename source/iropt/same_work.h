#pragma once

#include "iropt/reference_state.h"

// Where one block works out the same value twice.
namespace rung {

struct SameWork {
  const ReferenceState& state;
  int32_t block = 0;
  int32_t first = 0;                 // position of the first node of that work
  Id<Type> moved{};                  // values of this type may be written meanwhile
  std::vector<Id<IrLocal>> fixed{};  // must not change from there on
};

/// The node of the block that gives the local its value, when nothing else does.
Id<IrNode> definitionInBlock(const SameWork& work, Id<IrLocal> local);
/// Whether both locals are worked out in the same way.
bool isSameWork(SameWork& work, Id<IrLocal> a, Id<IrLocal> b, int depth = 0);

}  // namespace rung
