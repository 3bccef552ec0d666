/*
 * Breaks stack slots of up to 128 bytes into a small slot for each field, and rewrites loads,
 * stores, copies and zero fills to match. findPlaces turns addresses at constant distances into a
 * slot and an offset, and noteUse collects the accesses and byte ranges that a split has to
 * respect. Fields are derived from these and spread along copies between slots until they settle.
 * canSplit starts as true and can only be lost, so any step may refuse a slot without harm to
 * earlier ones. Rewriter comes last, when neither fields nor decisions change any more.
 */
#include <algorithm>
#include <bit>

#include "liropt/passes.h"

namespace rung {
namespace {

// Larger slots get no place in findPlaces, so the later steps do not see them.
constexpr int64_t maximumSlotSize = 128;
// Counted after the gaps are covered: 128 bytes in words of 8 are just 16 fields.
constexpr size_t maximumFields = 16;
constexpr int64_t maximumWordwiseSize = 32;  // of slots whose fields nobody uses
constexpr size_t maximumJoinedFields = 4;    // that are read or written as one number

// Half open: the byte at `end` lies outside, so {0, 4} and {4, 8} do not meet. {0, 4} cuts {0, 8},
// but {0, 8} does not cut {0, 4}, which it covers.
struct ByteRange {
  int64_t offset = 0;
  int64_t end = 0;

  bool meets(const ByteRange& other) const { return offset < other.end && other.offset < end; }
  bool covers(const ByteRange& other) const { return offset <= other.offset && other.end <= end; }
  /// Whether the range covers a part of the other one, but not all of it.
  bool cuts(const ByteRange& other) const { return meets(other) && !covers(other); }
};

struct Field {
  int64_t offset = 0;
  LirValueType type = LirValueType::None;
  Id<LirNode> slot{};  // its own

  ByteRange bytes() const { return {offset, offset + sizeOf(type)}; }
  // Types of one size count as equal, so an Int32 on one side of a copy agrees with a Float32 on
  // the other: the same bytes move either way.
  friend bool operator==(const Field& a, const Field& b) {
    return a.offset == b.offset && sizeOf(a.type) == sizeOf(b.type);
  }
};

struct SplitCandidate {
  Id<LirNode> node{};
  int64_t size = 0;
  bool canSplit = true;
  bool isCopied = false;       // or filled, the whole or a part
  LirTypeSet copiedTypes = 0;  // that the copies name
  bool isReturned = false;     // copied to where a caller wants it
  std::vector<Field> accesses;
  std::vector<Field> fields;      // by offset
  std::vector<Field> floats;      // that stand where the slot is copied from or to
  std::vector<ByteRange> joined;  // fields that are also read or written together
  /// Bytes that are copied, set to 0 or accessed together, whatever fields they belong to.
  std::vector<ByteRange> ranges;
};

/// An address inside a candidate.
struct SlotPlace {
  size_t slot = 0;
  int64_t offset = 0;
};

/// A copy between two candidates.
struct SlotCopy {
  SlotPlace target;
  SlotPlace source;
  int64_t size = 0;
};

/// A copy between a candidate and other memory.
struct OuterCopy {
  SlotPlace place;
  SplitAddress outside;
  int64_t size = 0;
};

struct SplitState {
  LirOptimizer& optimizer;
  std::vector<SplitCandidate> slots;
  Map<Id<LirNode>, SlotPlace> places;
  std::vector<SlotCopy> copies;
  std::vector<OuterCopy> outerCopies{};

