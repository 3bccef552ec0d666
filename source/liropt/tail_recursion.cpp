/*
 * Turns calls of a function to itself that stand at its end into jumps back to its start, so that
 * the recursion runs in one stack frame. A result that is first combined with one more value
 * qualifies too: an accumulator phi then gathers these values from round to round. The tail calls
 * are found first, then it is judged whether the recursion must end, and only then are the blocks
 * rewritten, because that judgement reads the parameters and calls in their recursive form. Where
 * no end can be shown, each round keeps a way out to a block that makes a real call, taken after a
 * number of rounds or once a parameter has reached a goal.
 */
#include <algorithm>
#include <optional>

#include "liropt/passes.h"

namespace rung {
namespace {

// Together with the limit of 2^62 on constant ends this rules out overflow: a parameter still
// short of its end lands at most at 2^62 + 2^32, well below 2^63.
constexpr int64_t largestStep = int64_t(1) << 32;  // of a parameter, from call to call

/// A block that ends by returning what the function gives for other arguments, perhaps combined
/// with a further value.
struct TailCall {
  Id<LirBlock> block{};
  Id<LirNode> call{};
  Id<LirNode> operation{};  // that combines the result; none: it is returned as it is
  Id<LirNode> extra{};      // what it is combined with
};

/// What does not change a number that it is combined with; nothing for other operations.
std::optional<int64_t> identityOf(LirOpKind kind) {
  // findTailCall also uses this to decide which operations can be gathered at all: one without an
  // identity has no number for the accumulator to start from.
  switch (kind) {
    case LirOpKind::Add:
    case LirOpKind::Or:
    case LirOpKind::Xor: return 0;
    case LirOpKind::Multiply: return 1;
    // All bits are set, so x & -1 is x. Starting from 0 would wipe out every later value.
    case LirOpKind::And: return -1;
    default: return {};
  }
}

bool canBecomeLoop(const LirOptimizer& optimizer) {
  const LirFunction& function = optimizer.module.functions[optimizer.function];
  // Failures that name places need the frames of all calls that lead to them.
  bool needsFrames = optimizer.facts[optimizer.function].isOpaque && !optimizer.module.compactCalls;
  if (needsFrames || function.signature || function.convention != LirCallConvention::Own) {
    return false;
  }
  const std::vector<Id<LirBlock>>& blocks = function.blocks;
  // Each call has stack slots of its own, but the rounds of a loop would share one set, and a
  // later round would overwrite what an earlier one had stored.
  return std::none_of(blocks.begin(), blocks.end(), [&optimizer](Id<LirBlock> block) {
    const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
    return std::any_of(nodes.begin(), nodes.end(), [&optimizer](Id<LirNode> node) {
      return nodeAt(optimizer, node).kind == LirOpKind::StackSlot;
    });
  });
}

/// What the function returns at once when control comes this way; none when it does more first.
Id<LirNode> valueReturnedBehind(const LirOptimizer& optimizer, Id<LirBlock> from,
                                Id<LirBlock> block) {
  // The limit also ends the walk when empty blocks branch in a circle.
  constexpr int maximumBlocks = 4;
  for (int i = 0; i < maximumBlocks; i++) {
    const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
    // The last node is the terminator, which is looked at separately below. Phis and constants
    // have no effect, so passing over them skips no work.
    bool doesMore = std::any_of(nodes.begin(), nodes.end() - 1, [&optimizer](Id<LirNode> node) {
      return nodeAt(optimizer, node).kind != LirOpKind::Phi && !isIntConstant(optimizer, node);
    });
    const LirNode& end = nodeAt(optimizer, nodes.back());
    if (doesMore) return {};
    if (end.kind == LirOpKind::Return) {
      // A phi of the returning block has a value for each way in, so it is resolved for the block
      // that control came from. Another value is handed back as it stands.
      bool isOwnPhi = end.a && std::find(nodes.begin(), nodes.end(), end.a) != nodes.end() &&
                      nodeAt(optimizer, end.a).kind == LirOpKind::Phi;
      return isOwnPhi ? lirPhiValueFor(optimizer.module, nodeAt(optimizer, end.a), from) : end.a;
    }
    if (end.kind != LirOpKind::Branch) return {};
    // The block just left becomes the predecessor of the next one; the phi lookup depends on this
    // pair staying in step.
    from = std::exchange(block, end.target);
  }
  return {};
}

/// Whether the value is 0 or 1. With `ownGivesFlag` calls of the current function count as such.
bool isFlag(const LirOptimizer& optimizer, Id<LirNode> value, bool ownGivesFlag) {
  constexpr int maximumWays = 16;
  // Assuming that own calls give flags is sound only when all returns of the function are checked
  // under the same assumption, as returnsFlag does: the innermost call must return something else
  // that is a flag.
  auto givesFlag = [&](Id<LirNode> node) {
    Id<LirFunction> callee = calleeFunction(optimizer, node);
    return callee &&
           (optimizer.facts[callee].returnsFlag || (ownGivesFlag && isOwnCall(optimizer, node)));
  };
  // A worklist of the values that can flow into the first one through phis. All of them must be
  // flags; a single other source decides against it.
  std::vector<Id<LirNode>> values{value};
  for (size_t i = 0; i < values.size(); i++) {
    const LirNode& node = nodeAt(optimizer, values[i]);
    if (node.kind == LirOpKind::IntCompare || node.kind == LirOpKind::FloatCompare ||
        (node.kind == LirOpKind::Load && readsFlag(node)) || isConstant(optimizer, values[i], 0) ||
        isConstant(optimizer, values[i], 1) || givesFlag(values[i])) {
      continue;
    }
    if (node.kind != LirOpKind::Phi) return false;
    for (Id<LirNode> way : lirOperands(optimizer.module, node)) {
      if (values.size() > maximumWays) return false;
      // A phi that reaches itself through a loop is not queued again, so the search ends. The
      // circle adds no value of its own; only what enters from outside counts.
      if (std::find(values.begin(), values.end(), way) == values.end()) values.push_back(way);
    }
  }
  return true;
}

/// Lets the function return what its own call gives in place of a test that leads to 1 or 0.
bool returnTestedCalls(LirOptimizer& optimizer) {
  // Something like "if (f(n - 1)) return 1; return 0;" becomes "return f(n - 1);", which
  // findTailCall can then recognize. The blocks are only collected here, as the graph must not
  // change during the search.
  std::vector<Id<LirBlock>> found;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    Id<LirNode> end = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
    if (!end) continue;
    const LirNode& branch = nodeAt(optimizer, end);
    if (!isOwnCall(optimizer, branch.a)) continue;
    Id<LirNode> whenTrue = valueReturnedBehind(optimizer, block, branch.target);
    Id<LirNode> whenFalse = valueReturnedBehind(optimizer, block, branch.falseTarget);
    if (whenTrue && whenFalse && isConstant(optimizer, whenTrue, 1) &&
        isConstant(optimizer, whenFalse, 0)) {
      found.push_back(block);
    }
  }
  // The test turned any number but 0 into 1, while the new return hands the number on. A call that
  // gave 2 would then return 2 in place of 1, so all results must be known to be 0 or 1.
  if (found.empty() || !returnsFlag(optimizer)) return false;
  for (Id<LirBlock> block : found) {
    // Taken by value, because its fields are still needed after the terminator in the block has
    // been replaced.
    const LirNode branch = nodeAt(optimizer, nodesOf(optimizer, block).back());
    for (Id<LirBlock> target : {branch.target, branch.falseTarget}) {
      // The block no longer leads to either target, so their phis must lose the entries for it.
      dropPhiIncoming(optimizer, target, block);
    }
    nodesOf(optimizer, block).back() =
        lirAppendNode(optimizer.module, LirOpKind::Return, LirValueType::None, branch.a);
  }
  // The targets may have lost their last way in. The graph has to be rebuilt before the blocks
  // that nothing reaches can be told apart.
  growNodeTables(optimizer);
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

/// The tail call of the block; its `call` is none when there is none.
TailCall findTailCall(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode> end = terminatorOf(optimizer, block, LirOpKind::Return);
  // Returns on slow paths stay as they are. The blocks that newCallBlock makes are marked so, and
  // another run would otherwise turn their real calls into jumps and lose the guard against
  // endless loops.
  if (!end || nodeAt(optimizer, end).isSlowPath) return {};
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  // The place is one past the node of interest. For the nodes call, constant, return it starts at
  // 2, drops to 1 over the constant, and the node before it is the call.
  size_t place = nodes.size() - 1;
  while (place > 0 && isIntConstant(optimizer, nodes[place - 1])) place--;
  if (place == 0) return {};
  Id<LirNode> last = nodes[place - 1];
  Id<LirNode> result = nodeAt(optimizer, end).a;
  bool isVoid = optimizer.module.functions[optimizer.function].resultType == LirValueType::None;
  // The call must be the last thing that happens, and its result must be what is returned. A
  // function without a result may return nothing behind it.
  if (isOwnCall(optimizer, last) && (result == last || (!result && isVoid))) return {block, last};

  const LirNode& operation = nodeAt(optimizer, last);
  // For "return n * f(n - 1)" the last node is the multiplication, which must itself be the
  // returned value.
  if (result != last || !identityOf(operation.kind)) return {};
  place--;
  while (place > 0 && isIntConstant(optimizer, nodes[place - 1])) place--;
  if (place == 0) return {};
  Id<LirNode> call = nodes[place - 1];
  // Exactly one operand must be the call. Equality of both tests means that neither is, or that
  // both are, as in f(x) + f(x), where no separate value is left to gather.
  if (!isOwnCall(optimizer, call) || (operation.a == call) == (operation.b == call)) return {};
  // Only constants stand between call and operation, so the further value is a constant or was
  // there before the call. It can therefore be combined before the jump.
  return {block, call, last, operation.a == call ? operation.b : operation.a};
}

// The operation goes in as Return, which stands for none, and comes out as the one that the
// accumulator has to use.
std::vector<TailCall> findTailCalls(const LirOptimizer& optimizer, LirOpKind& operation) {
  std::vector<TailCall> calls;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    TailCall found = findTailCall(optimizer, block);
    if (!found.call) continue;
    if (found.operation) {
      LirOpKind kind = nodeAt(optimizer, found.operation).kind;
      // One accumulator can gather with one operation only, and the first one found decides. If
      // that is n * f(n - 1), a block with 1 + f(n - 2) keeps its real call. Plain tail calls fit
      // with either, since they hand the accumulator on unchanged.
      if (operation != LirOpKind::Return && operation != kind) continue;
      operation = kind;
    }
    calls.push_back(found);
  }
  return calls;
}

/// Collects what comes into a phi before the phi gets its lists.
struct PendingPhi {
  Id<LirNode> node{};
  // Runs parallel to the values: entry i names the block from which value i comes.
  std::vector<Id<LirBlock>> blocks;
  std::vector<Id<LirNode>> values;

