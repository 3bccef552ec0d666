#include <algorithm>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

namespace rung {
namespace {

constexpr size_t maximumKnownMemory = 48;
constexpr size_t maximumJoins = 2000;
/// Constants that are shared live from their first use to their last. A function with more of them,
/// such as one with a long table, would have to keep them all.
constexpr int64_t maximumSharedConstants = 4000;

/// The text and the index.
std::span<const Id<LirNode>> textReadOperands(const LirOptimizer& optimizer, Id<LirNode> id) {
  return lirOperands(optimizer.module, nodeAt(optimizer, id)).first(2);
}

using ValueTable = Map<uint64_t, std::vector<Id<LirNode>>>;

/// Calls of these give the same for the same number, and change nothing.
bool isSineCall(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && (callee == optimizer.known.sine || callee == optimizer.known.cosine);
}

/// Numbers the values of a block and returns the keys under which it entered new ones.
std::vector<uint64_t> numberBlockValues(LirOptimizer& optimizer, Id<LirBlock> block,
                                        ValueTable& table, bool sharesConstants) {
  std::vector<uint64_t> added;
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    resolveOperands(optimizer, id);
    bool isSine = isSineCall(optimizer, id);
    bool readsText = isTextRead(optimizer, id);
    const LirNode& node = nodeAt(optimizer, id);
    // A division may end the program, but not when the same one has come before.
    bool isNumber = isNumberable(optimizer, id) || isDivision(node.kind);
    if (!readsText && !isSine &&
        (!isNumber || (!sharesConstants && isIntConstant(optimizer, id)))) {
      continue;
    }
    std::span<const Id<LirNode>> read;
    if (readsText) read = textReadOperands(optimizer, id);
    if (isSine) read = lirOperands(optimizer.module, node);
    uint64_t key = readsText ? hashKeys(node.symbol, read[0], read[1])
                   : isSine  ? hashKeys(node.symbol, read[0])
                             : operationHash(node);
    std::vector<Id<LirNode>>& known = table[key];
    auto same = std::find_if(known.begin(), known.end(), [&](Id<LirNode> other) {
      if (isSine) {
        return calleeFunction(optimizer, other) == calleeFunction(optimizer, id) &&
               std::ranges::equal(read, lirOperands(optimizer.module, nodeAt(optimizer, other)));
      }
      if (!readsText) return isSameOperation(node, nodeAt(optimizer, other));
      return isTextRead(optimizer, other) &&
             std::ranges::equal(read, textReadOperands(optimizer, other));
    });
    if (same != known.end()) {
      optimizer.replacement[id] = *same;
    } else {
      known.push_back(id);
      added.push_back(key);
    }
  }
  return added;
}

/// What a place in memory is known to hold.
struct KnownMemory {
  MemoryAccess access;
  Id<LirNode> value{};
  int join = -1;  // in place of a value: where ways with different ones meet

