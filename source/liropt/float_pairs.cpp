#include <algorithm>

#include "liropt/passes.h"
#include "liropt/tracked_slots.h"

// Two floats that go to neighbouring places, and come from the same operations, can be computed at
// once, each in its half of a register. A tree of such pairs hangs at each pair of stores. What the
// two sides do not have in common is joined first; what others need is taken out of the pairs.
namespace rung {
namespace {

constexpr int maximumDepth = 16;
constexpr size_t maximumPairs = 400;  // in a block
constexpr int maximumDistance = 400;  // between the two sides, in nodes

/// Two values of the block that become one.
struct Pair {
  enum class Form : uint8_t { Join, Load, Operation };

  Id<LirNode> first{};
  Id<LirNode> second{};
  Form form = Form::Join;
  int a = -1;  // of an operation: the pairs that it takes
  int b = -1;
  Id<LirNode> node{};
};

/// Two stores side by side, in the order of their places.
struct StorePair {
  Id<LirNode> first{};
  Id<LirNode> second{};
  bool isRefused = false;  // would save nothing
  int pair = -1;           // that becomes its value; -1: the stores stay
  size_t firstPair = 0;    // that no earlier tree has
};

/// What the pass knows of a value.
struct PairedValue {
  int32_t position = -1;     // in the current block; -1: elsewhere
  int32_t loops = 0;         // around it
  int32_t uses = 0;          // in the function
  int32_t usesInPairs = 0;   // by what becomes a part of pairs
  bool isOperation = false;  // a side of a pair that is computed; others take it from there
};

struct PairState {
  LirOptimizer& optimizer;
  SlotState slots{optimizer};
  FunctionColumn<PairedValue> values{optimizer.functionNodes};

  // The current block.
  std::vector<Id<LirNode>> nodes{};
  std::vector<Pair> pairs{};
  std::vector<StorePair> stores{};
  int32_t loops = 0;  // around it

