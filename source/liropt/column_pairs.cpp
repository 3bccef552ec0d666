#include <algorithm>
#include <array>
#include <optional>

#include "lir/runtime_layout.h"
#include "liropt/dominators.h"
#include "liropt/passes.h"
#include "liropt/two_definitions.h"

// A loop over columns that goes down each of them, as for the product of two matrices, adds up one
// number after the other, though that of the next column stands beside it. It goes down two columns
// at once, each in its half of a register, and ends the round of the first one before it goes on
// with that of the second.
namespace rung {
namespace {

constexpr int maximumLoops = 8;      // in a function
constexpr size_t maximumPath = 12;   // blocks before or behind the inner loop
constexpr size_t maximumNodes = 64;  // in a round

/// The loop over columns with the one that goes down.
struct ColumnLoop {
  Id<LirNode> counter{};               // the column
  Id<LirNode> test{};                  // whether another one follows
  Id<LirBlock> down{};                 // the whole inner loop
  std::vector<Id<LirBlock>> before{};  // from the start of a round to there
  std::vector<Id<LirBlock>> behind{};  // from there to its end
};

/// What is known of the next column while the loop is in one.
struct NextColumn {
  LirOptimizer& optimizer;
  const ColumnLoop& loop;
  /// How much more the values are there. Those that are missing are the same; none: unknown.
  Map<Id<LirNode>, std::optional<int64_t>> steps{};
  Set<Id<LirNode>> pairs{};    // floats of the inner loop of which both columns have one
  Set<Id<LirNode>> leaving{};  // values of the inner loop that are needed behind it
  /// Lists whose elements must not be the same: one is written to, the other read.
  std::vector<std::pair<Id<LirNode>, Id<LirNode>>> apart{};