  bool operator==(const KnownMemory&) const = default;
};

/// Whether this is the entry of a map, which a call has given. The call stands in place of the
/// address.
bool isOfEntry(const MemoryAccess& known) { return known.type == LirValueType::None; }

/// The ways to a block leave different values in the same place, which belongs to the program: for
/// the lengths of lists there are better ways.
struct MemoryJoin {
  int block = 0;
  std::vector<std::pair<int, KnownMemory>> ways{};  // from which block
  Id<LirNode> phi{};                                // when a load needs it
};

struct LoadSearch {
  LirOptimizer& optimizer;
  std::vector<std::vector<KnownMemory>> known{};  // behind each block
  std::vector<MemoryJoin> joins{};
};

Id<LirNode> valueOf(LoadSearch& search, const KnownMemory& memory) {
  if (memory.join < 0) return memory.value;
  LirOptimizer& optimizer = search.optimizer;
  auto join = size_t(memory.join);
  if (search.joins[join].phi) return search.joins[join].phi;
  LirValueType type = memory.access.type;
  if (isOfEntry(memory.access)) type = nodeAt(optimizer, memory.access.address.base).type;
  Id<LirNode> phi = lirAppendNode(optimizer.module, LirOpKind::Phi, type);
  growNodeTables(optimizer);
  search.joins[join].phi = phi;
  for (const auto& [block, left] : search.joins[join].ways) {
    addPhiIncoming(optimizer, phi, optimizer.graph.blocks[size_t(block)], valueOf(search, left));
  }
  return phi;
}

void forgetChanged(const LirOptimizer& optimizer, Id<LirNode> writer,
                   std::vector<KnownMemory>& known) {
  if (!isWriter(optimizer, writer)) return;
  std::erase_if(known, [&](const KnownMemory& memory) {
    return mayChange(optimizer, writer, memory.access);
  });
}

/// Whether the node searches a map. It finds the same until memory changes, but for the value
/// found.
bool isMapSearch(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  const KnownFunctions& known = optimizer.known;
  return callee && (callee == known.mapFindWord || callee == known.mapFindText ||
                    callee == known.mapFindPair || callee == known.mapFindWords);
}

bool givesEntry(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && optimizer.facts[callee].givesEntry;
}

/// Whether both calls give the entry of the same key in the same map.
bool giveSameEntry(const LirOptimizer& optimizer, Id<LirNode> first, Id<LirNode> second) {
  std::span<const Id<LirNode>> a = lirOperands(optimizer.module, nodeAt(optimizer, first));
  std::span<const Id<LirNode>> b = lirOperands(optimizer.module, nodeAt(optimizer, second));
  if (givesEntry(optimizer, first) && givesEntry(optimizer, second))
    return a[0] == b[0] && a[1] == b[1];
  return isMapSearch(optimizer, first) && isMapSearch(optimizer, second) &&
         nodeAt(optimizer, first).symbol == nodeAt(optimizer, second).symbol &&
         std::ranges::equal(a, b);
}

/// What is known of the entry that the call gives.
auto findEntry(const LirOptimizer& optimizer, const std::vector<KnownMemory>& known,
               Id<LirNode> call) {
  return std::ranges::find_if(known, [&](const KnownMemory& memory) {
    return isOfEntry(memory.access) && giveSameEntry(optimizer, memory.access.address.base, call);
  });
}

bool isSamePlace(const LirOptimizer& optimizer, const MemoryAccess& a, const MemoryAccess& b) {
  return a == b ||
         (isOfEntry(a) && isOfEntry(b) && giveSameEntry(optimizer, a.address.base, b.address.base));
}

void forwardBlockLoads(LoadSearch& search, Id<LirBlock> block, std::vector<KnownMemory>& known) {
  LirOptimizer& optimizer = search.optimizer;
  auto remember = [&known](const MemoryAccess& access, Id<LirNode> value) {
    if (known.size() < maximumKnownMemory) known.push_back({access, value});
  };
  for (Id<LirNode> id : nodesOf(optimizer, block)) {
    resolveOperands(optimizer, id);
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Load) {
      MemoryAccess load = accessOf(optimizer, node);
      auto same = std::find_if(known.begin(), known.end(), [&load](const KnownMemory& memory) {
        const SplitAddress& address = memory.access.address;
        return address.base == load.address.base && address.offset == load.address.offset &&
               memory.access.type == load.type;
      });
      if (same != known.end()) {
        Id<LirNode> value = valueOf(search, *same);
        optimizer.replacement[id] = value;
      } else {
        remember(load, id);
      }
    } else if (node.kind == LirOpKind::Store) {
      forgetChanged(optimizer, id, known);
      MemoryAccess store = accessOf(optimizer, node);
      store.isMarked = store.isHeaderStore = false;  // the next ordinary store may write there, too
      store.written = 0;
      store.isAppend = false;
      if (nodeAt(optimizer, node.a).type == node.type) remember(store, node.a);
    } else if (isMapSearch(optimizer, id)) {
      auto same = findEntry(optimizer, known, id);
      if (same != known.end()) {
        Id<LirNode> entry = valueOf(search, *same);
        optimizer.replacement[id] = entry;
      } else {
        // Values of the program and counts of references lie elsewhere than what is searched. A key
        // at an address is such a value.
        bool readsKey = calleeFunction(optimizer, id) == optimizer.known.mapFindWords;
        remember({.address = {id}, .isTyped = !readsKey}, id);
      }
    } else if (givesEntry(optimizer, id)) {
      auto same = findEntry(optimizer, known, id);
      MemoryAccess entry =
          same != known.end() ? same->access : MemoryAccess{.address = {id}, .isTyped = true};
      forgetChanged(optimizer, id, known);
      remember(entry, id);
    } else {
      forgetChanged(optimizer, id, known);
    }
  }
}

