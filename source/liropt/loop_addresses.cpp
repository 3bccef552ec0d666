#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

struct AddressState {
  LirOptimizer& optimizer;
  FunctionColumn<int32_t> uses{optimizer.functionNodes};

  bool isInLoop(Id<LirNode> value) const { return optimizer.mark[value] == optimizer.lastMark; }
};

/// An index that is a sum, in an element's address: base + (fixed + changing) * scale.
struct SplitIndex {
  Id<LirNode> scaled{};  // the product or shift; none when elements have one byte
  Id<LirNode> fixed{};
  Id<LirNode> changing{};
};

/// Nothing when somebody else needs the sum, too, such as a test of its range.
SplitIndex splitIndex(const AddressState& state, const LirNode& address) {
  const LirOptimizer& optimizer = state.optimizer;
  if (!state.isInLoop(address.b) || state.isInLoop(address.a)) return {};
  const LirNode* sum = &nodeAt(optimizer, address.b);
  SplitIndex index;
  if ((sum->kind == LirOpKind::Multiply || sum->kind == LirOpKind::ShiftLeft) &&
      isIntConstant(optimizer, sum->b)) {
    index.scaled = address.b;
    if (state.uses[sum->a] != 1) return {};
    sum = &nodeAt(optimizer, sum->a);
  } else if (state.uses[address.b] != 1) {
    return {};
  }
  if (sum->kind != LirOpKind::Add || state.isInLoop(sum->a) == state.isInLoop(sum->b)) return {};
  index.fixed = state.isInLoop(sum->a) ? sum->b : sum->a;
  index.changing = state.isInLoop(sum->a) ? sum->a : sum->b;
  return index;
}

}  // namespace

bool splitLoopAddresses(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  std::vector<NaturalLoop> loops = findLoops(optimizer, computeDominators(optimizer));
  if (loops.empty()) return false;
  // Inner loops are smaller. Each block belongs to the innermost one.
  std::sort(loops.begin(), loops.end(), [](const NaturalLoop& a, const NaturalLoop& b) {
    return std::pair(a.blocks.size(), a.header) < std::pair(b.blocks.size(), b.header);
  });
  LowIrModule& module = optimizer.module;
  AddressState state{optimizer};
  optimizer.functionNodes.moveTo(module, optimizer.function);
  state.uses.restart(0);
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode>) { state.uses[value]++; });
  std::vector<uint8_t> isDone(size_t(optimizer.graph.size()));
  bool changed = false;
  for (const NaturalLoop& loop : loops) {
    markNodes(optimizer, loop);
    for (int block : loop.blocks) {
      if (std::exchange(isDone[size_t(block)], 1)) continue;
      std::vector<Id<LirNode>> nodes;
      for (Id<LirNode> id : nodesAt(optimizer, block)) {
        const LirNode& node = nodeAt(optimizer, id);
        SplitIndex index = node.kind == LirOpKind::Offset ? splitIndex(state, node) : SplitIndex{};
        if (index.fixed) {
          auto scaled = [&](Id<LirNode> value) {
            if (!index.scaled) return value;
            nodes.push_back(copyNode(optimizer, index.scaled));
            nodeAt(optimizer, nodes.back()).a = value;
            return nodes.back();
          };
          Id<LirNode> fixed = scaled(index.fixed);
          Id<LirNode> changing = scaled(index.changing);
          // What is fixed leaves the loop; a constant becomes part of the instruction.
          bool isConstant = isIntConstant(optimizer, index.fixed);
          nodes.push_back(lirAppendNode(module, LirOpKind::Offset, LirValueType::Pointer, node.a,
                                        isConstant ? changing : fixed));
          LirNode& address = nodeAt(optimizer, id);
          address.a = nodes.back();
          address.b = isConstant ? fixed : changing;
          changed = true;
        }
        nodes.push_back(id);
      }
      nodesAt(optimizer, block) = std::move(nodes);
      growNodeTables(optimizer);
    }
  }
  return changed;
}

}  // namespace rung