  void add(Id<LirBlock> block, Id<LirNode> value) {
    blocks.push_back(block);
    values.push_back(value);
  }
};

struct LoopBuilder {
  LirOptimizer& optimizer;
  Id<LirBlock> header{};  // the old first block
  Id<LirBlock> entry{};   // the new one
  // Indexed by the number of the parameter, which is also the position of the argument in a call.
  std::vector<PendingPhi> parameters{};
  // Leads from the old parameter nodes to the phis that replace them in the loop.
  ValueMap phiOfParameter{};
  // Stays empty when all tail calls return their result as it is.
  std::optional<PendingPhi> accumulator{};

  Id<LirNode> append(Id<LirBlock> block, LirOpKind kind, LirValueType type, Id<LirNode> a,
                     Id<LirNode> b) {
    Id<LirNode> node = lirAppendNode(optimizer.module, kind, type, a, b);
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    // Goes in front of the terminator, so the block must already have one. jumpBack therefore puts
    // its branch in place before it appends anything.
    nodes.insert(nodes.end() - 1, node);
    return node;
  }
};

/// Puts the parameters into a block of their own, and phis in their place.
void splitEntry(LoopBuilder& loop) {
  LirOptimizer& optimizer = loop.optimizer;
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, loop.header);
  auto isParameter = [&optimizer](Id<LirNode> node) {
    return nodeAt(optimizer, node).kind == LirOpKind::Parameter;
  };
  // The old first block becomes the target of the jumps back. Parameters arrive only once, so they
  // have to stand outside the loop.
  std::vector<Id<LirNode>> moved;
  std::copy_if(nodes.begin(), nodes.end(), std::back_inserter(moved), isParameter);
  std::erase_if(nodes, isParameter);
  std::vector<LirValueType> types = optimizer.module.functions[optimizer.function].parameterTypes;
  std::vector<Id<LirNode>> first(types.size());
  // The immediate of a parameter node is its number, and the nodes need not stand in that order.
  for (Id<LirNode> node : moved) first[size_t(nodeAt(optimizer, node).immediate)] = node;
  for (size_t i = 0; i < types.size(); i++) {
    // A parameter without a node in the block still needs one, as its phi must have a value on the
    // way in. With three parameters and no node for number 1, a node with immediate 1 is made
    // here.
    if (first[i]) continue;
    first[i] = lirAppendNode(optimizer.module, LirOpKind::Parameter, types[i]);
    nodeAt(optimizer, first[i]).immediate = int64_t(i);
    moved.push_back(first[i]);
  }
  moved.push_back(newBranch(optimizer, loop.header));
  loop.entry = newBlock(optimizer, moved);
  for (size_t i = 0; i < types.size(); i++) {
    loop.parameters.push_back({.node = lirAppendNode(optimizer.module, LirOpKind::Phi, types[i])});
    // This is the value for the first round; jumpBack adds one more for each tail call.
    loop.parameters[i].add(loop.entry, first[i]);
  }
  for (Id<LirNode> node : moved) {
    if (!isParameter(node)) continue;
    // Only the mapping is recorded here. The uses in the body still name the old nodes until
    // eliminateTailRecursion maps them.
    loop.phiOfParameter.add(node, loop.parameters[size_t(nodeAt(optimizer, node).immediate)].node);
  }
}