  std::optional<int64_t> stepOf(Id<LirNode> value) const {
    const std::optional<int64_t>* step = steps.find(value);
    return step != nullptr ? *step : std::optional<int64_t>(0);
  }
  bool isSame(Id<LirNode> value) const {
    return !pairs.contains(value) && stepOf(value) == std::optional<int64_t>(0);
  }
  /// Whether all that the node uses is the same.
  bool usesSame(const LirNode& node) const {
    return !usesAny(node, [this](Id<LirNode> value) { return !isSame(value); });
  }
  /// Whether the next column only gets its value when the round ends.
  bool isLate(Id<LirNode> value) const {
    return nodeAt(optimizer, value).kind == LirOpKind::Phi && !stepOf(value);
  }
  bool usesLate(const LirNode& node) const {
    return usesAny(node, [this](Id<LirNode> value) { return isLate(value); });
  }
  template <typename Predicate>
  bool usesAny(const LirNode& node, const Predicate& holds) const {
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      if (holds(value)) return true;
    }
    return false;
  }
};

bool isPlainFloat(const LirNode& node) {
  return node.type == LirValueType::Float64 && !isMarked(node);
}

bool isCallLike(const LirNode& node) {
  return isCall(node.kind) || node.kind == LirOpKind::Intrinsic;
}

/// Follows the only way from the inner loop to the end of the round.
std::vector<Id<LirBlock>> findPathBehind(const LirOptimizer& optimizer, const FunctionLoops& all,
                                         int outer, int start, int latch) {
  std::vector<uint8_t> doomed = findDoomedBlocks(optimizer);
  std::vector<Id<LirBlock>> path;
  for (int at = start; path.size() < maximumPath;) {
    if (all.nest.innermost[size_t(at)] != outer) return {};
    path.push_back(optimizer.graph.blocks[size_t(at)]);
    if (at == latch) return path;
    int next = -1;
    for (int successor : optimizer.graph.successors[size_t(at)]) {
      if (doomed[size_t(successor)] != 0) continue;
      if (next >= 0) return {};
      next = successor;
    }
    if (next < 0) return {};
    at = next;
  }
  return {};
}

std::vector<Id<LirBlock>> findPathBefore(const LirOptimizer& optimizer, const FunctionLoops& all,
                                         int outer, int end) {
  int header = all.loops[size_t(outer)].header;
  std::vector<Id<LirBlock>> path;
  for (int at = end; path.size() < maximumPath;) {
    if (all.nest.innermost[size_t(at)] != outer) return {};
    path.insert(path.begin(), optimizer.graph.blocks[size_t(at)]);
    if (at == header) return path;
    const std::vector<int>& before = optimizer.graph.predecessors[size_t(at)];
    if (before.size() != 1) return {};
    at = before[0];
  }
  return {};
}

/// Marks the nodes of the loop over columns.
std::optional<ColumnLoop> findColumns(LirOptimizer& optimizer, const FunctionLoops& all,
                                      int innermost) {
  const NaturalLoop& inner = all.loops[size_t(innermost)];
  int outer = all.nest.parent[size_t(innermost)];
  if (inner.blocks.size() != 1 || outer < 0) return {};
  std::optional<LoopWays> innerWays = findLoopWays(optimizer, inner);
  std::optional<LoopWays> ways = findLoopWays(optimizer, all.loops[size_t(outer)]);
  if (!innerWays || !ways) return {};
  markNodes(optimizer, all.loops[size_t(outer)]);
  if (!findLoopRange(optimizer, all.loops[size_t(outer)], *ways)) return {};
  ColumnLoop loop{.down = optimizer.graph.blocks[size_t(inner.header)]};
  Id<LirNode> end = blockTerminator(optimizer, optimizer.graph.blocks[size_t(ways->latch)]);
  loop.test = nodeAt(optimizer, end).a;
  loop.counter = nodeAt(optimizer, nodeAt(optimizer, loop.test).a).a;
  const std::vector<int>& next = optimizer.graph.successors[size_t(inner.header)];
  if (next.size() != 2) return {};
  int start = next[0] == inner.header ? next[1] : next[0];
  loop.before = findPathBefore(optimizer, all, outer, innerWays->entry);
  loop.behind = findPathBehind(optimizer, all, outer, start, ways->latch);
  if (loop.before.empty() || loop.behind.empty()) return {};
  size_t count = nodesOf(optimizer, loop.down).size();
  for (Id<LirBlock> block : loop.before) count += nodesOf(optimizer, block).size();
  for (Id<LirBlock> block : loop.behind) count += nodesOf(optimizer, block).size();
  return count <= maximumNodes ? std::optional(loop) : std::nullopt;
}

std::optional<int64_t> computeStep(const NextColumn& next, const LirNode& node) {
  const LirOptimizer& optimizer = next.optimizer;
  if (next.usesSame(node)) return 0;
  if (node.type != LirValueType::Int64 && node.type != LirValueType::Pointer) return {};
  std::optional<int64_t> a = next.stepOf(node.a);
  std::optional<int64_t> b = next.stepOf(node.b);
  if (!a || !b) return {};
  bool isScaled = isIntConstant(optimizer, node.b) && std::abs(*a) < (1 << 20);
  int64_t factor = isScaled ? signedConstant(optimizer, node.b) : 0;
  switch (node.kind) {
    case LirOpKind::Offset:
    case LirOpKind::Add: return *a + *b;
    case LirOpKind::Subtract: return *a - *b;
    case LirOpKind::ShiftLeft:
      return isScaled && factor < 32 ? std::optional(*a << factor) : std::nullopt;
    default: return {};
  }
}

/// Looks at what a round does before it goes down. Returns whether the next column may do the same
/// before the round ends.
bool readBefore(NextColumn& next) {
  LirOptimizer& optimizer = next.optimizer;
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, next.loop.before[0])) {
    next.steps.add(phi, std::nullopt);
  }
  next.steps[next.loop.counter] = 1;
  for (Id<LirBlock> block : next.loop.before) {
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Phi) {
        if (block != next.loop.before[0]) return false;
        continue;
      }
      if (isWriter(optimizer, id) || isCallLike(node) || next.usesLate(node)) return false;
      std::optional<int64_t> step = computeStep(next, node);
      if (step != std::optional<int64_t>(0)) next.steps.add(id, step);
    }
  }
  return true;
}

