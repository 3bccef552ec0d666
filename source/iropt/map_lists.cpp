/*
 * Lets a function read a map directly instead of making a list of its keys or values first.
 * findReads gathers the names and uses of the list, areReadsShort recognises loops and limits the
 * reads by index, and isMapKept checks that the map stays the same while the list would be read.
 * When all agree, MapReader gives the names the type of the map, rewrites lengths, reads and
 * loops, and turns the node that made the list into a counted copy of the map.
 */
#include "iropt/map_lists.h"

#include <algorithm>
#include <array>
#include <optional>

#include "ir/lowering_state.h"
#include "iropt/live_range.h"
#include "iropt/place_replacements.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"

namespace rung {
namespace {

// Reads of element 0 do not count.
constexpr size_t mostReads = 8;  // outside of loops

/// `index = 0; while index < length(list): element = list[index]; ...; index = index + 1`.
struct ListLoop {
  Id<IrNode> start{};  // gives the index its first value
  // Gives the limit that the index is compared with, and later the end of the walk through the
  // map.
  Id<IrNode> length{};
  // Its block is also where the walk goes on when an entry is missing.
  Id<IrNode> step{};
};

/// The node that gives the address of an element, and those behind it that read the element.
struct ElementRead {
  Id<IrNode> address{};
  // The load, or the counted copy behind it when the element is a reference or a record. Its
  // destination receives the element in the end.
  Id<IrNode> last{};
  // Filled in by areReadsShort(); a read without it goes by index.
  std::optional<ListLoop> loop{};
};

struct ListSearch {
  ReferenceState& state;
  Id<IrNode> made{};  // makes the list
  std::vector<Id<IrLocal>> names{};
  std::vector<Id<IrNode>> addresses{};  // of names, behind which the list is read from there
  std::vector<Id<IrNode>> lengths{};
  std::vector<ElementRead> reads{};

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  const std::vector<Id<IrNode>>& usesOf(Id<IrLocal> local) const {
    return state.localUses[size_t(local.index)];
  }
  const std::vector<Id<IrNode>>& definitionsOf(Id<IrLocal> local) const {
    return state.localDefinitions[size_t(local.index)];
  }
  bool isOperation(Id<IrNode> id, BuiltinOperation operation) const {
    return node(id).kind == IrNodeKind::Builtin && node(id).builtin == operation;
  }
  // The map is the first operand of the node that makes the list, and stays so when that node
  // becomes a copy.
  Id<Type> mapType() const { return currentLocalType(state, irOperand(state.program, made, 0)); }
};

/// The node right behind another one when it is of this kind and all that needs its result.
Id<IrNode> onlyUseBehind(const ListSearch& search, Id<IrNode> id, IrNodeKind kind) {
  const ReferenceState& state = search.state;
  const std::vector<Id<IrNode>>& uses = search.usesOf(search.node(id).destination);
  // That the two are neighbours matters later, when MapReader erases the whole stretch up to the
  // second one.
  bool fits = uses.size() == 1 && search.node(uses[0]).kind == kind &&
              state.nodeBlock[uses[0]] == state.nodeBlock[id] &&
              state.nodePosition[uses[0]] == state.nodePosition[id] + 1 &&
              search.definitionsOf(search.node(id).destination).size() == 1;
  return fits ? uses[0] : Id<IrNode>{};
}

// Fails at the 65th name, with which findLiveRange() would give up too.
bool meetName(ListSearch& search, Id<IrLocal> name) {
  if (std::ranges::find(search.names, name) == search.names.end()) search.names.push_back(name);
  return search.names.size() <= LiveRange::mostLocals;
}

// Files a use for MapReader or refuses it. What was filed before a refusal does not matter, as the
// search for this list then ends.
bool addUse(ListSearch& search, Id<IrNode> use) {
  const IrNode& node = search.node(use);
  switch (node.kind) {
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain: return meetName(search, node.destination);
    // Releases stay: they give back the reference that is then taken on the map.
    case IrNodeKind::Release: return true;
    case IrNodeKind::LocalAddress: {
      // The address may only be used to load the list at once, so nothing can write the variable
      // through it.
      Id<IrNode> load = onlyUseBehind(search, use, IrNodeKind::Load);
      search.addresses.push_back(use);
      return load && search.definitionsOf(search.node(load).destination).size() == 1 &&
             meetName(search, search.node(load).destination);
    }
    case IrNodeKind::Builtin:
      search.lengths.push_back(use);
      return search.isOperation(use, BuiltinOperation::ListLength);
    case IrNodeKind::ElementAddress: {
      Id<IrNode> last = onlyUseBehind(search, use, IrNodeKind::Load);
      if (!last) return false;
      // Such an element has to be copied with its count right behind the load, because a single
      // operation will stand for all of these nodes.
      if (isReferenceOrRecordType(search.state.context,
                                  currentLocalType(search.state, search.node(last).destination))) {
        last = onlyUseBehind(search, last, IrNodeKind::CopyRetain);
      }
      search.reads.push_back({use, last});
      return bool(last);
    }
    default: return false;
  }
}

/// The local gets nothing else than the list.
bool isAlwaysList(ListSearch& search, Id<IrLocal> name) {
  // Looks at where a name gets its value, while addUse() looks at where it goes. The source of a
  // copy becomes a name itself, so its definitions and uses have to pass as well.
  const IrFunction& function = search.state.program.functions[search.state.currentFunction];
  return !isParameter(search.state, name) &&
         function.locals[size_t(name.index)].name != scratchLocalName &&
         std::ranges::all_of(search.definitionsOf(name), [&](Id<IrNode> id) {
           if (id == search.made || search.node(id).kind == IrNodeKind::Default) return true;
           Id<IrLocal> source = copiedLocal(search.state, id);
           return source && meetName(search, source);
         });
}

/// Finds all that happens to the list. False when it is more than a few reads.
bool findReads(ListSearch& search) {
  // Names are added during the loop, which ends when no copy from or to one of them leads to a new
  // one.
  search.names = {search.node(search.made).destination};
  for (size_t i = 0; i < search.names.size(); i++) {
    Id<IrLocal> name = search.names[i];
    if (!isAlwaysList(search, name) ||
        !std::ranges::all_of(search.usesOf(name),
                             [&](Id<IrNode> use) { return addUse(search, use); })) {
      return false;
    }
  }
  return true;
}

/// The loop in which the element at its index is read, once in each round.
std::optional<ListLoop> findLoop(const ListSearch& search, const ElementRead& read) {
  // The index may have two definitions, the 0 and the step, and three uses: the read, the step and
  // the compare. Anything more could notice that it has become a position in the map.
  const ReferenceState& state = search.state;
  Id<IrLocal> index = irOperand(state.program, read.address, 1);
  ListLoop loop;
  for (Id<IrNode> id : search.definitionsOf(index)) {
    const IrNode& node = search.node(id);
    if (node.kind == IrNodeKind::Constant && node.integer == 0 && !loop.start) {
      loop.start = id;
    } else if (node.kind == IrNodeKind::Binary && node.operation == IrOperator::Add && !loop.step) {
      loop.step = id;
    } else {
      return std::nullopt;
    }
  }
  if (!loop.start || !loop.step || search.usesOf(index).size() != 3) return std::nullopt;
  Id<IrNode> one = onlyDefinition(state, irOperand(state.program, loop.step, 1));
  // The step has to be `index + 1`. With `index + 2` every second element would be read, which is
  // not every second position when entries are missing.
  if (irOperand(state.program, loop.step, 0) != index || !one ||
      search.node(one).kind != IrNodeKind::Constant || search.node(one).integer != 1) {
    return std::nullopt;
  }
  for (Id<IrNode> use : search.usesOf(index)) {
    if (use == read.address || use == loop.step) continue;
    const IrNode& compare = search.node(use);
    if (compare.kind != IrNodeKind::Compare || compare.operation != IrOperator::Less ||
        irOperand(state.program, use, 0) != index) {
      return std::nullopt;
    }
    Id<IrLocal> length = irOperand(state.program, use, 1);
    Id<IrNode> definition = onlyDefinition(state, length);
    // The length may serve this compare only, because it is turned into the end position, which
    // can be greater than the number of entries.
    if (search.usesOf(length).size() != 1 ||
        std::ranges::find(search.lengths, definition) == search.lengths.end()) {
      return std::nullopt;
    }
    loop.length = definition;
  }
  Id<IrNode> list =
      loop.length ? onlyDefinition(state, irOperand(state.program, loop.length, 0)) : Id<IrNode>{};
  // The start is going to be asked of the map, so the name has to hold the map before the index
  // gets its first value.
  bool startsBehind = list && state.nodeBlock[loop.start] == state.nodeBlock[list] &&
                      state.nodePosition[loop.start] > state.nodePosition[list];
  // Whoever skips an element goes to where the next round is prepared.
  std::span<const Id<IrNode>> next =
      irBlockNodes(state.program, state.currentFunction, state.nodeBlock[loop.step]);
  // If part of the body stood in this block, it would run for missing entries too.
  bool onlySteps = std::ranges::all_of(next, [&](Id<IrNode> id) {
    IrNodeKind kind = search.node(id).kind;
    return id == loop.step || kind == IrNodeKind::Constant || kind == IrNodeKind::Jump;
  });
  return startsBehind && onlySteps ? std::optional(loop) : std::nullopt;
}

/// Whether the node can run again before the list is made anew.
bool isRepeated(const ListSearch& search, Id<IrNode> id) {
  const ReferenceState& state = search.state;
  // Looks for a way from the node's block back to it. The block that makes the list counts as met
  // from the beginning, so a way through it ends there.
  int32_t home = state.nodeBlock[id];
  int32_t stop = state.nodeBlock[search.made];
  if (home == stop) return false;
  std::vector<int32_t> pending = state.successors[size_t(home)];
  Set<int32_t> met;
  met.add(stop);
  while (!pending.empty()) {
    int32_t block = pending.back();
    pending.pop_back();
    if (block == home) return true;
    if (!met.add(block)) continue;
    const std::vector<int32_t>& next = state.successors[size_t(block)];
    pending.insert(pending.end(), next.begin(), next.end());
  }
  return false;
}

/// Each read by an index may go through the whole map, as the list would have done once.
bool areReadsShort(ListSearch& search) {
  size_t count = 0;
  for (ElementRead& read : search.reads) {
    read.loop = findLoop(search, read);
    if (read.loop) continue;
    Id<IrNode> index =
        onlyDefinition(search.state, irOperand(search.state.program, read.address, 1));
    bool isFirst =
        index && search.node(index).kind == IrNodeKind::Constant && search.node(index).integer == 0;
    // Eight of these reads pass and the ninth is refused, as is a single one that can run again on
    // the same list.
    if (!isFirst && (++count > mostReads || isRepeated(search, read.address))) return false;
  }
  return true;
}

/// The map keeps what the list would hold for as long as somebody reads there.
bool isMapKept(ListSearch& search, HolderFlow& flow) {
  ReferenceState& state = search.state;
  LiveRange range{search.names};
  // A release needs no entries, so the map may change before it.
  range.ignoresReleases = true;
  if (!findLiveRange(state, flow, range) || range.readsZero) return false;
  collectChanges(state, range.nodes);
  Id<Type> map = search.mapType();
  // The locations are made from the type of the map, so a change to another map of that type is a
  // reason to refuse as well.
  if (!isLocationKept(state, growthLocation(map)) || !isLocationKept(state, shapeLocation(map))) {
    return false;
  }
  // For keys it is enough that the entries stay where they are. A value can also be replaced, or
  // change inside, while its entry stays, hence the two further questions.
  return search.isOperation(search.made, BuiltinOperation::MapKeys) ||
         (isLocationKept(state, elementLocation(map)) &&
          isContentKept(state, state.context.types[map].second));
}

// Rewrites the function once all checks have passed. Nodes are searched for in their blocks,
// because their positions in the state no longer fit after the first change.
struct MapReader {
  ListSearch& search;

