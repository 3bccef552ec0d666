#include <algorithm>

#include "liropt/passes.h"
#include "support/arithmetic.h"

// A loop that reads what its last rounds have stored, as in `sums[i + 1] = sums[i] + value`, can
// keep that in values in place of waiting for the memory.
namespace rung {
namespace {

constexpr size_t maximumNodes = 48;
constexpr int64_t maximumDistance = 2;

/// A loop of one block that counts up by 1, and its only way in.
struct SmallLoop {
  Id<LirBlock> block{};
  Id<LirBlock> entry{};
};

/// An element whose place moves on in each round: fixed + counter * stride + offset.
struct MovingPlace {
  Id<LirNode> fixed{};
  Id<LirNode> counter{};
  int64_t stride = 0;
  int64_t offset = 0;

  bool operator==(const MovingPlace&) const = default;
};

/// A stride of 0 stands for all other places.
MovingPlace readPlace(const LirOptimizer& optimizer, const SmallLoop& loop, Id<LirNode> address) {
  auto isInLoop = [&](Id<LirNode> value) { return optimizer.mark[value] == optimizer.lastMark; };
  auto [base, offset] = splitAddress(optimizer, address);
  const LirNode& sum = nodeAt(optimizer, base);
  if (sum.kind != LirOpKind::Offset || isInLoop(sum.a)) return {};
  MovingPlace place{.fixed = sum.a, .counter = sum.b, .stride = 1};
  const LirNode& scaled = nodeAt(optimizer, sum.b);
  if (scaled.kind == LirOpKind::ShiftLeft && isIntConstant(optimizer, scaled.b)) {
    place.counter = scaled.a;
    place.stride = int64_t(1) << signedConstant(optimizer, scaled.b);
  }
  auto [counter, distance] = splitSum(optimizer, place.counter);
  place.counter = counter;
  place.offset = addWrapping(offset, multiplyWrapping(distance, place.stride));
  const LirNode& phi = nodeAt(optimizer, place.counter);
  if (phi.kind != LirOpKind::Phi || !isInLoop(place.counter)) return {};
  const LirNode& next = nodeAt(optimizer, lirPhiValueFor(optimizer.module, phi, loop.block));
  bool countsUp =
      next.kind == LirOpKind::Add && next.a == place.counter && isConstant(optimizer, next.b, 1);
  return countsUp ? place : MovingPlace{};
}

/// Gives the way into the loop a block of its own.
void separateEntry(LirOptimizer& optimizer, SmallLoop& loop) {
  if (terminatorOf(optimizer, loop.entry, LirOpKind::Branch)) return;
  loop.entry = splitEdge(optimizer, loop.entry, loop.block);
  addBlocks(optimizer, {loop.entry});
}

/// Reads in front of the loop what stands in the place before the first round.
Id<LirNode> readBefore(LirOptimizer& optimizer, const SmallLoop& loop, const MovingPlace& place,
                       LirValueType type) {
  std::vector<Id<LirNode>> nodes;
  NodeWriter writer{optimizer, &nodes};
  Id<LirNode> start =
      lirPhiValueFor(optimizer.module, nodeAt(optimizer, place.counter), loop.entry);
  Id<LirNode> distance = writer.compute(LirOpKind::Multiply, start, writer.number(place.stride));
  Id<LirNode> base = writer.write(LirOpKind::Offset, LirValueType::Pointer, place.fixed, distance);
  Id<LirNode> address =
      writer.write(LirOpKind::Offset, LirValueType::Pointer, base, writer.number(place.offset));
  Id<LirNode> value = writer.write(LirOpKind::Load, type, address);
  insertBeforeTerminator(optimizer, loop.entry, nodes);
  growNodeTables(optimizer);
  return value;
}

/// The only store of the loop, when no other node could write to memory that the loads read.
Id<LirNode> findStore(const LirOptimizer& optimizer, const std::vector<Id<LirNode>>& nodes) {
  Id<LirNode> store;
  for (Id<LirNode> id : nodes) {
    bool isStore = nodeAt(optimizer, id).kind == LirOpKind::Store;
    if ((isStore && store) || (!isStore && mayWriteMemory(optimizer, id))) return {};
    if (isStore) store = id;
  }
  return store;
}

bool carryValues(LirOptimizer& optimizer, SmallLoop loop) {
  LowIrModule& module = optimizer.module;
  const std::vector<Id<LirNode>> nodes = nodesOf(optimizer, loop.block);
  Id<LirNode> storeId = findStore(optimizer, nodes);
  if (!storeId || nodes.size() > maximumNodes) return false;
  optimizer.lastMark++;
  for (Id<LirNode> node : nodes) optimizer.mark[node] = optimizer.lastMark;
  const LirNode store = nodeAt(optimizer, storeId);
  MovingPlace place = readPlace(optimizer, loop, store.b);
  const LirValueType type = nodeAt(optimizer, store.a).type;
  if (place.stride == 0 || sizeOf(type) > place.stride) return false;

  Id<LirNode> carried = store.a;  // what a round leaves to the one that comes so much later
  for (int64_t distance = 1; distance <= maximumDistance; distance++) {
    place.offset = subtractWrapping(place.offset, place.stride);
    Id<LirNode> phi;
    for (Id<LirNode> id : nodes) {
      const LirNode& load = nodeAt(optimizer, id);
      if (load.kind != LirOpKind::Load || load.type != type || optimizer.replacement[id] ||
          readPlace(optimizer, loop, load.a) != place) {
        continue;
      }
      if (!phi) {
        separateEntry(optimizer, loop);
        Id<LirNode> first = readBefore(optimizer, loop, place, type);
        phi = lirAppendNode(module, LirOpKind::Phi, type);
        growNodeTables(optimizer);
        setPhiIncoming(optimizer, phi, {loop.entry, loop.block}, {first, carried});
        insertPhi(optimizer, loop.block, phi);
      }
      optimizer.replacement[id] = phi;
    }
    if (!phi) return distance > 1;
    carried = phi;
  }
  return true;
}

}  // namespace

bool carryStoredValues(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  const BlockGraph& graph = optimizer.graph;
  bool changed = false;
  for (int block = 0; block < graph.size(); block++) {
    const std::vector<int>& before = graph.predecessors[size_t(block)];
    if (before.size() != 2 || (before[0] != block && before[1] != block)) continue;
    Id<LirBlock> entry = graph.blocks[size_t(before[before[0] == block ? 1 : 0])];
    if (terminatorOf(optimizer, entry, LirOpKind::Switch)) continue;
    changed |= carryValues(optimizer, {graph.blocks[size_t(block)], entry});
  }
  if (changed) placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
