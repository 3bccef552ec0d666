#include <algorithm>
#include <array>

#include "liropt/passes.h"
#include "liropt/tracked_slots.h"

// Numbers that go to neighbouring places, and come from the same operations, can be computed at
// once, each in its part of a register. A tree of such groups hangs at each group of stores. What
// the sides do not have in common is joined first; what others need is taken out of the groups.
namespace rung {
namespace {

constexpr int maximumDepth = 16;
constexpr size_t maximumGroups = 400;  // in a block
constexpr int maximumDistance = 400;   // between the sides, in nodes

/// Numbers of one type; a place that the groups of the pass do not have is none.
using Sides = std::array<Id<LirNode>, 4>;

/// Values of the block that become one.
struct Group {
  enum class Form : uint8_t { Join, Load, Operation };

  Sides sides{};
  Form form = Form::Join;
  /// Of an operation: sides that no other group computes, each once; the others are none. From here
  /// the rest of the function takes them.
  Sides own{};
  int a = -1;  // of an operation: the groups that it takes
  int b = -1;
  Id<LirNode> node{};

  // It comes in front of the node at `place`.
  bool isPlaced = false;
  bool isVisited = false;
  int place = 0;
  int checkedPlace = -1;  // that suits all who read a side
};

/// Stores side by side, in the order of their places.
struct StoreGroup {
  Sides stores{};
  bool isRefused = false;  // would save nothing
  int group = -1;          // that becomes their value; -1: the stores stay
  size_t firstGroup = 0;   // that no earlier tree has
};

/// What the pass knows of a value.
struct GroupedValue {
  int32_t position = -1;     // in the current block; -1: elsewhere
  int32_t loops = 0;         // around it
  int32_t uses = 0;          // in the function
  int32_t usesInGroups = 0;  // by what becomes a part of groups
  // The operation that computes it with others, who take it from there; of a store: its tree.
  int32_t group = -1;
};

struct GroupState {
  LirOptimizer& optimizer;
  const GroupShape& shape;
  SlotState slots{optimizer};
  FunctionColumn<GroupedValue> values{optimizer.functionNodes};

  // The current block.
  std::vector<Id<LirNode>> nodes{};
  std::vector<Group> groups{};
  std::vector<int> order{};  // of the groups, those that others take first
  std::vector<StoreGroup> stores{};
  int32_t loops = 0;  // around it