/// What is known in the block when control comes from any of the others.
std::vector<KnownMemory> knownBehind(LoadSearch& search, const std::vector<int>& ways, int block,
                                     bool canJoin) {
  std::vector<KnownMemory> known;
  std::vector<const KnownMemory*> left;  // by each way in the same place
  for (const KnownMemory& memory : search.known[size_t(ways[0])]) {
    left.clear();
    for (int way : ways) {
      const std::vector<KnownMemory>& there = search.known[size_t(way)];
      auto found = std::find_if(there.begin(), there.end(), [&](const KnownMemory& same) {
        return isSamePlace(search.optimizer, memory.access, same.access);
      });
      if (found == there.end()) break;
      left.push_back(&*found);
    }
    if (left.size() < ways.size()) continue;
    bool isSame = std::all_of(left.begin(), left.end(),
                              [&memory](const KnownMemory* other) { return *other == memory; });
    if (isSame) {
      known.push_back(memory);
    } else if (canJoin && memory.access.isTyped && search.joins.size() < maximumJoins) {
      known.push_back({.access = memory.access, .join = int(search.joins.size())});
      search.joins.push_back({.block = block});
      for (size_t i = 0; i < ways.size(); i++) {
        search.joins.back().ways.emplace_back(ways[i], *left[i]);
      }
    }
  }
  return known;
}

/// Leaves only what stays the same in all rounds of the loop.
void keepSteady(const LirOptimizer& optimizer, const NaturalLoop& loop,
                std::vector<KnownMemory>& known) {
  for (int block : loop.blocks) {
    for (Id<LirNode> id : nodesAt(optimizer, block)) {
      if (known.empty()) return;
      forgetChanged(optimizer, id, known);
    }
  }
}

/// Whether the load may read values of the types.
bool isReadBy(const MemoryAccess& load, LirTypeSet types) {
  return !load.isTyped || (types & readTypes(load.type, load.home)) != 0;
}

/// The stack slot in which the address lies, at any distance from its start; none for others.
Id<LirNode> slotOf(const LirOptimizer& optimizer, Id<LirNode> address) {
  for (;;) {
    const LirNode& node = nodeAt(optimizer, address);
    if (node.kind == LirOpKind::StackSlot) return address;
    Id<LirNode> argument = returnedArgument(optimizer, address);
    if (!argument && node.kind != LirOpKind::Offset && node.kind != LirOpKind::Add) return {};
    address = argument ? argument : node.a;
  }
}

/// The list that this function has made and in whose elements the address lies; none for others.
Id<LirNode> ownListOf(const LirOptimizer& optimizer, Id<LirNode> address) {
  const LirNode& data = nodeAt(optimizer, addressRoot(optimizer, address));
  if (data.kind != LirOpKind::Load || !isMarked(data)) return {};
  SplitAddress place = splitAddress(optimizer, data.a);
  Id<LirFunction> maker = calleeFunction(optimizer, place.base);
  bool isOwn = place.offset == ListObject::data && maker && optimizer.facts[maker].makesObject;
  return isOwn ? place.base : Id<LirNode>{};
}

