#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumKnownMemory = 48;

uint64_t operationHash(const LirNode& node) {
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  if (isCommutative(node.kind) && b < a) std::swap(a, b);
  return hashKeys(node.kind, node.type, a, b, node.c, node.immediate, node.code, node.symbol);
}

bool sameOperation(const LirNode& x, const LirNode& y) {
  if (x.kind != y.kind || x.type != y.type || x.c != y.c || x.immediate != y.immediate ||
      x.code != y.code || x.symbol != y.symbol) {
    return false;
  }
  return (x.a == y.a && x.b == y.b) || (isCommutative(x.kind) && x.a == y.b && x.b == y.a);
}

using ValueTable = Map<uint64_t, std::vector<Id<LirNode>>>;

/// Numbers the values of a block and returns the keys under which it entered new ones.
std::vector<uint64_t> numberBlockValues(LirOptimizer& optimizer, Id<LirBlock> block,
                                        ValueTable& table) {
  std::vector<uint64_t> added;
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    resolveOperands(optimizer, id);
    if (!isNumberable(optimizer, id)) continue;
    const LirNode& node = nodeAt(optimizer, id);
    uint64_t key = operationHash(node);
    std::vector<Id<LirNode>>& known = table[key];
    auto same = std::find_if(known.begin(), known.end(), [&](Id<LirNode> other) {
      return sameOperation(node, nodeAt(optimizer, other));
    });
    if (same != known.end()) {
      optimizer.replacement[id] = *same;
    } else {
      known.push_back(id);
      added.push_back(key);
    }
  }
  return added;
}

/// What a place in memory is known to hold.
struct KnownMemory {
  MemoryAccess access;
  Id<LirNode> value{};
  bool isMarked = false;  // read by a marked load, which ordinary stores do not touch
};

void forwardBlockLoads(LirOptimizer& optimizer, Id<LirBlock> block,
                       std::vector<KnownMemory>& known) {
  auto remember = [&known](const KnownMemory& memory) {
    if (known.size() < maximumKnownMemory) known.push_back(memory);
  };
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    resolveOperands(optimizer, id);
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Load) {
      SplitAddress address = splitAddress(optimizer, node.a);
      auto same = std::find_if(known.begin(), known.end(), [&](const KnownMemory& memory) {
        const auto& [other, type] = memory.access;
        return other.base == address.base && other.offset == address.offset && type == node.type;
      });
      if (same != known.end()) {
        optimizer.replacement[id] = same->value;
      } else {
        remember({{address, node.type}, id, node.code == 1});
      }
    } else if (node.kind == LirOpKind::Store) {
      MemoryAccess access{splitAddress(optimizer, node.b), node.type};
      bool isMarked = node.code == 2;
      std::erase_if(known, [&](const KnownMemory& memory) {
        // An ordinary store to the very place is that of an allocator, which reuses the memory.
        bool isApart =
            !isMarked && memory.isMarked && memory.access.address.base != access.address.base;
        return !isApart && mayOverlap(optimizer, access, memory.access);
      });
      if (nodeAt(optimizer, node.a).type == node.type) remember({access, node.a, false});
    } else if (mayWriteMemory(optimizer, id)) {
      known.clear();
    }
  }
}

}  // namespace

bool isNumberable(const LirOptimizer& optimizer, Id<LirNode> id) {
  LirOpKind kind = nodeAt(optimizer, id).kind;
  if (kind >= LirOpKind::SignedDivide && kind <= LirOpKind::UnsignedRemainder) {
    return !isNodeRequired(optimizer, id);
  }
  return (kind >= LirOpKind::IntConstant && kind <= LirOpKind::SymbolAddress) ||
         (kind >= LirOpKind::Offset && kind <= LirOpKind::Select);
}

bool numberValues(LirOptimizer& optimizer) {
  struct Visit {
    int block = 0;
    size_t nextChild = 0;
    std::vector<uint64_t> added;
  };
  buildBlockGraph(optimizer);
  DominatorTree tree = computeDominators(optimizer);
  std::vector<std::vector<int>> children = tree.children();
  ValueTable table;
  std::vector<Visit> stack;
  auto enter = [&](int block) {
    stack.push_back(
        {block, 0, numberBlockValues(optimizer, optimizer.graph.blocks[size_t(block)], table)});
  };
  enter(0);
  while (!stack.empty()) {
    Visit& visit = stack.back();
    if (visit.nextChild < children[size_t(visit.block)].size()) {
      enter(children[size_t(visit.block)][visit.nextChild++]);
      continue;
    }
    for (uint64_t key : visit.added) table[key].pop_back();
    stack.pop_back();
  }
  return removeReplacedNodes(optimizer);
}

bool mayOverlap(const LirOptimizer& optimizer, const MemoryAccess& a, const MemoryAccess& b) {
  const auto& [addressA, typeA] = a;
  const auto& [addressB, typeB] = b;
  if (addressA.base == addressB.base) {
    return addressA.offset < addressB.offset + sizeOf(typeB) &&
           addressB.offset < addressA.offset + sizeOf(typeA);
  }
  return nodeAt(optimizer, addressA.base).kind != LirOpKind::StackSlot ||
         nodeAt(optimizer, addressB.base).kind != LirOpKind::StackSlot;
}

bool mayWriteMemory(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  switch (node.kind) {
    case LirOpKind::Call: {
      Id<LirFunction> callee = calleeFunction(optimizer, id);
      return !callee || !optimizer.facts[callee].isPure;
    }
    case LirOpKind::CallIndirect:
    case LirOpKind::Copy:
    case LirOpKind::Fill: return true;
    case LirOpKind::Intrinsic: return intrinsicKind(node) > LirIntrinsicKind::StackAddress;
    default: return false;
  }
}

bool removeRedundantLoads(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  DominatorTree tree = computeDominators(optimizer);
  std::vector<std::vector<KnownMemory>> known(graph.blocks.size());
  std::vector<uint8_t> visited(graph.blocks.size());
  for (int block : tree.order) {
    const std::vector<int>& predecessors = graph.predecessors[size_t(block)];
    if (predecessors.size() == 1 && visited[size_t(predecessors[0])]) {
      known[size_t(block)] = known[size_t(predecessors[0])];
    }
    forwardBlockLoads(optimizer, graph.blocks[size_t(block)], known[size_t(block)]);
    visited[size_t(block)] = 1;
  }
  return removeReplacedNodes(optimizer);
}

}  // namespace rung