/// Returns combine their value with what the rounds before have gathered.
void finishReturns(LoopBuilder& loop, const std::vector<TailCall>& calls, LirOpKind operation) {
  for (Id<LirBlock> block : currentBlocks(loop.optimizer)) {
    Id<LirNode> end = terminatorOf(loop.optimizer, block, LirOpKind::Return);
    bool isTail = std::any_of(calls.begin(), calls.end(),
                              [block](const TailCall& call) { return call.block == block; });
    // Tail blocks lose their return in jumpBack. The blocks with real calls do not exist yet;
    // newCallBlock combines their results itself.
    if (!end || isTail) continue;
    Id<LirNode> value = nodeAt(loop.optimizer, end).a;
    // With "n == 0 ? 1 : n * f(n - 1)" and n = 3 the accumulator goes 1, 3, 6, 6, and the return
    // at n = 0 gives 6 * 1. Without this step the function would return just the 1.
    Id<LirNode> sum = loop.append(block, operation, nodeAt(loop.optimizer, value).type,
                                  loop.accumulator->node, value);
    nodeAt(loop.optimizer, end).a = sum;
  }
}

/// Lets what was gathered come first in the sum that the tail's block adds to it: each call in
/// there can then go on with it. False, and nothing changes, when there is no such sum, or others
/// read it.
bool gatherBeforeTerms(LoopBuilder& loop, const TailCall& tail, LirOpKind operation,
                       Id<LirNode> sum) {
  LirOptimizer& optimizer = loop.optimizer;
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, tail.block);
  Map<Id<LirNode>, size_t> places;
  // Counts readers within the block. The tail call and its operation have already been taken out
  // by jumpBack, so the reading of the sum by that operation is not included.
  Map<Id<LirNode>, int> uses;  // the function returned behind the block: nobody else reads its sums
  auto countUses = [&](Id<LirNode> user) {
    for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, user)))
      uses[value]++;
  };
  for (size_t i = 0; i < nodes.size(); i++) {
    places.add(nodes[i], i);
    countUses(nodes[i]);
  }
  // The call is no longer in the block, but its arguments go into the parameter phis. A sum that
  // is also an argument must keep its old value.
  countUses(tail.call);  // what it passes on to the next round
  Id<LirNode> parent{};
  Id<LirNode> first = sum;
  // Follows the left operands down to the first term. For (a + b) + c it stops at a, with a + b as
  // the parent. The whole sum may have no reader left and each inner sum just the one above it,
  // because all of them change their value.
  while (nodeAt(optimizer, first).kind == operation && places.contains(first) &&
         uses.valueOr(first, 0) == (parent ? 1 : 0)) {
    parent = first;
    first = nodeAt(optimizer, first).a;
  }
  if (!parent) return false;
  // The parent becomes (gathered op first) op second. On integers this equals gathered op (first
  // op second), so the whole sum then already holds the new accumulator value.
  Id<LirNode> second = nodeAt(optimizer, parent).b;
  // Putting the new node before an own call leaves only the parent to combine its result
  // afterwards. This works only if the first term is ready before that call; otherwise the new
  // node goes directly before the parent.
  bool isBeforeCall = isOwnCall(optimizer, second) && places.contains(second) &&
                      (!places.contains(first) || places[first] < places[second]);
  Id<LirNode> gathered = lirAppendNode(optimizer.module, operation, nodeAt(optimizer, parent).type,
                                       loop.accumulator->node, first);
  // The places were noted before this insertion and are still right, as nothing else has been
  // inserted since.
  nodes.insert(nodes.begin() + ptrdiff_t(places[isBeforeCall ? second : parent]), gathered);
  nodeAt(optimizer, parent).a = gathered;
  return true;
}