/// Whether the address lies in memory that belongs to an object, such as the elements of a list.
bool isInBuffer(const LirOptimizer& optimizer, Id<LirNode> address) {
  const LirNode& data = nodeAt(optimizer, addressRoot(optimizer, address));
  return data.kind == LirOpKind::Load && data.type == LirValueType::Pointer && isMarked(data);
}

/// Whether both are elements of lists that do not share them.
bool areInOtherLists(const LirOptimizer& optimizer, Id<LirNode> a, Id<LirNode> b) {
  if (optimizer.known.loopChunk) return false;
  Id<LirNode> list = ownListOf(optimizer, a);
  Id<LirNode> other = list ? ownListOf(optimizer, b) : Id<LirNode>{};
  return other && list != other;
}

/// Whether a value of the program at the address may be an element that stands in the buffer of a
/// list. Who has the address of such an element keeps others from adding some.
bool mayBeElement(const LirOptimizer& optimizer, Id<LirNode> address) {
  for (;;) {
    const LirNode& node = nodeAt(optimizer, address);
    switch (node.kind) {
      case LirOpKind::Offset: address = node.a; continue;
      case LirOpKind::Parameter:
      case LirOpKind::SymbolAddress:
      case LirOpKind::StackSlot: return false;
      case LirOpKind::Load:  // a reference to an object, but for places in local variables
        return !isTyped(node) || nodeAt(optimizer, node.a).kind == LirOpKind::StackSlot;
      case LirOpKind::Call: {
        Id<LirFunction> callee = calleeFunction(optimizer, address);
        return !callee || !optimizer.facts[callee].makesObject;
      }
      default: return true;
    }
  }
}

bool changesOnlyMap(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && optimizer.facts[callee].changesMap;
}

/// The same for elements of lists alone. What a map gives the address of is its own.
bool mayBeListElement(const LirOptimizer& optimizer, Id<LirNode> address) {
  Id<LirNode> root = addressRoot(optimizer, address);
  return !isMapSearch(optimizer, root) && !changesOnlyMap(optimizer, root) &&
         mayBeElement(optimizer, address);
}

/// Whether a change of a map leaves what is loaded as it is: what lies in no map, and the headers
/// of lists and texts.
bool liesOutsideMaps(const LirOptimizer& optimizer, const MemoryAccess& load) {
  const SplitAddress& from = load.address;
  if (load.isTyped && isInBuffer(optimizer, from.base)) return true;
  bool isHeader =
      load.isMarked && from.offset != MapObject::count && from.offset != MapObject::shift;
  return (load.isTyped || isHeader) && !mayBeElement(optimizer, from.base);
}

}  // namespace

uint64_t operationHash(const LirNode& node) {
  Id<LirNode> a = node.a;
  Id<LirNode> b = node.b;
  if (isCommutative(node.kind) && b < a) std::swap(a, b);
  return hashKeys(node.kind, node.type, a, b, node.c, node.immediate, node.code, node.symbol);
}

bool isSameOperation(const LirNode& x, const LirNode& y) {
  if (x.kind != y.kind || x.type != y.type || x.c != y.c || x.immediate != y.immediate ||
      x.code != y.code || x.symbol != y.symbol) {
    return false;
  }
  return (x.a == y.a && x.b == y.b) || (isCommutative(x.kind) && x.a == y.b && x.b == y.a);
}

bool isNumberable(const LirOptimizer& optimizer, Id<LirNode> id) {
  LirOpKind kind = nodeAt(optimizer, id).kind;
  if (isDivision(kind)) {
    return !isNodeRequired(optimizer, id);
  }
  return isComputed(kind);
}

bool isTextRead(const LirOptimizer& optimizer, Id<LirNode> id) {
  return optimizer.known.stringAt && calleeFunction(optimizer, id) == optimizer.known.stringAt;
}

