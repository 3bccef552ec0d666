#include "iropt/returned_records.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/place_replacements.h"
#include "iropt/reference_queries.h"
#include "iropt/same_entries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr size_t mostLocals = 24;  // through which a record passes
constexpr int maximumRounds = 4;

struct ReturnedRecord {
  Id<IrNode> write{};
  Entry to{};
  Entry from{};
  std::vector<Id<IrLocal>> locals{};  // that have held it, its container or the key
};

/// The references in the record stay those that it came with.
bool keepsReferences(const ReferenceState& state, Id<IrLocal> record) {
  return std::ranges::all_of(state.localUses[size_t(record.index)], [&](Id<IrNode> use) {
    return state.program.nodes[use].kind != IrNodeKind::LocalAddress ||
           isBorrowingUse(state, use, record);
  });
}

/// The entry at the address; without a container when it is something else.
Entry entryAt(const ReferenceState& state, Id<IrLocal> address) {
  Id<IrNode> access = definitionOf(state, address);
  if (!access || state.program.nodes[access].kind != IrNodeKind::ElementAddress) return {};
  TypeKind kind = analysisTypeKind(state, state.program.nodes[access].type);
  return kind == TypeKind::Map || kind == TypeKind::List ? entryOf(state, access) : Entry{};
}

/// Finds the entry that the value in the local is a copy of.
bool findOrigin(const ReferenceState& state, Id<IrLocal> local, ReturnedRecord& record) {
  while (record.locals.size() < mostLocals) {
    record.locals.push_back(local);
    Id<IrNode> definition = definitionOf(state, local);
    if (!definition || !keepsReferences(state, local)) return false;
    const IrNode& node = state.program.nodes[definition];
    switch (node.kind) {
      case IrNodeKind::Copy:
      case IrNodeKind::CopyRetain:
      case IrNodeKind::Payload: local = irOperand(state.program, definition, 0); break;
      case IrNodeKind::Load: {
        Id<IrLocal> address = irOperand(state.program, definition, 0);
        record.locals.push_back(address);
        record.from = entryAt(state, address);
        return bool(record.from.container);
      }
      case IrNodeKind::Builtin:
        if (node.builtin != BuiltinOperation::MapGet && node.builtin != BuiltinOperation::ListGet) {
          return false;
        }
        record.from = entryOf(state, definition);
        return true;
      default: return false;
    }
  }
  return false;
}

/// Nothing else takes the place of an element that the range looked at last does not know.
bool areElementsKept(const ReferenceState& state, Id<Type> container) {
  return isLocationKept(state, elementLocation(container)) &&
         (analysisTypeKind(state, container) == TypeKind::Map ||
          (isLocationKept(state, shapeLocation(container)) &&
           isLocationKept(state, orderLocation(container))));
}

bool isReturned(ReferenceState& state, HolderFlow& flow, const ReturnedRecord& record) {
  LiveRange range{record.locals};
  range.ignoresReleases = true;
  EntryOrigins origins = findOrigins(state, record.from, record.to, range.locals);
  if (!findLiveRange(state, flow, range) || range.readsZero) return false;
  collectChanges(state, range.nodes, ChangeView::References);
  return areElementsKept(state, currentLocalType(state, record.from.container)) &&
         areFieldsKept(state, currentLocalType(state, record.locals[0])) &&
         isSameEntry(state, origins);
}

/// The record that the node puts into a map or over an element; none when it does something else.
Id<IrLocal> findWrite(ReferenceState& state, Id<IrNode> id, ReturnedRecord& record) {
  const IrNode& node = state.program.nodes[id];
  Id<IrLocal> value;
  if (node.kind == IrNodeKind::Builtin && node.builtin == BuiltinOperation::MapSet) {
    record.to = entryOf(state, id);
    value = irOperand(state.program, id, 2);
  } else if (node.kind == IrNodeKind::Store) {
    record.to = entryAt(state, irOperand(state.program, id, 0));
    value = irOperand(state.program, id, 1);
  }
  if (!record.to.container) return {};
  Id<Type> type = currentLocalType(state, value);
  Id<Type> key = currentLocalType(state, record.to.key);
  // Other keys may have functions of their own.
  bool fits = analysisTypeKind(state, type) == TypeKind::Struct &&
              isRefCountedType(state.context, type) && hasPlainRelease(state, type) &&
              (key == stringType || isIntegerType(state.context, key));
  return fits ? value : Id<IrLocal>{};
}

}  // namespace

void findReturnedRecords(ReferenceState& state, HolderFlow& flow) {
  std::vector<ReturnedRecord> records;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      ReturnedRecord record{id};
      Id<IrLocal> value = findWrite(state, id, record);
      if (value && findOrigin(state, value, record)) records.push_back(std::move(record));
    }
  }
  // They are taken for what they seem to be until one turns out to be something else: the first of
  // them that puts other references into its container would be found.
  for (const ReturnedRecord& record : records) state.nodeMarks[record.write].returnsRecord = true;
  int64_t stepsForOthers = flow.stepsLeft;
  for (int round = 0; !records.empty(); round++) {
    size_t count = records.size();
    std::erase_if(records, [&](const ReturnedRecord& record) {
      bool isFine = round < maximumRounds && isReturned(state, flow, record);
      state.nodeMarks[record.write].returnsRecord = isFine;
      return !isFine;
    });
    if (records.size() == count) break;
  }
  flow.stepsLeft = stepsForOthers;
}

void storeReturnedRecords(ReferenceState& state) {
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      if (state.program.nodes[id].kind != IrNodeKind::Release || state.nodeDeleted[id]) continue;
      std::optional<Replacement> replacement = findReplacement(state, id);
      if (!replacement || !state.nodeMarks[replacement->store].returnsRecord) continue;
      Id<IrLocal> value = irOperand(state.program, replacement->store, 1);
      Id<IrNode> copy = findSoleDefinition(state, value);
      if (copy && state.program.nodes[copy].kind == IrNodeKind::CopyRetain &&
          state.localUses[size_t(value.index)].size() == 1) {
        takeFromPlace(state, copy, *replacement);
      }
    }
  }
}

}  // namespace rung
