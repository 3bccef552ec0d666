#include <algorithm>

#include "liropt/passes.h"

namespace rung {
namespace {

constexpr int maximumDominators = 64;
constexpr size_t maximumExits = 64;
constexpr int64_t maximumCompares = 4'000'000;  // of loads with what writes in their loops

/// A block made in front of a loop, and the block from which control comes there.
struct Preheader {
  Id<LirBlock> block{};
  int entry = 0;
};

struct HoistState {
  LirOptimizer& optimizer;
  const DominatorTree& tree;
  std::vector<uint8_t> doomed;  // blocks from which the program ends
  int32_t firstMark = 0;        // the mark of a node is this and the position of its block
  std::vector<Preheader> preheaders{};
  int64_t comparesLeft = maximumCompares;

  int positionOf(Id<LirNode> node) const {
    int32_t mark = optimizer.mark[node];
    return mark < firstMark ? -1 : mark - firstMark;
  }
  int blockCount() const { return optimizer.graph.size(); }
  Id<LirBlock> blockAt(int position) const {
    return position < blockCount() ? optimizer.graph.blocks[size_t(position)]
                                   : preheaders[size_t(position - blockCount())].block;
  }
};

struct LoopExit {
  int block = 0;
  bool endsProgram = false;
};

/// The loop that is worked on: positions of its blocks, new ones included.
struct CurrentLoop {
  int header = 0;
  int preheader = 0;
  std::vector<uint8_t> contains{};
  std::vector<int> blocks{};
  std::vector<Id<LirNode>> writers{};  // stores, and calls of which is known what they write
  bool writesAnything = false;
  std::vector<int> latches{};
  std::vector<int> innerLatches{};  // of the loops inside
  std::vector<LoopExit> exits{};
  Set<Id<LirNode>> readBefore{};  // the bases of loads that have left the loop
};

/// The block that leads into the loop and nowhere else; -1 when there is none and none can be made.
int findPreheader(HoistState& state, const NaturalLoop& loop) {
  LirOptimizer& optimizer = state.optimizer;
  int entry = findBlockBefore(optimizer, state.tree, loop.header);
  if (entry < 0) return -1;
  Id<LirBlock> entryBlock = state.blockAt(entry);
  if (terminatorOf(optimizer, entryBlock, LirOpKind::Branch)) return entry;
  if (!terminatorOf(optimizer, entryBlock, LirOpKind::ConditionalBranch)) return -1;
  state.preheaders.push_back({splitEdge(optimizer, entryBlock, state.blockAt(loop.header)), entry});
  return state.blockCount() + int(state.preheaders.size()) - 1;
}

/// Finds where rounds end and where they may leave the loop.
void findLoopEnds(const HoistState& state, const NaturalLoop& loop, CurrentLoop& current) {
  for (int block : loop.blocks) {
    for (int successor : state.optimizer.graph.successors[size_t(block)]) {
      if (!current.contains[size_t(successor)]) {
        current.exits.push_back({block, state.doomed[size_t(successor)] != 0});
      } else if (successor == loop.header) {
        current.latches.push_back(block);
      } else if (state.tree.dominates(successor, block)) {
        current.innerLatches.push_back(block);
      }
    }
  }
}

CurrentLoop scanLoop(HoistState& state, const NaturalLoop& loop, int preheader) {
  const LirOptimizer& optimizer = state.optimizer;
  CurrentLoop current{.header = loop.header, .preheader = preheader, .blocks = loop.blocks};
  current.contains.resize(size_t(state.blockCount()) + state.preheaders.size());
  for (int block : loop.blocks) current.contains[size_t(block)] = 1;
  for (size_t i = 0; i < state.preheaders.size(); i++) {
    int position = state.blockCount() + int(i);
    if (position == preheader || !current.contains[size_t(state.preheaders[i].entry)]) continue;
    current.contains[size_t(position)] = 1;
    current.blocks.push_back(position);
  }
  findLoopEnds(state, loop, current);
  for (int block : current.blocks) {
    for (Id<LirNode> node : optimizer.module.blocks[state.blockAt(block)].nodes) {
      if (changesOnlyList(optimizer, node) || nodeAt(optimizer, node).kind == LirOpKind::Store ||
          fillsOwnSlot(optimizer, node) || clearsOwnSlot(optimizer, node) ||
          appendsToOwnText(optimizer, node)) {
        current.writers.push_back(node);
        continue;
      }
      MemoryWrites writes = writesOf(optimizer, node);
      current.writesAnything |= writes.isUnknown;
      if (writes.types != 0) current.writers.push_back(node);
    }
  }
  return current;
}

bool isInLoop(const HoistState& state, const CurrentLoop& loop, Id<LirNode> value) {
  int position = state.positionOf(value);
  return position >= 0 && loop.contains[size_t(position)];
}

/// Whether the block ends with a test of an index that changes from round to round against a
/// length. What such a test protects has no fixed address.
bool checksChangingIndex(const HoistState& state, const CurrentLoop& loop, int block) {
  const LirOptimizer& optimizer = state.optimizer;
  Id<LirNode> choice = terminatorOf(optimizer, state.blockAt(block), LirOpKind::ConditionalBranch);
  if (!choice) return false;
  const LirNode& compare = nodeAt(optimizer, nodeAt(optimizer, choice).a);
  return compare.kind == LirOpKind::IntCompare &&
         compareCode(compare) == LirCompareCode::UnsignedLess &&
         nodeAt(optimizer, compare.b).kind == LirOpKind::Load && isInLoop(state, loop, compare.a);
}

bool dominatesAll(const HoistState& state, int block, const std::vector<int>& others) {
  return std::all_of(others.begin(), others.end(),
                     [&](int other) { return state.tree.dominates(block, other); });
}

/// Whether each round comes through the block, unless an index ends the program before; that
/// counts only with `mayFailBefore`.
bool isInEachRound(const HoistState& state, const CurrentLoop& loop, int block,
                   bool mayFailBefore) {
  if (block >= state.blockCount() || loop.exits.size() > maximumExits) return false;
  return dominatesAll(state, block, loop.latches) &&
         std::all_of(loop.exits.begin(), loop.exits.end(), [&](const LoopExit& exit) {
           return state.tree.dominates(block, exit.block) ||
                  (mayFailBefore && exit.endsProgram &&
                   checksChangingIndex(state, loop, exit.block));
         });
}

/// Whether the value is always an object that the library has made.
bool isMadeObject(const LirOptimizer& optimizer, Id<LirNode> value, int depth = 0) {
  constexpr int maximumDepth = 3;
  const LirNode& node = nodeAt(optimizer, value);
  if (node.kind != LirOpKind::Phi) {
    Id<LirFunction> callee = calleeFunction(optimizer, value);
    return callee && optimizer.facts[callee].makesObject;
  }
  std::span<const Id<LirNode>> values = lirOperands(optimizer.module, node);
  return depth < maximumDepth &&
         std::all_of(values.begin(), values.end(), [&](Id<LirNode> operand) {
           return operand == value || isMadeObject(optimizer, operand, depth + 1);
         });
}

/// Whether the memory can surely be read before the loop. A base that was used before is good for
/// header words only: other loads may reach further.
bool isReadable(const HoistState& state, const CurrentLoop& loop, const MemoryAccess& access) {
  const LirOptimizer& optimizer = state.optimizer;
  Id<LirNode> base = access.address.base;
  return isAlwaysReadable(optimizer, access) ||
         (access.isMarked && (isMadeObject(optimizer, base) || loop.readBefore.contains(base) ||
                              isReadableBefore(optimizer, state.tree, loop.header, access)));
}

/// Whether the first value is always known before the second one.
bool comesBefore(const HoistState& state, Id<LirNode> first, Id<LirNode> second) {
  int before = state.positionOf(first);
  int behind = state.positionOf(second);
  if (first == second || before < 0 || behind < 0 ||
      std::max(before, behind) >= state.blockCount()) {
    return false;
  }
  if (before != behind) return state.tree.dominates(before, behind);
  const std::vector<Id<LirNode>>& nodes =
      state.optimizer.module.blocks[state.blockAt(before)].nodes;
  auto place = std::find(nodes.begin(), nodes.end(), first);
  return std::find(place, nodes.end(), second) != nodes.end();
}

/// Whether one of the two is an object that the library made when the other one was known already.
bool areApart(const HoistState& state, Id<LirNode> a, Id<LirNode> b) {
  auto isNew = [&](Id<LirNode> object, Id<LirNode> other) {
    Id<LirFunction> callee = calleeFunction(state.optimizer, object);
    return callee && state.optimizer.facts[callee].makesObject && comesBefore(state, other, object);
  };
  return isNew(a, b) || isNew(b, a);
}

/// Whether the load may give something else behind the writer than before the loop.
bool mayChangeInLoop(const HoistState& state, Id<LirNode> writer, const MemoryAccess& load) {
  const LirOptimizer& optimizer = state.optimizer;
  if (appendsToOwnText(optimizer, writer)) return !canReadBeforeAppend(optimizer, writer, load);
  if (!mayChange(optimizer, writer, load)) return false;
  const LirNode& node = nodeAt(optimizer, writer);
  Id<LirNode> written;
  if (node.kind == LirOpKind::Store) {
    written = splitAddress(optimizer, node.b).base;
  } else if (load.isMarked && changesOnlyList(optimizer, writer)) {
    written = lirOperand(optimizer.module, node, 0);
  }
  return !written || !areApart(state, written, load.address.base);
}

bool canMoveLoad(HoistState& state, const CurrentLoop& loop, int block, Id<LirNode> id) {
  const LirOptimizer& optimizer = state.optimizer;
  const LirNode& load = nodeAt(optimizer, id);
  if (loop.writesAnything || isInLoop(state, loop, load.a)) return false;
  MemoryAccess access = accessOf(optimizer, load);
  if (block != loop.header && !isInEachRound(state, loop, block, true) &&
      !isReadable(state, loop, access)) {
    return false;
  }
  return std::none_of(loop.writers.begin(), loop.writers.end(), [&](Id<LirNode> writer) {
    return state.comparesLeft-- <= 0 || mayChangeInLoop(state, writer, access);
  });
}

enum class Move : uint8_t {
  No,
  Yes,
  WithGuard,  // a division that is not in each round and whose divisor may be 0
};

/// Whether the value is `select(x == number, 1, x)`.
bool isGuardedAgainst(const LirOptimizer& optimizer, Id<LirNode> value, int64_t number) {
  const LirNode& select = nodeAt(optimizer, value);
  if (select.kind != LirOpKind::Select || !isConstant(optimizer, select.b, 1)) return false;
  const LirNode& compare = nodeAt(optimizer, select.a);
  return compare.kind == LirOpKind::IntCompare && compareCode(compare) == LirCompareCode::Equal &&
         compare.a == select.c && isConstant(optimizer, compare.b, number);
}

/// Of a division whose operands do not change. A test that proves something about its divisor may
/// stand in the loop, too.
Move moveOfDivision(const HoistState& state, const CurrentLoop& loop, int block,
                    const LirNode& division) {
  const LirOptimizer& optimizer = state.optimizer;
  // A loop inside that never ends may be all that keeps control from a division by 0.
  if (isInEachRound(state, loop, block, false) && dominatesAll(state, block, loop.innerLatches)) {
    return Move::Yes;
  }
  if (block < state.blockCount() && state.doomed[size_t(block)] != 0) return Move::No;
  bool isNeverZero = isGuardedAgainst(optimizer, division.b, 0);
  Id<LirNode> divisor = isNeverZero ? nodeAt(optimizer, division.b).c : division.b;
  if (isSignedDivision(division.kind) && !isGuardedAgainst(optimizer, divisor, -1)) return Move::No;
  return Move::WithGuard;
}

Move moveOf(HoistState& state, const CurrentLoop& loop, int block, Id<LirNode> id) {
  const LirNode& node = nodeAt(state.optimizer, id);
  if (node.kind == LirOpKind::Load) {
    return canMoveLoad(state, loop, block, id) ? Move::Yes : Move::No;
  }
  bool isNumber = isNumberable(state.optimizer, id);
  if (!isNumber && !isDivision(node.kind)) return Move::No;
  for (Id<LirNode> value : lirUsedValues(state.optimizer.module, node)) {
    if (isInLoop(state, loop, value)) return Move::No;
  }
  return isNumber ? Move::Yes : moveOfDivision(state, loop, block, node);
}

/// Lets the division do no harm where nothing is known about its operands. Returns what has to
/// stand before it.
std::vector<Id<LirNode>> guardDivision(LirOptimizer& optimizer, Id<LirNode> id) {
  LowIrModule& module = optimizer.module;
  nodeAt(optimizer, id).code = 0;  // the dividend may be negative
  Id<LirNode> divisor = nodeAt(optimizer, id).b;
  if (isGuardedAgainst(optimizer, divisor, 0)) return {};
  LirValueType type = nodeAt(optimizer, id).type;
  Id<LirNode> isZero =
      newCompare(optimizer, LirCompareCode::Equal, divisor, makeIntConstant(optimizer, type, 0));
  Id<LirNode> guarded =
      lirAppendNode(module, LirOpKind::Select, type, isZero, makeIntConstant(optimizer, type, 1));
  nodeAt(optimizer, guarded).c = divisor;
  nodeAt(optimizer, id).b = guarded;
  growNodeTables(optimizer);
  return {isZero, guarded};
}

/// Constants do not count as a change: they cost nothing where they stood.
bool hoistFromLoop(HoistState& state, CurrentLoop loop) {
  LirOptimizer& optimizer = state.optimizer;
  std::vector<Id<LirNode>> moved;
  auto take = [&](Id<LirNode> node) {
    optimizer.mark[node] = state.firstMark + loop.preheader;
    moved.push_back(node);
    const LirNode& row = nodeAt(optimizer, node);
    if (row.kind == LirOpKind::Load) loop.readBefore.add(splitAddress(optimizer, row.a).base);
  };
  for (int block : loop.blocks) {
    std::erase_if(nodesOf(optimizer, state.blockAt(block)), [&](Id<LirNode> node) {
      Move move = moveOf(state, loop, block, node);
      if (move == Move::No) return false;
      if (move == Move::WithGuard) {
        for (Id<LirNode> guard : guardDivision(optimizer, node)) take(guard);
      }
      take(node);
      return true;
    });
  }
  if (moved.empty()) return false;
  insertBeforeTerminator(optimizer, state.blockAt(loop.preheader), moved);
  return std::any_of(moved.begin(), moved.end(), [&optimizer](Id<LirNode> node) {
    return !isConstant(nodeAt(optimizer, node).kind);
  });
}

}  // namespace

bool isAlwaysReadable(const LirOptimizer& optimizer, const MemoryAccess& access) {
  const LirNode& base = nodeAt(optimizer, access.address.base);
  return base.kind == LirOpKind::SymbolAddress || base.kind == LirOpKind::StackSlot ||
         (base.kind == LirOpKind::Parameter &&
          access.address.offset + sizeOf(access.type) <= base.code);
}

bool isReadableBefore(const LirOptimizer& optimizer, const DominatorTree& tree, int block,
                      const MemoryAccess& access) {
  for (int step = 0; step < maximumDominators; step++) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind != LirOpKind::Load && node.kind != LirOpKind::Store) continue;
      SplitAddress address = accessOf(optimizer, node).address;
      if (address.base == access.address.base &&
          (access.isMarked || address.offset >= access.address.offset)) {
        return true;
      }
    }
    if (block == 0) return false;
    block = tree.immediate[size_t(block)];
  }
  return false;
}

bool hoistLoopInvariants(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return false;
  joinLoopEntries(optimizer);
  DominatorTree tree = computeDominators(optimizer);
  std::vector<NaturalLoop> loops = findLoops(optimizer, tree);
  if (loops.empty()) return false;
  findPrivateSlots(optimizer);
  std::vector<std::pair<size_t, size_t>> order;  // inner loops are smaller and come first
  for (size_t i = 0; i < loops.size(); i++) order.emplace_back(loops[i].blocks.size(), i);
  std::sort(order.begin(), order.end());

  HoistState state{optimizer, tree, findDoomedBlocks(optimizer), markPlaces(optimizer)};
  optimizer.lastMark += int(loops.size());  // for the preheaders
  bool changed = false;
  for (auto [size, index] : order) {
    int preheader = findPreheader(state, loops[index]);
    if (preheader < 0) continue;
    growNodeTables(optimizer);
    changed |= hoistFromLoop(state, scanLoop(state, loops[index], preheader));
  }
  if (!state.preheaders.empty()) {
    std::vector<Id<LirBlock>> blocks = currentBlocks(optimizer);
    for (const Preheader& preheader : state.preheaders) blocks.push_back(preheader.block);
    setBlocks(optimizer, std::move(blocks));
  }
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
