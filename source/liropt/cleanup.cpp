#include "liropt/passes.h"

namespace rung {
namespace {

// Bounds the work when the steps keep reporting changes, so the result may still have something
// left to simplify.
constexpr int maximumRounds = 10;

/// A symbol address of a string constant; none for other values.
Id<LirSymbol> stringConstant(const LirOptimizer& optimizer, Id<LirNode> value) {
  const LirNode& node = nodeAt(optimizer, value);
  bool isString =
      node.kind == LirOpKind::SymbolAddress && optimizer.module.stringObjects.contains(node.symbol);
  return isString ? node.symbol : Id<LirSymbol>{};
}

/// Whether the store only adds 1 to the reference count of a string constant, which never dies.
bool isConstantRetain(const LirOptimizer& optimizer, const LirNode& store) {
  Id<LirSymbol> symbol = stringConstant(optimizer, store.b);
  const LirNode& sum = nodeAt(optimizer, store.a);
  // The empty symbol must be ruled out first: two addresses that are no strings both give an empty
  // symbol and would compare equal in isCount.
  if (!symbol || sum.kind != LirOpKind::Add) return false;
  auto isCount = [&](Id<LirNode> value) {
    const LirNode& load = nodeAt(optimizer, value);
    return load.kind == LirOpKind::Load && stringConstant(optimizer, load.a) == symbol;
  };
  // The 1 may stand on either side. With s a string, storing `load(s) + 1` to s matches; adding 2,
  // or loading the count of another string, does not.
  return (isConstant(optimizer, sum.a, 1) && isCount(sum.b)) ||
         (isConstant(optimizer, sum.b, 1) && isCount(sum.a));
}

/// The same for a call that only takes 1 off it.
bool isConstantRelease(const LirOptimizer& optimizer, Id<LirNode> call) {
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  // An empty callee ends the test before `facts` is indexed with it. Operand 0 is the object whose
  // count goes down.
  return callee && optimizer.facts[callee].role == ReferenceRole::Release &&
         stringConstant(optimizer, lirOperand(optimizer.module, nodeAt(optimizer, call), 0));
}

/// Replaces phis that get one value from everywhere.
bool removeTrivialPhis(LirOptimizer& optimizer) {
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    if (!startsWithPhis(optimizer, block)) continue;
    std::erase_if(nodesOf(optimizer, block), [&](Id<LirNode> id) {
      if (nodeAt(optimizer, id).kind != LirOpKind::Phi) return false;
      Id<LirNode> only;
      for (Id<LirNode> operand : lirOperands(optimizer.module, nodeAt(optimizer, id))) {
        // Looks through phis already replaced in this pass, so a chain of them can collapse in one
        // go.
        Id<LirNode> value = resolveValue(optimizer, operand);
        // Empty operands, the phi itself and repeats don't count as another value: p = phi(x, p,
        // x) becomes x, while phi(x, y) stays.
        if (!value || value == id || value == only) continue;
        if (only) return false;
        only = value;
      }
      if (!only) return false;
      // Users still name the erased phi after this; they are redirected when applyReplacements
      // runs.
      optimizer.replacement[id] = only;
      return changed = true;
    });
  }
  return changed;
}

/// Whether something changed that a further round may build on.
bool simplifyOnce(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  bool changed = removeUnreachableBlocks(optimizer);
  if (forwardMemoryValues(optimizer)) {
    // Done at once, so that the steps below see the forwarded values as operands.
    applyReplacements(optimizer);
    changed = true;
  }
  // With `|=` the step runs even if `changed` is already true; a short-circuiting `||` would skip
  // it.
  changed |= foldConstants(optimizer);
  changed |= mergeRangeChecks(optimizer);
  changed |= removeTrivialPhis(optimizer);
  // The search for unreachable blocks goes by the stored successors, which are stale if a step
  // above has changed a branch.
  buildBlockGraph(optimizer);
  changed |= removeUnreachableBlocks(optimizer);
  if (threadConstantPhiBranches(optimizer)) {
    buildBlockGraph(optimizer);
    removeUnreachableBlocks(optimizer);
    changed = true;
  }
  changed |= mergeBlockChains(optimizer);
  changed |= bypassEmptyBlocks(optimizer);
  // Has to come before removeDeadNodes, which follows operands as they stand and would otherwise
  // mark erased phis that users still name.
  applyReplacements(optimizer);
  changed |= removeDeadNodes(optimizer);
  return changed;
}

}  // namespace