  const SlotPlace* find(Id<LirNode> address) const {
    return address ? places.find(address) : nullptr;
  }
  void refuse(Id<LirNode> address) {
    if (const SlotPlace* place = find(address)) slots[place->slot].canSplit = false;
  }
  /// The candidate that the address lies in, while it can be split.
  SplitCandidate* splitSlot(Id<LirNode> address) {
    const SlotPlace* place = find(address);
    return place == nullptr || !slots[place->slot].canSplit ? nullptr : &slots[place->slot];
  }
};

void findPlaces(SplitState& state) {
  LirOptimizer& optimizer = state.optimizer;
  for (Id<LirNode> id : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    const LirNode& node = nodeAt(optimizer, id);
    bool fits = node.immediate >= 1 && node.immediate <= maximumSlotSize;
    if (node.kind != LirOpKind::StackSlot || !fits) continue;
    state.places.add(id, {state.slots.size(), 0});
    state.slots.push_back({.node = id, .size = node.immediate});
  }
  if (state.slots.empty()) return;
  // A pass may meet an Offset before the one it builds on, so passes repeat until none adds a
  // place. An Offset of 4 from an Offset of 8 ends up at 12.
  for (bool changed = true; changed;) {
    changed = false;
    forEachNode(optimizer, [&](Id<LirNode> id) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind != LirOpKind::Offset || !isIntConstant(optimizer, node.b)) return;
      const SlotPlace* base = state.find(node.a);
      if (base == nullptr || state.find(id) != nullptr) return;
      state.places.add(id, SlotPlace{base->slot, base->offset + signedConstant(optimizer, node.b)});
      changed = true;
    });
  }
}

void noteAccess(SplitState& state, Id<LirNode> address, LirValueType type) {
  const SlotPlace* place = state.find(address);
  if (place == nullptr) return;
  SplitCandidate& slot = state.slots[place->slot];
  int64_t size = sizeOf(type);
  // An access has to lie inside the slot and at a multiple of its size. An Int64 at offset 4
  // refuses the slot. findFields relies on this: aligned accesses whose sizes are powers of two
  // are either nested or apart.
  if (place->offset < 0 || place->offset % size != 0 || place->offset + size > slot.size) {
    slot.canSplit = false;
    return;
  }
  // The comparison ignores the type, so the first type seen at an offset and size is the one that
  // the field gets.
  if (std::ranges::find(slot.accesses, Field{place->offset, type}) == slot.accesses.end()) {
    slot.accesses.push_back({place->offset, type});
  }
}

bool isNumber(LirValueType type) { return !isFloat(type) && type != LirValueType::Pointer; }

void noteJoined(SplitCandidate& slot, const Field& all) {
  slot.joined.push_back(all.bytes());
  slot.ranges.push_back(all.bytes());
}

/// Numbers may be read and written together where others see several: small results of calls travel
/// in one register.
void findFields(SplitCandidate& slot) {
  // Small accesses come first and become fields, and a larger one over them is then a joined
  // access. Int32 at 0 and 4 with an Int64 at 0 give two fields and the joined range {0, 8}.
  std::ranges::sort(slot.accesses, {}, [](const Field& access) { return sizeOf(access.type); });
  for (const Field& access : slot.accesses) {
    // Fields so far are no larger than this access, and aligned, so none that starts before it can
    // reach into it. Looking at the next field is enough.
    auto next = std::ranges::lower_bound(slot.fields, access.offset, {}, &Field::offset);
    bool isFree = next == slot.fields.end() || next->offset >= access.bytes().end;
    if (isFree) {
      slot.fields.insert(next, access);
    } else if (isNumber(access.type)) {
      noteJoined(slot, access);
    } else {
      // A pointer or float over smaller fields cannot be put together from them by Rewriter.
      slot.canSplit = false;
    }
  }
}

bool isZero(const SplitState& state, Id<LirNode> value) {
  const LirNode& node = nodeAt(state.optimizer, value);
  return (node.kind == LirOpKind::IntConstant || node.kind == LirOpKind::FloatConstant) &&
         node.immediate == 0;
}

void noteRange(SplitState& state, const SlotPlace& place, int64_t size) {
  // Unlike an access, a range makes no field. It only forbids fields that lie partly inside it,
  // and it need not be aligned.
  SplitCandidate& slot = state.slots[place.slot];
  int64_t end = place.offset + size;
  if (place.offset < 0 || end > slot.size) {
    slot.canSplit = false;
  } else {
    slot.ranges.push_back({place.offset, end});
  }
}