/// Whether the node of the inner loop can serve both columns.
bool servesBoth(NextColumn& next, Id<LirNode> id) {
  LirOptimizer& optimizer = next.optimizer;
  const LirNode& node = nodeAt(optimizer, id);
  if (isWriter(optimizer, id) || isCallLike(node) || next.usesLate(node)) return false;
  bool isFloat =
      node.type == LirValueType::Float64 &&
      (lirOpGroups[node.kind] == LirOpGroup::Floats || node.kind == LirOpKind::FloatNegate);
  if (isFloat) {
    if (!next.usesSame(node)) next.pairs.add(id);
    return true;
  }
  if (next.usesAny(node, [&](Id<LirNode> value) { return next.pairs.contains(value); }))
    return false;
  if (node.kind == LirOpKind::Load && next.stepOf(node.a) == std::optional<int64_t>(8)) {
    next.pairs.add(id);
    return isPlainFloat(node);
  }
  std::optional<int64_t> step = computeStep(next, node);
  if (step != std::optional<int64_t>(0)) next.steps.add(id, step);
  return step.has_value();
}

bool readInnerLoop(NextColumn& next) {
  LirOptimizer& optimizer = next.optimizer;
  Id<LirBlock> down = next.loop.down;
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, down)) {
    const LirNode& node = nodeAt(optimizer, phi);
    if (next.usesLate(node)) return false;
    if (node.type == LirValueType::Float64) {
      next.pairs.add(phi);
      continue;
    }
    Id<LirNode> start = lirPhiValueFor(optimizer.module, node, next.loop.before.back());
    if (!next.isSame(start)) next.steps.add(phi, next.stepOf(start));
  }
  bool readsPairs = false;
  for (Id<LirNode> id : nodesOf(optimizer, down)) {
    if (nodeAt(optimizer, id).kind == LirOpKind::Phi) continue;
    if (!servesBoth(next, id)) return false;
    readsPairs |= nodeAt(optimizer, id).kind == LirOpKind::Load && next.pairs.contains(id);
  }
  // All others must keep their distance from round to round.
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, down)) {
    if (next.pairs.contains(phi)) continue;
    for (Id<LirNode> value : lirOperands(optimizer.module, nodeAt(optimizer, phi))) {
      if (next.pairs.contains(value) || !next.stepOf(value) ||
          next.stepOf(value) != next.stepOf(phi)) {
        return false;
      }
    }
  }
  return readsPairs && next.isSame(nodeAt(optimizer, blockTerminator(optimizer, down)).a);
}

/// Finds what the rest of the function needs of the inner loop.
bool findLeaving(NextColumn& next) {
  LirOptimizer& optimizer = next.optimizer;
  int32_t inner = ++optimizer.lastMark;
  for (Id<LirNode> node : nodesOf(optimizer, next.loop.down)) optimizer.mark[node] = inner;
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode> user) {
    if (optimizer.mark[value] == inner && optimizer.mark[user] != inner) next.leaving.add(value);
  });
  for (Id<LirNode> value : next.leaving) {
    if (!next.pairs.contains(value) && !next.isSame(value)) return false;
  }
  return true;
}

bool standsIn(const LirOptimizer& optimizer, std::span<const Id<LirBlock>> blocks,
              Id<LirNode> node) {
  return std::ranges::any_of(blocks, [&](Id<LirBlock> block) {
    const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
    return std::ranges::find(nodes, node) != nodes.end();
  });
}

/// Whether the address is that of an element as far from the start as the column says.
bool isInColumn(const NextColumn& next, Id<LirNode> address) {
  const LirOptimizer& optimizer = next.optimizer;
  const LirNode& node = nodeAt(optimizer, address);
  if (node.kind != LirOpKind::Offset || nodeAt(optimizer, node.a).kind != LirOpKind::Load)
    return false;
  const LirNode& distance = nodeAt(optimizer, node.b);
  return distance.kind == LirOpKind::ShiftLeft && distance.a == next.loop.counter &&
         isConstant(optimizer, distance.b, 3);
}