/// Gives what the rounds have gathered up to here.
Id<LirNode> jumpBack(LoopBuilder& loop, const TailCall& tail) {
  LirOptimizer& optimizer = loop.optimizer;
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, tail.block);
  // Only constants stand around the call and the operation.
  std::erase_if(nodes,
                [&tail](Id<LirNode> node) { return node == tail.call || node == tail.operation; });
  // Takes away the return, so that the branch to the header can become the terminator.
  nodes.pop_back();
  nodes.push_back(newBranch(optimizer, loop.header));
  // The removed call still exists as a node, so its arguments can be read. Phis take their new
  // values together, so a call like f(b, a) swaps its parameters without a temporary.
  for (size_t i = 0; i < loop.parameters.size(); i++) {
    loop.parameters[i].add(tail.block,
                           lirOperands(optimizer.module, nodeAt(optimizer, tail.call))[i]);
  }
  if (!loop.accumulator) return {};
  Id<LirNode> gathered = loop.accumulator->node;
  if (tail.operation) {
    const LirNode operation = nodeAt(optimizer, tail.operation);
    // The extra value was noted before the operands were mapped and may still name an old
    // parameter node, which holds the value of the first round only.
    Id<LirNode> extra = mapped(loop.phiOfParameter, tail.extra);
    // On success the sum itself includes the accumulator, and adding it once more would count it
    // twice.
    gathered = gatherBeforeTerms(loop, tail, operation.kind, extra)
                   ? extra
                   : loop.append(tail.block, operation.kind, operation.type, gathered, extra);
  }
  // A tail call without an operation passes the accumulator on unchanged, but the phi still needs
  // an entry for this way in.
  loop.accumulator->add(tail.block, gathered);
  return gathered;
}

/// The step of a parameter from call to call; 0 when it is not always the same way.
int64_t stepOf(const LirOptimizer& optimizer, const std::vector<TailCall>& calls,
               Id<LirNode> parameter) {
  int64_t step = 0;
  for (const TailCall& call : calls) {
    const LirNode& argument =
        nodeAt(optimizer, lirOperand(optimizer.module, nodeAt(optimizer, call.call),
                                     nodeAt(optimizer, parameter).immediate));
    // Only the form parameter + constant counts, with the constant on the right. Counting down is
    // seen as adding a negative number.
    if (argument.kind != LirOpKind::Add || argument.a != parameter ||
        !isIntConstant(optimizer, argument.b)) {
      return 0;
    }
    int64_t own = signedConstant(optimizer, argument.b);
    // All calls must move the parameter in the same direction. Steps of 1 and 2 are accepted, and
    // the one of the last call is given; steps of -1 and 2 give 0, as they could undo each other.
    if (own == 0 || (own < 0) != (step < 0 || (step == 0 && own < 0))) return 0;
    if (own > largestStep || own < -largestStep) return 0;
    step = own;
  }
  return step;
}

/// Whether each of the calls passes the parameter on as it is.
bool isPassedOn(const LirOptimizer& optimizer, const std::vector<TailCall>& calls,
                Id<LirNode> parameter) {
  return std::ranges::all_of(calls, [&](const TailCall& call) {
    return lirOperand(optimizer.module, nodeAt(optimizer, call.call),
                      nodeAt(optimizer, parameter).immediate) == parameter;
  });
}

/// Whether the value is always greater than the parameter: numbers above 0 have come to it, perhaps
/// in loops.
bool isAhead(const LirOptimizer& optimizer, Id<LirNode> value, Id<LirNode> parameter) {
  constexpr size_t maximumValues = 32;
  struct Way {
    Id<LirNode> value{};
    // Part of the identity of a way: the same value may be followed twice, once before and once
    // after something was added.
    bool hasGrown = false;
    bool operator==(const Way&) const = default;
  };
  std::vector<Way> ways{{value}};
  for (size_t i = 0; i < ways.size(); i++) {
    if (ways.size() > maximumValues) return false;
    auto follow = [&ways](const Way& next) {
      if (std::ranges::find(ways, next) == ways.end()) ways.push_back(next);
    };
    const Way way = ways[i];
    // A way may end at the parameter only after growth. Reaching it without growth falls through
    // to the failure below, as the value could then be equal to it.
    if (way.value == parameter && way.hasGrown) continue;
    const LirNode& node = nodeAt(optimizer, way.value);
    auto [base, added] = splitSum(optimizer, way.value);
    if (node.kind == LirOpKind::Phi) {
      for (Id<LirNode> incoming : lirOperands(optimizer.module, node)) {
        // Each incoming value must be ahead. For j = phi(n + 1, j + 1) one way ends at n after
        // growth, and the other comes back to j as grown and ends there too.
        follow({incoming, way.hasGrown});
      }
    } else if (base != way.value && added > 0 && added <= largestStep) {
      follow({base, true});
    } else {
      return false;
    }
  }
  return true;
}