void noteZeroStore(SplitState& state, const LirNode& store) {
  // Zeros can be written field by field whatever the types are, so a wide zero store does not
  // count as an access that joins fields.
  if (const SlotPlace* place = state.find(store.b)) noteRange(state, *place, sizeOf(store.type));
}

/// Only copies and zero fills can be split.
void noteBlockAccess(SplitState& state, const LirNode& node) {
  // For a copy both sides are looked at, for a fill only the target.
  for (Id<LirNode> address : {node.a, node.kind == LirOpKind::Copy ? node.b : Id<LirNode>{}}) {
    const SlotPlace* place = state.find(address);
    if (place == nullptr) continue;
    SplitCandidate& slot = state.slots[place->slot];
    slot.isCopied = true;
    if (node.kind == LirOpKind::Copy) {
      slot.copiedTypes |= writtenTypes(node);
      slot.isReturned |= nodeAt(state.optimizer, node.a).kind == LirOpKind::Parameter;
    }
    if (node.kind == LirOpKind::Fill && node.code != 0) slot.canSplit = false;
    noteRange(state, *place, node.immediate);
  }
  const SlotPlace* target = state.find(node.a);
  const SlotPlace* source = node.kind == LirOpKind::Copy ? state.find(node.b) : nullptr;
  if (target == nullptr || source == nullptr) {
    // Two null pointers mean that neither side is a candidate. What remains after this line is a
    // copy with just one side in a slot.
    if (node.kind != LirOpKind::Copy || target == source) return;
    Id<LirNode> outside = target == nullptr ? node.a : node.b;
    state.outerCopies.push_back({target == nullptr ? *source : *target,
                                 splitAddress(state.optimizer, outside), node.immediate});
    return;
  }
  if (target->slot == source->slot) {
    // Both sides would share one list of fields at different distances, which the steps for copies
    // do not handle.
    state.slots[target->slot].canSplit = false;
  } else {
    state.copies.push_back({*target, *source, node.immediate});
  }
}

void noteUse(SplitState& state, Id<LirNode> id) {
  const LirNode& node = nodeAt(state.optimizer, id);
  switch (node.kind) {
    case LirOpKind::Load: return noteAccess(state, node.a, node.type);
    case LirOpKind::Store:
      // An address that is stored can be used from elsewhere, where no access would be rewritten.
      state.refuse(node.a);
      return isZero(state, node.a) ? noteZeroStore(state, node)
                                   : noteAccess(state, node.b, node.type);
    case LirOpKind::Copy:
    case LirOpKind::Fill: return noteBlockAccess(state, node);
    case LirOpKind::Offset:
      // An Offset with a known place is harmless by itself, as its own users are judged one by
      // one. Other uses of an address refuse the slot.
      if (state.find(id) != nullptr) return;
      break;
    default: break;
  }
  for (Id<LirNode> value : lirUsedValues(state.optimizer.module, node)) state.refuse(value);
}

/// The fields that lie in a part of a slot, with their distances from its start.
std::vector<Field> copiedFields(const SplitState& state, const SlotPlace& place, int64_t size) {
  std::vector<Field> fields;
  // With a place at offset 8 and a size of 8, a field at 12 is returned at distance 4. Such
  // distances make the two sides of a copy comparable. Fields that reach over an edge of the part
  // are left out.
  for (Field field : state.slots[place.slot].fields) {
    field.offset -= place.offset;
    if (field.offset >= 0 && field.offset + sizeOf(field.type) <= size) fields.push_back(field);
  }
  return fields;
}

/// Calls `settle` with each copy whose two sides have different fields, until it changes none any
/// more.
template <typename Settle>
void settleCopies(SplitState& state, Settle settle) {
  // A change for one copy can upset another that shares a slot with it, so the rounds go on. They
  // end because `settle` has to report false when it can do no more, even if the sides still
  // differ.
  for (bool changed = true; changed;) {
    changed = false;
    for (const SlotCopy& copy : state.copies) {
      if (!state.slots[copy.target.slot].canSplit || !state.slots[copy.source.slot].canSplit) {
        continue;
      }
      std::vector<Field> target = copiedFields(state, copy.target, copy.size);
      std::vector<Field> source = copiedFields(state, copy.source, copy.size);
      if (target != source) changed |= settle(state, copy, target, source);
    }
  }
}

