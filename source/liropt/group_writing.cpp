/*
 * Turns the value groups chosen for a block into nodes that compute several values at once.
 * `writeGroupBlock` makes the phis of groups first, since other groups read them, then moves joins
 * to their first user, writes the groups in `state.order`, rebuilds the node list and at last
 * completes phis and stores. What belongs into other blocks is only queued in `state.newPhis`,
 * `state.behindPhis` and `state.beforeEnds`. `finishGroups` has to follow, as it puts these queues
 * into the blocks. Users of the single values find their new nodes through
 * `optimizer.replacement`.
 */
#include "liropt/value_groups.h"

namespace rung {
namespace {

/// Where the nodes of a group go.
struct GroupWriter {
  GroupState& state;
  std::vector<Id<LirNode>>& place;

  // Appends at the end of `place`, so operands have to be added before the nodes that use them.
  // The tables grow at once because callers index `replacement` with the new node.
  Id<LirNode> add(LirOpKind kind, LirValueType type, Id<LirNode> a, Id<LirNode> b = {},
                  int32_t code = 0) {
    Id<LirNode> id = lirAppendNode(state.optimizer.module, kind, type, a, b);
    nodeAt(state.optimizer, id).code = code;
    growNodeTables(state.optimizer);
    place.push_back(id);
    return id;
  }
};

/// The value as it goes into a group: integers travel as floats with the same bits.
Id<LirNode> writeSide(GroupWriter& writer, Id<LirNode> value) {
  GroupState& state = writer.state;
  if (const PhiSide* phi = state.phis.find(value)) {
    return writer.add(LirOpKind::GroupItem, itemType(state.shape.group),
                      state.takers[size_t(phi->taker)].phi, {}, phi->number);
  }
  if (int source = state.values[value].group; source >= 0) {
    // Its replacement stands there already; for integers that is a copy of the bits.
    Id<LirNode> taken = state.optimizer.replacement[value];
    // The operand of that copy is the float item itself, so going back to integer and to float
    // again is avoided.
    return state.holdsIntegers() ? state.at(taken).a : taken;
  }
  if (!state.holdsIntegers()) return value;
  return writer.add(LirOpKind::BitCast, LirValueType::Float32, value);
}

// Tries what needs the fewest nodes first: a phi that already holds these sides in this order,
// then one item of an existing group spread over all places, and only then joins of single values.
Id<LirNode> writeJoin(GroupWriter& writer, const Sides& sides) {
  const GroupShape& shape = writer.state.shape;
  bool isSame = isOne(writer.state, sides);
  if (const PhiSide* phi = writer.state.phis.find(sides[0])) {
    const Taker& taker = writer.state.takers[size_t(phi->taker)];
    if (taker.nodes == sides) return taker.phi;
    // With the type of the whole group the item fills every place, while `writeSide` asks for a
    // single one.
    if (isSame) return writer.add(LirOpKind::GroupItem, shape.group, taker.phi, {}, phi->number);
  }
  if (int source = writer.state.values[sides[0]].group;
      isSame && source >= 0 && shape.item != LirValueType::Float64) {
    const Group& group = writer.state.groups[size_t(source)];
    auto number = std::ranges::find(group.own, sides[0]) - group.own.begin();
    return writer.add(LirOpKind::GroupItem, shape.group, group.node, {}, int32_t(number));
  }
  Sides items{};
  // Each different side is written once. For x, y, x, y the third finds the first at place 0 and
  // takes `items[0]`, so `writeSide` runs only for x and y.
  for (size_t i = 0; i < size_t(shape.count); i++) {
    const Id<LirNode>* same = std::find(sides.begin(), sides.begin() + ptrdiff_t(i), sides[i]);
    bool isNew = same == sides.begin() + ptrdiff_t(i);
    items[i] = isNew ? writeSide(writer, sides[i]) : items[size_t(same - sides.begin())];
  }
  auto join = [&](LirValueType type, Id<LirNode> a, Id<LirNode> b) {
    return writer.add(LirOpKind::JoinFloats, type, a, b);
  };
  if (shape.count == 2) return join(shape.group, items[0], items[1]);
  if (isSame) return join(shape.group, items[0], items[0]);
  // Four different items take three joins: 0 with 1, 2 with 3, then both pairs in this order,
  // which keeps item i at place i.
  Id<LirNode> lower = join(LirValueType::ShortPair, items[0], items[1]);
  return join(shape.group, lower, join(LirValueType::ShortPair, items[2], items[3]));
}

// The first side speaks for all, so the sides must agree in kind and in a constant second operand.
// The groups `a` and `b` need their nodes already, which is why `state.order` must name operands
// before users.
Id<LirNode> writeOperation(GroupWriter& writer, const Group& group) {
  GroupState& state = writer.state;
  const LirNode& side = state.at(group.sides[0]);
  Id<LirNode> a = state.groups[size_t(group.a)].node;
  Id<LirNode> b = group.b >= 0 ? state.groups[size_t(group.b)].node : Id<LirNode>{};
  if (!state.holdsIntegers()) return writer.add(side.kind, state.shape.group, a, b);
  // Without a second group the operand is a constant, which travels in `immediate` instead of a
  // node.
  int64_t shift = b ? 0 : state.at(side.b).immediate;
  Id<LirNode> id = writer.add(LirOpKind::EachInteger, state.shape.group, a, b, int32_t(side.kind));
  nodeAt(state.optimizer, id).immediate = shift;
  return id;
}

/// Takes the sides out of what stands for them, for others who need them.
void writeItems(GroupWriter& writer, const Sides& sides, Id<LirNode> group, Id<LirBlock> block) {
  GroupState& state = writer.state;
  for (int32_t i = 0; i < state.shape.count; i++) {
    // An empty side takes no item but keeps its number: with sides x, none, y the items are 0 and
    // 2.
    if (!sides[size_t(i)]) continue;
    Id<LirNode> taken = writer.add(LirOpKind::GroupItem, itemType(state.shape.group), group, {}, i);
    if (state.holdsIntegers()) taken = writer.add(LirOpKind::BitCast, state.shape.item, taken);
    state.optimizer.replacement[sides[size_t(i)]] = taken;
    // `LateItems` looks here for the block in which an item was taken out.
    state.items.add(taken, block);
  }
}

/// Joins values where they are needed first: until then, each would take a register of its own.
void delayJoins(GroupState& state) {
  Set<int> delayed;
  auto delay = [&](int number, int userPlace) {
    if (number < 0 || state.groups[size_t(number)].form != Group::Form::Join) return;
    int& place = state.groups[size_t(number)].place;
    // The first user overrides the old place, even with a later one; further users can only move
    // it forward. A join at 3 with users at 9 and 7 goes to 9, then to 7.
    place = delayed.add(number) ? userPlace : std::min(place, userPlace);
  };
  for (const Group& user : state.groups) {
    delay(user.a, user.place);
    delay(user.b, user.place);
  }
  for (const Taker& taker : state.takers) {
    // Only stores of this block count. A join that nothing but a phi takes stays where it was.
    bool isHere = taker.last && taker.block == state.block;
    if (isHere) delay(taker.group, state.values[taker.last].position);
  }
}

/// Makes the nodes that stand for the groups. `added` has what comes in front of each node.
void writeGroups(GroupState& state, std::vector<std::vector<Id<LirNode>>>& added, size_t start) {
  for (int number : state.order) {
    Group& group = state.groups[size_t(number)];
    // Nothing may come in front of the leading phis and placeless nodes: with `start` 3, a group
    // at place 0 is written in front of node 3.
    GroupWriter writer{state, added[std::max(start, size_t(group.place))]};
    switch (group.form) {
      case Group::Form::Join: group.node = writeJoin(writer, group.sides); break;
      case Group::Form::Phis:
        group.node = state.takers[size_t(state.phis[group.sides[0]].taker)].phi;
        break;
      case Group::Form::Load:
        // No items are taken out here, so other users keep their single loads.
        group.node = writer.add(LirOpKind::Load, state.shape.group, Id(state.at(group.sides[0]).a));
        break;
      case Group::Form::Operation:
        group.node = writeOperation(writer, group);
        writeItems(writer, group.own, group.node, state.block);
        break;
    }
  }
}

/// Makes one store of them.
void joinStores(GroupState& state, const Taker& taker) {
  Id<LirNode> address = state.at(taker.nodes[0]).b;
  std::erase_if(nodesOf(state.optimizer, taker.block), [&taker](Id<LirNode> id) {
    return id != taker.last && std::ranges::find(taker.nodes, id) != taker.nodes.end();
  });
  LirNode& store = nodeAt(state.optimizer, taker.last);
  store.b = address;
  store.a = state.groups[size_t(taker.group)].node;
  store.type = state.shape.group;
  store.code = 0;
}

/// Makes a phi that stands for all. Its values follow.
void writePhi(GroupState& state, Taker& taker) {
  LowIrModule& module = state.optimizer.module;
  std::span<const Id<LirBlock>> ways = lirBlocks(module, state.at(taker.nodes[0]));
  std::vector<Id<LirBlock>> blocks(ways.begin(), ways.end());
  // Provisional values: the group of the last round has no node yet, and `finishPhi` overwrites
  // every one of them.
  std::vector<Id<LirNode>> values(blocks.size(), taker.nodes[0]);
  taker.phi = lirAppendPhi(module, state.shape.group, blocks, values);
  growNodeTables(state.optimizer);
  state.newPhis.push_back({taker.block, taker.phi});
  state.behindPhis.push_back({taker.block, {}});
  GroupWriter writer{state, state.behindPhis.back().second};
  writeItems(writer, taker.nodes, taker.phi, taker.block);
}

/// Gives the phi the first values, which are joined before the loop, and those of the last round.
void finishPhi(GroupState& state, const Taker& taker) {
  LowIrModule& module = state.optimizer.module;
  for (int64_t i = 0; i < state.at(taker.phi).blocks.count; i++) {
    // Looked up anew in each round, since `writeJoin` appends nodes to the module.
    Id<LirBlock> way = lirBlocks(module, state.at(taker.phi))[size_t(i)];
    Id<LirNode> value = state.groups[size_t(taker.group)].node;
    if (way != taker.latch) {
      Sides sides{};
      for (size_t j = 0; j < size_t(state.shape.count); j++) {
        sides[j] = lirPhiValueFor(module, state.at(taker.nodes[j]), way);
      }
      state.beforeEnds.push_back({way, {}});
      GroupWriter writer{state, state.beforeEnds.back().second};
      value = writeJoin(writer, sides);
    }
    lirOperands(module, state.at(taker.phi))[size_t(i)] = value;
  }
}

/// Puts what the blocks get from others into their places.
void fillOtherBlocks(GroupState& state) {
  LirOptimizer& optimizer = state.optimizer;
  // New phis go in first, so that the count of phis below includes them.
  for (const auto& [block, phi] : state.newPhis) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    nodes.insert(nodes.begin(), phi);
  }
  for (const auto& [block, added] : state.behindPhis) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    auto phis = ptrdiff_t(lirBlockPhis(optimizer.module, block).size());
    // A later list for the same block lands in front of an earlier one, so it must not use nodes
    // of that one.
    nodes.insert(nodes.begin() + phis, added.begin(), added.end());
  }
  for (const auto& [block, added] : state.beforeEnds) {
    insertBeforeTerminator(optimizer, block, added);
  }
}