/// Whether the load for the next column may come before the store for this one.
bool mayComeBefore(NextColumn& next, Id<LirNode> load, Id<LirNode> store) {
  const LirOptimizer& optimizer = next.optimizer;
  const LirNode& reader = nodeAt(optimizer, load);
  if (!changes(optimizer, store, accessOf(optimizer, reader))) return true;
  if (!isPlainFloat(reader)) return false;
  Id<LirNode> written = addressRoot(optimizer, nodeAt(optimizer, store).b);
  if (!readsHeader(optimizer, written, ListObject::data)) return false;
  if (isInColumn(next, reader.a) && isInColumn(next, nodeAt(optimizer, store).b)) return true;
  Id<LirNode> read = addressRoot(optimizer, reader.a);
  auto isKnownBefore = [&](Id<LirNode> list) {
    return !standsIn(optimizer, std::array{next.loop.down}, list) &&
           !standsIn(optimizer, next.loop.behind, list);
  };
  if (!readsHeader(optimizer, read, ListObject::data) || !next.isSame(read) ||
      !isKnownBefore(read) || !isKnownBefore(written)) {
    return false;
  }
  std::pair lists{written, read};
  if (std::ranges::find(next.apart, lists) == next.apart.end()) next.apart.push_back(lists);
  return true;
}

/// Whether the next column may start though this one has yet to pass the tests behind the inner
/// loop. They may have proved that what it reads is there; without that it may look at the element
/// behind the last one, as memory always goes on for a word, but not go on from there.
bool mayComeBeforeTests(const NextColumn& next) {
  constexpr int64_t farthest = 8;
  LirOptimizer& optimizer = next.optimizer;
  return std::ranges::all_of(next.loop.before, [&](Id<LirBlock> block) {
    return std::ranges::all_of(nodesOf(optimizer, block), [&](Id<LirNode> id) {
      const LirNode& node = nodeAt(optimizer, id);
      if (next.isSame(id)) return true;
      if (node.kind != LirOpKind::Load)
        return !isDivision(node.kind) || isNumberable(optimizer, id);
      std::optional<int64_t> step = next.stepOf(node.a);
      return step && std::abs(*step) <= farthest;
    });
  });
}

/// Looks at the rest of the round, which comes twice.
bool readBehind(NextColumn& next) {
  LirOptimizer& optimizer = next.optimizer;
  std::vector<Id<LirNode>> stores;
  bool hasTests = false;
  for (Id<LirBlock> block : next.loop.behind) {
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (isCallLike(node)) return false;
      if (!isWriter(optimizer, id)) continue;
      if (node.kind != LirOpKind::Store || !isPlainFloat(node)) return false;
      stores.push_back(id);
    }
    bool mayFail = block != next.loop.behind.back() &&
                   terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
    if (mayFail && !stores.empty()) return false;
    hasTests |= mayFail;
  }
  if (hasTests && !mayComeBeforeTests(next)) return false;
  auto readsAhead = [&](Id<LirBlock> block) {
    return std::ranges::all_of(nodesOf(optimizer, block), [&](Id<LirNode> id) {
      return nodeAt(optimizer, id).kind != LirOpKind::Load ||
             std::ranges::all_of(stores,
                                 [&](Id<LirNode> store) { return mayComeBefore(next, id, store); });
    });
  };
  return std::ranges::all_of(next.loop.before, readsAhead) && readsAhead(next.loop.down);
}

/// Writes the way on which the round of one column ends after the loop has gone down two.
struct ColumnWriter {
  const NextColumn& next;
  LirOptimizer& optimizer;
  PathWriter path;
  ValueMap first{};   // what stands for values in the first column, where it is not the same
  ValueMap second{};  // and in the next one
  ValueMap both{};    // pairs of the two

  Id<LirNode> inFirst(Id<LirNode> value) const { return mapped(first, value); }
  Id<LirNode> inSecond(Id<LirNode> value) const {
    const Id<LirNode>* found = second.find(value);
    return found != nullptr ? *found : inFirst(value);
  }
  Id<LirNode> pairOf(Id<LirNode> value) {
    if (const Id<LirNode>* found = both.find(value)) return *found;
    return path.write(LirOpKind::JoinFloats, LirValueType::FloatPair, inFirst(value),
                      inSecond(value));
  }
  Id<LirNode> writeCopy(Id<LirNode> id, const ValueMap& values) {
    Id<LirNode> copy = copyNode(optimizer, id);
    mapOperands(optimizer, copy, values);
    path.nodes->push_back(copy);
    return copy;
  }