void insertField(std::vector<Field>& fields, const Field& field) {
  fields.insert(std::ranges::upper_bound(fields, field.offset, {}, &Field::offset), field);
}

bool addFloat(SplitCandidate& slot, const Field& field) {
  // The first float at a place wins and overlapping ones are dropped. The list thus stays free of
  // overlaps, and the rounds in findOuterFloats come to an end.
  bool isKnown = std::ranges::any_of(
      slot.floats, [&](const Field& known) { return known.bytes().meets(field.bytes()); });
  if (!isKnown) slot.floats.push_back({field.offset, field.type});
  return !isKnown;
}

/// Finds the floats of a record in what the function does with it where it is copied from or to.
/// What the slot holds of them would pass through registers for integers otherwise.
void findOuterFloats(SplitState& state) {
  if (state.outerCopies.empty()) return;
  const LirOptimizer& optimizer = state.optimizer;
  // The pointers stay valid because outerCopies does not grow from here on.
  Map<Id<LirNode>, std::vector<const OuterCopy*>> copies;  // by the base of the outer address
  for (const OuterCopy& copy : state.outerCopies) copies[copy.outside.base].push_back(&copy);
  forEachNode(state.optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    bool isLoad = node.kind == LirOpKind::Load;
    if ((!isLoad && node.kind != LirOpKind::Store) || !isTyped(node) || !isFloat(node.type)) return;
    SplitAddress address = splitAddress(optimizer, isLoad ? node.a : node.b);
    const std::vector<const OuterCopy*>* found = copies.find(address.base);
    if (found == nullptr) return;
    for (const OuterCopy* copy : *found) {
      // For a copy of 12 bytes from base + 16, a Float32 load at base + 20 is at distance 4, and
      // so 4 bytes behind the place in the slot. The order of load and copy does not matter, since
      // this only suggests a type.
      int64_t distance = address.offset - copy->outside.offset;
      if (distance < 0 || distance + sizeOf(node.type) > copy->size) continue;
      addFloat(state.slots[copy->place.slot], {copy->place.offset + distance, node.type});
    }
  });
  auto take = [&](const SlotPlace& to, const SlotPlace& from, int64_t size) {
    bool changed = false;
    for (Field field : std::vector(state.slots[from.slot].floats)) {
      field.offset -= from.offset;
      if (field.offset < 0 || field.offset + sizeOf(field.type) > size) continue;
      field.offset += to.offset;
      changed |= addFloat(state.slots[to.slot], field);
    }
    return changed;
  };
  // Floats travel both ways along copies, and through several slots in a row, until no slot learns
  // of a new one.
  for (bool changed = true; changed;) {
    changed = false;
    for (const SlotCopy& copy : state.copies) {
      changed |= take(copy.target, copy.source, copy.size);
      changed |= take(copy.source, copy.target, copy.size);
    }
  }
}

/// Separates numbers of the slot in which the other side of a copy has several.
bool refineFields(SplitCandidate& slot, const std::vector<Field>& others, int64_t distance) {
  bool changed = false;
  for (Field field : others) {
    field.offset += distance;
    ByteRange range = field.bytes();
    // As `known` differs from the field but covers it, it is strictly wider. Pointers and floats
    // are not broken up.
    auto wider = std::ranges::find_if(slot.fields, [&](const Field& known) {
      return isNumber(known.type) && known != field && known.bytes().covers(range);
    });
    if (wider != slot.fields.end()) {
      // The bytes of the wider number become a joined range, because its loads and stores remain
      // and have to be put together from the parts. An Int64 at 0 against Float32 at 0 and 4 is
      // erased in the first round, and both floats then take its place.
      noteJoined(slot, *wider);
      slot.fields.erase(wider);
      changed = true;
    }
    bool isInJoined = std::ranges::any_of(
        slot.joined, [&range](const ByteRange& joined) { return joined.covers(range); });
    bool isTaken = std::ranges::any_of(
        slot.fields, [&range](const Field& known) { return known.bytes().meets(range); });
    // New fields go only where a number was broken up and the bytes are free. Other gaps are left
    // to completeFields.
    if (!isInJoined || isTaken) continue;
    insertField(slot.fields, field);
    changed = true;
  }
  return changed;
}

