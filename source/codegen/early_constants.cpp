#include "codegen/early_constants.h"

#include <algorithm>

#include "codegen/phi_moves.h"

namespace rung {
namespace {

constexpr size_t maximumEntries = 64;   // of a phi
constexpr int maximumConstants = 2;     // before a branch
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

/// Whether the block does nothing but lead from the branch at `from` on to phis, of which it gives
/// constants to some.
bool givesConstants(const EarlyState& state, int from, int way) {
  const FunctionPlan& plan = state.plan;
  const FunctionShape& shape = plan.shape;
  const std::vector<Id<LirNode>>& nodes = state.nodesAt(way);
  if (state.entries[size_t(way)] != 1 || nodes.empty() ||
      plan.at(nodes.back()).kind != LirOpKind::Branch ||
      !std::all_of(nodes.begin(), nodes.end() - 1,
                   [&plan](Id<LirNode> id) { return isConstant(plan.at(id).kind); })) {
    return false;
  }
  // Constants on a rare way had better not be made on the other one. What is followed by the phi
  // needs no jump.
  bool isFrequent = shape.loopDepth[size_t(way)] == shape.loopDepth[size_t(from)] &&
                    shape.rarity[size_t(way)] <= shape.rarity[size_t(from)];
  int target = shape.successors[size_t(way)][0];
  if (!isFrequent || target == way + 1) return false;
  int constants = 0;
  for (Id<LirNode> phi : lirBlockPhis(plan.module, plan.blocks()[size_t(target)])) {
    if (lirOperands(plan.module, plan.at(phi)).size() > maximumEntries) return false;
    const LirNode& value =
        plan.at(lirPhiValueFor(plan.module, plan.at(phi), plan.blocks()[size_t(way)]));
    if (value.kind == LirOpKind::FloatConstant) return false;
    constants += value.kind == LirOpKind::IntConstant;
  }
  return constants > 0 && constants <= maximumConstants;
}

/// Where in the block the constants go: before what the branch compares, which may have to come
/// right behind its operands. -1 when they would lie between a call or division and its user.
ptrdiff_t placeInBlock(const EarlyState& state, int block) {
  const std::vector<Id<LirNode>>& nodes = state.nodesAt(block);
  auto place = ptrdiff_t(nodes.size()) - 1;
  for (int steps = 0; steps < maximumNodesBetween && place > 0; steps++, place--) {
    const LirNode& node = state.plan.at(nodes[size_t(place) - 1]);
    if (isCall(node.kind) || node.kind == LirOpKind::Intrinsic || isDivision(node.kind)) return -1;
    if (!hasValue(node) || node.kind == LirOpKind::Phi || node.kind == LirOpKind::Parameter) break;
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
  for (Id<LirNode> phi : lirBlockPhis(module, early.target)) {
    Id<LirNode> constant = lirPhiValueFor(module, module.nodes[phi], early.way);
    if (module.nodes[constant].kind != LirOpKind::IntConstant) continue;
    early.phi = phi;
    early.value = lirAppendNode(module, LirOpKind::BitCast, module.nodes[phi].type, constant);
    nodes.insert(nodes.begin() + place, early.value);
    setPhiValue(module, early, early.value);
    state.found.push_back(early);
  }
}

}  // namespace

std::vector<EarlyConstant> moveConstantsBeforeBranches(FunctionPlan& plan) {
  EarlyState state{.plan = plan};
  const BlockEdges& successors = plan.shape.successors;
  state.entries.resize(successors.size());
  for (const std::vector<int>& targets : successors) {
    for (int target : targets) state.entries[size_t(target)]++;
  }
  for (int block = findFirstTest(state) + 1; block < int(successors.size()); block++) {
    const std::vector<int>& ways = successors[size_t(block)];
    if (ways.size() != 2 || std::ranges::find(ways, block + 1) == ways.end()) continue;
    // The other way then follows in its place. Where that did so before, it would only get more to
    // do.
    if (givesConstants(state, block, block + 1)) moveConstants(state, block, block + 1);
  }
  return std::move(state.found);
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
