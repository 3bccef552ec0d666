#pragma once

#include "codegen/function_plan.h"
#include "codegen/parallel_moves.h"

// What the phis of a block take from the block that leads there.
namespace rung {

/// A register or a slot.
struct PhiPlace {
  ValueLocation location{};
  bool isFloat = false;  // a register for floats
  bool isWide = false;   // of 16 bytes, which take two slots

  friend bool operator==(const PhiPlace& a, const PhiPlace& b) {
    return a.location == b.location && a.isFloat == b.isFloat;
  }
};
using PhiMove = ParallelMove<PhiPlace>;

struct PhiConstant {
  Id<LirNode> phi{};
  Id<LirNode> value{};  // made anew for each use
};

struct PhiMoves {
  std::vector<PhiMove> moves;  // all at once
  std::vector<PhiConstant> constants;
};

PhiMoves phiMoves(const FunctionPlan& plan, Id<LirBlock> from, Id<LirBlock> target);
bool needsPhiMoves(const FunctionPlan& plan, Id<LirBlock> from, Id<LirBlock> target);

}  // namespace rung