  const LirNode& at(Id<LirNode> id) const { return nodeAt(optimizer, id); }
  int lastOf(const Pair& pair) const {
    return std::max(values[pair.first].position, values[pair.second].position);
  }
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
Id<LirNode> privateParameter(const PairState& state, Id<LirNode> address) {
  address = addressRoot(state.optimizer, address);
  const LirNode& base = state.at(address);
  const std::vector<ParameterFacts>& facts =
      state.optimizer.facts[state.optimizer.function].parameters;
  bool isPrivate = base.kind == LirOpKind::Parameter && size_t(base.immediate) < facts.size() &&
                   facts[size_t(base.immediate)].isPrivate;
  return isPrivate ? address : Id<LirNode>{};
}

bool areApart(PairState& state, const Range& x, const Range& y) {
  SplitAddress a = splitAddress(state.optimizer, x.address);
  SplitAddress b = splitAddress(state.optimizer, y.address);
  if (a.base == b.base) return a.offset + x.size <= b.offset || b.offset + y.size <= a.offset;
  if (x.type != LirValueType::None && y.type != LirValueType::None && x.type != y.type) return true;
  return state.slots.find(x.address) != state.slots.find(y.address) ||
         privateParameter(state, x.address) != privateParameter(state, y.address);
}

/// Whether the node leaves the memory alone, and with `isRead` does not read it either.
bool sparesMemory(PairState& state, Id<LirNode> id, const Range& range, bool isRead) {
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

/// Whether the access of the earlier node can wait until the later one. `except` waits, too.
bool canWait(PairState& state, Id<LirNode> x, Id<LirNode> y, Id<LirNode> except = {}) {
  auto [first, last] = std::minmax({state.values[x].position, state.values[y].position});
  if (last - first > maximumDistance) return false;
  const LirNode& waiting = state.at(state.nodes[size_t(first)]);
  for (int i = first + 1; i < last; i++) {
    Id<LirNode> between = state.nodes[size_t(i)];
    bool isRead = waiting.kind == LirOpKind::Store;
    if (between != except && !sparesMemory(state, between, rangeOf(waiting), isRead)) return false;
  }
  return true;
}

bool isPlainAccess(const LirNode& node, LirOpKind kind) {
  return node.kind == kind && node.type == LirValueType::Float64 && !isMarked(node);
}

bool areNeighbours(const PairState& state, Id<LirNode> first, Id<LirNode> second) {
  SplitAddress a = splitAddress(state.optimizer, rangeOf(state.at(first)).address);
  SplitAddress b = splitAddress(state.optimizer, rangeOf(state.at(second)).address);
  return a.base == b.base && a.offset + sizeOf(LirValueType::Float64) == b.offset;
}

// --- Trees ---

bool isPairOperation(const LirNode& node) {
  return node.type == LirValueType::Float64 &&
         (lirOpGroups[node.kind] == LirOpGroup::Floats || node.kind == LirOpKind::FloatNegate);
}

/// How well two values go together.
int likeness(const PairState& state, Id<LirNode> first, Id<LirNode> second) {
  if (first == second) return 2;
  const LirNode& a = state.at(first);
  const LirNode& b = state.at(second);
  if (a.kind != b.kind) return 0;
  if (a.kind == LirOpKind::Load) return areNeighbours(state, first, second) ? 3 : 0;
  return isPairOperation(a) || a.kind == LirOpKind::FloatConstant ? 2 : 0;
}

/// Notes that a node becomes a part of pairs, or with -1 that it does not.
void countUses(PairState& state, Id<LirNode> user, int difference) {
  for (Id<LirNode> value : lirUsedValues(state.optimizer.module, state.at(user))) {
    state.values[value].usesInPairs += difference;
  }
}

void markOperation(PairState& state, Id<LirNode> first, Id<LirNode> second, bool isOperation) {
  for (Id<LirNode> side : {first, second}) {
    state.values[side].isOperation = isOperation;
    countUses(state, side, isOperation ? 1 : -1);
  }
}

/// The most that the two values have in common. `waiting` is the earlier store of the tree.
Pair::Form formOf(PairState& state, Id<LirNode> first, Id<LirNode> second, Id<LirNode> waiting,
                  int depth) {
  const PairedValue& x = state.values[first];
  const PairedValue& y = state.values[second];
  const LirNode& a = state.at(first);
  const LirNode& b = state.at(second);
  if (first == second || x.position < 0 || y.position < 0 || a.kind != b.kind) {
    return Pair::Form::Join;
  }
  if (a.kind == LirOpKind::Load) {
    bool isPossible = isPlainAccess(a, LirOpKind::Load) && isPlainAccess(b, LirOpKind::Load) &&
                      areNeighbours(state, first, second) && canWait(state, first, second, waiting);
    return isPossible ? Pair::Form::Load : Pair::Form::Join;
  }
  bool isPossible = isPairOperation(a) && isPairOperation(b) && !x.isOperation && !y.isOperation &&
                    depth < maximumDepth && state.pairs.size() < maximumPairs;
  return isPossible ? Pair::Form::Operation : Pair::Form::Join;
}

/// Adds the pair of two values behind all that it needs.
int addPair(PairState& state, Id<LirNode> first, Id<LirNode> second, Id<LirNode> waiting,
            int depth = 0) {
  auto known = std::find_if(state.pairs.begin(), state.pairs.end(), [&](const Pair& pair) {
    return pair.first == first && pair.second == second;
  });
  if (known != state.pairs.end()) return int(known - state.pairs.begin());
  Pair pair{first, second, formOf(state, first, second, waiting, depth)};
  if (pair.form == Pair::Form::Operation) {
    markOperation(state, first, second, true);
    const LirNode& a = state.at(first);
    auto [kind, x, y] = std::tuple(a.kind, state.at(second).a, state.at(second).b);
    if (isCommutative(kind) && likeness(state, a.a, y) + likeness(state, a.b, x) >
                                   likeness(state, a.a, x) + likeness(state, a.b, y)) {
      std::swap(x, y);
    }
    pair.a = addPair(state, a.a, x, waiting, depth + 1);
    if (a.b) pair.b = addPair(state, a.b, y, waiting, depth + 1);
  }
  state.pairs.push_back(pair);
  return int(state.pairs.size()) - 1;
}

/// Of the last tree.
void dropTree(PairState& state, StorePair& stores) {
  for (size_t i = stores.firstPair; i < state.pairs.size(); i++) {
    const Pair& pair = state.pairs[i];
    if (pair.form == Pair::Form::Operation) markOperation(state, pair.first, pair.second, false);
  }
  state.pairs.resize(stores.firstPair);
  for (Id<LirNode> store : {stores.first, stores.second}) countUses(state, store, -1);
  stores.pair = -1;
}

/// Whether everybody else who needs a side of the operation comes behind both.
bool isReadLater(const PairState& state, const Pair& pair, const StorePair& stores) {
  auto [first, last] =
      std::minmax({state.values[pair.first].position, state.values[pair.second].position});
  if (last - first > maximumDistance) return false;
  Id<LirNode> early = state.nodes[size_t(first)];
  for (int i = first + 1; i <= last; i++) {
    Id<LirNode> id = state.nodes[size_t(i)];
    if (state.values[id].isOperation || id == stores.first || id == stores.second) continue;
    for (Id<LirNode> value : lirUsedValues(state.optimizer.module, state.at(id))) {
      if (value == early) return false;
    }
  }
  return true;
}

/// Whether each pair can stand where its sides are. Those from `firstNew` on were not looked at.
bool canStand(const PairState& state, size_t firstNew, const StorePair& stores) {
  for (size_t i = 0; i < state.pairs.size(); i++) {
    const Pair& pair = state.pairs[i];
    if (pair.form == Pair::Form::Join) {
      // It would need a value before that is taken out of its pair.
      if (state.values[pair.first].isOperation || state.values[pair.second].isOperation) {
        return false;
      }
    } else if (i >= firstNew && pair.form == Pair::Form::Operation &&
               !isReadLater(state, pair, stores)) {
      return false;
    }
  }
  return true;
}

/// Whether the pairs from one to another and their store save instructions.
bool isWorthwhile(const PairState& state, size_t begin, size_t end) {
  auto isNeededAlone = [&](Id<LirNode> value) {
    return state.values[value].uses > state.values[value].usesInPairs;
  };
  auto leavesLoop = [&](Id<LirNode> value) {
    return state.at(value).kind == LirOpKind::FloatConstant ||
           state.values[value].loops < state.loops;
  };
  int gain = 1;
  for (size_t i = begin; i < end; i++) {
    const Pair& pair = state.pairs[i];
    switch (pair.form) {
      case Pair::Form::Join: gain -= !leavesLoop(pair.first) || !leavesLoop(pair.second); break;
      case Pair::Form::Load: gain -= isNeededAlone(pair.first) || isNeededAlone(pair.second); break;
      case Pair::Form::Operation: gain += 1 - isNeededAlone(pair.second); break;
    }
  }
  return gain > 0;
}

/// Of the two stores, the one that has to wait for the other.
Id<LirNode> earlierStore(const PairState& state, const StorePair& stores) {
  bool isFirst = state.values[stores.first].position < state.values[stores.second].position;
  return isFirst ? stores.first : stores.second;
}

/// Adds the tree of the stores, if they can become one.
void addTree(PairState& state, StorePair& stores) {
  if (!canWait(state, stores.first, stores.second)) return;
  stores.firstPair = state.pairs.size();
  for (Id<LirNode> store : {stores.first, stores.second}) countUses(state, store, 1);
  stores.pair = addPair(state, state.at(stores.first).a, state.at(stores.second).a,
                        earlierStore(state, stores));
  if (!canStand(state, stores.firstPair, stores)) dropTree(state, stores);
}

/// Finds the trees that save something. What one of them needs may come for nothing when another
/// one has it, so that all are looked at together.
bool chooseTrees(PairState& state) {
  for (bool isSettled = false; !isSettled;) {
    Id<LirNode> taken{};
    for (StorePair& stores : state.stores) {
      if (state.pairs.size() >= maximumPairs) break;
      if (stores.isRefused || stores.first == taken) continue;
      addTree(state, stores);
      if (stores.pair >= 0) taken = stores.second;
    }
    isSettled = true;
    size_t end = state.pairs.size();
    for (size_t i = state.stores.size(); i-- > 0;) {
      StorePair& stores = state.stores[i];
      if (stores.pair < 0) continue;
      stores.isRefused = !isWorthwhile(state, stores.firstPair, end);
      isSettled &= !stores.isRefused;
      end = stores.firstPair;
    }
    for (size_t i = state.stores.size(); !isSettled && i-- > 0;) {
      if (state.stores[i].pair >= 0) dropTree(state, state.stores[i]);
    }
  }
  return !state.pairs.empty();
}

// --- Writing ---

/// Makes the node that stands for both sides.
Id<LirNode> writePair(PairState& state, const Pair& pair) {
  LowIrModule& module = state.optimizer.module;
  constexpr LirValueType type = LirValueType::FloatPair;
  const LirNode& side = state.at(pair.first);
  switch (pair.form) {
    case Pair::Form::Join:
      return lirAppendNode(module, LirOpKind::JoinFloats, type, pair.first, pair.second);
    case Pair::Form::Load: return lirAppendNode(module, LirOpKind::Load, type, side.a);
    case Pair::Form::Operation: {
      Id<LirNode> b = pair.b >= 0 ? state.pairs[size_t(pair.b)].node : Id<LirNode>{};
      return lirAppendNode(module, side.kind, type, state.pairs[size_t(pair.a)].node, b);
    }
  }
  failCheck("unknown form");
}

/// Makes the nodes of the pairs, each behind the later one of its sides.
void writePairs(PairState& state, std::vector<std::vector<Id<LirNode>>>& added, size_t start) {
  LirOptimizer& optimizer = state.optimizer;
  for (Pair& pair : state.pairs) {
    std::vector<Id<LirNode>>& place = added[std::max(start, size_t(state.lastOf(pair) + 1))];
    pair.node = writePair(state, pair);
    place.push_back(pair.node);
    if (pair.form != Pair::Form::Operation) continue;
    for (int item : {0, 1}) {
      Id<LirNode> taken =
          lirAppendNode(optimizer.module, LirOpKind::PairItem, LirValueType::Float64, pair.node);
      nodeAt(optimizer, taken).code = item;
      growNodeTables(optimizer);
      optimizer.replacement[item == 0 ? pair.first : pair.second] = taken;
      place.push_back(taken);
    }
  }
}

void writeBlock(PairState& state, Id<LirBlock> block) {
  LirOptimizer& optimizer = state.optimizer;
  auto isFirstNode = [&](Id<LirNode> id) {
    return state.at(id).kind == LirOpKind::Phi || !hasPlaceInBlock(state.at(id).kind);
  };
  auto start = size_t(std::find_if_not(state.nodes.begin(), state.nodes.end(), isFirstNode) -
                      state.nodes.begin());
  std::vector<std::vector<Id<LirNode>>> added(state.nodes.size() + 1);  // by the node behind them
  writePairs(state, added, start);
  Set<Id<LirNode>> removed;
  for (const StorePair& stores : state.stores) {
    if (stores.pair < 0) continue;
    Id<LirNode> earlier = earlierStore(state, stores);
    removed.add(earlier);
    LirNode& store = nodeAt(optimizer, earlier == stores.first ? stores.second : stores.first);
    store.b = state.at(stores.first).b;
    store.a = state.pairs[size_t(stores.pair)].node;
    store.type = LirValueType::FloatPair;
    store.code = 0;
  }
  std::vector<Id<LirNode>> result;
  for (size_t i = 0; i < state.nodes.size(); i++) {
    result.insert(result.end(), added[i].begin(), added[i].end());
    if (!removed.contains(state.nodes[i])) result.push_back(state.nodes[i]);
  }
  nodesOf(optimizer, block) = std::move(result);
}

/// Whether both store what the same operation gives. Mere copies stay as they are: pairs have to
/// wait for memory that was written in single pieces.
bool storeSameOperation(const PairState& state, const StorePair& stores) {
  const LirNode& first = state.at(state.at(stores.first).a);
  const LirNode& second = state.at(state.at(stores.second).a);
  return first.kind == second.kind && isPairOperation(first) && isPairOperation(second);
}

/// Finds stores of floats to neighbouring places.
void findStores(PairState& state) {
  std::vector<Id<LirNode>> stores;
  std::copy_if(state.nodes.begin(), state.nodes.end(), std::back_inserter(stores),
               [&](Id<LirNode> id) { return isPlainAccess(state.at(id), LirOpKind::Store); });
  std::ranges::sort(stores, {}, [&](Id<LirNode> id) {
    SplitAddress address = splitAddress(state.optimizer, state.at(id).b);
    return std::tuple(address.base, address.offset, state.values[id].position);
  });
  state.stores.clear();
  for (size_t i = 1; i < stores.size(); i++) {
    StorePair pair{stores[i - 1], stores[i]};
    if (areNeighbours(state, pair.first, pair.second) && storeSameOperation(state, pair)) {
      state.stores.push_back(pair);
    }
  }
}

bool pairBlock(PairState& state, Id<LirBlock> block) {
  state.nodes = nodesOf(state.optimizer, block);
  state.pairs.clear();
  for (size_t i = 0; i < state.nodes.size(); i++) {
    state.values[state.nodes[i]].position = int32_t(i);
  }
  state.loops = state.values[state.nodes.back()].loops;
  findStores(state);
  bool changed = chooseTrees(state);
  if (changed) writeBlock(state, block);
  for (Id<LirNode> node : state.nodes) {
    state.values[node].position = -1;
    state.values[node].isOperation = false;
  }
  return changed;
}

}  // namespace

bool pairFloats(LirOptimizer& optimizer) {
  PairState state{optimizer};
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
  for (Id<LirBlock> block : currentBlocks(optimizer)) changed |= pairBlock(state, block);
  forgetSlots(state.slots);
  return changed;
}

}  // namespace rung