/// Whether the function may append to texts and lists where they are.
bool writesHeaders(LirOptimizer& optimizer) {
  bool writes = false;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    writes |= node.kind == LirOpKind::Store && isMarked(node);
  });
  return writes;
}

/// Whether nobody but the function itself could change the length of a list or a text meanwhile.
bool keepsLengths(LirOptimizer& optimizer) {
  bool keeps = !writesHeaders(optimizer);
  forEachNode(optimizer, [&](Id<LirNode> id) {
    // Stores that could change a length have been dealt with by writesHeaders above.
    if (nodeAt(optimizer, id).kind == LirOpKind::Store) return;
    Id<LirFunction> callee = calleeFunction(optimizer, id);
    // The nodes of the function itself are all looked at here, so its own calls add nothing new,
    // and behind a call that does not return no later round follows.
    bool isHarmless = callee && (callee == optimizer.function || optimizer.facts[callee].noReturn ||
                                 isTextRead(optimizer, id));
    keeps &= isHarmless || !writesOf(optimizer, id).isUnknown;
  });
  return keeps;
}

/// Whether the compare holds for few values of the parameter when it changes by these steps: it
/// ends at a constant, or at the length of something.
bool endsSteps(const LirOptimizer& optimizer, const LirNode& compare, bool holds,
               Id<LirNode> parameter, int64_t step, bool lengthsStay) {
  constexpr int64_t farthestEnd = int64_t(1) << 62;
  if (compare.kind != LirOpKind::IntCompare || compare.a == compare.b) return false;
  // The block may lie on the false side of the branch, where the opposite of the compare holds.
  LirCompareCode code = holds ? compareCode(compare) : negatedCompare(compareCode(compare));
  // Brings the parameter to the left: 10 > n is read as n < 10.
  if (compare.b == parameter) code = mirroredCompare(code);
  if (compare.a != parameter && compare.b != parameter) return false;
  Id<LirNode> end = compare.a == parameter ? compare.b : compare.a;
  const LirNode& load = nodeAt(optimizer, end);
  bool isLength = lengthsStay && load.kind == LirOpKind::Load && isMarked(load) &&
                  load.type == LirValueType::Int64;
  // INT64_MAX stands for an end that is not constant, so the range check below turns it down
  // unless it is a length.
  int64_t number = isIntConstant(optimizer, end) ? signedConstant(optimizer, end) : INT64_MAX;
  if (!isLength && (number > farthestEnd || number < -farthestEnd)) return false;
  switch (code) {
    case LirCompareCode::SignedLess:
    // The end must lie in the direction of the step. With n < 100 and a step of 1 the compare
    // fails sooner or later; with a step of -1 it would go on holding.
    case LirCompareCode::SignedLessOrEqual: return step > 0;
    case LirCompareCode::SignedGreater:
    case LirCompareCode::SignedGreaterOrEqual: return step < 0;
    // This bounds both directions: a parameter above the length fails, and one below 0 counts as a
    // huge unsigned number and fails as well.
    case LirCompareCode::UnsignedLess: return isLength;
    // NotEqual does not bound anything here: going up by 2 from 1 never meets 10.
    default: return false;
  }
}

/// Whether a parameter goes step by step to where the function returns or fails.
bool endsSurely(LirOptimizer& optimizer, const std::vector<TailCall>& calls) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  DominatorTree tree = computeDominators(optimizer);
  bool lengthsStay = keepsLengths(optimizer);
  bool textsStay = !writesHeaders(optimizer);
  // The value of a parameter: nobody else changes it.
  auto isSteadyText = [&](Id<LirNode> text) {
    // Needed where lengths in general may change: the same text must come in with each round for
    // its end to stay where it is.
    return textsStay && nodeAt(optimizer, text).kind == LirOpKind::Parameter &&
           isPassedOn(optimizer, calls, text);
  };
  auto endsAt = [&](Id<LirNode> parameter, int64_t step, int block) {
    const std::vector<Id<LirNode>>& nodes = nodesAt(optimizer, block);
    // Behind the end of a text, reading fails.
    bool readsText = std::ranges::any_of(nodes, [&](Id<LirNode> id) {
      if (!isTextRead(optimizer, id)) return false;
      const LirNode& read = nodeAt(optimizer, id);
      auto [base, distance] = splitSum(optimizer, lirOperand(optimizer.module, read, 1));
      bool isBehind = base == parameter && distance >= 0 && distance <= largestStep &&
                      (distance == 0 || step > 0);
      return isBehind && (lengthsStay || isSteadyText(lirOperand(optimizer.module, read, 0)));
    });
    if (readsText) return true;
    const std::vector<int>& before = graph.predecessors[size_t(block)];
    // With several ways in, the outcome of one branch says nothing certain about the block.
    if (before.size() != 1) return false;
    Id<LirNode> choice =
        terminatorOf(optimizer, graph.blocks[size_t(before[0])], LirOpKind::ConditionalBranch);
    if (!choice) return false;
    const LirNode& branch = nodeAt(optimizer, choice);
    return endsSteps(optimizer, nodeAt(optimizer, branch.a),
                     branch.target == graph.blocks[size_t(block)], parameter, step, lengthsStay);
  };
  const std::vector<Id<LirNode>> first = nodesOf(optimizer, currentBlocks(optimizer)[0]);
  return std::ranges::any_of(first, [&](Id<LirNode> parameter) {
    const LirNode& node = nodeAt(optimizer, parameter);
    if (node.kind != LirOpKind::Parameter || node.type != LirValueType::Int64) return false;
    int64_t step = stepOf(optimizer, calls, parameter);
    bool isGrowing =
        step > 0 || std::ranges::all_of(calls, [&](const TailCall& call) {
          return isAhead(optimizer,
                         lirOperand(optimizer.module, nodeAt(optimizer, call.call), node.immediate),
                         parameter);
        });
    // From here on only the direction counts, so growth by an unknown amount can be treated as a
    // step of 1.
    if (isGrowing) step = 1;
    if (step == 0) return false;
    std::vector<uint8_t> isBehindEnd(graph.blocks.size());
    for (int block : tree.order) {
      // What holds in a block also holds in all blocks that it dominates, so the mark is handed
      // down the dominator tree.
      bool isBelow = isBehindEnd[size_t(tree.immediate[size_t(block)])] != 0;
      isBehindEnd[size_t(block)] = isBelow || endsAt(parameter, step, block);
    }
    // One parameter must bound all tail calls. A call that can be reached around the test could
    // repeat for ever.
    return std::ranges::all_of(calls, [&](const TailCall& call) {
      return isBehindEnd[size_t(optimizer.blockPosition[call.block])] != 0;
    });
  });
}