void resolveOperands(LirOptimizer& optimizer, Id<LirNode> id) {
  lirReplaceUsedValues(optimizer.module, id,
                       [&optimizer](Id<LirNode> value) { return resolveValue(optimizer, value); });
}

void applyReplacements(LirOptimizer& optimizer) {
  forEachNode(optimizer, [&optimizer](Id<LirNode> node) { resolveOperands(optimizer, node); });
}

// Whether the node must stay even if nothing uses its value. These nodes are the roots from which
// removeDeadNodes finds all others that live.
bool isNodeRequired(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (isDivision(node.kind)) {
    // A division can fail for divisor 0, and for -1 when the smallest integer is divided. An
    // unused division by 7 may go; one by an unknown value has to stay.
    return !isIntConstant(optimizer, node.b) || isConstant(optimizer, node.b, 0) ||
           isConstant(optimizer, node.b, -1);
  }
  switch (node.kind) {
    case LirOpKind::Store: return !isConstantRetain(optimizer, node);
    case LirOpKind::Copy:
    case LirOpKind::Fill:
    case LirOpKind::CallIndirect: return true;
    case LirOpKind::Call: return !isConstantRelease(optimizer, id);
    case LirOpKind::Intrinsic: return intrinsicEffect(node) == LirIntrinsicEffect::Acts;
    default: return isTerminator(node.kind);
  }
}

bool removeDeadNodes(LirOptimizer& optimizer) {
  // A fresh number makes all older marks invalid without clearing the table.
  int32_t live = ++optimizer.lastMark;
  std::vector<Id<LirNode>> work;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    if (!isNodeRequired(optimizer, node)) return;
    optimizer.mark[node] = live;
    work.push_back(node);
  });
  while (!work.empty()) {
    Id<LirNode> node = work.back();
    work.pop_back();
    for (Id<LirNode> value : lirUsedValues(optimizer.module, nodeAt(optimizer, node))) {
      // Each value enters the list once, so cycles of phis end. A loop counter that feeds nothing
      // but itself is not reached from any root and is removed.
      if (std::exchange(optimizer.mark[value], live) != live) work.push_back(value);
    }
  }
  size_t removed = 0;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    removed += std::erase_if(nodesOf(optimizer, block),
                             [&](Id<LirNode> node) { return optimizer.mark[node] != live; });
  }
  return removed > 0;
}

// Leaves the users alone: applyReplacements must also run, or they keep naming nodes that stand in
// no block.
bool removeReplacedNodes(LirOptimizer& optimizer) {
  size_t removed = 0;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    removed += std::erase_if(nodesOf(optimizer, block),
                             [&](Id<LirNode> node) { return bool(optimizer.replacement[node]); });
  }
  return removed > 0;
}

// Needs a current block graph with at least one block, as position 0 is taken for the entry.
// Rebuilds the graph itself if it removes something.
bool removeUnreachableBlocks(LirOptimizer& optimizer) {
  const BlockGraph& graph = optimizer.graph;
  std::vector<uint8_t> reached(graph.blocks.size());
  std::vector<int> work{0};
  reached[0] = 1;
  while (!work.empty()) {
    int block = work.back();
    work.pop_back();
    for (int successor : graph.successors[size_t(block)]) {
      if (!std::exchange(reached[size_t(successor)], 1)) work.push_back(successor);
    }
  }
  std::vector<Id<LirBlock>> kept;
  // Blocks entered from an unreachable one; their phis have an incoming value too many.
  std::vector<uint8_t> losesEdges(reached.size());
  for (size_t block = 0; block < reached.size(); block++) {
    if (reached[block]) {
      kept.push_back(graph.blocks[block]);
    } else {
      for (int successor : graph.successors[block]) losesEdges[size_t(successor)] = 1;
    }
  }
  if (kept.size() == reached.size()) return false;
  auto isGone = [&](Id<LirBlock> block) {
    // A negative position has no entry in `reached`, so such a block is not counted as gone.
    int position = optimizer.blockPosition[block];
    return position >= 0 && !reached[size_t(position)];
  };
  // If 0 and 1 both lead to 2 and 1 is unreachable, phi(a from 0, b from 1) in 2 becomes phi(a
  // from 0). This must precede setBlocks and the rebuild, since isGone relies on the old
  // positions.
  for (size_t block = 0; block < reached.size(); block++) {
    if (!reached[block] || !losesEdges[block]) continue;
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, graph.blocks[block])) {
      removePhiIncomingIf(optimizer, phi, isGone);
    }
  }
  setBlocks(optimizer, std::move(kept));
  buildBlockGraph(optimizer);
  return true;
}

