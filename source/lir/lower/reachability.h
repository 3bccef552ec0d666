#pragma once

#include <cstdint>
#include <vector>

#include "ir/ir_program.h"

namespace rung {

struct CompilationContext;

/// Finds what the program can reach, and the nullable fields that reachable code gives a value. A
/// field that never gets one is null for ever, so code behind a test of it is not reached either.
struct ReachabilityState {
  const CompilationContext& context;
  const IrProgram& program;
  /// Declaration << 16 | field. Grows from run to run.
  Set<int64_t> filledFieldLocations{};
  Column<IrFunction, bool> reachedFunctions{};
  std::vector<Id<IrFunction>> functionWorklist{};
};

/// One run. What it learns of the fields may make more code reachable; repeat it until
/// `filledFieldLocations` stays as it is.
void markReachable(ReachabilityState& state);

/// Whether the node, at a position of the function's blocks, is a test that is never true.
bool isBranchDecided(const ReachabilityState& state, Id<IrFunction> function, int32_t block,
                     Id<IrNode> node);

/// Both together: runs until nothing changes, then makes every decided test the constant false.
void foldDecidedBranches(const CompilationContext& context, IrProgram& program);

}  // namespace rung