  ReferenceState& state() const { return search.state; }
  IrNode& node(Id<IrNode> id) const { return search.state.program.nodes[id]; }
  Id<IrLocal> newLocal(Id<Type> type) const {
    return addIrLocal(state().program, state().currentFunction, type, Text());
  }
  Id<IrNode> newOperation(BuiltinOperation operation, Id<IrLocal> result,
                          std::initializer_list<Id<IrLocal>> operands,
                          SourceLocation location) const {
    Id<IrNode> id = newReferenceNode(state(), IrNodeKind::Builtin, result, operands, location);
    node(id).builtin = operation;
    node(id).type = currentLocalType(state(), result);
    return id;
  }
  // The destination stays, so the index or its limit gets the new value under the old name.
  void turnInto(Id<IrNode> id, BuiltinOperation operation, Id<IrLocal> map) const {
    node(id).kind = IrNodeKind::Builtin;
    node(id).builtin = operation;
    node(id).type = intType;
    node(id).integer = 1;
    setIrOperands(state().program, id, {&map, 1});
  }
  /// The node with the address gives the element, which stands at this position.
  void readEntry(const ElementRead& read, Id<IrLocal> position) const {
    // One node takes the place of the address, the load and the counted copy: it gets the map and
    // a position, and writes straight to the destination of the last of them.
    IrNode& entry = node(read.address);
    std::array<Id<IrLocal>, 2> operands{irOperand(state().program, read.address, 0), position};
    entry.destination = node(read.last).destination;
    entry.kind = IrNodeKind::Builtin;
    entry.builtin = search.isOperation(search.made, BuiltinOperation::MapKeys)
                        ? BuiltinOperation::MapEntryKey
                        : BuiltinOperation::MapEntryValue;
    entry.type = currentLocalType(state(), entry.destination);
    entry.integer = 0;
    setIrOperands(state().program, read.address, operands);
    removeBehind(read.address, read.last);
  }
  void removeBehind(Id<IrNode> first, Id<IrNode> last) const {
    std::vector<Id<IrNode>>& nodes = blockOf(first);
    nodes.erase(std::ranges::find(nodes, first) + 1, std::ranges::find(nodes, last) + 1);
  }
  std::vector<Id<IrNode>>& blockOf(Id<IrNode> id) const {
    return irBlockNodes(state().program, state().currentFunction, state().nodeBlock[id]);
  }
  void readByIndex(const ElementRead& read) const {
    // The element's number has to be turned into a position first. When the entries stand at 0, 2
    // and 3, element 2 is at position 3.
    Id<IrLocal> position = newLocal(intType);
    Id<IrLocal> map = irOperand(state().program, read.address, 0);
    Id<IrLocal> index = irOperand(state().program, read.address, 1);
    Id<IrNode> found = newOperation(BuiltinOperation::MapPosition, position, {map, index},
                                    node(read.address).location);
    std::vector<Id<IrNode>>& nodes = blockOf(read.address);
    nodes.insert(std::ranges::find(nodes, read.address), found);
    readEntry(read, position);
  }
  /// The index becomes a position in the map, where entries may be missing.
  void walk(const ElementRead& read) const {
    // If the walk goes from 0 up to 4 and the entries stand at 0, 2 and 3, the index becomes 0, 1,
    // 2 and 3, and at 1 the branch leads straight to the step.
    Id<IrLocal> index = irOperand(state().program, read.address, 1);
    Id<IrLocal> map = irOperand(state().program, read.address, 0);
    SourceLocation location = node(read.address).location;
    Id<IrLocal> walked = irOperand(state().program, read.loop->length, 0);
    turnInto(read.loop->start, BuiltinOperation::MapStart, walked);
    turnInto(read.loop->length, BuiltinOperation::MapEnd, walked);
    readEntry(read, index);
    // The block is added before references to the lists of nodes are taken, since adding one may
    // move them.
    int32_t used = newIrBlock(state().program, state().currentFunction);
    std::vector<Id<IrNode>>& nodes = blockOf(read.address);
    std::vector<Id<IrNode>>& rest = irBlockNodes(state().program, state().currentFunction, used);
    // The read and all that follows it move into the new block. What stays ends with the test for
    // the entry and the branch.
    auto first = std::ranges::find(nodes, read.address);
    rest.assign(first, nodes.end());
    nodes.erase(first, nodes.end());
    Id<IrLocal> isUsed = newLocal(boolType);
    nodes.push_back(newOperation(BuiltinOperation::MapEntryUsed, isUsed, {map, index}, location));
    Id<IrNode> branch = newReferenceNode(state(), IrNodeKind::Branch, {}, {isUsed}, location);
    node(branch).thenBlock = used;
    // This cannot be the block that is being split, as findLoop() accepts no read in the block of
    // the step.
    node(branch).elseBlock = state().nodeBlock[read.loop->step];
    nodes.push_back(branch);
    // Another read of the same list may have moved along, and blockOf() has to find it in the new
    // block.
    for (Id<IrNode> id : rest) state().nodeBlock[id] = used;
  }
  /// Whoever read the list by way of this address reads the map in the variable itself. With a copy
  /// of its own it would seem to hold the map.
  void readVariable(Id<IrNode> address) const {
    // addUse() has made sure that the load is the only use and stands right behind the address.
    Id<IrNode> load = search.usesOf(node(address).destination)[0];
    Id<IrLocal> variable = irOperand(state().program, address, 0);
    Id<IrLocal> loaded = node(load).destination;
    for (Id<IrNode> use : search.usesOf(loaded)) {
      std::span<const Id<IrLocal>> old = irOperands(state().program, use);
      std::vector<Id<IrLocal>> operands(old.begin(), old.end());
      std::ranges::replace(operands, loaded, variable);
      setIrOperands(state().program, use, operands);
    }
    std::vector<Id<IrNode>>& nodes = blockOf(address);
    nodes.erase(std::ranges::find(nodes, address), std::ranges::find(nodes, load) + 1);
  }
  void change() const {
    for (Id<IrLocal> name : search.names) {
      state().program.functions[state().currentFunction].locals[size_t(name.index)].type =
          search.mapType();
    }
    // Comes before the reads, which pass on the operand that names the map and must find the
    // variable there.
    for (Id<IrNode> address : search.addresses) readVariable(address);
    // Has to come before the reads too: the length of a loop is changed once more by walk(), into
    // the end position, and that must remain.
    for (Id<IrNode> length : search.lengths) {
      node(length).builtin = BuiltinOperation::MapLength;
    }
    for (const ElementRead& read : search.reads) {
      if (read.loop) {
        walk(read);
      } else {
        readByIndex(read);
      }
    }
    // Comes last, because readEntry() asks this node whether keys or values are wanted. The name
    // then holds the map with a reference of its own.
    node(search.made).kind = IrNodeKind::CopyRetain;
  }
};

}  // namespace

// Needs the uses, definitions, places of nodes and links between blocks of the current function in
// the state, and does not build them itself.
bool readMapsInPlace(ReferenceState& state, HolderFlow& flow) {
  std::vector<Id<IrNode>> lists;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& node = state.program.nodes[id];
      if (node.kind == IrNodeKind::Builtin && (node.builtin == BuiltinOperation::MapKeys ||
                                               node.builtin == BuiltinOperation::MapValues)) {
        lists.push_back(id);
      }
    }
  }
  bool changed = false;
  for (Id<IrNode> list : lists) {
    // The checks build on each other: the second needs the reads that the first has found, and the
    // last needs the names. That one also spends steps of the flow, so it is asked only when the
    // others agree.
    ListSearch search{state, list};
    // The map may now end later.
    if (!findReads(search) || !areReadsShort(search) || !hasPlainRelease(state, search.mapType()) ||
        !isMapKept(search, flow)) {
      continue;
    }
    MapReader{search}.change();
    changed = true;
    // What the state knows about uses and blocks describes the function before the change, so
    // further lists have to wait for another call.
    break;
  }
  return changed;
}

}  // namespace rung