// Turns "call, branch to a return" into "call, return" within the calling block. The shared return
// block stays for its other predecessors and is removed if none are left.
bool returnBehindCalls(LirOptimizer& optimizer) {
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    Id<LirNode> branch = terminatorOf(optimizer, block, LirOpKind::Branch);
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    if (!branch || nodes.size() < 2 || !isCall(nodeAt(optimizer, nodes.end()[-2]).kind)) continue;
    Id<LirBlock> target = nodeAt(optimizer, branch).target;
    Id<LirNode> end = terminatorOf(optimizer, target, LirOpKind::Return);
    if (!end) continue;
    size_t others = nodesOf(optimizer, target).size() - 1;
    Id<LirNode> result = nodeAt(optimizer, end).a;
    Id<LirNode> phi = others > 0 ? nodesOf(optimizer, target)[0] : Id<LirNode>{};
    // Accepts a target that is a bare return without a value, or one node and the return of that
    // node. A bare return of a value from elsewhere fails here, as `phi` is then empty.
    if (others > 1 || result != phi) continue;
    if (phi) {
      // The value handed over must be the call right before the branch: in A, "x = call; branch B"
      // with B returning phi(x from A, y from C) becomes "x = call; return x".
      if (nodeAt(optimizer, phi).kind != LirOpKind::Phi ||
          lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), block) != nodes.end()[-2]) {
        continue;
      }
      removePhiIncoming(optimizer, phi, block);
      result = nodes.end()[-2];
    }
    nodes.back() = lirAppendNode(optimizer.module, LirOpKind::Return, LirValueType::None, result);
    changed = true;
  }
  if (!changed) return false;
  // The appended returns have new ids, for which the tables indexed by node need room.
  growNodeTables(optimizer);
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
  return true;
}

// Gives an early exit from the entry block its own copy of a return block shared with other ways.
// Handles one side per call, the true target first.
bool separateFirstReturn(LirOptimizer& optimizer) {
  constexpr size_t maximumNodes = 8;
  buildBlockGraph(optimizer);
  auto hasOtherWays = [&optimizer](Id<LirBlock> block) {
    return optimizer.graph.predecessors[size_t(optimizer.blockPosition[block])].size() > 1;
  };
  Id<LirBlock> first = currentBlocks(optimizer)[0];
  Id<LirNode> choice = terminatorOf(optimizer, first, LirOpKind::ConditionalBranch);
  if (!choice) return false;
  for (Id<LirBlock> target :
       {nodeAt(optimizer, choice).target, nodeAt(optimizer, choice).falseTarget}) {
    Id<LirBlock> from = first;
    Id<LirBlock> block = target;
    // Steps over a block that merely branches on. `from` then names that block, because the phis
    // behind it list it as their predecessor.
    if (nodesOf(optimizer, block).size() == 1 && !hasOtherWays(block) &&
        terminatorOf(optimizer, block, LirOpKind::Branch)) {
      from = block;
      block = nodeAt(optimizer, nodesOf(optimizer, block)[0]).target;
    }
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    if (!hasOtherWays(block) || nodes.size() > maximumNodes ||
        !terminatorOf(optimizer, block, LirOpKind::Return) ||
        !std::all_of(nodes.begin(), nodes.end() - 1, [&optimizer](Id<LirNode> node) {
          return nodeAt(optimizer, node).kind == LirOpKind::Phi || isNumberable(optimizer, node);
        })) {
      continue;
    }
    ValueMap values;
    std::vector<Id<LirNode>> copies;
    for (Id<LirNode> id : std::vector(nodes)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Phi) {
        // On this single way the phi is just its incoming value, which must be read before the
        // next line removes it.
        values.add(id, lirPhiValueFor(optimizer.module, node, from));
        removePhiIncoming(optimizer, id, from);
        continue;
      }
      copies.push_back(copyNode(optimizer, id));
      mapOperands(optimizer, copies.back(), values);
      values.add(id, copies.back());
    }
    Id<LirBlock> copy = newBlock(optimizer, std::move(copies));
    // Replaces the original target, so a block that was stepped over loses its way in and is
    // removed below.
    replaceTarget(optimizer, choice, target, copy);
    addBlocks(optimizer, {copy});
    buildBlockGraph(optimizer);
    removeUnreachableBlocks(optimizer);
    return true;
  }
  return false;
}

