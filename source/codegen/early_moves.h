#pragma once

#include "codegen/function_plan.h"

// What a way gives to a phi needs code on that way, and a jump behind it. When it stands in the
// register of the phi before the branch, the branch can lead to the phi itself: so do the tests of
// "0 for digits, 1 for letters, 2 for points", and loops whose next round begins with a new value.
namespace rung {

/// A constant that a phi takes from before a branch, in place of one on the way.
struct EarlyConstant {
  Id<LirBlock> way{};     // behind the branch; only leads on
  Id<LirBlock> target{};  // has the phi
  Id<LirNode> phi{};
  Id<LirNode> value{};  // the constant, read before the branch
};

/// Whether the way gives constants to phis of the target, and only so many that these are worth a
/// move before the branch.
bool givesConstants(const LowIrModule& module, Id<LirBlock> way, Id<LirBlock> target);
/// Keeps registers for such constants: changes the phis that may gain by it. The blocks have their
/// order, the values no places yet.
std::vector<EarlyConstant> moveConstantsBeforeBranches(FunctionPlan& plan);
/// Undoes it where a value did not get the register of its phi, or the way has more to do.
void settleEarlyConstants(FunctionPlan& plan, const std::vector<EarlyConstant>& constants);
/// Fills `FunctionPlan::earlyWays`: finds moves that disturb nobody before the branch.
void findEarlyWays(FunctionPlan& plan);

}  // namespace rung
