/*
 * Moves the stores that fill a result record up to the places where their values are computed.
 * `findPrivateResult` first proves that the record is private and only written here, with the help
 * of `findStoredResult`. Then `storeResultsEarly` takes each block by itself: `findStores`
 * collects the candidates, `haveCommonBytes` rejects those that depend on their order, and the
 * node list is rebuilt.
 */
#include <algorithm>

#include "liropt/passes.h"

// A function that computes a record stores all fields in the end, where others may see them. Where
// nobody can, each is stored as soon as it is known: many of them would not find registers.
namespace rung {
namespace {

constexpr size_t fewestFields = 4;

struct FieldStore {
  Id<LirNode> store{};
  int64_t offset = 0;
  int64_t size = 0;
};

/// Those of values that the block computes itself: parameters and phis stand together.
std::vector<FieldStore> findStores(LirOptimizer& optimizer, Id<LirBlock> block,
                                   Id<LirNode> result) {
  std::vector<FieldStore> stores;
  int32_t here = ++optimizer.lastMark;
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    const LirNode& node = nodeAt(optimizer, id);
    bool isComputed = node.kind != LirOpKind::Phi && node.kind != LirOpKind::Parameter;
    if (isComputed) optimizer.mark[id] = here;
    // The mark is set only on nodes already passed in this block, so values from other blocks,
    // parameters and phis fail here.
    if (node.kind != LirOpKind::Store || optimizer.mark[node.a] != here) continue;
    SplitAddress address = splitAddress(optimizer, node.b);
    if (address.base == result) stores.push_back({id, address.offset, sizeOf(node.type)});
  }
  return stores;
}

/// Their order would matter then.
bool haveCommonBytes(std::vector<FieldStore> stores) {
  // After sorting, comparing neighbours is enough. Offsets 0 and 4 with sizes 8 and 4 overlap, as
  // 0 + 8 > 4; offsets 0 and 8 with size 8 only touch.
  std::ranges::sort(stores, {}, &FieldStore::offset);
  auto overlap = [](const FieldStore& a, const FieldStore& b) {
    return a.offset + a.size > b.offset;
  };
  return std::ranges::adjacent_find(stores, overlap) != stores.end();
}

}  // namespace

// The first walk wants one parameter returned everywhere. The second checks each use of it and of
// the addresses derived from it: a load, a call or a variable offset rules it out.
Id<LirNode> findStoredResult(LirOptimizer& optimizer) {
  Id<LirNode> result{};
  bool onlyStores = true;
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind != LirOpKind::Return) return;
    onlyStores &= !result || result == node.a;
    result = node.a;
  });
  if (!result || nodeAt(optimizer, result).kind != LirOpKind::Parameter) return {};
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode> user) {
    if (addressRoot(optimizer, value) != result) return;
    const LirNode& node = nodeAt(optimizer, user);
    // Storing the address itself as a value would let others reach the record, so it may only be
    // the place stored to.
    onlyStores &= node.kind == LirOpKind::Return ||
                  (node.kind == LirOpKind::Offset && isIntConstant(optimizer, node.b)) ||
                  (node.kind == LirOpKind::Store && node.a != value);
  });
  return onlyStores ? result : Id<LirNode>{};
}

Id<LirNode> findPrivateResult(LirOptimizer& optimizer) {
  const std::vector<ParameterFacts>& facts = optimizer.facts[optimizer.function].parameters;
  auto isPrivate = [](const ParameterFacts& parameter) { return parameter.isPrivate; };
  if (std::ranges::none_of(facts, isPrivate)) return {};
  Id<LirNode> result = findStoredResult(optimizer);
  // The immediate of a parameter node is its index among the facts.
  return result && facts[size_t(nodeAt(optimizer, result).immediate)].isPrivate ? result
                                                                                : Id<LirNode>{};
}

bool storeResultsEarly(LirOptimizer& optimizer) {
  Id<LirNode> result = findPrivateResult(optimizer);
  if (!result) return false;
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<FieldStore> stores = findStores(optimizer, block, result);
    if (stores.size() < fewestFields || haveCommonBytes(stores)) continue;
    std::vector<Id<LirNode>> nodes;
    NodeWriter writer{optimizer, &nodes};
    for (Id<LirNode> id : std::exchange(nodesOf(optimizer, block), {})) {
      // Dropped from its old place; it comes back below, behind the node that computes its value.
      if (std::ranges::find(stores, id, &FieldStore::store) != stores.end()) continue;
      nodes.push_back(id);
      for (const FieldStore& field : stores) {
        if (nodeAt(optimizer, field.store).a != id) continue;
        // The old address may be computed further down, so a new one is made from the parameter,
        // which is known everywhere.
        Id<LirNode> place = writer.write(LirOpKind::Offset, LirValueType::Pointer, result,
                                         writer.number(field.offset));
        nodeAt(optimizer, field.store).b = place;
        nodes.push_back(field.store);
      }
    }
    nodesOf(optimizer, block) = std::move(nodes);
    changed = true;
  }
  // The offsets are new constants that stand in no block yet. They go to the entry, ahead of the
  // code that uses them.
  placeNewConstants(optimizer);
  growNodeTables(optimizer);
  return changed;
}

}  // namespace rung