/// Separates numbers that are floats outside: small records come back from calls as one number.
void separateFloats(SplitCandidate& slot) {
  // refineFields changes fields, joined and ranges but not the floats, so it can walk over that
  // list of the same slot.
  std::ranges::sort(slot.floats, {}, &Field::offset);
  refineFields(slot, slot.floats, 0);
}

/// A side without fields takes over those of the other one, and both the smaller ones.
bool shareFields(SplitState& state, const SlotCopy& copy, const std::vector<Field>& target,
                 const std::vector<Field>& source) {
  SplitCandidate& targetSlot = state.slots[copy.target.slot];
  SplitCandidate& sourceSlot = state.slots[copy.source.slot];
  // The sides differ, so they cannot both be empty: here each has fields of its own.
  if (target.empty() == source.empty()) {
    bool changed = refineFields(targetSlot, source, copy.target.offset);
    // The call stands before `||` so that the source is refined even when the target has already
    // changed.
    return refineFields(sourceSlot, target, copy.source.offset) || changed;
  }
  const SlotPlace& place = target.empty() ? copy.target : copy.source;
  for (Field field : target.empty() ? source : target) {
    field.offset += place.offset;
    insertField(state.slots[place.slot].fields, field);
  }
  return true;
}

/// The type of all values in the slot when copies say so.
LirValueType onlyType(const SplitCandidate& slot) {
  for (LirValueType type :
       {LirValueType::Int32, LirValueType::Float32, LirValueType::Int64, LirValueType::Float64}) {
    // The set has to consist of this one type. Mixed or other types fall back to Int64, which
    // moves any 8 bytes.
    if (slot.copiedTypes == typeBit(type)) return type;
  }
  return LirValueType::Int64;
}

/// The type of values of 32 bits in the slot, as far as copies tell.
LirValueType shortType(const SplitCandidate& slot) {
  constexpr LirTypeSet both = typeBit(LirValueType::Int32) | typeBit(LirValueType::Float32);
  bool isFloat = (slot.copiedTypes & both) == typeBit(LirValueType::Float32);
  return isFloat ? LirValueType::Float32 : LirValueType::Int32;
}

/// Whether the slot goes to callers with values of several sizes, whose places only they can tell
/// when this function has taken the place of a call.
bool hasUnknownFields(const SplitCandidate& slot) {
  constexpr LirTypeSet words = typeBit(LirValueType::Int64) | typeBit(LirValueType::Float64) |
                               typeBit(LirValueType::Pointer) | typeBit(LirValueType::None);
  // A copy to the caller that names Int32 and Int64 does not tell where each of them lies, while
  // one that names only Float32 leaves no doubt.
  return slot.isReturned && (slot.copiedTypes & ~words) != 0 &&
         !std::has_single_bit(slot.copiedTypes);
}

/// Covers the bytes from `offset` to `end` with numbers that no range cuts.
void coverGap(const SplitCandidate& slot, std::vector<Field>& fields, int64_t offset, int64_t end) {
  // Takes the first type that fits and moves on. Without floats and ranges, and with Int64 as the
  // likely type, a gap from 4 to 16 becomes an Int32 at 4, since 4 is no multiple of 8, and an
  // Int64 at 8.
  while (offset < end) {
    auto fits = [&](LirValueType type) {
      int64_t size = sizeOf(type);
      return offset % size == 0 && offset + size <= end &&
             std::none_of(slot.ranges.begin(), slot.ranges.end(), [&](const ByteRange& range) {
               return range.cuts({offset, offset + size});
             });
    };
    auto isHere = [offset](const Field& field) { return field.offset == offset; };
    auto known = std::ranges::find_if(slot.floats, isHere);
    LirValueType likely = known == slot.floats.end() ? onlyType(slot) : known->type;
    // A single byte is aligned anywhere and cannot be cut by a range, so the loop advances even if
    // nothing wider fits.
    LirValueType type = LirValueType::Int8;
    for (LirValueType wider : {likely, shortType(slot), LirValueType::Int16}) {
      if (!fits(wider)) continue;
      type = wider;
      break;
    }
    fields.push_back({offset, type});
    offset += sizeOf(type);
  }
}

