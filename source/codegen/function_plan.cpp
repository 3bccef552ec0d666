/*
 * Sets up the plan of one function and answers what a back end asks while it writes the code.
 * beginFunction has to come first, since it chooses the function and makes room in the columns;
 * threadJumps then fills redirects and needs the frames decided before. The other functions change
 * nothing: those about jumps follow redirects to where a jump really ends and depend on
 * currentBlock, nextBlock or blockOffsets, so their answers hold only for the moment of writing.
 */
#include "codegen/function_plan.h"

#include <algorithm>

#include "codegen/block_layout.h"
#include "codegen/early_moves.h"
#include "codegen/phi_moves.h"
#include "support/arithmetic.h"
#include "support/float_bits.h"

namespace rung {
namespace {

// Bounds the walk in threadJumps, which would never end where empty blocks lead to each other in a
// circle.
constexpr int maximumChain = 64;

/// The block to which the block only leads on; none when it does anything.
Id<LirBlock> forwardingTarget(const FunctionPlan& plan, Id<LirBlock> block,
                              const Set<Id<LirBlock>>& early) {
  // The frame is made where this block starts, so a jump past it would arrive without one.
  if (plan.frames[block] == BlockFrame::Starts) return {};
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
  // Whoever leads to a phi writes it.
  size_t phis = lirBlockPhis(plan.module, block).size();
  if (nodes.size() != phis + 1 || plan.at(nodes.back()).kind != LirOpKind::Branch) return {};
  Id<LirBlock> target = plan.at(nodes.back()).target;
  // Phi moves for the target are work that a jump past this block would lose. For an early way
  // they are made before the branch that leads here, so it can be passed all the same.
  return !early.contains(block) && needsPhiMoves(plan, block, target) ? Id<LirBlock>{} : target;
}

}  // namespace

bool beginFunction(FunctionPlan& plan, Id<LirFunction> function) {
  plan.function = function;
  plan.shape = layOutBlocks(plan.module, function);
  plan.redirects.growTo(plan.module.blocks.size(), {});
  plan.earlyWays.growTo(plan.module.blocks.size(), {});
  plan.blockOffsets.growTo(plan.module.blocks.size(), -1);
  plan.loopDepth.growTo(plan.module.blocks.size(), 0);
  plan.startsQuickRounds.growTo(plan.module.blocks.size(), false);
  plan.branchFixups.clear();
  bool isQuick = std::ranges::count(plan.shape.callsItself, 1) > 0;
  for (size_t i = 0; i < plan.blocks().size(); i++) {
    Id<LirBlock> block = plan.blocks()[i];
    plan.earlyWays[block] = {};
    // The shape counts by position in the order of the blocks, the plan by block id.
    plan.loopDepth[block] = plan.shape.loopDepth[i];
    plan.startsQuickRounds[block] = plan.shape.startsQuickRounds[i] != 0;
    isQuick |= plan.startsQuickRounds[block];
  }
  return isQuick;
}

void threadJumps(FunctionPlan& plan) {
  if (plan.machine.registerBytes == 8) findEarlyWays(plan);
  Set<Id<LirBlock>> early;
  for (Id<LirBlock> block : plan.blocks()) {
    if (plan.earlyWays[block]) early.add(plan.earlyWays[block]);
  }
  for (Id<LirBlock> block : plan.blocks()) {
    Id<LirBlock> end = block;
    int steps = 0;
    // The function is entered at its first block, so that one keeps its own code even when it only
    // leads on.
    while (block != plan.blocks()[0] && steps < maximumChain) {
      Id<LirBlock> next = forwardingTarget(plan, end, early);
      if (!next) break;
      end = next;
      steps++;
    }
    // If b1 leads to b2 and b2 to b3, which does something, both get b3. A block that still leads
    // on after 64 steps keeps itself, so the blocks of a circle stay in the code as places to jump
    // to.
    plan.redirects[block] = steps == maximumChain ? block : end;
  }
}

bool isLeftToUsers(const FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  // These get their code even when nobody uses the result, as they may do more than give a value.
  if (!hasValue(node) || isCall(node.kind) || node.kind == LirOpKind::Intrinsic) return false;
  LocationKind where = plan.locations[id].kind;
  return where == LocationKind::None || where == LocationKind::Address ||
         where == LocationKind::Flags;
}

Id<LirBlock> repeatedTest(const FunctionPlan& plan, const LirNode& branch) {
  if (branch.kind != LirOpKind::Branch || branch.isSlowPath) return {};
  Id<LirBlock> start = plan.redirects[branch.target];
  // When the block follows in the code, control falls into it and there is no jump to save.
  if (start == plan.nextBlock || plan.loopDepth[start] == 0 ||
      plan.frames[start] == BlockFrame::Starts) {
    return {};
  }
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[start].nodes;
  bool onlyTests = plan.at(nodes.back()).kind == LirOpKind::ConditionalBranch &&
                   std::all_of(nodes.begin(), nodes.end() - 1, [&plan](Id<LirNode> id) {
                     return plan.at(id).kind == LirOpKind::Phi ||
                            plan.locations[id].kind == LocationKind::Constant ||
                            isLeftToUsers(plan, id);
                   });
  return onlyTests ? start : Id<LirBlock>{};
}

Id<LirNode> returnBehindFrame(const FunctionPlan& plan, const LirNode& branch) {
  if (branch.kind != LirOpKind::Branch) return {};
  Id<LirBlock> end = plan.redirects[branch.target];
  if (!leavesFrame(plan, plan.currentBlock, end)) return {};
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[end].nodes;
  // emitBlocks selects this return while currentBlock is still the block with the frame. Nothing
  // before it may need code, because only the last node is repeated.
  bool onlyReturns = !nodes.empty() && plan.at(nodes.back()).kind == LirOpKind::Return &&
                     std::all_of(nodes.begin(), nodes.end() - 1, [&plan](Id<LirNode> id) {
                       return plan.at(id).kind == LirOpKind::Phi || isLeftToUsers(plan, id) ||
                              plan.locations[id].kind == LocationKind::Constant;
                     });
  return onlyReturns ? nodes.back() : Id<LirNode>{};
}

int64_t objectBytesOf(const LowIrModule& module, Id<LirFunction> function) {
  int64_t sum = 0;
  for (Id<LirBlock> block : module.functions[function].blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      const LirNode& node = module.nodes[id];
      if (node.kind == LirOpKind::StackSlot) sum += node.immediate;
    }
  }
  return sum;
}

