#include <algorithm>

#include "codegen/function_plan.h"
#include "lir/liveness.h"

// What lives in a register that a callee may destroy waits in the frame meanwhile. Behind another
// call it often stands there already, and between the two nobody may ask for the register.
namespace rung {
namespace {

/// Integers, then floats.
using RegisterBits = uint64_t;

constexpr RegisterBits allRegisters = ~RegisterBits(0);

RegisterBits bitsOf(const RegisterSets& sets) {
  return sets.integers | RegisterBits(sets.floats) << 32;
}

RegisterSets setsOf(RegisterBits bits) { return {uint32_t(bits), uint32_t(bits >> 32)}; }

struct KeptState {
  FunctionPlan& plan;
  BlockEdges predecessors = reversedEdges(plan.shape.successors);
  std::vector<int> order = reversePostOrder(plan.shape.successors);

  std::span<const Id<LirNode>> nodesOf(int block) const {
    return plan.module.blocks[plan.blocks()[size_t(block)]].nodes;
  }
  /// What stands in the frame is lost between the calls of others.
  bool keepsFrame(int block) const {
    return plan.frames[plan.blocks()[size_t(block)]] != BlockFrame::None;
  }
  RegisterBits placeOf(Id<LirNode> value) const {
    ValueLocation location = plan.locations[value];
    if (location.kind != LocationKind::Register) return 0;
    return RegisterBits(1) << (location.data + (isFloatNode(plan.at(value)) ? 32 : 0));
  }
  RegisterBits readsOf(const LirNode& node) const {
    RegisterBits reads = 0;
    forEachRead(plan.allocator, node, [&](Id<LirNode> value) { reads |= placeOf(value); });
    return reads;
  }
  KeptRegisters* keptAcross(Id<LirNode> id) {
    return isCall(plan.at(id).kind) ? plan.allocator.keptAcrossCalls.find(id) : nullptr;
  }
};

/// Leaves out what the frame holds already: since the last call nobody has changed the register.
void shareSaved(KeptState& state) {
  // "Lives" stands for "may have changed", and goes from a block to those behind it.
  Liveness changed{state.plan.shape.successors, {state.order.rbegin(), state.order.rend()}};
  beginBatch(changed);
  for (int block : state.order) {
    LiveBits& bits = liveBitsAt(changed, block);
    bool isFirst = state.predecessors[size_t(block)].empty() || block == 0;
    if (isFirst || !state.keepsFrame(block)) bits.out = allRegisters;
    for (Id<LirNode> id : state.nodesOf(block)) {
      const KeptRegisters* kept = state.keptAcross(id);
      if (kept != nullptr && state.keepsFrame(block)) {
        bits.in &= ~bitsOf(kept->saved);
        bits.defined |= bitsOf(kept->saved);
      }
      bits.in |= state.placeOf(id);
    }
  }
  spreadLiveness(changed);
  for (int block : state.order) {
    if (!state.keepsFrame(block)) continue;
    RegisterBits now = liveBitsOf(changed, block).out;
    for (Id<LirNode> id : state.nodesOf(block)) {
      if (KeptRegisters* kept = state.keptAcross(id)) {
        RegisterBits saved = bitsOf(kept->saved);
        kept->saved = setsOf(saved & now);
        now &= ~saved;
      }
      now |= state.placeOf(id);
    }
  }
}

/// Leaves out what nobody reads before the next call.
void shareRestored(KeptState& state) {
  FunctionPlan& plan = state.plan;
  Liveness needed{state.predecessors, state.order};
  beginBatch(needed);
  auto visitBackwards = [&state](int block, RegisterBits now, auto visitCall) {
    std::span<const Id<LirNode>> nodes = state.nodesOf(block);
    for (size_t i = nodes.size(); i-- > 0;) {
      const LirNode& node = state.plan.at(nodes[i]);
      now &= ~state.placeOf(nodes[i]);
      if (node.kind == LirOpKind::Phi) continue;  // reads on the ways here
      if (KeptRegisters* kept = state.keptAcross(nodes[i])) {
        visitCall(*kept, now);
        now = bitsOf(kept->saved);
      }
      now |= state.readsOf(node);
    }
    return now;
  };
  for (int block : state.order) {
    LiveBits& bits = liveBitsAt(needed, block);
    for (int successor : plan.shape.successors[size_t(block)]) {
      for (Id<LirNode> phi : lirBlockPhis(plan.module, plan.blocks()[size_t(successor)])) {
        Id<LirNode> value = lirPhiValueFor(plan.module, plan.at(phi), plan.blocks()[size_t(block)]);
        forEachRead(plan.allocator, value,
                    [&](Id<LirNode> read) { bits.out |= state.placeOf(read); });
      }
    }
    auto ignore = [](const KeptRegisters&, RegisterBits) {};
    bits.in = visitBackwards(block, 0, ignore);
    bits.defined = ~visitBackwards(block, allRegisters, ignore);
  }
  spreadLiveness(needed);
  for (int block : state.order) {
    if (!state.keepsFrame(block)) continue;
    visitBackwards(block, liveBitsOf(needed, block).out, [](KeptRegisters& kept, RegisterBits now) {
      kept.restored = setsOf(bitsOf(kept.restored) & now);
    });
  }
}

}  // namespace

void shareKeptRegisters(FunctionPlan& plan) {
  if (plan.allocator.keptAcrossCalls.size() < 2) return;
  KeptState state{plan};
  shareSaved(state);
  shareRestored(state);
}

}  // namespace rung
