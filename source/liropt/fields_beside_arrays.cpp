/*
 * Gives fields of a record their own slots when the same record is also reached through an index.
 * A first walk over the nodes gathers, by slot number, the fields accessed at fixed offsets and
 * refuses records whose address is used in other ways. A second walk, which needs the full lists,
 * drops fields that some access touches only in part. Only then are slots made, accesses
 * redirected and clearing repeated for the new slots; the old slot keeps the elements.
 */
#include <algorithm>

#include "liropt/tracked_slots.h"

// A record with an array in it has to stay in memory, since an index may name any element. The
// fields beside the array can still become values: no element lies in one of them.
namespace rung {
namespace {

constexpr size_t maximumFields = 24;  // of a slot

struct Field {
  int64_t offset = 0;
  LirValueType type = LirValueType::None;
  // Empty until makeSlots, which runs once the list of fields is final.
  Id<LirNode> slot{};  // its own

  int64_t end() const { return offset + sizeOf(type); }
};

struct RecordSlot {
  bool hasElements = false;  // that are found by an index
  // Once false it stays false, so the order in which uses are met does not matter.
  bool canSplit = true;
  std::vector<Field> fields{};
};

struct RecordState {
  SlotState slots;
  std::vector<RecordSlot> records{};  // by the number of the slot