bool areWords(const std::vector<Field>& fields) {
  return std::all_of(fields.begin(), fields.end(),
                     [](const Field& field) { return sizeOf(field.type) == 8; });
}

/// Whether the fields in the range can be put together to one number.
bool canJoin(const std::vector<Field>& fields, const ByteRange& range) {
  size_t joined = 0;
  for (const Field& field : fields) {
    if (!range.covers(field.bytes())) continue;
    // Rewriter joins by extending and shifting numbers, which is not done with pointers.
    if (field.type == LirValueType::Pointer) return false;
    joined++;
  }
  return joined <= maximumJoinedFields;
}

/// Completes the fields so that they cover the slot.
void completeFields(SplitCandidate& slot) {
  // What only travels as a whole does so faster in large pieces.
  bool isWordwise = slot.size <= maximumWordwiseSize && !hasUnknownFields(slot);
  if (slot.fields.empty() && !isWordwise) slot.canSplit = false;
  if (!slot.canSplit) return;
  std::vector<Field> fields;
  int64_t end = 0;
  for (const Field& field : slot.fields) {
    // Fields taken over from a copy may overlap one that reaches into the copied part, since
    // copiedFields leaves that one out of its answer.
    if (field.offset < end) slot.canSplit = false;
    coverGap(slot, fields, end, field.offset);
    fields.push_back(field);
    end = field.offset + sizeOf(field.type);
  }
  coverGap(slot, fields, end, slot.size);
  // With a single field and no copies or joined accesses a split gains nothing. This looks at the
  // fields before the gaps were covered.
  if (!slot.isCopied && slot.joined.empty() && slot.fields.size() <= 1) slot.canSplit = false;
  if (fields.size() > maximumFields) slot.canSplit = false;
  for (const ByteRange& range : slot.ranges) {
    // coverGap respects the ranges, but fields that come from accesses may still be cut by one,
    // for instance an Int64 of which a copy takes only 4 bytes.
    for (const Field& field : fields) slot.canSplit &= !range.cuts(field.bytes());
  }
  for (const ByteRange& range : slot.joined) slot.canSplit &= canJoin(fields, range);
  slot.fields = std::move(fields);
}

/// Only a slot of words can still be split, and only when the other one is none.
bool keepWhole(SplitState& state, const SlotCopy& copy, const std::vector<Field>& target,
               const std::vector<Field>& source) {
  bool targetHasWords = areWords(target);
  bool sourceHasWords = areWords(source);
  // Two words against four Int32 keep the words split and the other slot whole. The copy then
  // moves 8 bytes at a time to or from plain memory. At least one side is lost in each call, so
  // the rounds in settleCopies end.
  state.slots[copy.target.slot].canSplit = targetHasWords && !sourceHasWords;
  state.slots[copy.source.slot].canSplit = sourceHasWords && !targetHasWords;
  return true;
}

const Field& fieldAt(const SplitCandidate& slot, int64_t offset) {
  auto field = std::find_if(slot.fields.begin(), slot.fields.end(),
                            [offset](const Field& f) { return f.offset == offset; });
  // Holds because completeFields covers the whole slot and refuses fields that a range cuts, so
  // rewritten accesses start where a field starts.
  check(field != slot.fields.end(), "a split slot has the field");
  return *field;
}

/// Appends the new form of a block.
struct Rewriter {
  SplitState& state;
  std::vector<Id<LirNode>> nodes;

