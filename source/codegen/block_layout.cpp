#include "codegen/block_layout.h"

#include <algorithm>
#include <utility>

#include "codegen/early_moves.h"

namespace rung {
namespace {

struct LayoutState {
  const LowIrModule& module;
  const std::vector<Id<LirBlock>>& blocks;
  const FunctionShape& shape;
  std::vector<uint8_t> endsProgram{};
  std::vector<int> entries{};  // from how many blocks control comes
  std::vector<uint8_t> isPlaced{};
  std::vector<int> order{};
  std::vector<int> waiting{};  // the last one comes next
  std::vector<int> last{};
};

bool endsProgram(const LowIrModule& module, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
  return nodes.empty() || module.nodes[nodes.back()].kind == LirOpKind::Unreachable;
}

/// Whether the first block only decides whether to go to the second one, too: "if a or b".
bool isSecondTest(const LayoutState& state, int block, int target) {
  const std::vector<int>& successors = state.shape.successors[size_t(block)];
  return state.entries[size_t(block)] == 1 && successors.size() == 2 &&
         (successors[0] == target || successors[1] == target);
}

/// Whether the block goes to the target for numbers below 0, which mostly stand for "none".
bool isForNone(const LayoutState& state, int block, int target) {
  const LowIrModule& module = state.module;
  const LirNode& branch = module.nodes[module.blocks[state.blocks[size_t(block)]].nodes.back()];
  if (branch.kind != LirOpKind::ConditionalBranch) return false;
  const LirNode& compare = module.nodes[branch.a];
  if (compare.kind != LirOpKind::IntCompare) return false;
  const LirNode& limit = module.nodes[compare.b];
  if (limit.kind != LirOpKind::IntConstant || limit.immediate != 0) return false;
  LirCompareCode code = compareCode(compare);
  return (code == LirCompareCode::SignedLess && branch.target == state.blocks[size_t(target)]) ||
         (code == LirCompareCode::SignedGreaterOrEqual &&
          branch.falseTarget == state.blocks[size_t(target)]);
}

/// Letters and bytes, also where they have become wider.
bool isLetter(const LirNode& value) {
  return value.type == LirValueType::Int8 || value.type == LirValueType::Int32 ||
         value.kind == LirOpKind::ZeroExtend;
}

/// Whether the block goes to the target when a letter is a certain one, which it mostly is not.
bool isForEqualLetters(const LayoutState& state, int block, int target) {
  const LowIrModule& module = state.module;
  const LirNode& branch = module.nodes[module.blocks[state.blocks[size_t(block)]].nodes.back()];
  if (branch.kind != LirOpKind::ConditionalBranch) return false;
  const LirNode& compare = module.nodes[branch.a];
  if (compare.kind != LirOpKind::IntCompare || !isIntegerEquality(compareCode(compare)) ||
      !isLetter(module.nodes[compare.a])) {
    return false;
  }
  bool isEqual = compareCode(compare) == LirCompareCode::Equal;
  return (isEqual ? branch.target : branch.falseTarget) == state.blocks[size_t(target)];
}

/// Whether the successor of the block had better follow than the one that was found before.
bool isBetterNext(const LayoutState& state, int block, int successor, int next) {
  const FunctionShape& shape = state.shape;
  int deeper = shape.loopDepth[size_t(successor)] - shape.loopDepth[size_t(next)];
  if (deeper != 0) return deeper > 0;
  int rarer = shape.rarity[size_t(successor)] - shape.rarity[size_t(next)];
  return rarer < 0 || (rarer == 0 && isSecondTest(state, successor, next)) ||
         isForNone(state, block, next) || isForEqualLetters(state, block, next);
}

/// A way behind a branch that only gives constants to phis, and the other one, which gets to these
/// phis later.
struct ConstantWay {
  int way = -1;  // none
  int other = -1;
  int join = -1;
};

/// Whether control can come to the target within a few branches, and no more often than to the
/// first block.
bool leadsTo(const LayoutState& state, int block, int target, int steps = 3) {
  if (block == target) return true;
  const FunctionShape& shape = state.shape;
  const std::vector<int>& successors = shape.successors[size_t(block)];
  return steps > 0 && successors.size() <= 2 && !state.isPlaced[size_t(block)] &&
         std::ranges::any_of(successors, [&](int successor) {
           return shape.loopDepth[size_t(successor)] == shape.loopDepth[size_t(target)] &&
                  leadsTo(state, successor, target, steps - 1);
         });
}

ConstantWay findConstantWay(const LayoutState& state, int block) {
  const FunctionShape& shape = state.shape;
  const std::vector<int>& ways = shape.successors[size_t(block)];
  if (ways.size() != 2 || ways[0] == ways[1]) return {};
  for (int i : {0, 1}) {
    int way = ways[size_t(i)];
    int other = ways[size_t(1 - i)];
    const std::vector<Id<LirNode>>& nodes = state.module.blocks[state.blocks[size_t(way)]].nodes;
    if (nodes.size() != 1 || state.entries[size_t(way)] != 1 || state.isPlaced[size_t(way)] ||
        shape.successors[size_t(way)].size() != 1 ||
        shape.rarity[size_t(way)] != shape.rarity[size_t(other)] ||
        shape.loopDepth[size_t(way)] != shape.loopDepth[size_t(other)]) {
      continue;
    }
    int join = shape.successors[size_t(way)][0];
    if (!state.isPlaced[size_t(join)] && other != join && leadsTo(state, other, join) &&
        givesConstants(state.module, state.blocks[size_t(way)], state.blocks[size_t(join)])) {
      return {way, other, join};
    }
  }
  return {};
}

/// The successor in the most loops, and of these one that runs often; the others have to wait. -1
/// when there is none.
int chooseNext(LayoutState& state, int block) {
  const std::vector<int>& successors = state.shape.successors[size_t(block)];
  auto canFollow = [&state](int successor) {
    return !state.isPlaced[size_t(successor)] && !state.endsProgram[size_t(successor)];
  };
  int next = -1;
  for (int successor : successors) {
    if (!canFollow(successor)) continue;
    if (next < 0 || isBetterNext(state, block, successor, next)) next = successor;
  }
  for (size_t i = successors.size(); i-- > 0;) {
    if (successors[i] == next) continue;
    (state.endsProgram[size_t(successors[i])] ? state.last : state.waiting)
        .push_back(successors[i]);
  }
  return next;
}

void placeFrom(LayoutState& state, int block) {
  while (block >= 0 && !std::exchange(state.isPlaced[size_t(block)], uint8_t(1))) {
    state.order.push_back(block);
    ConstantWay constant = findConstantWay(state, block);
    if (constant.way < 0) {
      block = chooseNext(state, block);
      continue;
    }
    // The constants move before the branch, so that the way takes no place of its own.
    state.order.push_back(constant.way);
    state.isPlaced[size_t(constant.way)] = 1;
    state.waiting.push_back(constant.join);
    block = constant.other;
  }
}

FunctionShape reordered(const FunctionShape& shape, const std::vector<int>& order) {
  std::vector<int> positions(shape.successors.size(), -1);
  for (size_t i = 0; i < order.size(); i++) positions[size_t(order[i])] = int(i);
  FunctionShape result;
  for (int block : order) {
    std::vector<int> successors = shape.successors[size_t(block)];
    for (int& successor : successors) successor = positions[size_t(successor)];
    result.successors.push_back(std::move(successors));
    result.loopDepth.push_back(shape.loopDepth[size_t(block)]);
    result.quietDepth.push_back(shape.quietDepth[size_t(block)]);
    result.startsQuickRounds.push_back(shape.startsQuickRounds[size_t(block)]);
    result.rarity.push_back(shape.rarity[size_t(block)]);
    result.callsItself.push_back(shape.callsItself[size_t(block)]);
  }
  return result;
}

}  // namespace

FunctionShape layOutBlocks(LowIrModule& module, Id<LirFunction> function) {
  std::vector<Id<LirBlock>>& blocks = module.functions[function].blocks;
  FunctionShape shape = analyzeShape(module, function);
  LayoutState state{.module = module, .blocks = blocks, .shape = shape};
  for (Id<LirBlock> block : blocks) state.endsProgram.push_back(endsProgram(module, block));
  state.isPlaced.resize(blocks.size());
  state.entries.resize(blocks.size());
  for (const std::vector<int>& successors : shape.successors) {
    for (int successor : successors) state.entries[size_t(successor)]++;
  }
  placeFrom(state, 0);
  while (!state.waiting.empty()) {
    int block = state.waiting.back();
    state.waiting.pop_back();
    placeFrom(state, block);
  }
  for (size_t i = 0; i < state.last.size(); i++) placeFrom(state, state.last[i]);
  std::vector<Id<LirBlock>> placed;
  for (int block : state.order) placed.push_back(blocks[size_t(block)]);
  blocks = std::move(placed);
  return reordered(shape, state.order);
}

}  // namespace rung