  const LirNode& at(Id<LirNode> id) const { return nodeAt(optimizer, id); }
  std::span<const Id<LirNode>> used(const Sides& sides) const {
    return std::span(sides).first(size_t(shape.count));
  }
  int lastOf(const Sides& sides) const {
    int last = -1;
    for (Id<LirNode> side : used(sides)) last = std::max(last, values[side].position);
    return last;
  }
  bool holdsIntegers() const { return shape.item == LirValueType::Int32; }
};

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

bool isOne(const GroupState& state, const Sides& sides) {
  return std::ranges::all_of(state.used(sides),
                             [&sides](Id<LirNode> side) { return side == sides[0]; });
}

/// The most that the values have in common. `waiting` are the stores of the tree.
Group::Form formOf(GroupState& state, const Sides& sides, const Sides& waiting, int depth) {
  std::span<const Id<LirNode>> used = state.used(sides);
  const LirNode& first = state.at(sides[0]);
  auto isElsewhere = [&](Id<LirNode> side) { return state.values[side].position < 0; };
  if (isOne(state, sides) || std::ranges::any_of(used, isElsewhere)) return Group::Form::Join;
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
void dropTree(GroupState& state, StoreGroup& stores) {
  for (size_t i = stores.firstGroup; i < state.groups.size(); i++) {
    leaveSides(state, state.groups[i]);
  }
  state.groups.resize(stores.firstGroup);
  for (Id<LirNode> store : state.used(stores.stores)) {
    countUses(state, store, -1);
    state.values[store].group = -1;
  }
  stores.group = -1;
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
  return std::ranges::all_of(state.stores, [&](const StoreGroup& stores) {
    return stores.group < 0 ||
           state.groups[size_t(stores.group)].place <= state.lastOf(stores.stores);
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
    cost += !isSame && state.values[side].group >= 0;
    cost += state.holdsIntegers() && state.at(side).kind != LirOpKind::Load;
  }
  return cost;
}

/// Whether the groups from one to another and their store save instructions.
bool isWorthwhile(const GroupState& state, size_t begin, size_t end) {
  auto isNeededAlone = [&](Id<LirNode> value) {
    return state.values[value].uses > state.values[value].usesInGroups;
  };
  int gain = state.shape.count - 1;
  for (size_t i = begin; i < end; i++) {
    const Group& group = state.groups[i];
    std::span<const Id<LirNode>> sides = state.used(group.sides);
    switch (group.form) {
      case Group::Form::Join: gain -= costOfJoin(state, group); break;
      case Group::Form::Load: gain -= std::ranges::any_of(sides, isNeededAlone); break;
      case Group::Form::Operation:
        gain--;
        for (Id<LirNode> side : group.own) {
          if (!side) continue;
          gain++;
          if (isNeededAlone(side)) gain -= int(side != sides[0]) + int(state.holdsIntegers());
        }
        break;
    }
  }
  return gain > 0;
}

/// Adds the tree of the stores, if they can become one.
void addTree(GroupState& state, StoreGroup& stores) {
  if (!canWait(state, stores.stores)) return;
  stores.firstGroup = state.groups.size();
  Sides values{};
  for (size_t i = 0; i < size_t(state.shape.count); i++) {
    countUses(state, stores.stores[i], 1);
    values[i] = state.at(stores.stores[i]).a;
  }
  stores.group = addGroup(state, values, stores.stores);
  for (Id<LirNode> store : state.used(stores.stores)) state.values[store].group = stores.group;
  if (!canStand(state)) dropTree(state, stores);
}

/// Finds the trees that save something. What one of them needs may come for nothing when another
/// one has it, so that all are looked at together.
bool chooseTrees(GroupState& state) {
  for (bool isSettled = false; !isSettled;) {
    Set<Id<LirNode>> taken;
    for (StoreGroup& stores : state.stores) {
      if (state.groups.size() >= maximumGroups) break;
      if (stores.isRefused || taken.contains(stores.stores[0])) continue;
      addTree(state, stores);
      if (stores.group < 0) continue;
      for (Id<LirNode> store : state.used(stores.stores)) taken.add(store);
    }
    isSettled = true;
    size_t end = state.groups.size();
    for (size_t i = state.stores.size(); i-- > 0;) {
      StoreGroup& stores = state.stores[i];
      if (stores.group < 0) continue;
      stores.isRefused = !isWorthwhile(state, stores.firstGroup, end);
      isSettled &= !stores.isRefused;
      end = stores.firstGroup;
    }
    for (size_t i = state.stores.size(); !isSettled && i-- > 0;) {
      if (state.stores[i].group >= 0) dropTree(state, state.stores[i]);
    }
  }
  return !state.groups.empty() && canStand(state);
}

// --- Writing ---

/// Where the nodes of a group go.
struct GroupWriter {
  GroupState& state;
  std::vector<Id<LirNode>>& place;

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
  if (int source = state.values[value].group; source >= 0) {
    // Its replacement stands there already; for integers that is a copy of the bits.
    Id<LirNode> taken = state.optimizer.replacement[value];
    return state.holdsIntegers() ? state.at(taken).a : taken;
  }
  if (!state.holdsIntegers()) return value;
  return writer.add(LirOpKind::BitCast, LirValueType::Float32, value);
}

Id<LirNode> writeJoin(GroupWriter& writer, const Sides& sides) {
  const GroupShape& shape = writer.state.shape;
  bool isSame = isOne(writer.state, sides);
  if (int source = writer.state.values[sides[0]].group;
      isSame && source >= 0 && shape.item != LirValueType::Float64) {
    const Group& group = writer.state.groups[size_t(source)];
    auto number = std::ranges::find(group.own, sides[0]) - group.own.begin();
    return writer.add(LirOpKind::GroupItem, shape.group, group.node, {}, int32_t(number));
  }
  Sides items{};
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
  Id<LirNode> lower = join(LirValueType::ShortPair, items[0], items[1]);
  return join(shape.group, lower, join(LirValueType::ShortPair, items[2], items[3]));
}

Id<LirNode> writeOperation(GroupWriter& writer, const Group& group) {
  GroupState& state = writer.state;
  const LirNode& side = state.at(group.sides[0]);
  Id<LirNode> a = state.groups[size_t(group.a)].node;
  Id<LirNode> b = group.b >= 0 ? state.groups[size_t(group.b)].node : Id<LirNode>{};
  if (!state.holdsIntegers()) return writer.add(side.kind, state.shape.group, a, b);
  int64_t shift = b ? 0 : state.at(side.b).immediate;
  Id<LirNode> id = writer.add(LirOpKind::EachInteger, state.shape.group, a, b, int32_t(side.kind));
  nodeAt(state.optimizer, id).immediate = shift;
  return id;
}

/// Takes the sides out of an operation, for others who need them.
void writeItems(GroupWriter& writer, const Group& group) {
  GroupState& state = writer.state;
  for (int32_t i = 0; i < state.shape.count; i++) {
    if (!group.own[size_t(i)]) continue;
    Id<LirNode> taken =
        writer.add(LirOpKind::GroupItem, itemType(state.shape.group), group.node, {}, i);
    if (state.holdsIntegers()) taken = writer.add(LirOpKind::BitCast, state.shape.item, taken);
    state.optimizer.replacement[group.own[size_t(i)]] = taken;
  }
}

/// Makes the nodes that stand for the groups. `added` has what comes in front of each node.
void writeGroups(GroupState& state, std::vector<std::vector<Id<LirNode>>>& added, size_t start) {
  for (int number : state.order) {
    Group& group = state.groups[size_t(number)];
    GroupWriter writer{state, added[std::max(start, size_t(group.place))]};
    switch (group.form) {
      case Group::Form::Join: group.node = writeJoin(writer, group.sides); break;
      case Group::Form::Load:
        group.node = writer.add(LirOpKind::Load, state.shape.group, Id(state.at(group.sides[0]).a));
        break;
      case Group::Form::Operation:
        group.node = writeOperation(writer, group);
        writeItems(writer, group);
        break;
    }
  }
}

void writeBlock(GroupState& state, Id<LirBlock> block) {
  LirOptimizer& optimizer = state.optimizer;
  auto isFirstNode = [&](Id<LirNode> id) {
    return state.at(id).kind == LirOpKind::Phi || !hasPlaceInBlock(state.at(id).kind);
  };
  auto start = size_t(std::find_if_not(state.nodes.begin(), state.nodes.end(), isFirstNode) -
                      state.nodes.begin());
  std::vector<std::vector<Id<LirNode>>> added(state.nodes.size() + 1);  // by the node behind them
  writeGroups(state, added, start);
  Set<Id<LirNode>> removed;
  for (const StoreGroup& stores : state.stores) {
    if (stores.group < 0) continue;
    Id<LirNode> address = state.at(stores.stores[0]).b;
    Id<LirNode> last = state.nodes[size_t(state.lastOf(stores.stores))];
    for (Id<LirNode> store : state.used(stores.stores)) {
      if (store != last) removed.add(store);
    }
    LirNode& store = nodeAt(optimizer, last);
    store.b = address;
    store.a = state.groups[size_t(stores.group)].node;
    store.type = state.shape.group;
    store.code = 0;
  }
  std::vector<Id<LirNode>> result;
  for (size_t i = 0; i < state.nodes.size(); i++) {
    result.insert(result.end(), added[i].begin(), added[i].end());
    if (!removed.contains(state.nodes[i])) result.push_back(state.nodes[i]);
  }
  nodesOf(optimizer, block) = std::move(result);
}

/// Whether all store what the same operation gives. Mere copies stay as they are: groups have to
/// wait for memory that was written in single pieces.
bool storeSameOperation(const GroupState& state, const Sides& stores) {
  const LirNode& first = state.at(state.at(stores[0]).a);
  return std::ranges::all_of(state.used(stores), [&](Id<LirNode> store) {
    return areAlike(state, first, state.at(state.at(store).a));
  });
}

/// Finds stores to neighbouring places.
void findStores(GroupState& state) {
  state.stores.clear();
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
    StoreGroup group;
    std::copy_n(stores.begin() + ptrdiff_t(i), count, group.stores.begin());
    bool areSuccessive = true;
    for (size_t j = 1; j < count; j++) {
      areSuccessive &= areNeighbours(state, stores[i + j - 1], stores[i + j]);
    }
    if (areSuccessive && storeSameOperation(state, group.stores)) state.stores.push_back(group);
  }
}

bool groupBlock(GroupState& state, Id<LirBlock> block) {
  state.nodes = nodesOf(state.optimizer, block);
  state.groups.clear();
  for (size_t i = 0; i < state.nodes.size(); i++) {
    state.values[state.nodes[i]].position = int32_t(i);
  }
  state.loops = state.values[state.nodes.back()].loops;
  findStores(state);
  bool changed = chooseTrees(state);
  if (changed) writeBlock(state, block);
  for (Id<LirNode> node : state.nodes) {
    state.values[node].position = -1;
    state.values[node].group = -1;
  }
  return changed;
}

/// Whether a block has enough stores for a group.
bool storesGroups(const LirOptimizer& optimizer, const GroupShape& shape) {
  return std::ranges::any_of(currentBlocks(optimizer), [&](Id<LirBlock> block) {
    return std::ranges::count_if(optimizer.module.blocks[block].nodes, [&](Id<LirNode> id) {
             const LirNode& node = nodeAt(optimizer, id);
             return node.kind == LirOpKind::Store && node.type == shape.item;
           }) >= shape.count;
  });
}

}  // namespace

bool groupValues(LirOptimizer& optimizer, const GroupShape& shape) {
  if (!storesGroups(optimizer, shape)) return false;
  GroupState state{optimizer, shape};
  optimizer.functionNodes.moveTo(optimizer.module, optimizer.function);
  state.values.restart({});
  buildBlockGraph(optimizer);
  forEachUse(optimizer, [&](Id<LirNode> value, Id<LirNode>) { state.values[value].uses++; });
  for (const NaturalLoop& loop : findLoops(optimizer, computeDominators(optimizer))) {
    for (int block : loop.blocks) {
      for (Id<LirNode> node : nodesAt(optimizer, block)) {
        state.values[node].loops++;
      }
    }
  }
  findSlots(state.slots);
  findEscapes(state.slots);
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) changed |= groupBlock(state, block);
  forgetSlots(state.slots);
  return changed;
}

}  // namespace rung
