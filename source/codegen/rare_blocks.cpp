/*
 * Guesses from the control flow and the kinds of nodes how seldom each block runs. A pass
 * backwards through `order` finds what happens on the ways that follow a block; a pass forwards
 * then hands rarity on from block to target, adding to it where a way looks rare. Both follow only
 * edges that lead to a later position, so `order` must place a block before those it leads to,
 * except where a loop goes back.
 */
#include "codegen/rare_blocks.h"

#include <algorithm>

#include "lir/low_ir_builder.h"

namespace rung {
namespace {

/// What happens on every way from a block on, going back in loops left out.
struct WaysOn {
  bool callsSomething = false;
  bool endsProgram = false;
};

WaysOn waysOnFrom(const LowIrModule& module, const std::vector<Id<LirNode>>& nodes) {
  // A block without nodes counts as an end, too, so a branch to it can look rare.
  bool ends = nodes.empty() || module.nodes[nodes.back()].kind == LirOpKind::Unreachable;
  bool calls = std::any_of(nodes.begin(), nodes.end(), [&module](Id<LirNode> id) {
    const LirNode& node = module.nodes[id];
    return isCall(node.kind) || (node.kind == LirOpKind::Intrinsic &&
                                 intrinsicKind(node) == LirIntrinsicKind::SystemCall);
  });
  return {calls, ends};
}

/// Whether the value grows or falls by the same number in each round of a loop.
bool isCounter(const LowIrModule& module, Id<LirNode> value) {
  constexpr size_t maximumWays = 8;
  std::span<const Id<LirNode>> ways = lirOperands(module, module.nodes[value]);
  return module.nodes[value].kind == LirOpKind::Phi && ways.size() <= maximumWays &&
         std::ranges::any_of(ways, [&](Id<LirNode> way) {
           // Only an Add with the phi as its first operand and a constant as its second is
           // recognized, as in `i = i + 1`.
           const LirNode& next = module.nodes[way];
           return next.kind == LirOpKind::Add && next.a == value &&
                  module.nodes[next.b].kind == LirOpKind::IntConstant;
         });
}

/// The way that control takes when a counter is equal to something, which happens once in a loop at
/// most; none for other ends of blocks.
Id<LirBlock> findSingleRound(const LowIrModule& module, const std::vector<Id<LirNode>>& nodes) {
  if (nodes.empty()) return {};
  const LirNode& branch = module.nodes[nodes.back()];
  if (branch.kind != LirOpKind::ConditionalBranch) return {};
  const LirNode& compare = module.nodes[branch.a];
  if (compare.kind != LirOpKind::IntCompare || !isIntegerEquality(compareCode(compare)) ||
      !(isCounter(module, compare.a) || isCounter(module, compare.b))) {
    return {};
  }
  // For `i == n` the single round is the true way, for `i != n` the false one.
  return compareCode(compare) == LirCompareCode::Equal ? branch.target : branch.falseTarget;
}

/// The way for letters beyond ASCII, which texts mostly lack; none for other ends of blocks.
Id<LirBlock> findLongLetters(const LowIrModule& module, const std::vector<Id<LirNode>>& nodes) {
  constexpr int64_t lettersOfAscii = 128;
  if (nodes.empty()) return {};
  const LirNode& branch = module.nodes[nodes.back()];
  if (branch.kind != LirOpKind::ConditionalBranch) return {};
  const LirNode& compare = module.nodes[branch.a];
  if (compare.kind != LirOpKind::IntCompare ||
      compareCode(compare) != LirCompareCode::UnsignedLess) {
    return {};
  }
  const LirNode& byte = module.nodes[compare.a];
  const LirNode& limit = module.nodes[compare.b];
  bool isTest = limit.kind == LirOpKind::IntConstant && limit.immediate == lettersOfAscii &&
                byte.kind == LirOpKind::ZeroExtend &&
                module.nodes[byte.a].kind == LirOpKind::Load &&
                module.nodes[byte.a].type == LirValueType::Int8;
  return isTest ? branch.falseTarget : Id<LirBlock>{};
}

}  // namespace

std::vector<uint8_t> findRareBlocks(const LowIrModule& module, Id<LirFunction> function,
                                    const BlockEdges& successors, const std::vector<int>& loopDepth,
                                    const std::vector<int>& order) {
  const std::vector<Id<LirBlock>>& blocks = module.functions[function].blocks;
  // Blocks missing from `order` stand at -1, so no edge leads on to them.
  std::vector<int> positions(blocks.size(), -1);
  for (size_t i = 0; i < order.size(); i++) positions[size_t(order[i])] = int(i);
  auto leadsOn = [&positions](int from, int to) {
    return positions[size_t(to)] > positions[size_t(from)];
  };

  // A call alone does what hardly any program needs, such as searching for a letter of a text that
  // does not stand at its index.
  auto slowness = [&](int block) {
    constexpr int ofCall = 3;
    const std::vector<Id<LirNode>>& nodes = module.blocks[blocks[size_t(block)]].nodes;
    if (nodes.empty() || !module.nodes[nodes.back()].isSlowPath) return 0;
    return nodes.size() == 2 && isCall(module.nodes[nodes[0]].kind) ? ofCall : 1;
  };

  std::vector<WaysOn> ways(blocks.size());
  std::vector<uint8_t> hasCalled(blocks.size());  // the block itself, or one on a way to it
  for (size_t i = order.size(); i-- > 0;) {
    int block = order[i];
    WaysOn& own = ways[size_t(block)];
    own = waysOnFrom(module, module.blocks[blocks[size_t(block)]].nodes);
    // Taken before the successors are added below, or a call still ahead would count as one
    // already made.
    hasCalled[size_t(block)] = own.callsSomething;
    bool allCall = true;
    bool allEnd = true;
    bool hasWay = false;
    for (int successor : successors[size_t(block)]) {
      if (!leadsOn(block, successor)) {
        // An edge back proves nothing about what follows, so such a block keeps only what its own
        // nodes show.
        allCall = allEnd = false;
        continue;
      }
      hasWay = true;
      // A way that ends the program does not speak against the call: with one way calling and the
      // other ending, `callsSomething` holds.
      allCall &= ways[size_t(successor)].callsSomething || ways[size_t(successor)].endsProgram;
      allEnd &= ways[size_t(successor)].endsProgram;
    }
    own.callsSomething |= hasWay && allCall;
    own.endsProgram |= hasWay && allEnd;
  }

  // Starting at the maximum lets the minimum below find the least rare way in; blocks to which no
  // edge leads on keep 4.
  std::vector<uint8_t> rarity(blocks.size(), maximumRarity);
  if (!order.empty()) rarity[size_t(order[0])] = 0;
  for (int block : order) {
    const std::vector<int>& targets = successors[size_t(block)];
    const std::vector<Id<LirNode>>& nodes = module.blocks[blocks[size_t(block)]].nodes;
    Id<LirBlock> singleRound = findSingleRound(module, nodes);
    Id<LirBlock> longLetters = findLongLetters(module, nodes);
    for (int target : targets) {
      if (!leadsOn(block, target)) continue;
      hasCalled[size_t(target)] |= hasCalled[size_t(block)];
      // Only the increase counts: going from slowness 1 to 3 adds 2, while 1 to 1 or 3 to 1 adds
      // nothing, so a chain of slow blocks does not grow ever rarer.
      int slower = std::max(slowness(target) - slowness(block), 0);
      int here = std::min(rarity[size_t(block)] + slower, maximumRarity);
      if (targets.size() == 2) {
        int other = targets[targets[0] == target ? 1 : 0];
        const WaysOn& way = ways[size_t(target)];
        const WaysOn& otherWay = ways[size_t(other)];
        // True for the way into a loop's body beside its exit: the body runs in most rounds, so
        // neither its calls nor a counter's test make it rare.
        bool staysInLoop = loopDepth[size_t(target)] > loopDepth[size_t(other)];
        bool isRare = way.endsProgram
                          ? !otherWay.endsProgram
                          : way.callsSomething && !otherWay.callsSomething &&
                                !otherWay.endsProgram && !staysInLoop && !hasCalled[size_t(block)];
        isRare |= blocks[size_t(target)] == singleRound && !otherWay.endsProgram && !staysInLoop;
        isRare |= blocks[size_t(target)] == longLetters;
        // Several reasons together add one step: from rarity 0, a target with slowness 1 that is
        // also rare gets 2.
        here = std::min(here + isRare, maximumRarity);
      }
      rarity[size_t(target)] = uint8_t(std::min<int>(rarity[size_t(target)], here));
    }
  }
  return rarity;
}

}  // namespace rung