  LowIrModule& module() { return state.optimizer.module; }
  Id<LirNode> append(LirOpKind kind, LirValueType type, Id<LirNode> a, Id<LirNode> b = {}) {
    nodes.push_back(lirAppendNode(module(), kind, type, a, b));
    return nodes.back();
  }
  /// The address at a distance from one that may belong to a split slot.
  Id<LirNode> addressOf(Id<LirNode> base, int64_t distance) {
    if (SplitCandidate* slot = state.splitSlot(base)) {
      return fieldAt(*slot, state.find(base)->offset + distance).slot;
    }
    // The base lies in no split slot, so its address is still good and only the distance has to be
    // added.
    if (distance == 0) return base;
    Id<LirNode> offset = append(LirOpKind::IntConstant, LirValueType::Int64, {});
    module().nodes[offset].immediate = distance;
    return append(LirOpKind::Offset, LirValueType::Pointer, base, offset);
  }
  void clear(const SlotPlace& place, int64_t size) {
    // Each field gets a zero of its own type. Clearing 16 bytes over an Int64, an Int32 and a
    // Float32 takes three stores.
    for (const Field& field : copiedFields(state, place, size)) {
      LirOpKind kind = isFloat(field.type) ? LirOpKind::FloatConstant : LirOpKind::IntConstant;
      append(LirOpKind::Store, field.type, append(kind, field.type, {}), field.slot);
    }
  }
  void copy(const LirNode& node) {
    // The split side decides how the copy is cut up. If both are split, settleCopies has made sure
    // that their fields agree in offset and size, so either list would do.
    Id<LirNode> split = state.splitSlot(node.a) != nullptr ? node.a : node.b;
    for (const Field& field : copiedFields(state, *state.find(split), node.immediate)) {
      // The address is appended while the arguments are evaluated, so it stands in front of the
      // load that uses it.
      Id<LirNode> value = append(LirOpKind::Load, field.type, addressOf(node.b, field.offset));
      Id<LirNode> target = addressOf(node.a, field.offset);
      Id<LirNode> store = append(LirOpKind::Store, field.type, value, target);
      module().nodes[store].code = node.code << 3;
    }
  }
  Id<LirNode> shift(LirOpKind kind, LirValueType type, Id<LirNode> value, int64_t bytes) {
    // A field at the start of the number is already in place and needs no shift.
    if (bytes == 0) return value;
    Id<LirNode> distance = append(LirOpKind::IntConstant, type, {});
    module().nodes[distance].immediate = bytes * 8;
    return append(kind, type, value, distance);
  }
  /// Reads the fields as one number.
  void join(Id<LirNode> id, const std::vector<Field>& fields) {
    LirValueType type = module().nodes[id].type;
    Id<LirNode> all;
    for (const Field& field : fields) {
      // A float inside a wider number can only be a Float32, so 32 bits are enough for the cast.
      LirValueType number = isFloat(field.type) ? LirValueType::Int32 : field.type;
      Id<LirNode> part = append(LirOpKind::Load, field.type, field.slot);
      if (isFloat(field.type)) part = append(LirOpKind::BitCast, number, part);
      // The upper bits have to be zero, or they would spoil the other parts in the Or. A 1 at
      // offset 0 and a 2 at offset 4 give 1 | 2 << 32, with lower offsets in the lower bits.
      part = append(LirOpKind::ZeroExtend, type, part);
      part = shift(LirOpKind::ShiftLeft, type, part, field.offset);
      all = all ? append(LirOpKind::Or, type, all, part) : part;
    }
    // The load itself is not appended again, so its users have to be led to the joined number.
    state.optimizer.replacement[id] = all;
  }
  /// Writes one number to the fields.
  void separate(const LirNode& store, const std::vector<Field>& fields) {
    for (const Field& field : fields) {
      LirValueType number = isFloat(field.type) ? LirValueType::Int32 : field.type;
      // The reverse of `join`: for the field at offset 4 an Int64 is shifted right by 32 bits and
      // then cut to the width of the field.
      Id<LirNode> part = shift(LirOpKind::LogicalShiftRight, store.type, store.a, field.offset);
      part = append(LirOpKind::Truncate, number, part);
      if (isFloat(field.type)) part = append(LirOpKind::BitCast, field.type, part);
      append(LirOpKind::Store, field.type, part, field.slot);
    }
  }
  void rewrite(Id<LirNode> id) {
    // A copy, so that it keeps the old form of the node while the helpers append others.
    LirNode node = module().nodes[id];
    // Zeros come first, because noteUse recorded them as mere ranges: they may span pointers or
    // many fields, which `separate` is not prepared for.
    if (node.kind == LirOpKind::Store && isZero(state, node.a)) {
      if (state.splitSlot(node.b) != nullptr) {
        return clear(*state.find(node.b), sizeOf(node.type));
      }
    }
    Id<LirNode>* address = node.kind == LirOpKind::Load    ? &module().nodes[id].a
                           : node.kind == LirOpKind::Store ? &module().nodes[id].b
                                                           : nullptr;
    if (address != nullptr) {
      if (SplitCandidate* slot = state.splitSlot(*address)) {
        const SlotPlace& place = *state.find(*address);
        const Field& first = fieldAt(*slot, place.offset);
        // The first field is narrower than the access, so this is one of the joined ranges.
        // Otherwise the node stays and only its address changes.
        if (sizeOf(first.type) < sizeOf(node.type)) {
          std::vector<Field> fields = copiedFields(state, place, sizeOf(node.type));
          return node.kind == LirOpKind::Load ? join(id, fields) : separate(node, fields);
        }
        *address = first.slot;
      }
    } else if (node.kind == LirOpKind::Fill) {
      if (state.splitSlot(node.a) != nullptr) return clear(*state.find(node.a), node.immediate);
    } else if (node.kind == LirOpKind::Copy) {
      if (state.splitSlot(node.a) != nullptr || state.splitSlot(node.b) != nullptr) {
        return copy(node);
      }
    }
    // Old slots and their offsets are kept as well. They have lost their loads and stores but do
    // no harm in the block.
    nodes.push_back(id);
  }
};

}  // namespace

