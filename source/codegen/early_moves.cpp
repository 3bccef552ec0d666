#include "codegen/early_moves.h"

#include <algorithm>

#include "codegen/phi_moves.h"

namespace rung {
namespace {

constexpr size_t maximumEntries = 64;   // of a phi
constexpr int maximumConstants = 2;     // before a branch
constexpr size_t maximumMoves = 3;      // the same
constexpr int maximumNodesBetween = 4;  // that the constants pass on their way up

/// Blocks by their positions.
struct EarlyState {
  FunctionPlan& plan;
  std::vector<int> entries{};  // from how many blocks control comes
  std::vector<EarlyConstant> found{};

  const std::vector<Id<LirNode>>& nodesAt(int position) const {
    return plan.module.blocks[plan.blocks()[size_t(position)]].nodes;
  }
};

/// The function may return there before it has a frame, if nothing else has to be done.
int findFirstTest(const EarlyState& state) {
  int position = 0;
  while (state.plan.shape.successors[size_t(position)].size() == 1 &&
         state.plan.shape.successors[size_t(position)][0] > position) {
    position = state.plan.shape.successors[size_t(position)][0];
  }
  return position;
}

/// Whether the block does nothing but lead from the branch before it on to phis that stand
/// elsewhere.
bool onlyLeadsOn(const EarlyState& state, int way) {
  const FunctionPlan& plan = state.plan;
  const std::vector<Id<LirNode>>& nodes = state.nodesAt(way);
  return state.entries[size_t(way)] == 1 && !nodes.empty() &&
         plan.at(nodes.back()).kind == LirOpKind::Branch &&
         std::all_of(nodes.begin(), nodes.end() - 1,
                     [&plan](Id<LirNode> id) { return isConstant(plan.at(id).kind); }) &&
         plan.shape.successors[size_t(way)][0] != way + 1;
}

/// Whether the way is as frequent as the branch: what it does had better not happen for nothing.
bool isFrequent(const EarlyState& state, int from, int way) {
  const FunctionShape& shape = state.plan.shape;
  return shape.loopDepth[size_t(way)] == shape.loopDepth[size_t(from)] &&
         shape.rarity[size_t(way)] <= shape.rarity[size_t(from)];
}

/// Tables of jumps may lead to two blocks, too, but take no moves.
bool endsInBranch(const EarlyState& state, int block) {
  return state.plan.at(state.nodesAt(block).back()).kind == LirOpKind::ConditionalBranch;
}

/// Calls `visit` with the block of each branch between two ways and the one that comes next, when
/// moves of this way may happen before the branch. The other way then follows in its place; where
/// that did so before, it would only get more to do.
template <typename Visit>
void forEachWay(EarlyState& state, Visit visit) {
  const BlockEdges& successors = state.plan.shape.successors;
  for (int block = findFirstTest(state) + 1; block + 1 < int(successors.size()); block++) {
    const std::vector<int>& ways = successors[size_t(block)];
    if (ways.size() == 2 && endsInBranch(state, block) &&
        std::ranges::find(ways, block + 1) != ways.end() && onlyLeadsOn(state, block + 1) &&
        isFrequent(state, block, block + 1)) {
      visit(block, block + 1);
    }
  }
}

/// Where in the block the constants go: before what the branch compares, which may have to come
/// right behind its operands. -1 when they would lie between a call or division and its user.
ptrdiff_t placeInBlock(const EarlyState& state, int block) {
  const std::vector<Id<LirNode>>& nodes = state.nodesAt(block);
  auto place = ptrdiff_t(nodes.size()) - 1;
  for (int steps = 0; place > 0; steps++, place--) {
    const LirNode& node = state.plan.at(nodes[size_t(place) - 1]);
    if (isCall(node.kind) || node.kind == LirOpKind::Intrinsic || isDivision(node.kind)) return -1;
    if (steps == maximumNodesBetween || !hasValue(node) || node.kind == LirOpKind::Phi ||
        node.kind == LirOpKind::Parameter) {
      break;
    }
  }
  return place;
}

void setPhiValue(LowIrModule& module, const EarlyConstant& constant, Id<LirNode> value) {
  const LirNode& phi = module.nodes[constant.phi];
  std::span<const Id<LirBlock>> ways = lirBlocks(module, phi);
  lirOperands(module, phi)[size_t(std::ranges::find(ways, constant.way) - ways.begin())] = value;
}

void moveConstants(EarlyState& state, int from, int way) {
  ptrdiff_t place = placeInBlock(state, from);
  if (place < 0) return;
  LowIrModule& module = state.plan.module;
  const std::vector<Id<LirBlock>>& blocks = state.plan.blocks();
  std::vector<Id<LirNode>>& nodes = module.blocks[blocks[size_t(from)]].nodes;
  EarlyConstant early{.way = blocks[size_t(way)],
                      .target = blocks[size_t(state.plan.shape.successors[size_t(way)][0])]};
  // The constants may come into the block of the phis itself.
  std::span<const Id<LirNode>> phis = lirBlockPhis(module, early.target);
  for (Id<LirNode> phi : std::vector(phis.begin(), phis.end())) {
    Id<LirNode> constant = lirPhiValueFor(module, module.nodes[phi], early.way);
    if (module.nodes[constant].kind != LirOpKind::IntConstant) continue;
    early.phi = phi;
    early.value = lirAppendNode(module, LirOpKind::BitCast, module.nodes[phi].type, constant);
    nodes.insert(nodes.begin() + place, early.value);
    setPhiValue(module, early, early.value);
    state.found.push_back(early);
  }
}

EarlyState newState(FunctionPlan& plan) {
  EarlyState state{.plan = plan};
  state.entries.resize(plan.shape.successors.size());
  for (const std::vector<int>& targets : plan.shape.successors) {
    for (int target : targets) state.entries[size_t(target)]++;
  }
  return state;
}

/// Whether somebody who computes the value reads the register.
bool reads(const FunctionPlan& plan, Id<LirNode> value, const PhiPlace& place) {
  ValueLocation location = plan.locations[value];
  if (location.kind == LocationKind::Result) {
    location = {LocationKind::Register, place.isFloat ? 0 : plan.machine.resultRegister};
  }
  if (location == place.location && isFloatNode(plan.at(value)) == place.isFloat) return true;
  return std::ranges::any_of(plan.allocator.ties[value],
                             [&](Id<LirNode> tied) { return tied && reads(plan, tied, place); });
}

/// Whether the moves of the way can happen before the branch: of constants and registers to
/// registers that neither the branch nor the other way reads, and that the branch does not need.
bool canMoveEarly(const FunctionPlan& plan, int block, int way) {
  if (plan.frames[plan.blocks()[size_t(way)]] == BlockFrame::Starts) return false;
  const std::vector<int>& ways = plan.shape.successors[size_t(block)];
  const RegisterSets& needed = plan.allocator.neededAtStart[size_t(ways[ways[0] == way ? 1 : 0])];
  Id<LirNode> branch = plan.module.blocks[plan.blocks()[size_t(block)]].nodes.back();
  Id<LirNode> condition = plan.at(branch).a;
  if (testsUpdate(plan, plan.at(condition))) return false;
  uint32_t destroyed = plan.allocator.clobbers[branch].registers;
  auto isFree = [&](const PhiPlace& place) {
    if (place.location.kind != LocationKind::Register) return false;
    uint32_t registers = place.isFloat ? needed.floats : needed.integers | destroyed;
    return (registers >> place.location.data & 1) == 0 && !reads(plan, condition, place);
  };
  PhiMoves phis = phiMoves(plan, plan.blocks()[size_t(way)],
                           plan.blocks()[size_t(plan.shape.successors[size_t(way)][0])]);
  std::erase_if(phis.moves, [](const PhiMove& move) { return move.to == move.from; });
  size_t moves = phis.moves.size() + phis.constants.size();
  return moves > 0 && moves <= maximumMoves &&
         std::ranges::all_of(phis.constants,
                             [&](const PhiConstant& constant) {
                               return plan.at(constant.value).kind == LirOpKind::IntConstant &&
                                      isFree({plan.locations[constant.phi]});
                             }) &&
         std::ranges::all_of(phis.moves, [&](const PhiMove& move) {
           return isFree(move.to) && move.from.location.kind == LocationKind::Register &&
                  std::ranges::none_of(
                      phis.moves, [&move](const PhiMove& other) { return other.from == move.to; });
         });
}

}  // namespace

bool givesConstants(const LowIrModule& module, Id<LirBlock> way, Id<LirBlock> target) {
  int constants = 0;
  for (Id<LirNode> phi : lirBlockPhis(module, target)) {
    if (lirOperands(module, module.nodes[phi]).size() > maximumEntries) return false;
    LirOpKind kind = module.nodes[lirPhiValueFor(module, module.nodes[phi], way)].kind;
    if (kind == LirOpKind::FloatConstant) return false;
    constants += kind == LirOpKind::IntConstant;
  }
  return constants > 0 && constants <= maximumConstants;
}

std::vector<EarlyConstant> moveConstantsBeforeBranches(FunctionPlan& plan) {
  EarlyState state = newState(plan);
  forEachWay(state, [&](int block, int way) {
    Id<LirBlock> target = plan.blocks()[size_t(plan.shape.successors[size_t(way)][0])];
    if (givesConstants(plan.module, plan.blocks()[size_t(way)], target))
      moveConstants(state, block, way);
  });
  return std::move(state.found);
}

void findEarlyWays(FunctionPlan& plan) {
  if (plan.allocator.neededAtStart.empty()) return;
  EarlyState state = newState(plan);
  forEachWay(state, [&plan](int block, int way) {
    if (!canMoveEarly(plan, block, way)) return;
    plan.earlyWays[plan.blocks()[size_t(block)]] = plan.blocks()[size_t(way)];
  });
}

void settleEarlyConstants(FunctionPlan& plan, const std::vector<EarlyConstant>& constants) {
  auto isInPlace = [&plan](const EarlyConstant& constant) {
    return plan.locations[constant.value].kind == LocationKind::Register &&
           !needsPhiMoves(plan, constant.way, constant.target);
  };
  for (auto first = constants.begin(); first != constants.end();) {
    auto last = std::find_if(first, constants.end(), [first](const EarlyConstant& constant) {
      return constant.way != first->way;
    });
    if (std::all_of(first, last, isInPlace)) {
      first = last;
      continue;
    }
    for (; first != last; ++first) {
      setPhiValue(plan.module, *first, plan.at(first->value).a);
      plan.locations[first->value] = {};
    }
  }
}

}  // namespace rung
