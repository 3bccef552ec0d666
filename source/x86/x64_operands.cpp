/*
 * Walks a block and merges nodes into the instruction that uses them: loads become memory
 * operands, shifts become address scales or rotations, and compares, negations and truth values
 * disappear into sums and choices. A merged node gets an empty location, and where its user must
 * read other values in its place, `ties` names them for the allocator. Some folds also swap
 * operands so that the merged one stands where the queries expect it. `isLoadedByUser`,
 * `countedTruth`, `isScaledSum` and `isAbsoluteValue` later recognize a fold from the shape of the
 * nodes and the empty location, so folds and queries must change together.
 */
#include <algorithm>

#include "x86/x64_generator.h"

namespace rung {
namespace {

// Bounds each search backwards, so the work per node does not grow with the block. A load or shift
// further back is simply not folded.
constexpr size_t maximumDistance = 16;

/// Instructions read groups of floats in memory only where the address is a multiple of 16.
bool takesMemory(const LirNode& node) {
  return node.kind == LirOpKind::JoinFloats ||
         (lirOpGroups[node.kind] == LirOpGroup::Floats && !isGroup(node.type));
}

// Errs on the side of caution: an intrinsic with any effect at all counts as a write.
bool mayWriteMemory(const LirNode& node) {
  if (node.kind == LirOpKind::Intrinsic) return intrinsicEffect(node) != LirIntrinsicEffect::None;
  return node.kind == LirOpKind::Store || node.kind == LirOpKind::Copy ||
         node.kind == LirOpKind::Fill || isCall(node.kind);
}

/// Whether nothing between the node and the load before it may change what the load reads.
bool canLoadHere(const FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position,
                 Id<LirNode> load) {
  // Goes back from the node before the user. Reaching the load first proves that it is in this
  // block and that no write lies between; reaching a write, the start of the block or the distance
  // limit first gives false.
  for (size_t distance = 1; distance <= std::min(position, maximumDistance); distance++) {
    Id<LirNode> before = nodes[position - distance];
    if (before == load) return true;
    if (mayWriteMemory(plan.at(before))) return false;
  }
  return false;
}

/// Whether the only user of the load, at this position of the block, can read the memory itself.
bool isOwnLoad(const FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position,
               Id<LirNode> value) {
  // With a second user the value would be needed in a register anyway, and memory would be read
  // twice.
  return plan.at(value).kind == LirOpKind::Load && plan.uses[value].count == 1 &&
         canLoadHere(plan, nodes, position, value);
}

// The load loses its place, and the tie to its address keeps that address available up to the
// user, which now does the reading.
void leaveToUser(FunctionPlan& plan, Id<LirNode> load) {
  plan.locations[load] = {};
  plan.allocator.ties[load] = {plan.at(load).a, {}};
}

// These operations can also have memory as their destination, which `foldUpdate` needs. A
// multiplication cannot, so `takesInteger` adds it separately.
bool isSum(const LirNode& node) {
  return (node.kind == LirOpKind::Add || node.kind == LirOpKind::Subtract ||
          node.kind == LirOpKind::And || node.kind == LirOpKind::Or ||
          node.kind == LirOpKind::Xor) &&
         sizeOf(node.type) != 2;
}

// Both operands must be real values: an x86 sum with a constant in it has no room for a memory
// operand beside its result register.
bool takesInteger(const FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  bool isProduct = node.kind == LirOpKind::Multiply && sizeOf(node.type) == 8;
  return plan.locations[id].kind == LocationKind::Slot && (isSum(node) || isProduct) &&
         !isImmediate(plan, node.a) && !isImmediate(plan, node.b);
}

/// Whether besides the store only the branch right behind it needs the sum, and only whether it is
/// 0, which the flags tell.
bool isTestedNext(const FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes,
                  size_t position) {
  // The two uses of the sum must be the store and the compare, and the compare must serve the
  // branch alone. Then the update in memory sets the flags that the branch reads, and the sum is
  // never needed in a register.
  Id<LirNode> sum = plan.at(nodes[position]).a;
  const LirNode& branch = plan.at(nodes.back());
  if (branch.kind != LirOpKind::ConditionalBranch || plan.uses[sum].count != 2 ||
      plan.uses[branch.a].count != 1 || plan.locations[branch.a].kind != LocationKind::Flags) {
    return false;
  }
  const LirNode& compare = plan.at(branch.a);
  const LirNode& zero = plan.at(compare.b);
  bool isEquality = compare.kind == LirOpKind::IntCompare && compare.a == sum &&
                    (compareCode(compare) == LirCompareCode::Equal ||
                     compareCode(compare) == LirCompareCode::NotEqual);
  return isEquality && zero.kind == LirOpKind::IntConstant && zero.immediate == 0 &&
         addsNumbers(plan.at(sum)) &&
         std::all_of(nodes.begin() + ptrdiff_t(position) + 1, nodes.end() - 1,
                     [&plan, &branch](Id<LirNode> id) {
                       // Apart from constants, nothing may stand between the store and the branch
                       // but the compare itself, since other instructions could overwrite the
                       // flags.
                       return id == branch.a || isConstant(plan.at(id).kind);
                     });
}

/// Turns "load, add a value, store to the same place" into one instruction.
void foldUpdate(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position) {
  const LirNode& store = plan.at(nodes[position]);
  LirNode& sum = plan.module.nodes[store.a];
  // The sum may have no user besides the store, except for the test of the flags, because its
  // value never reaches a register once it is computed in memory.
  if (isFloatNode(store) || plan.locations[store.a].kind != LocationKind::Slot || !isSum(sum) ||
      sum.type != store.type ||
      (plan.uses[store.a].count != 1 && !isTestedNext(plan, nodes, position))) {
    return;
  }
  // The load must use the very address node of the store. The search starts at the store, so it
  // also rules out writes between the sum and the store.
  auto isOld = [&](Id<LirNode> value) {
    return isOwnLoad(plan, nodes, position, value) && plan.at(value).a == store.b;
  };
  // The loaded value may stand second only if the order does not matter: "old - x" can be done in
  // place, "x - old" cannot.
  bool isSecond = isCommutative(sum.kind) && isOld(sum.b);
  Id<LirNode> other = isSecond ? sum.a : sum.b;
  bool isPossible = plan.locations[other].kind == LocationKind::Slot || isImmediate(plan, other);
  if (!(isSecond || isOld(sum.a)) || !isPossible) return;
  // Brings the load to the first operand, the one that memory replaces. For "x + old" the sum
  // becomes "old + x", and one instruction adds x to memory.
  if (isSecond) std::swap(sum.a, sum.b);
  // The load and the sum both vanish. Only the other operand needs a tie, since the store itself
  // uses the address.
  plan.locations[sum.a] = plan.locations[store.a] = {};
  plan.allocator.ties[store.a] = {other, {}};
}

/// Lets the branch or choice compare what stands in memory.
void foldCondition(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position) {
  bool isBranch = plan.at(nodes[position]).kind == LirOpKind::ConditionalBranch;
  auto isLoad = [&](Id<LirNode> value) {
    // A choice has no register left for an index.
    return isOwnLoad(plan, nodes, position, value) &&
           (isBranch || plan.locations[plan.at(value).a].kind != LocationKind::Address ||
            isImmediate(plan, plan.at(plan.at(value).a).b));
  };
  Id<LirNode> condition = plan.at(nodes[position]).a;
  // The condition is itself a loaded truth value, so there is no compare to look into.
  if (isLoad(condition)) return leaveToUser(plan, condition);
  LirNode& compare = plan.module.nodes[condition];
  if (plan.locations[condition].kind != LocationKind::Flags || plan.uses[condition].count != 1 ||
      compare.kind != LirOpKind::IntCompare) {
    return;
  }
  auto [code, a, b, testsBits] = orderedCompare(plan, compare);
  int size = sizeOf(plan.at(a).type);
  // A constant has to stay the second operand, so here only the first can come from memory.
  if (isImmediate(plan, b)) {
    // Constants of 16 bits make instructions slow.
    bool isPossible = testsBits ? plan.at(b).immediate > 0 && size >= 4 : size != 2;
    if (isPossible && isLoad(a)) leaveToUser(plan, a);
  } else if (size >= 4 && isLoad(b)) {
    leaveToUser(plan, b);
  } else if (size >= 4 && isLoad(a) && plan.at(b).kind != LirOpKind::IntConstant) {
    if (testsBits) {
      // Testing shared bits gives the same answer in either order, so the operands of the And are
      // swapped and the condition stays.
      LirNode& mask = plan.module.nodes[compare.a];
      std::swap(mask.a, mask.b);
    } else {
      std::swap(compare.a, compare.b);
      // Swapping turns the relation around: "old < x" becomes "x > old".
      compare.code = int32_t(mirroredCompare(code));
    }
    leaveToUser(plan, a);
  }
}

/// What the operation takes its lower bits from, those of the mask; none for other operations.
Id<LirNode> sourceOfLowBits(const FunctionPlan& plan, const LirNode& node, int64_t mask) {
  switch (node.kind) {
    case LirOpKind::Truncate:
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend: return node.a;
    // The And may be passed over only if it keeps every bit of the mask. For mask 31, a constant
    // of 255 qualifies and 15 does not.
    case LirOpKind::And: {
      const LirNode& kept = plan.at(node.b);
      bool keepsAll = kept.kind == LirOpKind::IntConstant && (kept.immediate & mask) == mask;
      return keepsAll ? node.a : Id<LirNode>{};
    }
    default: return {};
  }
}

/// The value whose lower bits are the first count, and with the other sign the second one.
Id<LirNode> oppositeCounts(const FunctionPlan& plan, Id<LirNode> count, Id<LirNode> opposite,
                           int64_t mask) {
  // Strips conversions and masks from the opposite count until the subtraction shows. Running out
  // of sources ends the search with an empty id.
  while (opposite && plan.at(opposite).kind != LirOpKind::Subtract) {
    opposite = sourceOfLowBits(plan, plan.at(opposite), mask);
  }
  if (!opposite) return {};
  const LirNode& difference = plan.at(opposite);
  const LirNode& width = plan.at(difference.a);
  // The subtraction must start from a multiple of the width, so "32 - n" and "0 - n" both pass for
  // mask 31: their lower five bits are the same.
  if (width.kind != LirOpKind::IntConstant || (width.immediate & mask) != 0) return {};
  // Compares each source of the count with each source of the subtracted value. For "n & 31" and
  // "(32 - n) & 31" the And matches nothing, then n matches n and is returned.
  for (; count; count = sourceOfLowBits(plan, plan.at(count), mask)) {
    Id<LirNode> same = difference.b;
    while (same && same != count) same = sourceOfLowBits(plan, plan.at(same), mask);
    if (same) return count;
  }
  return {};
}

/// Whether the shift never moves a value out as a whole.
bool isShortShift(const FunctionPlan& plan, const LirNode& shift, int64_t mask) {
  // A shift of 8 bytes passes without a look at its count. A shift of 4 bytes needs an explicit
  // And with 31: for a count of 32, a rotation would give the value back instead of moving it out.
  const LirNode& count = plan.at(shift.b);
  return sizeOf(shift.type) == 8 ||
         (count.kind == LirOpKind::And && plan.at(count.b).kind == LirOpKind::IntConstant &&
          plan.at(count.b).immediate == mask);
}

/// Drops what only computes the count of a shift that is gone.
void dropCount(FunctionPlan& plan, Id<LirNode> id, Id<LirNode> count) {
  // Walks from the count of the shift towards the count that the rotation keeps. It stops at the
  // first node with another user, because that node and all it is computed from are still needed.
  while (id != count && plan.uses[id].count == 1 && plan.locations[id].kind == LocationKind::Slot) {
    plan.locations[id] = {};
    const LirNode& node = plan.at(id);
    // In "32 - n" the way to the count leads through the second operand, in conversions and masks
    // through the first.
    id = node.kind == LirOpKind::Subtract ? node.b : node.a;
  }
}

/// Lets the node turn the value itself. All others who need one of the shifts keep both.
void foldRotation(FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  Rotation rotation = rotationOf(plan, node);
  if (!rotation.value) return;
  // All conditions are checked before the first change, so giving up leaves the plan as it was.
  for (Id<LirNode> shift : {node.a, node.b}) {
    if (plan.uses[shift].count != 1 || plan.locations[shift].kind != LocationKind::Slot) return;
  }
  if (rotation.count && plan.locations[rotation.count].kind != LocationKind::Slot) return;
  for (Id<LirNode> shift : {node.a, node.b}) {
    plan.locations[shift] = {};
    // The rotation reads the unshifted value and, unless the distance is constant, the count; both
    // must last until then.
    plan.allocator.ties[shift] = {rotation.value, rotation.count};
    if (rotation.count) dropCount(plan, plan.at(shift).b, rotation.count);
  }
}

/// Lets a sum add 1 when a truth value holds, without making a number of that.
void foldCount(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position) {
  LirNode& sum = plan.module.nodes[nodes[position]];
  if (sum.kind != LirOpKind::Add || sizeOf(sum.type) < 4 ||
      plan.locations[nodes[position]].kind != LocationKind::Slot || isImmediate(plan, sum.b)) {
    return;
  }
  // Accepts a choice that gives 1 for a true value, has no other user, and takes its truth from a
  // slot rather than from the flags.
  auto isCount = [&plan](Id<LirNode> value) {
    const LirNode& select = plan.at(value);
    return select.kind == LirOpKind::Select && isTruthNumber(plan, select) &&
           plan.at(select.b).immediate == 1 && plan.uses[value].count == 1 &&
           plan.locations[value].kind == LocationKind::Slot &&
           plan.locations[select.a].kind == LocationKind::Slot;
  };
  if (!isCount(sum.b)) {
    if (!isCount(sum.a)) return;
    // `countedTruth` looks for the dropped choice in the second operand only.
    std::swap(sum.a, sum.b);
  }
  Id<LirNode> truth = plan.at(sum.b).a;
  if (isOwnLoad(plan, nodes, position, truth)) leaveToUser(plan, truth);
  plan.locations[sum.b] = {};
  plan.allocator.ties[sum.b] = {truth, {}};
}

/// The same for "truth ? x + 1 : x".
void foldChosenCount(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position) {
  const LirNode& select = plan.at(nodes[position]);
  const LirNode& next = plan.at(select.b);
  // The sum must add exactly 1 to the value that the choice takes otherwise, and nobody else may
  // use it.
  bool isCount = next.kind == LirOpKind::Add && next.a == select.c && sizeOf(next.type) >= 4 &&
                 plan.at(next.b).kind == LirOpKind::IntConstant && plan.at(next.b).immediate == 1 &&
                 plan.uses[select.b].count == 1 &&
                 plan.locations[select.b].kind == LocationKind::Slot;
  // This also holds if `foldCondition` has already left the load to this choice; leaving it a
  // second time changes nothing.
  bool isOwn = isOwnLoad(plan, nodes, position, select.a);
  if (!isCount || (!isOwn && plan.locations[select.a].kind != LocationKind::Slot)) return;
  if (isOwn) leaveToUser(plan, select.a);
  // Needs no tie, because the choice itself uses x as its last operand.
  plan.locations[select.b] = {};
}

/// Lets a sum move the bits of its second operand itself, as an address does.
bool foldScale(FunctionPlan& plan, const std::vector<Id<LirNode>>& nodes, size_t position) {
  const LirNode& sum = plan.at(nodes[position]);
  bool isSum = sum.kind == LirOpKind::Offset ||
               (sum.kind == LirOpKind::Add && sum.type == LirValueType::Int64);
  if (!isSum || plan.locations[nodes[position]].kind != LocationKind::Slot) return false;
  const LirNode& shift = plan.at(sum.b);
  LocationKind first = plan.locations[sum.a].kind;
  // The shift must be by a constant that an address can express and have this sum as its only
  // user. "a + (i << 3)" then becomes base a with index i times 8, if the machine allows a scale
  // of 3.
  if (shift.kind != LirOpKind::ShiftLeft || plan.at(shift.b).kind != LirOpKind::IntConstant ||
      plan.at(shift.b).immediate < 1 || plan.at(shift.b).immediate > plan.machine.maximumScale ||
      plan.uses[sum.b].count != 1 || plan.locations[sum.b].kind != LocationKind::Slot ||
      (first != LocationKind::Slot && first != LocationKind::StackObject)) {
    return false;
  }
  // Looks for the shift among the last 16 nodes of this block. From further away, the unshifted
  // value would have to be kept for long.
  size_t start = position - std::min(position, maximumDistance);
  if (std::find(nodes.begin() + ptrdiff_t(start), nodes.begin() + ptrdiff_t(position), sum.b) ==
      nodes.begin() + ptrdiff_t(position)) {
    return false;
  }
  plan.locations[sum.b] = {};
  plan.allocator.ties[sum.b] = {shift.a, {}};
  return true;
}

/// Lets "x < 0 ? 0 - x : x" test the sign of the number that it negates.
void foldAbsoluteInteger(FunctionPlan& plan, const LirNode& select) {
  const LirNode& compare = plan.at(select.a);
  const LirNode& negated = plan.at(select.b);
  auto isZero = [&plan](Id<LirNode> value) {
    return plan.at(value).kind == LirOpKind::IntConstant && plan.at(value).immediate == 0;
  };
  // Each part must match: the compare tests the value that the choice keeps, the negation starts
  // from 0, and neither has another user.
  if (compare.kind != LirOpKind::IntCompare || compareCode(compare) != LirCompareCode::SignedLess ||
      compare.a != select.c || !isZero(compare.b) || plan.uses[select.a].count != 1 ||
      negated.kind != LirOpKind::Subtract || negated.type != LirValueType::Int64 ||
      !isZero(negated.a) || negated.b != select.c || plan.uses[select.b].count != 1 ||
      plan.locations[select.c].kind != LocationKind::Slot) {
    return;
  }
  // Negating x already sets the flags that tell its sign, so the compare goes too. x needs no tie,
  // being an operand of the choice.
  plan.locations[select.a] = plan.locations[select.b] = {};
}

/// Lets "x > 0 - x ? x : 0 - x" take the sign off x.
void foldAbsoluteValue(FunctionPlan& plan, const LirNode& select) {
  const LirNode& compare = plan.at(select.a);
  const LirNode& negated = plan.at(select.c);
  // The negated value has exactly two users, the compare and the choice, and both are covered by
  // this fold.
  if (compare.kind != LirOpKind::FloatCompare ||
      compareCode(compare) != LirCompareCode::FloatGreater || compare.a != select.b ||
      compare.b != select.c || plan.uses[select.a].count != 1 ||
      negated.kind != LirOpKind::FloatSubtract || isGroup(negated.type) || negated.b != select.b ||
      plan.uses[select.c].count != 2) {
    return;
  }
  const LirNode& zero = plan.at(negated.a);
  if (zero.kind != LirOpKind::FloatConstant || zero.immediate != 0) return;
  plan.locations[select.a] = plan.locations[select.c] = {};
  plan.allocator.ties[select.a] = plan.allocator.ties[select.c] = {select.b, {}};
}

}  // namespace

bool isAbsoluteValue(const FunctionPlan& plan, const LirNode& select) {
  bool isFloat = isFloatNode(select);
  // The float form drops the last operand and the integer form the second, so the place to look
  // depends on the type.
  Id<LirNode> negated = isFloat ? select.c : select.b;
  return plan.at(negated).kind == (isFloat ? LirOpKind::FloatSubtract : LirOpKind::Subtract) &&
         plan.locations[negated].kind == LocationKind::None;
}

// Returns the truth value and the number to which it adds 1. For a sum they come from the dropped
// choice and the first operand, for a choice from its condition and last operand. An empty `truth`
// means that nothing was folded.
CountedTruth countedTruth(const FunctionPlan& plan, const LirNode& node) {
  if ((node.kind != LirOpKind::Add && node.kind != LirOpKind::Select) ||
      plan.locations[node.b].kind != LocationKind::None) {
    return {};
  }
  const LirNode& other = plan.at(node.b);
  if (node.kind == LirOpKind::Add && other.kind == LirOpKind::Select) return {other.a, node.a};
  if (node.kind == LirOpKind::Select && other.kind == LirOpKind::Add) return {node.a, node.c};
  return {};
}

bool isScaledSum(const FunctionPlan& plan, const LirNode& sum) {
  // The first operand must still have a location. A rotation written as a sum also has a left
  // shift without one, but there both operands are gone.
  return (sum.kind == LirOpKind::Offset || sum.kind == LirOpKind::Add) &&
         plan.locations[sum.b].kind == LocationKind::None &&
         plan.locations[sum.a].kind != LocationKind::None &&
         plan.at(sum.b).kind == LirOpKind::ShiftLeft;
}

Rotation rotationOf(const FunctionPlan& plan, const LirNode& node) {
  // Where the shifted parts do not overlap, all three operations join them to the same bits.
  bool joins =
      node.kind == LirOpKind::Or || node.kind == LirOpKind::Xor || node.kind == LirOpKind::Add;
  if (!joins || sizeOf(node.type) < 4) return {};
  const LirNode* right = &plan.at(node.a);
  const LirNode* left = &plan.at(node.b);
  // The halves may come in either order; from here on `right` is the one that shifts right.
  if (right->kind == LirOpKind::ShiftLeft) std::swap(right, left);
  if (right->kind != LirOpKind::LogicalShiftRight || left->kind != LirOpKind::ShiftLeft ||
      right->a != left->a) {
    return {};
  }
  int64_t width = 8 * sizeOf(node.type);
  if (plan.at(right->b).kind == LirOpKind::IntConstant &&
      plan.at(left->b).kind == LirOpKind::IntConstant) {
    // The distances must add up to the width. For 32 bits, "x >> 8" with "x << 24" turns x right
    // by 8, while distances of 8 and 20 leave a gap and are refused.
    int64_t bits = plan.at(right->b).immediate;
    bool turns = bits > 0 && bits < width && bits + plan.at(left->b).immediate == width;
    return turns ? Rotation{.value = left->a, .bits = int(bits)} : Rotation{};
  }
  // Two shifts by 0 bits join to the value itself only here.
  int64_t mask = width - 1;
  // With a count of 0 both halves are x: Or gives x as a rotation does, but Xor gives 0 and Add
  // gives 2 * x.
  if (node.kind != LirOpKind::Or || !isShortShift(plan, *left, mask) ||
      !isShortShift(plan, *right, mask)) {
    return {};
  }
  // If the right shift has the negated count, the left shift names the distance and x turns left.
  // Otherwise the roles are tried the other way round.
  if (Id<LirNode> count = oppositeCounts(plan, left->b, right->b, mask)) {
    return {.value = left->a, .isLeft = true, .count = count};
  }
  Id<LirNode> count = oppositeCounts(plan, right->b, left->b, mask);
  return count ? Rotation{.value = left->a, .count = count} : Rotation{};
}

bool isLoadedByUser(const FunctionPlan& plan, Id<LirNode> value) {
  return plan.at(value).kind == LirOpKind::Load && plan.uses[value].count == 1 &&
         plan.locations[value].kind == LocationKind::None;
}

void foldX64Operands(FunctionPlan& plan, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = plan.module.blocks[block].nodes;
  for (size_t i = 0; i < nodes.size(); i++) {
    LirNode& node = plan.module.nodes[nodes[i]];
    if (node.kind == LirOpKind::ConditionalBranch || node.kind == LirOpKind::Select) {
      foldCondition(plan, nodes, i);
    }
    if (node.kind == LirOpKind::Select) {
      foldAbsoluteValue(plan, node);
      foldAbsoluteInteger(plan, node);
      foldChosenCount(plan, nodes, i);
    }
    if (node.kind == LirOpKind::Store) foldUpdate(plan, nodes, i);
    // Bits that move from an integer to a float can be loaded straight into the float register.
    bool movesBits =
        node.kind == LirOpKind::BitCast && isFloatNode(node) && !isFloatNode(plan.at(node.a));
    if ((node.kind == LirOpKind::SignExtend || movesBits) &&
        plan.locations[nodes[i]].kind == LocationKind::Slot && isOwnLoad(plan, nodes, i, node.a)) {
      leaveToUser(plan, node.a);
    }
    // The second operand is now part of the address, so the later folds must not swap or replace
    // it.
    if (foldScale(plan, nodes, i)) continue;
    foldRotation(plan, nodes[i]);
    foldCount(plan, nodes, i);
    // The second operand already stands for a truth value here, and a load folded into its place
    // would break what `countedTruth` finds.
    if (countedTruth(plan, node).truth) continue;
    if (!takesMemory(node) && !takesInteger(plan, nodes[i])) continue;
    // x86 takes the memory operand second. A load in first place is used only if the operands may
    // change places.
    if (!isOwnLoad(plan, nodes, i, node.b)) {
      if (!isCommutative(node.kind) || !isOwnLoad(plan, nodes, i, node.a)) continue;
      std::swap(node.a, node.b);
    }
    leaveToUser(plan, node.b);
  }
}

}  // namespace rung
