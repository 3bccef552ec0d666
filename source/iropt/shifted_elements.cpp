#include "iropt/shifted_elements.h"

#include <algorithm>

#include "iropt/place_replacements.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

// An element is copied out of a list. From then on its place is a gap: what stands there belongs to
// the copy. The loop fills the gap with another element, whose place becomes the gap, and in the
// end something else goes there. So nobody has to count what is copied, nor to release what is
// replaced, as long as each way through the function closes the gap that it has opened.
namespace rung {
namespace {

constexpr int maximumWalks = 200;  // of blocks, for one gap
constexpr int maximumSteps = 5000;
constexpr size_t maximumNodesBefore = 200;  // that may tell what the first index is

/// Locals whose values differ only by numbers have the same root.
struct Position {
  int root = 0;
  int64_t distance = 0;

  bool operator==(const Position&) const = default;
};

/// Where the gap lies behind the value of a local.
struct Distance {
  Id<IrLocal> local{};
  int64_t distance = 0;

  bool operator==(const Distance&) const = default;
};

/// What keeps a list: a local, or a field of what a parameter leads to.
struct ListPlace {
  Id<IrLocal> base{};
  int32_t field = -1;
  Id<Type> type{};

  bool operator==(const ListPlace&) const = default;
};

struct GapBlock {
  bool isEntered = false;  // with the gap open
  bool leavesOpen = false;
  std::vector<Distance> gap{};  // at its start
};

struct GapSearch {
  ReferenceState& state;
  Map<Id<IrNode>, Replacement> byStore{};
  Map<int32_t, GapBlock> blocks{};  // that the gap reaches
  ListPlace list{};
  Map<Id<IrNode>, Replacement> moves{};  // by copy: what it fills, or closes the gap at last
  std::vector<Replacement> closed{};
  std::vector<Id<IrNode>> calls{};
  int walks = 0;
  int steps = 0;

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  Id<IrLocal> operand(Id<IrNode> id, int position) const {
    return irOperand(state.program, id, position);
  }
};

/// The values of numbers while one block runs.
struct Numbers {
  const ReferenceState& state;
  Map<Id<IrLocal>, Position> positions{};
  int roots = 0;

  Position of(Id<IrLocal> local) {
    if (const Position* known = positions.find(local)) return *known;
    positions[local] = {++roots, 0};
    return {roots, 0};
  }
  std::optional<int64_t> constant(Id<IrLocal> local) const {
    Id<IrNode> definition = onlyDefinition(state, local);
    if (!definition || state.program.nodes[definition].kind != IrNodeKind::Constant) return {};
    return state.program.nodes[definition].integer;
  }
  void write(Id<IrNode> id) {
    const IrNode& node = state.program.nodes[id];
    Position position{++roots, 0};
    if (node.kind == IrNodeKind::Copy) {
      position = of(irOperand(state.program, id, 0));
    } else if (node.kind == IrNodeKind::Binary &&
               currentLocalType(state, node.destination) == intType) {
      std::optional<int64_t> number = constant(irOperand(state.program, id, 1));
      bool adds = node.operation == IrOperator::Add;
      if (number && (adds || node.operation == IrOperator::Subtract)) {
        position = of(irOperand(state.program, id, 0));
        position.distance += adds ? *number : -*number;
      }
    }
    positions[node.destination] = position;
  }
};

/// Between the two nodes of a block nothing but computations run, and none of them writes the
/// local.
bool isSteady(const GapSearch& search, Id<IrNode> from, Id<IrNode> to, Id<IrLocal> local) {
  const ReferenceState& state = search.state;
  if (state.nodeBlock[from] != state.nodeBlock[to]) return false;
  const std::vector<Id<IrNode>>& nodes =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[to]);
  for (int32_t i = state.nodePosition[from] + 1; i < state.nodePosition[to]; i++) {
    Id<IrNode> id = nodes[size_t(i)];
    if (!onlyComputes(state, id) || search.node(id).destination == local) return false;
  }
  return true;
}

/// Where the list comes from that the node works on.
std::optional<ListPlace> findList(const GapSearch& search, Id<IrNode> user) {
  const ReferenceState& state = search.state;
  Id<IrLocal> value = search.operand(user, 0);
  Id<Type> type = currentLocalType(state, value);
  Id<IrNode> load = onlyDefinition(state, value);
  if (!load || search.node(load).kind != IrNodeKind::Load) return ListPlace{value, -1, type};
  Id<IrNode> address = onlyDefinition(state, search.operand(load, 0));
  if (!address || !isSteady(search, load, user, {})) return {};
  const IrNode& place = search.node(address);
  Id<IrLocal> base = search.operand(address, 0);
  if (place.kind == IrNodeKind::LocalAddress) return ListPlace{base, -1, type};
  if (place.kind != IrNodeKind::FieldAddress || !isParameter(state, base)) return {};
  return ListPlace{base, place.target, type};
}

/// The element of a list that an address leads to.
struct Element {
  ListPlace list{};
  Id<IrLocal> index{};
};

/// What `user` finds at the address.
std::optional<Element> findElement(const GapSearch& search, Id<IrLocal> address, Id<IrNode> user) {
  Id<IrNode> definition = onlyDefinition(search.state, address);
  if (!definition || search.node(definition).kind != IrNodeKind::ElementAddress ||
      analysisTypeKind(search.state, search.node(definition).type) != TypeKind::List) {
    return {};
  }
  Id<IrLocal> index = search.operand(definition, 1);
  std::optional<ListPlace> list = findList(search, definition);
  if (!list || !isSteady(search, definition, user, index)) return {};
  return Element{*list, index};
}

/// The element that a copy with a reference of its own comes from.
std::optional<Element> findCopiedElement(const GapSearch& search, Id<IrNode> copy) {
  if (search.node(copy).kind != IrNodeKind::CopyRetain) return {};
  Id<IrNode> load = onlyDefinition(search.state, search.operand(copy, 0));
  if (!load || search.node(load).kind != IrNodeKind::Load) return {};
  return findElement(search, search.operand(load, 0), copy);
}

/// The node changes no count and no element. Calls are looked at in the end.
bool isHarmless(GapSearch& search, Id<IrNode> id) {
  const ReferenceState& state = search.state;
  const IrNode& node = search.node(id);
  switch (node.kind) {
    case IrNodeKind::Call: search.calls.push_back(id); return state.isReleaseFree[{node.target}];
    case IrNodeKind::Unary:
    case IrNodeKind::Compare:
      return !containsStructType(state.context, currentLocalType(state, search.operand(id, 0)));
    default: return onlyComputes(state, id);
  }
}

enum class Gap : uint8_t { Open, Closed, Lost };

/// The way of a gap through one block.
struct GapWalk {
  struct Filling {
    Id<IrNode> copy{};
    Position from{};
  };