/// Lets those who need an item only when its loop has ended take it out of the group there.
struct LateItems {
  GroupState& state;
  Map<std::pair<Id<LirNode>, Id<LirBlock>>, Id<LirNode>> copies{};

  /// What the block takes in place of the value.
  Id<LirNode> valueIn(Id<LirBlock> block, Id<LirNode> value) {
    LirOptimizer& optimizer = state.optimizer;
    Id<LirNode> item = resolveValue(optimizer, value);
    const Id<LirBlock>* source = item ? state.items.find(item) : nullptr;
    // A copy pays only outside the loop: an item taken out within two loops is copied for a block
    // within one, but not for another within two.
    if (source == nullptr || state.loopsAround[*source] <= state.loopsAround[block]) return value;
    if (const Id<LirNode>* known = copies.find(std::pair(item, block))) return *known;
    std::vector<Id<LirNode>> added{copyNode(optimizer, item)};
    if (state.at(item).kind == LirOpKind::BitCast) {
      // For integers both steps are copied and linked to each other, so that only the group itself
      // has to outlive the loop.
      added.insert(added.begin(), copyNode(optimizer, state.at(item).a));
      nodeAt(optimizer, added[1]).a = added[0];
    }
    // Queued rather than inserted, because `takeItemsLate` is walking through the node lists.
    state.behindPhis.push_back({block, added});
    copies.add({item, block}, added.back());
    return added.back();
  }
};