bool isLetterRead(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && (callee == optimizer.known.stringAt || callee == optimizer.known.stringFindChar);
}

bool numberValues(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  ValueTable table;
  Set<int64_t> constants;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    if (isIntConstant(optimizer, node)) constants.add(nodeAt(optimizer, node).immediate);
  });
  auto number = [&](int block) {
    return numberBlockValues(optimizer, optimizer.graph.blocks[size_t(block)], table,
                             constants.size() <= maximumSharedConstants);
  };
  walkDominators(computeDominators(optimizer), number, [&](const std::vector<uint64_t>& added) {
    for (uint64_t key : added) table[key].pop_back();
  });
  return removeReplacedNodes(optimizer);
}

MemoryAccess accessOf(const LirOptimizer& optimizer, const LirNode& node) {
  bool isStore = node.kind == LirOpKind::Store;
  return {.address = splitAddress(optimizer, isStore ? node.b : node.a),
          .type = node.type,
          .isMarked = isMarked(node),
          .isTyped = isTyped(node),
          .home = isTyped(node) ? homeOf(node) : LirHome::Unknown,
          .written = isStore ? writtenTypes(node) : 0,
          .isHeaderStore = isStore && isHeaderStore(node),
          .isAppend = isStore && isAppend(node)};
}

Id<LirNode> headerOwner(const LirOptimizer& optimizer, Id<LirNode> load, int64_t word) {
  const LirNode& node = nodeAt(optimizer, load);
  if (node.kind != LirOpKind::Load || !isMarked(node)) return {};
  SplitAddress address = splitAddress(optimizer, node.a);
  return address.offset == word ? address.base : Id<LirNode>{};
}

BufferPlace placeInBuffer(const LirOptimizer& optimizer, Id<LirNode> address) {
  auto [base, offset] = splitAddress(optimizer, address);
  if (readsHeader(optimizer, base, ListObject::data)) return {base, {}, offset};
  const LirNode& sum = nodeAt(optimizer, base);
  if (sum.kind != LirOpKind::Offset || !readsHeader(optimizer, sum.a, ListObject::data)) return {};
  return {sum.a, sum.b, offset};
}

bool mayChange(const LirOptimizer& optimizer, const MemoryAccess& store, const MemoryAccess& load) {
  const SplitAddress& to = store.address;
  const SplitAddress& from = load.address;
  if (to.base == from.base) {
    return to.offset < from.offset + sizeOf(load.type) &&
           from.offset < to.offset + sizeOf(store.type);
  }
  if (load.isMarked && !store.isMarked) return false;
  if (changesOnlyMap(optimizer, to.base) && liesOutsideMaps(optimizer, load)) return false;
  // These are counts: a header has one address, that of its buffer, which only the library changes.
  if (store.isHeaderStore && (load.isTyped || load.type == LirValueType::Pointer)) return false;
  if (!isReadBy(load, store.written)) return false;
  if (store.isAppend && load.isTyped && !mayBeListElement(optimizer, from.base)) return false;
  Id<LirNode> toSlot = slotOf(optimizer, to.base);
  Id<LirNode> fromSlot = slotOf(optimizer, from.base);
  if (toSlot && fromSlot) return toSlot == fromSlot;
  if (Id<LirNode> slot = toSlot ? toSlot : fromSlot) {
    return !optimizer.privateSlots.contains(slot) &&
           !isInBuffer(optimizer, toSlot ? from.base : to.base);
  }
  return !areInOtherLists(optimizer, to.base, from.base);
}

bool fillsOwnSlot(const LirOptimizer& optimizer, Id<LirNode> id) {
  return optimizer.known.sinePair && calleeFunction(optimizer, id) == optimizer.known.sinePair;
}