/// The least number that the parameter can be in the block when it is never less than `least`: the
/// tests on the way there say more.
int64_t leastInBlock(const LirOptimizer& optimizer, const DominatorTree& tree,
                     Id<LirNode> parameter, int block, int64_t least) {
  // Giving up early only loses knowledge: the number found so far is still a valid lower limit.
  constexpr int maximumBlocks = 100;
  // These can raise the limit only after the walk. When the limit is 0 and both 0 and 1 are
  // excluded, the result is 2.
  std::vector<int64_t> excluded;
  for (int i = 0; block > 0 && i < maximumBlocks; i++, block = tree.immediate[size_t(block)]) {
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(block)];
    Id<LirBlock> own = optimizer.graph.blocks[size_t(block)];
    // A dominator with one way in is entered only by the outcome of that branch, and the parameter
    // keeps its value within a call, so the outcome still holds in the block asked about.
    if (before.size() != 1) continue;
    Id<LirNode> choice = terminatorOf(optimizer, optimizer.graph.blocks[size_t(before[0])],
                                      LirOpKind::ConditionalBranch);
    if (!choice) continue;
    const LirNode& branch = nodeAt(optimizer, choice);
    const LirNode& compare = nodeAt(optimizer, branch.a);
    if (compare.kind != LirOpKind::IntCompare || compare.a != parameter ||
        !isIntConstant(optimizer, compare.b) || branch.target == branch.falseTarget) {
      continue;
    }
    int64_t number = signedConstant(optimizer, compare.b);
    LirCompareCode code = compareCode(compare);
    if (branch.target != own) code = negatedCompare(code);
    if (code == LirCompareCode::NotEqual) excluded.push_back(number);
    if (code == LirCompareCode::SignedGreaterOrEqual) least = std::max(least, number);
    // The check keeps number + 1 from overflowing.
    if (code == LirCompareCode::SignedGreater && number < INT64_MAX) {
      least = std::max(least, number + 1);
    }
  }
  while (std::ranges::find(excluded, least) != excluded.end()) least++;
  return least;
}

/// Whether a parameter falls from call to call, but never below where the program may begin: then
/// there is an end.
bool fallsToEnd(LirOptimizer& optimizer, const std::vector<TailCall>& calls) {
  // Relies on the block graph that endsSurely has built just before.
  DominatorTree tree = computeDominators(optimizer);
  // A proof by induction: if the parameter is at least this number at the start and each call
  // hands on at least this number, it can never fall below. Calls that are not tail calls count as
  // well, since they start rounds of their own.
  auto keepsAbove = [&](const LirNode& parameter, Id<LirNode> id, int64_t least) {
    for (int block = 0; block < optimizer.graph.size(); block++) {
      for (Id<LirNode> node : nodesAt(optimizer, block)) {
        if (calleeFunction(optimizer, node) != optimizer.function) continue;
        if (!isOwnCall(optimizer, node)) return false;
        Id<LirNode> passed =
            lirOperand(optimizer.module, nodeAt(optimizer, node), parameter.immediate);
        const LirNode& sum = nodeAt(optimizer, passed);
        bool isSmaller = sum.kind == LirOpKind::Add && sum.a == id &&
                         isIntConstant(optimizer, sum.b) && signedConstant(optimizer, sum.b) < 0 &&
                         signedConstant(optimizer, sum.b) >= -largestStep;
        // With a limit of 0, the call f(n - 1) needs n >= 1 in its block, which a preceding test
        // that returns for n == 0 provides. For f(n - 2) the same test is not enough, since n = 1
        // would pass on -1.
        bool isAbove =
            passed == id ||
            (isIntConstant(optimizer, passed) && signedConstant(optimizer, passed) >= least) ||
            (isSmaller && leastInBlock(optimizer, tree, id, block, least) >=
                              least - signedConstant(optimizer, sum.b));
        if (!isAbove) return false;
      }
    }
    return true;
  };
  const std::vector<ParameterFacts>& facts = optimizer.facts[optimizer.function].parameters;
  const std::vector<Id<LirNode>>& first = nodesOf(optimizer, currentBlocks(optimizer)[0]);
  return std::ranges::any_of(first, [&](Id<LirNode> id) {
    const LirNode& parameter = nodeAt(optimizer, id);
    if (parameter.kind != LirOpKind::Parameter || parameter.type != LirValueType::Int64 ||
        size_t(parameter.immediate) >= facts.size() || stepOf(optimizer, calls, id) >= 0) {
      return false;
    }
    int64_t least = facts[size_t(parameter.immediate)].least;
    // The known limit may be too high to hold in later calls. If the program begins with at least
    // 5, f(n - 1) breaks that at once, but 0 is true at the start too and may hold throughout.
    return least >= 0 &&
           (keepsAbove(parameter, id, least) || (least > 0 && keepsAbove(parameter, id, 0)));
  });
}

