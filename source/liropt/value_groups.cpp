#include "liropt/value_groups.h"

#include "liropt/dominators.h"

namespace rung {
namespace {

constexpr int maximumDepth = 16;
constexpr size_t maximumGroups = 400;  // in a block
constexpr int maximumDistance = 400;   // between the sides, in nodes

// --- Memory ---

/// What a node reads or writes.
struct Range {
  Id<LirNode> address{};
  int64_t size = 0;
  LirValueType type = LirValueType::None;  // of typed accesses
};

Range rangeOf(const LirNode& node) {
  bool isStore = node.kind == LirOpKind::Store;
  return {isStore ? node.b : node.a, sizeOf(node.type),
          isTyped(node) ? node.type : LirValueType::None};
}

/// Whether the address belongs to memory that only this parameter leads to.
Id<LirNode> privateParameter(const GroupState& state, Id<LirNode> address) {
  address = addressRoot(state.optimizer, address);
  const LirNode& base = state.at(address);
  const std::vector<ParameterFacts>& facts =
      state.optimizer.facts[state.optimizer.function].parameters;
  bool isPrivate = base.kind == LirOpKind::Parameter && size_t(base.immediate) < facts.size() &&
                   facts[size_t(base.immediate)].isPrivate;
  return isPrivate ? address : Id<LirNode>{};
}

bool areApart(GroupState& state, const Range& x, const Range& y) {
  SplitAddress a = splitAddress(state.optimizer, x.address);
  SplitAddress b = splitAddress(state.optimizer, y.address);
  if (a.base == b.base) return a.offset + x.size <= b.offset || b.offset + y.size <= a.offset;
  if (x.type != LirValueType::None && y.type != LirValueType::None && x.type != y.type) return true;
  return state.slots.find(x.address) != state.slots.find(y.address) ||
         privateParameter(state, x.address) != privateParameter(state, y.address);
}

/// Whether the node leaves the memory alone, and with `isRead` does not read it either.
bool sparesMemory(GroupState& state, Id<LirNode> id, const Range& range, bool isRead) {
  const LirNode& node = state.at(id);
  switch (node.kind) {
    case LirOpKind::Load: return !isRead || areApart(state, range, rangeOf(node));
    case LirOpKind::Store: return areApart(state, range, rangeOf(node));
    case LirOpKind::Copy:
      return areApart(state, range, {node.a, node.immediate}) &&
             (!isRead || areApart(state, range, {node.b, node.immediate}));
    case LirOpKind::Fill: return areApart(state, range, {node.a, node.immediate});
    case LirOpKind::Call:
    case LirOpKind::CallIndirect: return false;
    case LirOpKind::Intrinsic: return intrinsicEffect(node) == LirIntrinsicEffect::None;
    default: return true;
  }
}

/// Whether the accesses of all the nodes can wait for the last one. The stores in `except` wait,
/// too.
bool canWait(GroupState& state, const Sides& sides, const Sides& except = {}) {
  int last = state.lastOf(sides);
  for (Id<LirNode> side : state.used(sides)) {
    int first = state.values[side].position;
    if (last - first > maximumDistance) return false;
    const LirNode& waiting = state.at(side);
    bool isRead = waiting.kind == LirOpKind::Store;
    Range range = rangeOf(waiting);
    for (int i = first + 1; i < last; i++) {
      Id<LirNode> between = state.nodes[size_t(i)];
      if (std::ranges::find(except, between) != except.end()) continue;
      if (!sparesMemory(state, between, range, isRead)) return false;
    }
  }
  return true;
}

bool isPlainAccess(const GroupState& state, Id<LirNode> id, LirOpKind kind) {
  const LirNode& node = state.at(id);
  return node.kind == kind && node.type == state.shape.item && !isMarked(node);
}

bool areNeighbours(const GroupState& state, Id<LirNode> first, Id<LirNode> second) {
  SplitAddress a = splitAddress(state.optimizer, rangeOf(state.at(first)).address);
  SplitAddress b = splitAddress(state.optimizer, rangeOf(state.at(second)).address);
  return a.base == b.base && a.offset + sizeOf(state.shape.item) == b.offset;
}

// --- Trees ---

bool isShift(LirOpKind kind) {
  return kind == LirOpKind::ShiftLeft || kind == LirOpKind::LogicalShiftRight ||
         kind == LirOpKind::ArithmeticShiftRight;
}

/// Whether groups can do what the node does.
bool isGroupOperation(const GroupState& state, const LirNode& node) {
  if (node.type != state.shape.item) return false;
  if (!state.holdsIntegers()) {
    return lirOpGroups[node.kind] == LirOpGroup::Floats || node.kind == LirOpKind::FloatNegate;
  }
  if (isShift(node.kind)) {
    const LirNode& count = state.at(node.b);
    return count.kind == LirOpKind::IntConstant && count.immediate >= 0 && count.immediate < 32;
  }
  return lirOpGroups[node.kind] == LirOpGroup::Integers && !isDivision(node.kind);
}

/// Whether both do the same, with operands that may differ.
bool areAlike(const GroupState& state, const LirNode& first, const LirNode& second) {
  return first.kind == second.kind && isGroupOperation(state, first) &&
         isGroupOperation(state, second) &&
         (!isShift(first.kind) || state.at(first.b).immediate == state.at(second.b).immediate);
}

/// How well two values go together.
int likeness(const GroupState& state, Id<LirNode> first, Id<LirNode> second) {
  if (first == second) return 2;
  const LirNode& a = state.at(first);
  const LirNode& b = state.at(second);
  if (a.kind != b.kind) return 0;
  if (a.kind == LirOpKind::Load) return areNeighbours(state, first, second) ? 3 : 0;
  return areAlike(state, a, b) || isConstant(a.kind) ? 2 : 0;
}

/// Notes that a node becomes a part of groups, or with -1 that it does not.
void countUses(GroupState& state, Id<LirNode> user, int difference) {
  for (Id<LirNode> value : lirUsedValues(state.optimizer.module, state.at(user))) {
    state.values[value].usesInGroups += difference;
  }
}

/// Makes the sides those of the operation that no other one has.
void takeSides(GroupState& state, Group& group) {
  for (size_t i = 0; i < size_t(state.shape.count); i++) {
    Id<LirNode> side = group.sides[i];
    if (state.values[side].group >= 0) continue;
    group.own[i] = side;
    state.values[side].group = INT32_MAX;  // until the group has its number
    countUses(state, side, 1);
  }
}

/// The sides are computed alone again.
void leaveSides(GroupState& state, const Group& group) {
  for (Id<LirNode> side : group.own) {
    if (!side) continue;
    state.values[side].group = -1;
    countUses(state, side, -1);
  }
}

/// The most that the values have in common. `waiting` are the stores of the tree.
Group::Form formOf(GroupState& state, const Sides& sides, const Sides& waiting, int depth) {
  std::span<const Id<LirNode>> used = state.used(sides);
  const LirNode& first = state.at(sides[0]);
  auto isElsewhere = [&](Id<LirNode> side) { return state.values[side].position < 0; };
  if (isOne(state, sides)) return Group::Form::Join;
  if (const PhiSide* phi = state.phis.find(sides[0])) {
    return state.takers[size_t(phi->taker)].nodes == sides ? Group::Form::Phis : Group::Form::Join;
  }
  if (std::ranges::any_of(used, isElsewhere)) return Group::Form::Join;
  if (first.kind == LirOpKind::Load) {
    for (size_t i = 0; i < used.size(); i++) {
      if (!isPlainAccess(state, used[i], LirOpKind::Load) ||
          (i > 0 && !areNeighbours(state, used[i - 1], used[i]))) {
        return Group::Form::Join;
      }
    }
    return canWait(state, sides, waiting) ? Group::Form::Load : Group::Form::Join;
  }
  bool isPossible = depth < maximumDepth && state.groups.size() < maximumGroups &&
                    std::ranges::all_of(used, [&](Id<LirNode> side) {
                      return areAlike(state, first, state.at(side));
                    });
  return isPossible ? Group::Form::Operation : Group::Form::Join;
}

/// The first and second operands of the operations, exchanged where they then go together.
std::pair<Sides, Sides> operandsOf(const GroupState& state, const Sides& sides) {
  Sides a{}, b{};
  for (size_t i = 0; i < size_t(state.shape.count); i++) {
    const LirNode& node = state.at(sides[i]);
    a[i] = node.a;
    b[i] = node.b;
    if (i > 0 && isCommutative(node.kind) &&
        likeness(state, a[i - 1], b[i]) + likeness(state, b[i - 1], a[i]) >
            likeness(state, a[i - 1], a[i]) + likeness(state, b[i - 1], b[i])) {
      std::swap(a[i], b[i]);
    }
  }
  return {a, b};
}

/// Adds the group of the values behind all that it needs.
int addGroup(GroupState& state, const Sides& sides, const Sides& waiting, int depth = 0) {
  auto known = std::ranges::find(state.groups, sides, &Group::sides);
  if (known != state.groups.end()) return int(known - state.groups.begin());
  Group group{.sides = sides, .form = formOf(state, sides, waiting, depth)};
  if (group.form == Group::Form::Operation) {
    takeSides(state, group);
    auto [a, b] = operandsOf(state, sides);
    group.a = addGroup(state, a, waiting, depth + 1);
    if (b[0] && !isShift(state.at(sides[0]).kind)) group.b = addGroup(state, b, waiting, depth + 1);
    for (Id<LirNode> side : group.own) {
      if (side) state.values[side].group = int(state.groups.size());
    }
  }
  state.groups.push_back(group);
  return int(state.groups.size()) - 1;
}

/// Of the last tree.
void dropTree(GroupState& state, Taker& taker) {
  for (size_t i = taker.firstGroup; i < state.groups.size(); i++) {
    leaveSides(state, state.groups[i]);
  }
  state.groups.resize(taker.firstGroup);
  for (Id<LirNode> node : state.used(taker.nodes)) {
    if (!taker.areValues) countUses(state, node, -1);
    if (taker.last) state.values[node].group = -1;
  }
  taker.group = -1;
}

/// Finds a place behind all that the group needs. False when there is none, since it needs itself.
bool findPlace(GroupState& state, int number) {
  Group& group = state.groups[size_t(number)];
  if (group.isPlaced) return true;
  if (std::exchange(group.isVisited, true)) return false;
  group.place = state.lastOf(group.sides) + 1;
  auto comesBehind = [&](int other) {
    if (!findPlace(state, other)) return false;
    group.place = std::max(group.place, state.groups[size_t(other)].place);
    return true;
  };
  for (int operand : {group.a, group.b}) {
    if (operand >= 0 && !comesBehind(operand)) return false;
  }
  for (Id<LirNode> side : state.used(group.sides)) {
    int source = state.values[side].group;
    if (group.form == Group::Form::Join && source >= 0 && !comesBehind(source)) return false;
  }
  group.isPlaced = true;
  state.order.push_back(number);
  return true;
}

/// Whether everybody else who needs a side of the operation comes behind its place.
bool isReadLater(const GroupState& state, const Group& group) {
  int first = group.place;
  for (Id<LirNode> side : group.own) {
    if (side) first = std::min(first, state.values[side].position);
  }
  if (group.place - first > maximumDistance) return false;
  auto isSide = [&group](Id<LirNode> value) {
    return std::ranges::find(group.own, value) != group.own.end();
  };
  for (int i = first + 1; i < group.place; i++) {
    Id<LirNode> id = state.nodes[size_t(i)];
    if (state.values[id].group >= 0) continue;
    for (Id<LirNode> value : lirUsedValues(state.optimizer.module, state.at(id))) {
      if (value && isSide(value)) return false;
    }
  }
  return true;
}

/// Whether there is a place for each group.
bool canStand(GroupState& state) {
  state.order.clear();
  for (Group& group : state.groups) group.isPlaced = group.isVisited = false;
  for (size_t i = 0; i < state.groups.size(); i++) {
    if (!findPlace(state, int(i))) return false;
  }
  for (Group& group : state.groups) {
    if (group.form != Group::Form::Operation || group.place == group.checkedPlace) continue;
    if (!isReadLater(state, group)) return false;
    group.checkedPlace = group.place;
  }
  return std::ranges::all_of(state.takers, [&](const Taker& taker) {
    bool isHere = taker.last && taker.block == state.block;
    int last = isHere ? state.values[taker.last].position : int(state.nodes.size()) - 1;
    return taker.group < 0 || state.groups[size_t(taker.group)].place <= last;
  });
}

/// How many instructions it takes to join the values.
int costOfJoin(const GroupState& state, const Group& group) {
  std::span<const Id<LirNode>> sides = state.used(group.sides);
  auto leavesLoop = [&](Id<LirNode> value) {
    return isConstant(state.at(value).kind) || state.values[value].loops < state.loops;
  };
  if (std::ranges::all_of(sides, leavesLoop) && (state.loops > 0 || sides.size() == 2)) return 0;
  bool isSame = isOne(state, group.sides);
  int cost = isSame ? 1 : int(sides.size()) - 1;
  for (Id<LirNode> side : sides.first(isSame ? 1 : sides.size())) {
    bool isInGroup = state.values[side].group >= 0 || state.phis.contains(side);
    cost += isInGroup ? !isSame : state.holdsIntegers() && state.at(side).kind != LirOpKind::Load;
  }
  return cost;
}

/// Whether the groups from the first one to another and what takes them save instructions.
bool isWorthwhile(const GroupState& state, const Taker& taker, size_t end) {
  /// How many it takes to get the side out of its group.
  auto costOfItem = [&](Id<LirNode> side, bool isFirst) {
    bool isNeededAlone = state.values[side].uses > state.values[side].usesInGroups;
    return isNeededAlone ? int(!isFirst) + int(state.holdsIntegers()) : 0;
  };
  int gain = 0;
  if (taker.latch) {
    for (Id<LirNode> phi : state.used(taker.nodes)) gain -= costOfItem(phi, phi == taker.nodes[0]);
  } else if (taker.last && state.values[taker.last].loops >= state.loops) {
    gain = state.shape.count - 1;
  }
  for (size_t i = taker.firstGroup; i < end; i++) {
    const Group& group = state.groups[i];
    std::span<const Id<LirNode>> sides = state.used(group.sides);
    switch (group.form) {
      case Group::Form::Join: gain -= costOfJoin(state, group); break;
      case Group::Form::Phis: break;
      case Group::Form::Load:
        gain -= std::ranges::any_of(sides,
                                    [&](Id<LirNode> side) { return costOfItem(side, false) > 0; });
        break;
      case Group::Form::Operation:
        gain--;
        for (Id<LirNode> side : group.own) {
          if (side) gain += 1 - costOfItem(side, side == sides[0]);
        }
        break;
    }
  }
  // Other phis may have the same values already.
  return gain > 0 || (taker.latch && gain == 0 && taker.firstGroup == end);
}

/// Adds the tree of what the nodes take, if it can become one group.
void addTree(GroupState& state, Taker& taker) {
  taker.firstGroup = state.groups.size();
  Sides values{};
  for (size_t i = 0; i < size_t(state.shape.count); i++) {
    if (!taker.areValues) countUses(state, taker.nodes[i], 1);
    values[i] = takenValue(state, taker, taker.nodes[i]);
  }
  taker.group = addGroup(state, values, taker.last ? taker.nodes : Sides{});
  if (taker.last) {
    for (Id<LirNode> store : state.used(taker.nodes)) state.values[store].group = taker.group;
  }
  if (!canStand(state)) dropTree(state, taker);
}

/// Lets groups take the phis of the takers as they are.
void findPhiSides(GroupState& state) {
  state.phis.clear();
  for (size_t i = 0; i < state.takers.size(); i++) {
    const Taker& taker = state.takers[i];
    if (!taker.latch || taker.isRefused) continue;
    for (int32_t j = 0; j < state.shape.count; j++) {
      state.phis.add(taker.nodes[size_t(j)], {int(i), j});
    }
  }
}

/// Whether all take what the same operation gives, in one block. Mere copies stay as they are:
/// groups have to wait for memory that was written in single pieces.
bool takeSameOperation(const GroupState& state, const Taker& taker) {
  Id<LirNode> first = takenValue(state, taker, taker.nodes[0]);
  return std::ranges::all_of(state.used(taker.nodes), [&](Id<LirNode> node) {
    Id<LirNode> value = takenValue(state, taker, node);
    return areAlike(state, state.at(first), state.at(value)) &&
           state.values[value].block == state.values[first].block;
  });
}

/// Finds values that groups take one by one, each for all sides, and that are computed alike.
bool findLooseValues(GroupState& state) {
  if (state.shape.count == 2) return false;
  std::vector<Id<LirNode>> values;
  for (const Group& group : state.groups) {
    const GroupedValue& value = state.values[group.sides[0]];
    if (group.form == Group::Form::Join && isOne(state, group.sides) && value.group < 0 &&
        value.position >= 0) {
      values.push_back(group.sides[0]);
    }
  }
  auto count = size_t(state.shape.count);
  size_t before = state.takers.size();
  for (size_t i = 0; i + count <= values.size();) {
    Taker taker{.areValues = true, .block = state.block};
    std::copy_n(values.begin() + ptrdiff_t(i), count, taker.nodes.begin());
    bool isKnown =
        std::ranges::find(state.takers, taker.nodes, &Taker::nodes) != state.takers.end();
    bool isFound = !isKnown && takeSameOperation(state, taker);
    if (isFound) state.takers.push_back(taker);
    i += isFound ? count : 1;
  }
  return state.takers.size() > before;
}

void addTrees(GroupState& state) {
  findPhiSides(state);
  Set<Id<LirNode>> taken;
  size_t next = 0;
  do {
    for (; next < state.takers.size(); next++) {
      Taker& taker = state.takers[next];
      if (state.groups.size() >= maximumGroups) return;
      if (taker.isRefused || taken.contains(taker.nodes[0])) continue;
      addTree(state, taker);
      if (taker.group < 0) continue;
      for (Id<LirNode> node : state.used(taker.nodes)) taken.add(node);
    }
  } while (findLooseValues(state));
}

/// Refuses trees that save nothing, and phis that have none: others may rely on them. False when
/// there are such ones.
bool judgeTrees(GroupState& state) {
  bool isSettled = true;
  size_t end = state.groups.size();
  for (size_t i = state.takers.size(); i-- > 0;) {
    Taker& taker = state.takers[i];
    if (taker.isRefused || (taker.group < 0 && !taker.latch)) continue;
    taker.isRefused = taker.group < 0 || !isWorthwhile(state, taker, end);
    isSettled &= !taker.isRefused;
    if (taker.group >= 0) end = taker.firstGroup;
  }
  return isSettled;
}

/// Finds the trees that save something. What one of them needs may come for nothing when another
/// one has it, so that all are looked at together.
bool chooseTrees(GroupState& state) {
  for (addTrees(state); !judgeTrees(state); addTrees(state)) {
    for (size_t i = state.takers.size(); i-- > 0;) {
      if (state.takers[i].group >= 0) dropTree(state, state.takers[i]);
    }
  }
  return !state.groups.empty() && canStand(state);
}

void addTaker(GroupState& state, const Taker& taker) {
  Id<LirNode> value = takenValue(state, taker, taker.nodes[0]);
  state.found[state.values[value].block].push_back(taker);
}

/// Finds neighbouring phis of a loop.
void findPhis(GroupState& state, const NaturalLoop& loop) {
  std::optional<LoopWays> ways = findLoopWays(state.optimizer, loop);
  if (!ways) return;
  const std::vector<Id<LirBlock>>& blocks = state.optimizer.graph.blocks;
  std::vector<Id<LirNode>> phis;
  for (Id<LirNode> phi : lirBlockPhis(state.optimizer.module, blocks[size_t(loop.header)])) {
    if (state.at(phi).type == state.shape.item) phis.push_back(phi);
  }
  auto count = size_t(state.shape.count);
  for (size_t i = 0; i + count <= phis.size();) {
    Taker taker{.block = blocks[size_t(loop.header)], .latch = blocks[size_t(ways->latch)]};
    std::copy_n(phis.begin() + ptrdiff_t(i), count, taker.nodes.begin());
    bool isFound = takeSameOperation(state, taker);
    if (isFound) addTaker(state, taker);
    i += isFound ? count : 1;
  }
}

/// Makes a block the current one.
void enterBlock(GroupState& state, Id<LirBlock> block) {
  state.block = block;
  state.nodes = nodesOf(state.optimizer, block);
  for (size_t i = 0; i < state.nodes.size(); i++) {
    state.values[state.nodes[i]].position = int32_t(i);
  }
  state.loops = state.values[state.nodes.back()].loops;
}

void leaveBlock(GroupState& state) {
  for (Id<LirNode> node : state.nodes) {
    state.values[node].position = -1;
    state.values[node].group = -1;
  }
}

/// Finds stores to neighbouring places that can become one.
void findStores(GroupState& state) {
  std::vector<Id<LirNode>> stores;
  std::ranges::copy_if(state.nodes, std::back_inserter(stores),
                       [&](Id<LirNode> id) { return isPlainAccess(state, id, LirOpKind::Store); });
  auto count = size_t(state.shape.count);
  if (stores.size() < count) return;
  std::ranges::sort(stores, {}, [&](Id<LirNode> id) {
    SplitAddress address = splitAddress(state.optimizer, state.at(id).b);
    return std::tuple(address.base, address.offset, state.values[id].position);
  });
  for (size_t i = 0; i + count <= stores.size(); i++) {
    Taker taker{.block = state.block};
    std::copy_n(stores.begin() + ptrdiff_t(i), count, taker.nodes.begin());
    bool areSuccessive = true;
    for (size_t j = 1; j < count; j++) {
      areSuccessive &= areNeighbours(state, stores[i + j - 1], stores[i + j]);
    }
    if (!areSuccessive || !takeSameOperation(state, taker) || !canWait(state, taker.nodes))
      continue;
    taker.last = state.nodes[size_t(state.lastOf(taker.nodes))];
    addTaker(state, taker);
  }
}

bool groupBlock(GroupState& state, Id<LirBlock> block) {
  std::vector<Taker>* found = state.found.find(block);
  if (found == nullptr) return false;
  enterBlock(state, block);
  state.groups.clear();
  state.takers = std::move(*found);
  bool changed = chooseTrees(state);
  if (changed) writeGroupBlock(state);
  leaveBlock(state);
  return changed;
}

/// Counts what needs each value while its loop runs.
void countAllUses(GroupState& state) {
  LowIrModule& module = state.optimizer.module;
  auto count = [&](Id<LirNode> value, Id<LirBlock> user) {
    state.values[value].uses += state.loopsAround[user] >= state.values[value].loops;
  };
  for (Id<LirBlock> block : currentBlocks(state.optimizer)) {
    for (Id<LirNode> id : nodesOf(state.optimizer, block)) {
      const LirNode& node = state.at(id);
      if (node.kind != LirOpKind::Phi) {
        for (Id<LirNode> value : lirUsedValues(module, node)) count(value, block);
        continue;
      }
      for (int64_t i = 0; i < node.blocks.count; i++) {
        count(lirOperand(module, node, i), lirBlocks(module, node)[size_t(i)]);
      }
    }
  }
}

/// Whether a block has enough stores or phis for a group.
bool mayHaveGroups(const LirOptimizer& optimizer, const GroupShape& shape, LirOpKind kind) {
  return std::ranges::any_of(currentBlocks(optimizer), [&](Id<LirBlock> block) {
    return std::ranges::count_if(optimizer.module.blocks[block].nodes, [&](Id<LirNode> id) {
             const LirNode& node = nodeAt(optimizer, id);
             return node.kind == kind && node.type == shape.item;
           }) >= shape.count;
  });
}

}  // namespace

bool groupValues(LirOptimizer& optimizer, const GroupShape& shape) {
  // Pairs save too little to let a loop wait for their parts.
  bool hasPhis = shape.count > 2 && mayHaveGroups(optimizer, shape, LirOpKind::Phi);
  if (!hasPhis && !mayHaveGroups(optimizer, shape, LirOpKind::Store)) return false;
  if (hasPhis) splitEdgesIntoPhiBlocks(optimizer);  // what only others need leaves the loop there
  GroupState state{optimizer, shape};
  optimizer.functionNodes.moveTo(optimizer.module, optimizer.function);
  state.values.restart({});
  buildBlockGraph(optimizer);
  std::vector<NaturalLoop> loops = findLoops(optimizer, computeDominators(optimizer));
  for (Id<LirBlock> block : currentBlocks(optimizer)) state.loopsAround.add(block, 0);
  for (const NaturalLoop& loop : loops) {
    for (int block : loop.blocks) state.loopsAround[optimizer.graph.blocks[size_t(block)]]++;
  }
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      state.values[node].block = block;
      state.values[node].loops = state.loopsAround[block];
    }
  }
  countAllUses(state);
  findSlots(state.slots);
  findEscapes(state.slots);
  if (hasPhis) {
    for (const NaturalLoop& loop : loops) findPhis(state, loop);
  }
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    enterBlock(state, block);
    findStores(state);
    leaveBlock(state);
  }
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) changed |= groupBlock(state, block);
  forgetSlots(state.slots);
  if (changed) finishGroups(state);
  return changed || hasPhis;
}

}  // namespace rung
