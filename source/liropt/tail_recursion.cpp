#include <algorithm>
#include <optional>

#include "liropt/passes.h"

namespace rung {
namespace {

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
  switch (kind) {
    case LirOpKind::Add:
    case LirOpKind::Or:
    case LirOpKind::Xor: return 0;
    case LirOpKind::Multiply: return 1;
    case LirOpKind::And: return -1;
    default: return {};
  }
}

bool canBecomeLoop(const LirOptimizer& optimizer) {
  const LirFunction& function = optimizer.module.functions[optimizer.function];
  if (optimizer.facts[optimizer.function].isOpaque || function.signature ||
      function.convention != LirCallConvention::Own) {
    return false;
  }
  const std::vector<Id<LirBlock>>& blocks = function.blocks;
  return std::none_of(blocks.begin(), blocks.end(), [&optimizer](Id<LirBlock> block) {
    const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
    return std::any_of(nodes.begin(), nodes.end(), [&optimizer](Id<LirNode> node) {
      return nodeAt(optimizer, node).kind == LirOpKind::StackSlot;
    });
  });
}

bool isOwnCall(const LirOptimizer& optimizer, Id<LirNode> node) {
  return calleeFunction(optimizer, node) == optimizer.function &&
         callMatchesSignature(optimizer, node, optimizer.function);
}

/// The tail call of the block; its `call` is none when there is none.
TailCall findTailCall(const LirOptimizer& optimizer, Id<LirBlock> block) {
  Id<LirNode> end = terminatorOf(optimizer, block, LirOpKind::Return);
  if (!end) return {};
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  size_t place = nodes.size() - 1;
  while (place > 0 && isIntConstant(optimizer, nodes[place - 1])) place--;
  if (place == 0) return {};
  Id<LirNode> last = nodes[place - 1];
  Id<LirNode> result = nodeAt(optimizer, end).a;
  bool isVoid = optimizer.module.functions[optimizer.function].resultType == LirValueType::None;
  if (isOwnCall(optimizer, last) && (result == last || (!result && isVoid))) return {block, last};

  const LirNode& operation = nodeAt(optimizer, last);
  if (result != last || !identityOf(operation.kind)) return {};
  place--;
  while (place > 0 && isIntConstant(optimizer, nodes[place - 1])) place--;
  if (place == 0) return {};
  Id<LirNode> call = nodes[place - 1];
  if (!isOwnCall(optimizer, call) || (operation.a == call) == (operation.b == call)) return {};
  return {block, call, last, operation.a == call ? operation.b : operation.a};
}

std::vector<TailCall> findTailCalls(const LirOptimizer& optimizer, LirOpKind& operation) {
  std::vector<TailCall> calls;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    TailCall found = findTailCall(optimizer, block);
    if (!found.call) continue;
    if (found.operation) {
      LirOpKind kind = nodeAt(optimizer, found.operation).kind;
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
  std::vector<PendingPhi> parameters{};
  ValueMap phiOfParameter{};
  std::optional<PendingPhi> accumulator{};

  Id<LirNode> append(Id<LirBlock> block, LirOpKind kind, LirValueType type, Id<LirNode> a,
                     Id<LirNode> b) {
    Id<LirNode> node = lirAppendNode(optimizer.module, kind, type, a, b);
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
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
  std::vector<Id<LirNode>> moved;
  std::copy_if(nodes.begin(), nodes.end(), std::back_inserter(moved), isParameter);
  std::erase_if(nodes, isParameter);
  std::vector<LirValueType> types = optimizer.module.functions[optimizer.function].parameterTypes;
  std::vector<Id<LirNode>> first(types.size());
  for (Id<LirNode> node : moved) first[size_t(nodeAt(optimizer, node).immediate)] = node;
  for (size_t i = 0; i < types.size(); i++) {
    if (first[i]) continue;
    first[i] = lirAppendNode(optimizer.module, LirOpKind::Parameter, types[i]);
    nodeAt(optimizer, first[i]).immediate = int64_t(i);
    moved.push_back(first[i]);
  }
  moved.push_back(newBranch(optimizer, loop.header));
  loop.entry = newBlock(optimizer, moved);
  for (size_t i = 0; i < types.size(); i++) {
    loop.parameters.push_back({.node = lirAppendNode(optimizer.module, LirOpKind::Phi, types[i])});
    loop.parameters[i].add(loop.entry, first[i]);
  }
  for (Id<LirNode> node : moved) {
    if (!isParameter(node)) continue;
    loop.phiOfParameter.add(node, loop.parameters[size_t(nodeAt(optimizer, node).immediate)].node);
  }
}

/// Returns combine their value with what the rounds before have gathered.
void finishReturns(LoopBuilder& loop, const std::vector<TailCall>& calls, LirOpKind operation) {
  for (Id<LirBlock> block : currentBlocks(loop.optimizer)) {
    Id<LirNode> end = terminatorOf(loop.optimizer, block, LirOpKind::Return);
    bool isTail = std::any_of(calls.begin(), calls.end(),
                              [block](const TailCall& call) { return call.block == block; });
    if (!end || isTail) continue;
    Id<LirNode> value = nodeAt(loop.optimizer, end).a;
    Id<LirNode> sum = loop.append(block, operation, nodeAt(loop.optimizer, value).type,
                                  loop.accumulator->node, value);
    nodeAt(loop.optimizer, end).a = sum;
  }
}

void jumpBack(LoopBuilder& loop, const TailCall& tail) {
  LirOptimizer& optimizer = loop.optimizer;
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, tail.block);
  // Only constants stand around the call and the operation.
  std::erase_if(nodes,
                [&tail](Id<LirNode> node) { return node == tail.call || node == tail.operation; });
  nodes.pop_back();
  nodes.push_back(newBranch(optimizer, loop.header));
  for (size_t i = 0; i < loop.parameters.size(); i++) {
    loop.parameters[i].add(tail.block,
                           lirOperands(optimizer.module, nodeAt(optimizer, tail.call))[i]);
  }
  if (!loop.accumulator) return;
  Id<LirNode> gathered = loop.accumulator->node;
  if (tail.operation) {
    const LirNode operation = nodeAt(optimizer, tail.operation);
    gathered = loop.append(tail.block, operation.kind, operation.type, gathered,
                           mapped(loop.phiOfParameter, tail.extra));
  }
  loop.accumulator->add(tail.block, gathered);
}

/// The step of a parameter from call to call; 0 when it is not always the same way.
int64_t stepOf(const LirOptimizer& optimizer, const std::vector<TailCall>& calls,
               Id<LirNode> parameter) {
  constexpr int64_t largestStep = int64_t(1) << 32;
  int64_t step = 0;
  for (const TailCall& call : calls) {
    const LirNode& argument =
        nodeAt(optimizer, lirOperand(optimizer.module, nodeAt(optimizer, call.call),
                                     nodeAt(optimizer, parameter).immediate));
    if (argument.kind != LirOpKind::Add || argument.a != parameter ||
        !isIntConstant(optimizer, argument.b)) {
      return 0;
    }
    int64_t own = signedConstant(optimizer, argument.b);
    if (own == 0 || (own < 0) != (step < 0 || (step == 0 && own < 0))) return 0;
    if (own > largestStep || own < -largestStep) return 0;
    step = own;
  }
  return step;
}

/// Whether a parameter goes step by step towards a constant at which the function returns.
bool endsSurely(LirOptimizer& optimizer, const std::vector<TailCall>& calls) {
  constexpr int64_t farthestEnd = int64_t(1) << 62;
  buildBlockGraph(optimizer);
  Id<LirBlock> first = currentBlocks(optimizer)[0];
  Id<LirNode> choice = terminatorOf(optimizer, first, LirOpKind::ConditionalBranch);
  if (!choice) return false;
  const LirNode& branch = nodeAt(optimizer, choice);
  const LirNode& test = nodeAt(optimizer, branch.a);
  if (test.kind != LirOpKind::IntCompare || test.a == test.b ||
      nodeAt(optimizer, test.a).kind != LirOpKind::Parameter ||
      nodeAt(optimizer, test.a).type != LirValueType::Int64 || !isIntConstant(optimizer, test.b)) {
    return false;
  }
  int64_t end = signedConstant(optimizer, test.b);
  int64_t step = stepOf(optimizer, calls, test.a);
  if (step == 0 || end > farthestEnd || end < -farthestEnd) return false;
  LirCompareCode code = compareCode(test);
  bool isBelow = code == LirCompareCode::SignedLess || code == LirCompareCode::SignedLessOrEqual;
  bool isAbove =
      code == LirCompareCode::SignedGreater || code == LirCompareCode::SignedGreaterOrEqual;
  if (!isBelow && !isAbove) return false;
  // Falling parameters end below the constant, others above it.
  Id<LirBlock> goesOn = isBelow == (step < 0) ? branch.falseTarget : branch.target;
  int position = optimizer.blockPosition[goesOn];
  if (optimizer.graph.predecessors[size_t(position)].size() != 1) return false;
  DominatorTree tree = computeDominators(optimizer);
  return std::all_of(calls.begin(), calls.end(), [&](const TailCall& call) {
    return tree.dominates(position, optimizer.blockPosition[call.block]);
  });
}

/// Blocks that make the calls in earnest. They stand for the tail calls, in the same order.
std::vector<Id<LirBlock>> copyTailCalls(LirOptimizer& optimizer,
                                        const std::vector<TailCall>& calls) {
  std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
  std::vector<Id<LirBlock>> copies;
  for (const TailCall& tail : calls) {
    ValueMap values;
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> node : {tail.call, tail.operation, nodesOf(optimizer, tail.block).back()}) {
      if (!node) continue;
      nodes.push_back(copyNode(optimizer, node));
      mapOperands(optimizer, nodes.back(), values);
      values.add(node, nodes.back());
    }
    copies.push_back(newBlock(optimizer, std::move(nodes)));
  }
  blocks.insert(blocks.end(), copies.begin(), copies.end());
  setBlocks(optimizer, std::move(blocks));
  return copies;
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
    Id<LirNode> next = loop.append(block, LirOpKind::Add, LirValueType::Int64, rounds.node, one);
    Id<LirNode> test = loop.append(block, LirOpKind::IntCompare, LirValueType::Int8, next, limit);
    nodeAt(optimizer, test).code = int32_t(LirCompareCode::SignedLess);
    LirNode& branch = nodeAt(optimizer, nodesOf(optimizer, block).back());
    branch.kind = LirOpKind::ConditionalBranch;
    branch.a = test;
    branch.falseTarget = copies[i];
    rounds.add(block, next);
  }
  setPhiIncoming(optimizer, rounds.node, rounds.blocks, rounds.values);
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, loop.header);
  nodes.insert(nodes.begin(), rounds.node);
}

}  // namespace