  /// What the next column needs before the loop can go down there, too.
  void writeBefore() {
    const ColumnLoop& loop = next.loop;
    second.add(loop.counter, path.compute(LirOpKind::Add, loop.counter, path.number(1)));
    const LirNode test = nodeAt(optimizer, loop.test);
    path.require(compareCode(test), *second.find(loop.counter), test.b);
    for (auto [written, read] : next.apart) path.require(LirCompareCode::NotEqual, written, read);
    for (size_t i = 0; i < loop.before.size(); i++) {
      const std::vector<Id<LirNode>> nodes = nodesOf(optimizer, loop.before[i]);
      for (size_t k = 0; k + 1 < nodes.size(); k++) {
        if (nodeAt(optimizer, nodes[k]).kind != LirOpKind::Phi && !next.isSame(nodes[k]))
          second.add(nodes[k], writeCopy(nodes[k], second));
      }
      const LirNode end = nodeAt(optimizer, nodes.back());
      if (end.kind == LirOpKind::ConditionalBranch && !next.isSame(end.a)) {
        Id<LirBlock> following = i + 1 < loop.before.size() ? loop.before[i + 1] : loop.down;
        path.require(*second.find(end.a), end.target == following);
      }
    }
  }

  void writeInnerNode(Id<LirNode> id) {
    const LirNode node = nodeAt(optimizer, id);
    if (!next.pairs.contains(id)) {
      first.add(id, writeCopy(id, first));
    } else if (node.kind == LirOpKind::Load) {
      both.add(id, path.write(LirOpKind::Load, LirValueType::FloatPair, inFirst(node.a)));
    } else {
      Id<LirNode> a = pairOf(node.a);
      Id<LirNode> b = node.b ? pairOf(node.b) : Id<LirNode>{};
      both.add(id, path.write(node.kind, LirValueType::FloatPair, a, b));
    }
  }

  void writeInnerLoop(Id<LirBlock> entry) {
    Id<LirBlock> down = next.loop.down;
    const std::vector<Id<LirNode>> nodes = nodesOf(optimizer, down);
    std::vector<std::pair<Id<LirNode>, Id<LirNode>>> starts;  // with the phis
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, down)) {
      Id<LirNode> start = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), entry);
      starts.emplace_back(phi, next.pairs.contains(phi) ? pairOf(start) : start);
    }
    Id<LirBlock> before = path.block;
    Id<LirBlock> pairs = newBlock(optimizer, {});
    path.nodes->push_back(newBranch(optimizer, pairs));
    path.begin(pairs);
    for (auto [phi, start] : starts) {
      Id<LirNode> copy = path.write(LirOpKind::Phi, nodeAt(optimizer, start).type);
      (next.pairs.contains(phi) ? both : first).add(phi, copy);
    }
    for (size_t i = starts.size(); i + 1 < nodes.size(); i++) writeInnerNode(nodes[i]);
    for (auto [phi, start] : starts) {
      Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), down);
      bool isPair = next.pairs.contains(phi);
      setPhiIncoming(optimizer, isPair ? *both.find(phi) : *first.find(phi), {before, pairs},
                     {start, isPair ? pairOf(value) : inFirst(value)});
    }
    Id<LirBlock> behind = newBlock(optimizer, {});
    Id<LirNode> end = writeCopy(nodes.back(), first);
    replaceTarget(optimizer, end, down, pairs);
    replaceTarget(optimizer, end, next.loop.behind[0], behind);
    path.begin(behind);
    for (Id<LirNode> value : next.leaving) {
      if (!next.pairs.contains(value)) continue;
      Id<LirNode> pair = *both.find(value);
      first.add(value, path.write(LirOpKind::GroupItem, LirValueType::Float64, pair));
      second.add(value, path.write(LirOpKind::GroupItem, LirValueType::Float64, pair));
      nodeAt(optimizer, *second.find(value)).code = 1;
    }
  }

  /// The end of the round of the first column.
  void writeBehind() {
    Id<LirBlock> from = next.loop.down;
    for (Id<LirBlock> block : next.loop.behind) {
      const std::vector<Id<LirNode>> nodes = nodesOf(optimizer, block);
      for (size_t i = 0; i + 1 < nodes.size(); i++) {
        const LirNode node = nodeAt(optimizer, nodes[i]);
        if (node.kind == LirOpKind::Phi) {
          first.add(nodes[i], inFirst(lirPhiValueFor(optimizer.module, node, from)));
        } else {
          first.add(nodes[i], writeCopy(nodes[i], first));
        }
      }
      from = block;
      const LirNode end = nodeAt(optimizer, nodes.back());
      if (block == next.loop.behind.back() || end.kind != LirOpKind::ConditionalBranch) continue;
      auto place = std::ranges::find(next.loop.behind, block);
      path.require(inFirst(end.a), end.target == *(place + 1));
    }
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, next.loop.before[0])) {
      Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), from);
      if (phi != next.loop.counter) second.add(phi, inFirst(value));
    }
  }
};