uint64_t floatConstantBits(const LirNode& constant) {
  double value = lirFloatValue(constant);
  return constant.type == LirValueType::Float32 ? encodeFloat32Bits(float(value))
                                                : encodeFloat64Bits(value);
}

int64_t integerConstant(const FunctionPlan& plan, Id<LirNode> constant, bool isSigned) {
  const LirNode& node = plan.at(constant);
  int width = sizeOf(node.type) * 8;
  // An 8-bit constant with all bits set gives -1 when signed and 255 otherwise. Unsigned 64-bit
  // numbers from 2^63 on come back negative, with the same bits.
  return isSigned ? truncateSigned(node.immediate, width)
                  : int64_t(truncateUnsigned(uint64_t(node.immediate), width));
}

Id<LirNode> remainderOf(const FunctionPlan& plan, const LirNode& division) {
  if (isRemainder(division.kind) || !plan.nextNode) return {};
  const LirNode& next = plan.at(plan.nextNode);
  bool isSame = isRemainder(next.kind) && next.a == division.a && next.b == division.b &&
                isSignedDivision(next.kind) == isSignedDivision(division.kind);
  return isSame ? plan.nextNode : Id<LirNode>{};
}

BranchOrder branchOrder(const FunctionPlan& plan, const LirNode& branch) {
  Id<LirBlock> whenTrue = plan.redirects[branch.target];
  Id<LirBlock> whenFalse = plan.redirects[branch.falseTarget];
  // A block that has its code already needs a jump in any case.
  bool jumpsWhenTrue = whenTrue != plan.nextBlock &&
                       (whenFalse == plan.nextBlock || plan.blockOffsets[whenTrue] >= 0);
  // If neither way follows and the true one has no code yet, the false one gets the conditional
  // jump. The targets are given as the branch names them, not redirected.
  return jumpsWhenTrue ? BranchOrder{true, branch.target, branch.falseTarget}
                       : BranchOrder{false, branch.falseTarget, branch.target};
}

IntegerCompare orderedCompare(const FunctionPlan& plan, const LirNode& compare) {
  const LirNode& a = plan.at(compare.a);
  if (a.kind == LirOpKind::And && plan.locations[compare.a].kind == LocationKind::None) {
    // The And has no place of its own, so its operands go straight into a bit test and compare.b
    // is dropped.
    return {compareCode(compare), a.a, a.b, true};
  }
  bool isMirrored =
      a.kind == LirOpKind::IntConstant && plan.at(compare.b).kind != LirOpKind::IntConstant;
  // Swapping the operands has to turn the condition, too: 5 < x becomes x > 5. Two constants stay
  // as they are.
  if (isMirrored) return {mirroredCompare(compareCode(compare)), compare.b, compare.a};
  return {compareCode(compare), compare.a, compare.b};
}

bool addsNumbers(const LirNode& node) {
  return node.kind == LirOpKind::Add || node.kind == LirOpKind::Subtract;
}

bool testsUpdate(const FunctionPlan& plan, const LirNode& compare) {
  // A sum that has a location was computed by itself, so its compare is an ordinary one.
  return compare.kind == LirOpKind::IntCompare && addsNumbers(plan.at(compare.a)) &&
         plan.locations[compare.a].kind == LocationKind::None;
}

}  // namespace rung