void takeItemsLate(GroupState& state) {
  LowIrModule& module = state.optimizer.module;
  LateItems late{state};
  for (Id<LirBlock> block : currentBlocks(state.optimizer)) {
    for (Id<LirNode> id : nodesOf(state.optimizer, block)) {
      if (state.at(id).kind != LirOpKind::Phi) {
        lirReplaceUsedValues(module, id,
                             [&](Id<LirNode> value) { return late.valueIn(block, value); });
        continue;
      }
      for (int64_t i = 0; i < state.at(id).blocks.count; i++) {
        Id<LirBlock> way = lirBlocks(module, state.at(id))[size_t(i)];
        // A phi uses its operand at the end of the block it comes from, so the loops around `way`
        // count, not those around the phi.
        Id<LirNode> value = late.valueIn(way, lirOperand(module, state.at(id), i));
        lirOperands(module, state.at(id))[size_t(i)] = value;
      }
    }
  }
}

}  // namespace

void writeGroupBlock(GroupState& state) {
  LirOptimizer& optimizer = state.optimizer;
  auto isFirstNode = [&](Id<LirNode> id) {
    return state.at(id).kind == LirOpKind::Phi || !hasPlaceInBlock(state.at(id).kind);
  };
  auto start = size_t(std::find_if_not(state.nodes.begin(), state.nodes.end(), isFirstNode) -
                      state.nodes.begin());
  std::vector<std::vector<Id<LirNode>>> added(state.nodes.size() + 1);  // by the node behind them
  for (Taker& taker : state.takers) {
    if (taker.group >= 0 && taker.latch) writePhi(state, taker);
  }
  delayJoins(state);
  writeGroups(state, added, start);
  std::vector<Id<LirNode>> result;
  for (size_t i = 0; i < state.nodes.size(); i++) {
    result.insert(result.end(), added[i].begin(), added[i].end());
    result.push_back(state.nodes[i]);
  }
  // Has to come before `joinStores`, which erases stores from the list of the block; the old nodes
  // would bring them back.
  nodesOf(optimizer, state.block) = std::move(result);
  for (const Taker& taker : state.takers) {
    if (taker.group < 0) continue;
    if (taker.latch) finishPhi(state, taker);
    if (taker.last) joinStores(state, taker);
  }
}

void finishGroups(GroupState& state) {
  // Goes first, since its copies are queued for `fillOtherBlocks` too.
  takeItemsLate(state);
  fillOtherBlocks(state);
}

}  // namespace rung