  GapSearch& search;
  Numbers numbers;
  Position gap{};
  std::optional<Filling> filling{};  // copied, and on its way into the gap
  const Replacement* filled{};       // its store has filled the gap, its release comes later
};

/// Only what is copied may go into a place, and only into the gap.
bool stepOverStore(GapWalk& walk, Id<IrNode> store) {
  GapSearch& search = walk.search;
  Id<IrLocal> value = search.operand(store, 1);
  if (!isRefCountedType(search.state.context, currentLocalType(search.state, value))) return true;
  walk.filled = search.byStore.find(store);
  std::optional<Element> place = findElement(search, search.operand(store, 0), store);
  return walk.filled != nullptr && place && place->list == search.list &&
         walk.numbers.of(place->index) == walk.gap &&
         (!walk.filling || value == search.node(walk.filling->copy).destination);
}

Gap stepOver(GapWalk& walk, Id<IrNode> id) {
  GapSearch& search = walk.search;
  const IrNode& node = search.node(id);
  if (node.destination == search.list.base) return Gap::Lost;
  if (node.kind == IrNodeKind::Store) return stepOverStore(walk, id) ? Gap::Open : Gap::Lost;
  if (node.kind == IrNodeKind::Release) {
    if (walk.filled == nullptr || walk.filled->release != id) return Gap::Lost;
    const Replacement& replacement = *std::exchange(walk.filled, nullptr);
    if (!walk.filling) {
      search.closed.push_back(replacement);
      return Gap::Closed;
    }
    search.moves[walk.filling->copy] = replacement;
    walk.gap = walk.filling->from;
    walk.filling.reset();
    return Gap::Open;
  }
  std::optional<Element> copied = findCopiedElement(search, id);
  if (copied && copied->list == search.list) {
    if (walk.filling || walk.filled != nullptr) return Gap::Lost;
    walk.filling = {id, walk.numbers.of(copied->index)};
  } else if (!isHarmless(search, id)) {
    return Gap::Lost;
  }
  if (node.destination) walk.numbers.write(id);
  return Gap::Open;
}

bool enterBlock(GapSearch& search, int32_t block, const std::vector<Distance>& known);

/// Goes on behind the node at `start`. False when something could miss a reference.
bool walkGap(GapWalk& walk, int32_t block, size_t start) {
  GapSearch& search = walk.search;
  const ReferenceState& state = search.state;
  const std::vector<Id<IrNode>>& nodes = irBlockNodes(state.program, state.currentFunction, block);
  for (size_t i = start; i < nodes.size(); i++) {
    IrNodeKind kind = search.node(nodes[i]).kind;
    if (kind == IrNodeKind::Jump || kind == IrNodeKind::Branch) break;
    if (state.nodeDeleted[nodes[i]]) continue;
    if (++search.steps > maximumSteps) return false;
    Gap gap = stepOver(walk, nodes[i]);
    if (gap != Gap::Open) return gap == Gap::Closed;
  }
  if (walk.filling || walk.filled != nullptr) return false;
  search.blocks[block].leavesOpen = true;
  std::vector<Distance> known;
  for (const auto& [local, position] : walk.numbers.positions) {
    if (position.root != walk.gap.root) continue;
    known.push_back({local, walk.gap.distance - position.distance});
  }
  const std::vector<int32_t>& next = state.successors[size_t(block)];
  return std::all_of(next.begin(), next.end(),
                     [&](int32_t successor) { return enterBlock(search, successor, known); });
}

/// Walks through the block unless all that is known about the gap was known there before.
bool enterBlock(GapSearch& search, int32_t block, const std::vector<Distance>& known) {
  GapBlock& row = search.blocks[block];
  std::vector<Distance> common = known;
  if (row.isEntered) {
    std::erase_if(common, [&](const Distance& distance) {
      return std::find(row.gap.begin(), row.gap.end(), distance) == row.gap.end();
    });
    if (common.size() == row.gap.size()) return true;
  }
  row.isEntered = true;
  row.gap = std::move(common);
  if (row.gap.empty() || ++search.walks > maximumWalks) return false;
  GapWalk walk{search, {search.state}};
  walk.gap = {++walk.numbers.roots, 0};
  for (const Distance& distance : row.gap) {
    walk.numbers.positions[distance.local] = {walk.gap.root, -distance.distance};
  }
  return walkGap(walk, block, 0);
}

/// No way comes into a block with the gap open and another with the gap closed.
bool areWaysAlike(const GapSearch& search, int32_t first) {
  for (const auto& [block, row] : search.blocks) {
    if (!row.isEntered) continue;
    if (block == first) return false;
    for (int32_t before : search.state.predecessors[size_t(block)]) {
      const GapBlock* known = search.blocks.find(before);
      if (known == nullptr || !known->leavesOpen) return false;
    }
  }
  return true;
}

/// None of the calls changes the list or what is in it.
bool leaveCallsAlone(GapSearch& search) {
  ReferenceState& state = search.state;
  if (search.calls.empty()) return true;
  collectChanges(state, search.calls);
  const ListPlace& list = search.list;
  Id<Type> holder = currentLocalType(state, list.base);
  return !state.leavesProgram && isLocationKept(state, elementLocation(list.type)) &&
         isLocationKept(state, shapeLocation(list.type)) &&
         isLocationKept(state, orderLocation(list.type)) &&
         isContentKept(state, componentType(state, list.type)) &&
         (list.field < 0 || (isLocationKept(state, fieldLocation(state, holder, list.field)) &&
                             isLocationKept(state, fieldLocation(state, holder, -1))));
}

void moveFrom(GapSearch& search, Id<IrNode> copy) {
  ReferenceState& state = search.state;
  std::optional<Element> element = findCopiedElement(search, copy);
  if (!element || state.localMarks[size_t(element->list.base.index)].isEscaped) return;
  int32_t block = state.nodeBlock[copy];
  search.blocks.clear();
  search.list = element->list;
  search.moves.clear();
  search.closed.clear();
  search.calls.clear();
  search.walks = 0;
  search.steps = 0;
  GapWalk walk{search, {state}};
  const std::vector<Id<IrNode>>& nodes = irBlockNodes(state.program, state.currentFunction, block);
  auto position = size_t(state.nodePosition[copy]);
  for (size_t i = position - std::min(position, maximumNodesBefore); i < position; i++) {
    if (search.node(nodes[i]).destination) walk.numbers.write(nodes[i]);
  }
  walk.gap = walk.numbers.of(element->index);
  if (!walkGap(walk, block, position + 1) || search.moves.empty() || search.closed.empty() ||
      !areWaysAlike(search, block) || !leaveCallsAlone(search)) {
    return;
  }
  for (const Replacement& last : search.closed) takeFromPlace(state, copy, last);
  for (const auto& [shifted, replacement] : search.moves) {
    takeFromPlace(state, shifted, replacement);
  }
}

}  // namespace

void moveShiftedElements(ReferenceState& state) {
  // Indexes are checked while a gap is open; see `mayFailInView`.
  if (state.hasExportedEntries) return;
  GapSearch search{state};
  std::vector<Id<IrNode>> copies;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      if (state.nodeDeleted[id]) continue;
      IrNodeKind kind = state.program.nodes[id].kind;
      if (kind == IrNodeKind::CopyRetain && findCopiedElement(search, id)) copies.push_back(id);
      if (kind != IrNodeKind::Release) continue;
      if (std::optional<Replacement> replacement = findReplacement(state, id)) {
        search.byStore.add(replacement->store, *replacement);
      }
    }
  }
  if (search.byStore.size() < 2) return;
  for (Id<IrNode> copy : copies) {
    if (state.program.nodes[copy].kind == IrNodeKind::CopyRetain) moveFrom(search, copy);
  }
}

}  // namespace rung
