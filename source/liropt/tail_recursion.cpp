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

}  // namespace

bool eliminateTailRecursion(LirOptimizer& optimizer) {
  if (!canBecomeLoop(optimizer)) return false;
  LirOpKind operation = LirOpKind::Return;  // none yet
  std::vector<TailCall> calls = findTailCalls(optimizer, operation);
  if (calls.empty()) return false;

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
  std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
  blocks.insert(blocks.begin(), loop.entry);
  setBlocks(optimizer, std::move(blocks));
  return true;
}

}  // namespace rung