// The order of the steps matters. Places must be complete before uses are judged, and fields must
// exist before floats and copies refine them. Gaps are covered only after copies have shared their
// fields, and the second settleCopies compares the completed lists.
bool promoteStackSlots(LirOptimizer& optimizer) {
  SplitState state{optimizer, {}, {}, {}};
  findPlaces(state);
  if (state.slots.empty()) return false;
  forEachNode(optimizer, [&state](Id<LirNode> node) { noteUse(state, node); });
  for (SplitCandidate& slot : state.slots) findFields(slot);
  findOuterFloats(state);
  for (SplitCandidate& slot : state.slots) separateFloats(slot);
  settleCopies(state, shareFields);
  for (SplitCandidate& slot : state.slots) completeFields(slot);
  settleCopies(state, keepWhole);

  std::vector<Id<LirNode>> added;
  for (SplitCandidate& slot : state.slots) {
    if (!slot.canSplit) continue;
    for (Field& field : slot.fields) {
      // All fields need their slots before the first block is rewritten, since a copy may lead
      // from one split slot to another.
      field.slot = newSlot(optimizer, sizeOf(field.type), sizeOf(field.type));
      added.push_back(field.slot);
    }
  }
  if (added.empty()) return false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    Rewriter rewriter{state, {}};
    for (Id<LirNode> node : std::vector(nodesOf(optimizer, block))) rewriter.rewrite(node);
    nodesOf(optimizer, block) = std::move(rewriter.nodes);
  }
  // In the entry block the new slots stand before their uses in all other blocks. They are added
  // after the rewriting, which replaces the node list of that block too.
  insertAtEntry(optimizer, added);
  // The rewritten blocks contain new nodes, for which the tables have no entries yet.
  growNodeTables(optimizer);
  return true;
}

}  // namespace rung