// Moves work out of the entry block that neither the test nor the early return needs, so that it
// runs just on the other way.
bool computeBehindFirstReturn(LirOptimizer& optimizer) {
  Id<LirBlock> first = currentBlocks(optimizer)[0];
  Id<LirNode> choice = terminatorOf(optimizer, first, LirOpKind::ConditionalBranch);
  if (!choice || nodeAt(optimizer, choice).target == nodeAt(optimizer, choice).falseTarget)
    return false;
  auto returns = [&optimizer](Id<LirBlock> block) {
    const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    return terminatorOf(optimizer, block, LirOpKind::Return) &&
           std::all_of(nodes.begin(), nodes.end() - 1,
                       [&](Id<LirNode> node) { return isIntConstant(optimizer, node); });
  };
  Id<LirBlock> end = nodeAt(optimizer, choice).target;
  Id<LirBlock> rest = nodeAt(optimizer, choice).falseTarget;
  // If both sides return, the true target counts as the early one.
  if (!returns(end)) std::swap(end, rest);
  if (!returns(end)) return false;

  Set<Id<LirNode>> needed;
  needed.add(nodeAt(optimizer, choice).a);
  needed.add(nodeAt(optimizer, nodesOf(optimizer, end).back()).a);
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, first);
  std::vector<Id<LirNode>> moved;  // from the end, as the others
  std::vector<Id<LirNode>> kept{choice};
  bool canMoveLoads = true;
  // Starts before the terminator and goes backwards, so a node's users in this block are decided
  // before the node itself.
  for (size_t i = nodes.size() - 1; i-- > 0;) {
    const LirNode& node = nodeAt(optimizer, nodes[i]);
    // A load must not move past a later write. In "load a; store b; load c", c may move but a
    // stays.
    canMoveLoads &= !isWriter(optimizer, nodes[i]);
    bool canMove = node.kind == LirOpKind::Load
                       ? canMoveLoads
                       : isNumberable(optimizer, nodes[i]) && !isConstant(node.kind);
    if (canMove && !needed.contains(nodes[i])) {
      moved.push_back(nodes[i]);
    } else {
      kept.push_back(nodes[i]);
      // What a staying node uses must stay as well, or it would be computed after its use.
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) needed.add(value);
    }
  }
  if (moved.empty()) return false;
  nodes.assign(kept.rbegin(), kept.rend());
  buildBlockGraph(optimizer);
  // Moved nodes can't stand before phis, and other ways into `rest` must not run them, so the edge
  // gets a block of its own.
  if (startsWithPhis(optimizer, rest) ||
      optimizer.graph.predecessors[size_t(optimizer.blockPosition[rest])].size() > 1) {
    rest = splitEdge(optimizer, first, rest);
    addBlocks(optimizer, {rest});
  }
  std::vector<Id<LirNode>>& others = nodesOf(optimizer, rest);
  // Both lists were gathered backwards; reversing restores the order. They go in front because
  // nodes of `rest` may use them.
  others.insert(others.begin(), moved.rbegin(), moved.rend());
  return true;
}

// The work happens in the loop's condition: it ends with the first round that changes nothing, or
// at the limit.
void simplifyToFixpoint(LirOptimizer& optimizer) {
  for (int round = 0; round < maximumRounds && simplifyOnce(optimizer); round++) {
  }
}

}  // namespace rung