/// The slot in which the address lies, if no other function knows it.
static Id<LirNode> privateSlotOf(const LirOptimizer& optimizer, Id<LirNode> address) {
  Id<LirNode> slot = slotOf(optimizer, address);
  return slot && optimizer.privateSlots.contains(slot) ? slot : Id<LirNode>{};
}

bool clearsOwnSlot(const LirOptimizer& optimizer, Id<LirNode> id) {
  // Larger arrays, such as matrices, would leave too many values for the registers.
  constexpr int64_t maximumBytes = 64;
  const LirNode& node = nodeAt(optimizer, id);
  return node.kind == LirOpKind::Fill && node.immediate <= maximumBytes &&
         privateSlotOf(optimizer, node.a);
}

/// The variable to whose text the node appends; none for others.
static Id<LirNode> grownVariable(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind == LirOpKind::Store && isOwnTextStore(node)) {
    const LirNode& text = nodeAt(optimizer, splitAddress(optimizer, node.b).base);
    return text.kind == LirOpKind::Load ? privateSlotOf(optimizer, text.a) : Id<LirNode>{};
  }
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  bool isAppend = callee && (callee == optimizer.known.stringAppend ||
                             callee == optimizer.known.stringAppendChar);
  return isAppend ? privateSlotOf(optimizer, lirOperand(optimizer.module, node, 0))
                  : Id<LirNode>{};
}

bool appendsToOwnText(const LirOptimizer& optimizer, Id<LirNode> id) {
  return bool(grownVariable(optimizer, id));
}

/// Whether the text has another name than the slot.
static bool isNamedElsewhere(const LirOptimizer& optimizer, Id<LirNode> text, Id<LirNode> slot,
                             int depth = 0) {
  constexpr int maximumDepth = 2;
  const LirNode& node = nodeAt(optimizer, text);
  switch (node.kind) {
    case LirOpKind::Load: return slotOf(optimizer, node.a) != slot;
    case LirOpKind::Parameter:
    case LirOpKind::SymbolAddress:
    case LirOpKind::Call: return true;
    case LirOpKind::Phi:
      return depth < maximumDepth &&
             std::ranges::all_of(lirOperands(optimizer.module, node), [&](Id<LirNode> value) {
               return isNamedElsewhere(optimizer, value, slot, depth + 1);
             });
    default: return false;
  }
}

bool canReadBeforeAppend(const LirOptimizer& optimizer, Id<LirNode> append,
                         const MemoryAccess& load) {
  Id<LirNode> slot = grownVariable(optimizer, append);
  const SplitAddress& from = load.address;
  if (slotOf(optimizer, from.base) == slot) return false;
  if (load.isTyped) return true;
  bool isOfText =
      load.isMarked && (from.offset == TextObject::size || from.offset == TextObject::count ||
                        from.offset == TextObject::data);
  return isOfText && isNamedElsewhere(optimizer, from.base, slot);
}

bool changesOnlyList(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && (optimizer.facts[callee].pushedBytes > 0 ||
                    callee == optimizer.known.listReserve || callee == optimizer.known.listGrow);
}

/// Whether the load reads where the characters of a text constant are, which stay there.
static bool findsConstantText(const LirOptimizer& optimizer, const MemoryAccess& load) {
  return load.address.offset == TextObject::data && findKnownText(optimizer, load.address.base);
}