  LirOptimizer& optimizer() { return slots.optimizer; }
  /// The record in which the address lies; null when it lies in no slot.
  RecordSlot* find(Id<LirNode> address) {
    int32_t slot = slots.placeOf(address).slot;
    return slot < 0 ? nullptr : &records[size_t(slot)];
  }
  void refuse(Id<LirNode> address) {
    if (RecordSlot* record = find(address)) record->canSplit = false;
  }
};

Id<LirNode> accessedAddress(const LirNode& node) {
  return node.kind == LirOpKind::Load    ? node.a
         : node.kind == LirOpKind::Store ? node.b
                                         : Id<LirNode>{};
}

void noteAccess(RecordState& state, const LirNode& access) {
  Id<LirNode> address = accessedAddress(access);
  RecordSlot* record = state.find(address);
  if (record == nullptr) return;
  const SlotPlace& place = state.slots.placeOf(address);
  LirHome home = isTyped(access) ? homeOf(access) : LirHome::Unknown;
  if (!place.isFixed) {
    record->hasElements = true;
    // An unknown index could reach a field, so the access is tolerated only if its home is an
    // element; an untyped one counts as Unknown and refuses the record.
    record->canSplit &= home == LirHome::Element;
  } else if (home == LirHome::Field) {
    auto isSame = [&](const Field& field) { return field.offset == place.offset; };
    if (std::ranges::any_of(record->fields, isSame)) return;
    // With 24 fields noted, a new offset fails 24 < 24 and refuses the whole record, not just that
    // field.
    record->canSplit &= record->fields.size() < maximumFields;
    if (record->canSplit) record->fields.push_back({place.offset, access.type});
  }
}

void noteUse(RecordState& state, Id<LirNode> id) {
  const LirNode& node = nodeAt(state.optimizer(), id);
  switch (node.kind) {
    // Storing an address into a record lets it be used from elsewhere, so the stored value is
    // refused before the target is noted as an access.
    case LirOpKind::Store: state.refuse(node.a); [[fallthrough]];
    case LirOpKind::Load: return noteAccess(state, node);
    case LirOpKind::Offset:
    case LirOpKind::Add: return state.refuse(node.b);
    case LirOpKind::Fill: {
      const SlotPlace& place = state.slots.placeOf(node.a);
      // Only a fill with code 0 over the whole slot can be repeated by clearFields as stores of 0;
      // a partial one would need to be matched to fields.
      bool clearsAll = node.code == 0 && place.slot >= 0 && place.isStart() &&
                       state.slots.slots[size_t(place.slot)].size == node.immediate;
      if (!clearsAll) state.refuse(node.a);
      return;
    }
    default:
      for (Id<LirNode> value : lirUsedValues(state.optimizer().module, node)) state.refuse(value);
  }
}

/// Leaves out the fields of which something reads or writes a part.
void dropDividedFields(RecordState& state, const LirNode& access) {
  Id<LirNode> address = accessedAddress(access);
  RecordSlot* record = address ? state.find(address) : nullptr;
  if (record == nullptr || !record->canSplit) return;
  const SlotPlace& place = state.slots.placeOf(address);
  if (!place.isFixed) return;
  int64_t end = place.offset + sizeOf(access.type);
  std::erase_if(record->fields, [&](const Field& field) {
    // A field at 8 to 12 is dropped by an access at 4 to 12, since 8 < 12 and 4 < 12, but kept by
    // one starting at 12. Only the range counts, not the type.
    bool isWhole = field.offset == place.offset && field.end() == end;
    return !isWhole && field.offset < end && place.offset < field.end();
  });
}

void makeSlots(RecordState& state) {
  LirOptimizer& optimizer = state.optimizer();
  std::vector<Id<LirNode>> added;
  for (RecordSlot& record : state.records) {
    // A record that stays whole loses its list, so moveAccess and clearFields change nothing in
    // it.
    if (!record.canSplit || !record.hasElements) record.fields.clear();
    for (Field& field : record.fields) {
      field.slot = newSlot(optimizer, sizeOf(field.type), sizeOf(field.type));
      added.push_back(field.slot);
    }
  }
  growNodeTables(optimizer);
  insertAtEntry(optimizer, added);
}

/// Lets the access of a field use its own slot.
void moveAccess(RecordState& state, LirNode& access) {
  Id<LirNode> address = accessedAddress(access);
  RecordSlot* record = state.find(address);
  if (record == nullptr) return;
  const SlotPlace& place = state.slots.placeOf(address);
  // The offset alone is enough to match, since dropDividedFields left only fields that their fixed
  // accesses cover exactly.
  auto field = std::ranges::find(record->fields, place.offset, &Field::offset);
  if (!place.isFixed || field == record->fields.end()) return;
  (access.kind == LirOpKind::Load ? access.a : access.b) = field->slot;
}

/// Appends stores of 0 behind what clears the record.
void clearFields(RecordState& state, Id<LirNode> address, std::vector<Id<LirNode>>& nodes) {
  const RecordSlot* record = state.find(address);
  if (record == nullptr) return;
  LirOptimizer& optimizer = state.optimizer();
  for (const Field& field : record->fields) {
    Id<LirNode> zero = isFloat(field.type) ? makeFloatConstant(optimizer, field.type, 0)
                                           : makeIntConstant(optimizer, field.type, 0);
    nodes.push_back(
        lirAppendNode(optimizer.module, LirOpKind::Store, field.type, zero, field.slot));
  }
}

}  // namespace

bool splitFieldsFromArrays(LirOptimizer& optimizer) {
  RecordState state{{optimizer}};
  findSlots(state.slots);
  // One record for each slot, so that slot numbers index it. It is not resized later, which keeps
  // the pointers from find valid.
  state.records.resize(state.slots.slots.size());
  if (state.records.empty()) return false;
  forEachNode(optimizer, [&](Id<LirNode> id) { noteUse(state, id); });
  forEachNode(optimizer, [&](Id<LirNode> id) { dropDividedFields(state, nodeAt(optimizer, id)); });
  bool changed = std::ranges::any_of(state.records, [](const RecordSlot& record) {
    return record.canSplit && record.hasElements && !record.fields.empty();
  });
  if (changed) {
    makeSlots(state);
    for (Id<LirBlock> block : currentBlocks(optimizer)) {
      // Built aside, since clearFields adds stores while the old list is walked. The fill stays
      // ahead of them for the elements.
      std::vector<Id<LirNode>> nodes;
      for (Id<LirNode> id : nodesOf(optimizer, block)) {
        nodes.push_back(id);
        LirNode& node = nodeAt(optimizer, id);
        if (accessedAddress(node)) moveAccess(state, node);
        if (node.kind == LirOpKind::Fill) clearFields(state, node.a, nodes);
      }
      nodesOf(optimizer, block) = std::move(nodes);
    }
    growNodeTables(optimizer);
    // clearFields lists only its stores in the block, not the constants they take.
    placeNewConstants(optimizer);
  }
  forgetSlots(state.slots);
  return changed;
}

}  // namespace rung