/// Whether no phi of the round takes over what another one had.
bool handsOnNewValues(const NextColumn& next) {
  const LirOptimizer& optimizer = next.optimizer;
  return std::ranges::all_of(
      lirBlockPhis(optimizer.module, next.loop.before[0]), [&](Id<LirNode> phi) {
        Id<LirBlock> from = next.loop.behind.back();
        Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), from);
        for (size_t i = next.loop.behind.size(); i-- > 0;) {
          const LirNode& node = nodeAt(optimizer, value);
          std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, next.loop.behind[i]);
          if (std::ranges::find(phis, value) == phis.end()) continue;
          value = lirPhiValueFor(optimizer.module, node,
                                 i == 0 ? next.loop.down : next.loop.behind[i - 1]);
        }
        return next.steps.find(value) == nullptr;
      });
}

void writeColumns(const NextColumn& next) {
  LirOptimizer& optimizer = next.optimizer;
  const ColumnLoop& loop = next.loop;
  std::vector<Id<LirBlock>> round = loop.before;
  round.push_back(loop.down);
  round.insert(round.end(), loop.behind.begin(), loop.behind.end());
  moveConstantsToEntry(optimizer, round);

  Id<LirBlock> entry = loop.before.back();
  Id<LirBlock> alone = newForwardingBlock(optimizer, loop.down);
  Id<LirBlock> start = newBlock(optimizer, {});
  ColumnWriter writer{next, optimizer, {{optimizer}, alone}};
  writer.path.begin(start);
  writer.writeBefore();
  writer.writeInnerLoop(entry);
  writer.writeBehind();
  Id<LirBlock> end = newForwardingBlock(optimizer, loop.behind[0]);
  writer.path.nodes->push_back(newBranch(optimizer, end));
  for (Id<LirNode> phi : lirBlockPhis(optimizer.module, loop.behind[0])) {
    Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), loop.down);
    addPhiIncoming(optimizer, phi, end, writer.inSecond(value));
  }
  replacePhiBlocks(optimizer, loop.down, entry, alone);
  replaceTarget(optimizer, blockTerminator(optimizer, entry), loop.down, start);
  nodeAt(optimizer, blockTerminator(optimizer, loop.down)).isSlowPath = true;

  TwoDefinitions definitions{optimizer};
  for (Id<LirBlock> block : loop.before) {
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      if (const Id<LirNode>* copy = writer.second.find(id)) definitions.add(id, block, end, *copy);
    }
  }
  for (Id<LirNode> value : next.leaving) {
    definitions.add(value, loop.down, end, writer.inSecond(value));
  }
  growNodeTables(optimizer);
  writer.path.added.push_back(alone);
  writer.path.added.push_back(end);
  addBlocks(optimizer, writer.path.added);
  buildBlockGraph(optimizer);
  definitions.repairUses();
  placeNewConstants(optimizer);
}

}  // namespace

bool pairColumns(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  findPrivateSlots(optimizer);
  return changeInnermostLoops(
      optimizer, maximumLoops, [&](const FunctionLoops& all, int innermost) {
        std::optional<ColumnLoop> loop = findColumns(optimizer, all, innermost);
        if (!loop) return false;
        NextColumn next{optimizer, *loop};
        if (!readBefore(next) || !readInnerLoop(next) || !findLeaving(next) || !readBehind(next) ||
            !handsOnNewValues(next)) {
          return false;
        }
        writeColumns(next);
        return true;
      });
}

}  // namespace rung