bool eliminateTailRecursion(LirOptimizer& optimizer) {
  if (!canBecomeLoop(optimizer)) return false;
  LirOpKind operation = LirOpKind::Return;  // none yet
  std::vector<TailCall> calls = findTailCalls(optimizer, operation);
  if (calls.empty()) return false;

  std::vector<Id<LirBlock>> copies;
  if (!endsSurely(optimizer, calls)) copies = copyTailCalls(optimizer, calls);
  optimizer.countsRounds = !copies.empty();
  LoopBuilder loop{.optimizer = optimizer, .header = currentBlocks(optimizer)[0]};
  splitEntry(loop);
  forEachNode(optimizer, [&loop](Id<LirNode> node) {
    mapOperands(loop.optimizer, node, loop.phiOfParameter);
  });
  std::vector<Id<LirNode>> phis;
  for (const PendingPhi& phi : loop.parameters) phis.push_back(phi.node);
  if (operation != LirOpKind::Return) {
    LirValueType type = optimizer.module.functions[optimizer.function].resultType;
    Id<LirNode> start = lirAppendNode(optimizer.module, LirOpKind::IntConstant, type);
    nodeAt(optimizer, start).immediate = *identityOf(operation);
    std::vector<Id<LirNode>>& entryNodes = nodesOf(optimizer, loop.entry);
    entryNodes.insert(entryNodes.end() - 1, start);
    loop.accumulator = PendingPhi{.node = lirAppendNode(optimizer.module, LirOpKind::Phi, type)};
    loop.accumulator->add(loop.entry, start);
    phis.push_back(loop.accumulator->node);
    finishReturns(loop, calls, operation);
  }
  for (const TailCall& call : calls) jumpBack(loop, call);
  for (const PendingPhi& phi : loop.parameters) {
    setPhiIncoming(optimizer, phi.node, phi.blocks, phi.values);
  }
  if (loop.accumulator) {
    setPhiIncoming(optimizer, loop.accumulator->node, loop.accumulator->blocks,
                   loop.accumulator->values);
  }
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, loop.header);
  nodes.insert(nodes.begin(), phis.begin(), phis.end());
  if (!copies.empty()) countRounds(loop, calls, copies);
  std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
  blocks.insert(blocks.begin(), loop.entry);
  setBlocks(optimizer, std::move(blocks));
  placeNewConstants(optimizer);
  return true;
}

}  // namespace rung