bool mayChange(const LirOptimizer& optimizer, Id<LirNode> writer, const MemoryAccess& load) {
  const LirNode& node = nodeAt(optimizer, writer);
  if (findsConstantText(optimizer, load)) {
    return optimizer.known.unpackData &&
           calleeFunction(optimizer, writer) == optimizer.known.unpackData;
  }
  if (node.kind == LirOpKind::Store) return mayChange(optimizer, accessOf(optimizer, node), load);
  Id<LirFunction> callee = calleeFunction(optimizer, writer);
  if (callee && optimizer.facts[callee].role == ReferenceRole::Retain && load.isTyped) return false;
  if (load.isTyped && changesOnlyList(optimizer, writer)) {
    return mayBeListElement(optimizer, load.address.base);
  }
  if (changesOnlyMap(optimizer, writer)) return !liesOutsideMaps(optimizer, load);
  if (clearsOwnSlot(optimizer, writer)) {
    return slotOf(optimizer, load.address.base) == slotOf(optimizer, node.a);
  }
  if (fillsOwnSlot(optimizer, writer)) {
    return splitAddress(optimizer, lirOperand(optimizer.module, node, 1)).base == load.address.base;
  }
  MemoryWrites writes = writesOf(optimizer, writer);
  if (writes.isUnknown || load.isMarked) return writes.isUnknown;
  return isReadBy(load, writes.types);
}

bool isWriter(const LirOptimizer& optimizer, Id<LirNode> node) {
  return nodeAt(optimizer, node).kind == LirOpKind::Store || mayWriteMemory(optimizer, node);
}

bool changes(const LirOptimizer& optimizer, Id<LirNode> node, const MemoryAccess& load) {
  return isWriter(optimizer, node) && mayChange(optimizer, node, load);
}

MemoryWrites writesOf(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  switch (node.kind) {
    case LirOpKind::Call: {
      Id<LirFunction> callee = calleeFunction(optimizer, id);
      if (!callee) return {};
      const FunctionFacts& facts = optimizer.facts[callee];
      return facts.isPure ? MemoryWrites{.isUnknown = false} : facts.writes;
    }
    case LirOpKind::Copy:
      return node.code != 0 ? MemoryWrites{.isUnknown = false, .types = writtenTypes(node)}
                            : MemoryWrites{};
    case LirOpKind::CallIndirect:
    case LirOpKind::Fill: return {};
    case LirOpKind::Intrinsic:
      return {.isUnknown = intrinsicEffect(node) == LirIntrinsicEffect::Acts};
    default: return {.isUnknown = false};
  }
}

bool mayWriteMemory(const LirOptimizer& optimizer, Id<LirNode> node) {
  return writesOf(optimizer, node).any();
}

bool removeRedundantLoads(LirOptimizer& optimizer) {
  buildBlockGraph(optimizer);
  findPrivateSlots(optimizer);
  const BlockGraph& graph = optimizer.graph;
  DominatorTree tree;
  std::vector<NaturalLoop> loops;
  std::vector<int> loopAt(graph.blocks.size(), -1);  // by its header
  if (hasReturningEdge(graph)) {
    tree = computeDominators(optimizer);
    loops = findLoops(optimizer, tree);
    for (size_t i = 0; i < loops.size(); i++) loopAt[size_t(loops[i].header)] = int(i);
  }
  LoadSearch search{optimizer};
  search.known.resize(graph.blocks.size());
  std::vector<uint8_t> visited(graph.blocks.size());
  for (int block : reversePostOrder(graph.successors)) {
    std::vector<KnownMemory>& here = search.known[size_t(block)];
    int loop = loopAt[size_t(block)];
    bool isKnown = true;
    std::vector<int> ways;
    for (int before : graph.predecessors[size_t(block)]) {
      if (visited[size_t(before)]) {
        ways.push_back(before);
      } else {
        // A way back into a loop, or into the middle of one.
        isKnown &= loop >= 0 && tree.dominates(block, before);
      }
    }
    if (isKnown && !ways.empty()) here = knownBehind(search, ways, block, loop < 0);
    if (loop >= 0) keepSteady(optimizer, loops[size_t(loop)], here);
    forwardBlockLoads(search, graph.blocks[size_t(block)], here);
    visited[size_t(block)] = 1;
  }
  for (const MemoryJoin& join : search.joins) {
    if (join.phi) insertPhi(optimizer, graph.blocks[size_t(join.block)], join.phi);
  }
  return removeReplacedNodes(optimizer);
}

}  // namespace rung