/// A parameter that goes step by step towards a number, where the function perhaps returns.
struct StepGoal {
  Id<LirNode> parameter{};
  int64_t step = 0;
  Id<LirNode> goal{};  // none: nothing is known
};

/// For functions that ask whether a parameter has come to a number. It may begin behind that.
StepGoal findStepGoal(LirOptimizer& optimizer, const std::vector<TailCall>& calls) {
  constexpr int64_t farthestGoal = int64_t(1) << 62;
  StepGoal found;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& compare = nodeAt(optimizer, id);
    // The first compare that fits is kept.
    if (found.goal || compare.kind != LirOpKind::IntCompare) return;
    // Both orders are tried, as the parameter may stand on either side.
    for (auto [parameter, goal] : {std::pair(compare.a, compare.b), {compare.b, compare.a}}) {
      const LirNode& node = nodeAt(optimizer, parameter);
      if (node.kind != LirOpKind::Parameter || node.type != LirValueType::Int64) continue;
      int64_t step = stepOf(optimizer, calls, parameter);
      if (step == 0) continue;
      // The distance from the ends of the number range leaves room for one more step past the goal
      // without overflow.
      bool isNear = isIntConstant(optimizer, goal) &&
                    std::abs(signedConstant(optimizer, goal)) < farthestGoal;
      // The value of a parameter is unknown and may be the largest number there is. A step of 1
      // from below still cannot pass it, and the goal must not move between rounds.
      bool isFixed = std::abs(step) == 1 && nodeAt(optimizer, goal).kind == LirOpKind::Parameter &&
                     isPassedOn(optimizer, calls, goal);
      if (isNear || isFixed) found = {parameter, step, goal};
    }
  });
  return found;
}

/// A block that makes the call in earnest, with all that follows.
Id<LirBlock> newCallBlock(LirOptimizer& optimizer, const TailCall& tail, LirOpKind operation,
                          Id<LirNode> gathered) {
  std::vector<Id<LirNode>> nodes{copyNode(optimizer, tail.call)};
  LirValueType type = nodeAt(optimizer, tail.call).type;
  // Without an accumulator the result is returned as it is. Otherwise what was gathered already
  // includes the extra value of this round: with 6 gathered, the block returns 6 * f(n - 1).
  if (gathered)
    nodes.push_back(lirAppendNode(optimizer.module, operation, type, gathered, nodes[0]));
  Id<LirNode> result = type == LirValueType::None ? Id<LirNode>{} : nodes.back();
  nodes.push_back(lirAppendNode(optimizer.module, LirOpKind::Return, LirValueType::None, result));
  growNodeTables(optimizer);
  return newBlock(optimizer, std::move(nodes));
}

/// Makes the call in earnest, with all that follows, unless the compare holds.
void requireForRound(LoopBuilder& loop, Id<LirBlock> round, LirCompareCode code, Id<LirNode> a,
                     Id<LirNode> b, Id<LirBlock> copy) {
  Id<LirNode> test = loop.append(round, LirOpKind::IntCompare, LirValueType::Int8, a, b);
  nodeAt(loop.optimizer, test).code = int32_t(code);
  LirNode& branch = nodeAt(loop.optimizer, nodesOf(loop.optimizer, round).back());
  // jumpBack left a plain branch to the header. Its target stays and is taken when the test holds;
  // the block with the real call becomes the other way.
  branch.kind = LirOpKind::ConditionalBranch;
  branch.a = test;
  branch.falseTarget = copy;
}

/// Lets every so many rounds make a call, so that endless recursion ends as it should: without room
/// on the stack.
void countRounds(LoopBuilder& loop, const std::vector<TailCall>& calls,
                 const std::vector<Id<LirBlock>>& copies) {
  constexpr int64_t roundsForCall = 64;
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirNode> zero = makeIntConstant(optimizer, LirValueType::Int64, 0);
  Id<LirNode> one = makeIntConstant(optimizer, LirValueType::Int64, 1);
  Id<LirNode> limit = makeIntConstant(optimizer, LirValueType::Int64, roundsForCall);
  PendingPhi rounds{.node = lirAppendNode(optimizer.module, LirOpKind::Phi, LirValueType::Int64)};
  rounds.add(loop.entry, zero);
  for (size_t i = 0; i < calls.size(); i++) {
    Id<LirBlock> block = calls[i].block;
    // The count starts at 0 and is raised before the test, so the first 63 tail calls of a frame
    // jump and the 64th is a real call, whose frame starts again at 0. Endless recursion thus
    // still uses up the stack, one frame for 64 rounds.
    Id<LirNode> next = loop.append(block, LirOpKind::Add, LirValueType::Int64, rounds.node, one);
    requireForRound(loop, block, LirCompareCode::SignedLess, next, limit, copies[i]);
    rounds.add(block, next);
  }
  setPhiIncoming(optimizer, rounds.node, rounds.blocks, rounds.values);
  insertPhi(optimizer, loop.header, rounds.node);
}

