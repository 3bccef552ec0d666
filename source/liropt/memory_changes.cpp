#include <algorithm>

#include "lir/runtime_layout.h"
#include "liropt/passes.h"

// What nodes write to memory, and which loads that may change.
namespace rung {
namespace {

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
  Id<LirNode> list = headerOwner(optimizer, addressRoot(optimizer, address), ListObject::data);
  Id<LirFunction> maker = list ? calleeFunction(optimizer, list) : Id<LirFunction>{};
  return maker && optimizer.facts[maker].makesObject ? list : Id<LirNode>{};
}

/// The list in whose elements the address lies; none when that is not known.
Id<LirNode> listAround(const LirOptimizer& optimizer, Id<LirNode> address, int depth = 0) {
  constexpr int maximumDepth = 3;
  address = addressRoot(optimizer, address);
  const LirNode& node = nodeAt(optimizer, address);
  if (node.kind != LirOpKind::Phi) return headerOwner(optimizer, address, ListObject::data);
  if (depth == maximumDepth) return {};
  Id<LirNode> found;
  for (Id<LirNode> value : lirOperands(optimizer.module, node)) {
    if (value == address) continue;
    Id<LirNode> list = listAround(optimizer, value, depth + 1);
    if (!list || (found && found != list)) return {};
    found = list;
  }
  return found;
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

bool changesOnlyMap(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  return callee && optimizer.facts[callee].changesMap;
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

/// The slot in which the address lies, if no other function knows it.
Id<LirNode> privateSlotOf(const LirOptimizer& optimizer, Id<LirNode> address) {
  Id<LirNode> slot = slotOf(optimizer, address);
  return slot && optimizer.privateSlots.contains(slot) ? slot : Id<LirNode>{};
}

/// The variable to whose text the node appends; none for others.
Id<LirNode> grownVariable(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  if (node.kind == LirOpKind::Store && isOwnTextStore(node)) {
    const LirNode& text = nodeAt(optimizer, splitAddress(optimizer, node.b).base);
    return text.kind == LirOpKind::Load ? privateSlotOf(optimizer, text.a) : Id<LirNode>{};
  }
  bool isAppend = isCallOf(optimizer, id, optimizer.known.stringAppend) ||
                  isCallOf(optimizer, id, optimizer.known.stringAppendChar);
  return isAppend ? privateSlotOf(optimizer, lirOperand(optimizer.module, node, 0)) : Id<LirNode>{};
}

/// Whether the text has another name than the slot.
bool isNamedElsewhere(const LirOptimizer& optimizer, Id<LirNode> text, Id<LirNode> slot,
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

/// Whether the load reads where the characters of a text constant are, which stay there.
bool findsConstantText(const LirOptimizer& optimizer, const MemoryAccess& load) {
  return load.address.offset == TextObject::data && findKnownText(optimizer, load.address.base);
}

}  // namespace

bool isMapSearch(const LirOptimizer& optimizer, Id<LirNode> id) {
  Id<LirFunction> callee = calleeFunction(optimizer, id);
  const KnownFunctions& known = optimizer.known;
  return callee && (callee == known.mapFindWord || callee == known.mapFindText ||
                    callee == known.mapFindPair || callee == known.mapFindWords);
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
  return isCallOf(optimizer, id, optimizer.known.sinePair);
}

bool clearsOwnSlot(const LirOptimizer& optimizer, Id<LirNode> id) {
  // Larger arrays, such as matrices, would leave too many values for the registers.
  constexpr int64_t maximumBytes = 64;
  const LirNode& node = nodeAt(optimizer, id);
  return node.kind == LirOpKind::Fill && node.immediate <= maximumBytes &&
         privateSlotOf(optimizer, node.a);
}

bool appendsToOwnText(const LirOptimizer& optimizer, Id<LirNode> id) {
  return bool(grownVariable(optimizer, id));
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

Id<LirNode> writtenObject(const LirOptimizer& optimizer, Id<LirNode> writer) {
  const LirNode& node = nodeAt(optimizer, writer);
  if (optimizer.known.loopChunk) return {};
  if (changesOnlyList(optimizer, writer)) return lirOperand(optimizer.module, node, 0);
  if (node.kind != LirOpKind::Store) return {};
  if (!isMarked(node)) return listAround(optimizer, node.b);
  SplitAddress address = splitAddress(optimizer, node.b);
  return address.offset == ListObject::count ? address.base : Id<LirNode>{};
}

bool mayChange(const LirOptimizer& optimizer, Id<LirNode> writer, const MemoryAccess& load) {
  const LirNode& node = nodeAt(optimizer, writer);
  if (findsConstantText(optimizer, load)) {
    return isCallOf(optimizer, writer, optimizer.known.unpackData);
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

}  // namespace rung