/// Lets a round follow only while the parameter is on its way to the goal. Behind that, recursion
/// may be endless.
void stopAtGoal(LoopBuilder& loop, const std::vector<TailCall>& calls,
                const std::vector<Id<LirBlock>>& copies, const StepGoal& goal) {
  LirOptimizer& optimizer = loop.optimizer;
  Id<LirNode> end =
      isIntConstant(optimizer, goal.goal)
          ? makeIntConstant(optimizer, LirValueType::Int64, signedConstant(optimizer, goal.goal))
          : mapped(loop.phiOfParameter, goal.goal);
  // The test uses the parameter of the current round. Going up to 10, a round with 9 still jumps
  // and the next one has 10. A start at 11 fails the test at once, so each call from there on is
  // real and takes stack.
  LirCompareCode code = goal.step > 0 ? LirCompareCode::SignedLess : LirCompareCode::SignedGreater;
  for (size_t i = 0; i < calls.size(); i++) {
    requireForRound(loop, calls[i].block, code, mapped(loop.phiOfParameter, goal.parameter), end,
                    copies[i]);
  }
}

}  // namespace

// Here nothing is assumed about the function itself; its calls count only if its recorded facts
// say so.
bool isFlag(const LirOptimizer& optimizer, Id<LirNode> value) {
  return isFlag(optimizer, value, false);
}

bool returnsFlag(const LirOptimizer& optimizer) {
  const std::vector<Id<LirBlock>>& blocks = currentBlocks(optimizer);
  return std::all_of(blocks.begin(), blocks.end(), [&optimizer](Id<LirBlock> block) {
    Id<LirNode> end = terminatorOf(optimizer, block, LirOpKind::Return);
    // Blocks that do not end in a return have no say, while a return without a value decides
    // against it.
    return !end || (nodeAt(optimizer, end).a && isFlag(optimizer, nodeAt(optimizer, end).a, true));
  });
}

bool eliminateTailRecursion(LirOptimizer& optimizer) {
  if (!canBecomeLoop(optimizer)) return false;
  // Both steps come before the search because they can leave returns directly behind own calls.
  // The function may thus have changed even when no loop is made.
  bool changed = returnBehindCalls(optimizer);
  changed |= returnTestedCalls(optimizer);
  LirOpKind operation = LirOpKind::Return;  // none yet
  std::vector<TailCall> calls = findTailCalls(optimizer, operation);
  if (calls.empty()) return changed;

  bool isEndless = !endsSurely(optimizer, calls) && !fallsToEnd(optimizer, calls);
  StepGoal goal;
  if (isEndless) {
    goal = findStepGoal(optimizer, calls);
    // Copies of the body in place of its calls save more than a loop that counts its rounds.
    if (!goal.goal && countOwnCalls(optimizer) > int(calls.size()) && canHoldItself(optimizer))
      return changed;
  }
  optimizer.countsRounds = isEndless && !goal.goal;
  LoopBuilder loop{.optimizer = optimizer, .header = currentBlocks(optimizer)[0]};
  splitEntry(loop);
  // Must happen while the tail calls are still in their blocks, so that their arguments name the
  // phis when jumpBack reads them.
  forEachNode(optimizer, [&loop](Id<LirNode> node) {
    mapOperands(loop.optimizer, node, loop.phiOfParameter);
  });
  std::vector<Id<LirNode>> phis;
  for (const PendingPhi& phi : loop.parameters) phis.push_back(phi.node);
  if (operation != LirOpKind::Return) {
    LirValueType type = optimizer.module.functions[optimizer.function].resultType;
    Id<LirNode> start = lirAppendNode(optimizer.module, LirOpKind::IntConstant, type);
    // Starting from the identity, a function that returns in its first round gives its plain
    // value.
    nodeAt(optimizer, start).immediate = *identityOf(operation);
    std::vector<Id<LirNode>>& entryNodes = nodesOf(optimizer, loop.entry);
    entryNodes.insert(entryNodes.end() - 1, start);
    loop.accumulator = PendingPhi{.node = lirAppendNode(optimizer.module, LirOpKind::Phi, type)};
    loop.accumulator->add(loop.entry, start);
    phis.push_back(loop.accumulator->node);
    finishReturns(loop, calls, operation);
  }
  std::vector<Id<LirBlock>> copies;
  for (const TailCall& call : calls) {
    Id<LirNode> gathered = jumpBack(loop, call);
    // The order matches that of the calls: copy i takes over from call i when its test fails.
    if (isEndless) copies.push_back(newCallBlock(optimizer, call, operation, gathered));
  }
  // Only now does each phi have a value for every way into the header.
  for (const PendingPhi& phi : loop.parameters) {
    setPhiIncoming(optimizer, phi.node, phi.blocks, phi.values);
  }
  if (loop.accumulator) {
    setPhiIncoming(optimizer, loop.accumulator->node, loop.accumulator->blocks,
                   loop.accumulator->values);
  }
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, loop.header);
  // Phis have to stand before everything else in their block.
  nodes.insert(nodes.begin(), phis.begin(), phis.end());
  for (Id<LirBlock> copy : copies) {
    for (Id<LirNode> node : nodesOf(optimizer, copy)) {
      // Marks the real calls as rarely taken, and their returns as ones that findTailCall has to
      // leave alone.
      bool isEnd = isTerminator(nodeAt(optimizer, node).kind);
      nodeAt(optimizer, node).isSlowPath = isEnd || isCall(nodeAt(optimizer, node).kind);
    }
  }
  if (optimizer.countsRounds) {
    countRounds(loop, calls, copies);
  } else if (goal.goal) {
    stopAtGoal(loop, calls, copies, goal);
  }
  std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
  // The new entry must come first, as the first block is where the function starts. The copies go
  // to the end, outside the usual path.
  blocks.insert(blocks.begin(), loop.entry);
  blocks.insert(blocks.end(), copies.begin(), copies.end());
  setBlocks(optimizer, std::move(blocks));
  // Comes after the list of blocks is final, since the tests above have made constants of their
  // own.
  placeNewConstants(optimizer);
  return true;
}

}  // namespace rung
