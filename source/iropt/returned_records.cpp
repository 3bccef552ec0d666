#include "iropt/returned_records.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr size_t mostLocals = 24;  // through which a record passes
constexpr int maximumRounds = 4;

struct ReturnedRecord {
  Id<IrNode> set{};
  Id<IrLocal> map{};  // from which the record came
  Id<IrLocal> key{};
  std::vector<Id<IrLocal>> locals{};  // that have held it, the map or the key
};

Id<IrNode> definitionOf(const ReferenceState& state, Id<IrLocal> local) {
  return isParameter(state, local) ? Id<IrNode>{} : findSoleDefinition(state, local);
}

/// The references in the record stay those that it came with.
bool keepsReferences(const ReferenceState& state, Id<IrLocal> record) {
  return std::ranges::all_of(state.localUses[size_t(record.index)], [&](Id<IrNode> use) {
    return state.program.nodes[use].kind != IrNodeKind::LocalAddress ||
           isBorrowingUse(state, use, record);
  });
}

/// Finds the entry of a map that the value in the local is a copy of.
bool findEntry(const ReferenceState& state, Id<IrLocal> local, ReturnedRecord& record) {
  while (record.locals.size() < mostLocals) {
    record.locals.push_back(local);
    Id<IrNode> definition = definitionOf(state, local);
    if (!definition || !keepsReferences(state, local)) return false;
    const IrNode& node = state.program.nodes[definition];
    auto takeEntry = [&](Id<IrNode> access) {
      record.map = irOperand(state.program, access, 0);
      record.key = irOperand(state.program, access, 1);
      return true;
    };
    switch (node.kind) {
      case IrNodeKind::Copy:
      case IrNodeKind::CopyRetain:
      case IrNodeKind::Payload: local = irOperand(state.program, definition, 0); break;
      case IrNodeKind::Load: {
        Id<IrLocal> address = irOperand(state.program, definition, 0);
        Id<IrNode> access = definitionOf(state, address);
        record.locals.push_back(address);
        return access && state.program.nodes[access].kind == IrNodeKind::ElementAddress &&
               analysisTypeKind(state, state.program.nodes[access].type) == TypeKind::Map &&
               takeEntry(access);
      }
      case IrNodeKind::Builtin:
        return node.builtin == BuiltinOperation::MapGet && takeEntry(definition);
      default: return false;
    }
  }
  return false;
}

/// The variable that the value was copied from, or the local that got it from elsewhere.
Id<IrLocal> originOf(const ReferenceState& state, Id<IrLocal> local,
                     std::vector<Id<IrLocal>>& passed) {
  while (passed.size() < mostLocals) {
    Id<IrNode> definition = definitionOf(state, local);
    if (!definition) break;
    IrNodeKind kind = state.program.nodes[definition].kind;
    if (kind == IrNodeKind::Load) {
      definition = definitionOf(state, irOperand(state.program, definition, 0));
      if (!definition || state.program.nodes[definition].kind != IrNodeKind::LocalAddress) break;
    } else if (kind != IrNodeKind::Copy && kind != IrNodeKind::CopyRetain) {
      break;
    }
    passed.push_back(local);
    local = irOperand(state.program, definition, 0);
  }
  return local;
}

/// Whether both locals have the same value, which the range that was looked at last does not
/// change.
bool isSameValue(const ReferenceState& state, Id<IrLocal> a, Id<IrLocal> b) {
  if (a == b) {
    return !state.writtenLocals.contains(a) && !state.localMarks[size_t(a.index)].isEscaped;
  }
  Id<IrNode> one = definitionOf(state, a);
  Id<IrNode> other = definitionOf(state, b);
  if (!one || !other) return false;
  const IrNode& left = state.program.nodes[one];
  const IrNode& right = state.program.nodes[other];
  if (left.kind != right.kind || left.type != right.type || left.target != right.target) {
    return false;
  }
  auto operand = [&](Id<IrNode> node) { return irOperand(state.program, node, 0); };
  switch (left.kind) {
    case IrNodeKind::Constant:
      return left.string == right.string && left.integer == right.integer &&
             left.isZero == right.isZero;
    case IrNodeKind::Load:
      return isValueStable(state, a) && isSameValue(state, operand(one), operand(other));
    case IrNodeKind::FieldAddress: return isSameValue(state, operand(one), operand(other));
    default: return false;
  }
}

bool isReturned(ReferenceState& state, HolderFlow& flow, const ReturnedRecord& record) {
  LiveRange range{record.locals};
  range.ignoresReleases = true;
  auto origin = [&](Id<IrLocal> local) { return originOf(state, local, range.locals); };
  Id<IrLocal> map = origin(record.map);
  Id<IrLocal> key = origin(record.key);
  Id<IrLocal> mapOfSet = origin(irOperand(state.program, record.set, 0));
  Id<IrLocal> keyOfSet = origin(irOperand(state.program, record.set, 1));
  for (Id<IrLocal> loaded : {map, mapOfSet}) {
    if (definitionOf(state, loaded)) range.locals.push_back(loaded);
  }
  if (!findLiveRange(state, flow, range) || range.readsZero) return false;
  collectChanges(state, range.nodes, ChangeView::References);
  Id<Type> type = currentLocalType(state, record.map);
  return isLocationKept(state, elementLocation(type)) &&
         areFieldsKept(state, state.context.types[type].second) &&
         isSameValue(state, map, mapOfSet) && isSameValue(state, key, keyOfSet);
}

/// Only for keys that have no functions of their own.
bool canReturn(ReferenceState& state, Id<IrNode> set) {
  const Type map = state.context.types[currentLocalType(state, irOperand(state.program, set, 0))];
  return analysisTypeKind(state, map.second) == TypeKind::Struct &&
         isRefCountedType(state.context, map.second) && hasPlainRelease(state, map.second) &&
         (map.first == stringType || isIntegerType(state.context, map.first));
}

}  // namespace

void findReturnedRecords(ReferenceState& state, HolderFlow& flow) {
  std::vector<ReturnedRecord> records;
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& node = state.program.nodes[id];
      if (node.kind != IrNodeKind::Builtin || node.builtin != BuiltinOperation::MapSet ||
          !canReturn(state, id)) {
        continue;
      }
      ReturnedRecord record{id};
      if (findEntry(state, irOperand(state.program, id, 2), record)) records.push_back(record);
    }
  }
  // They are taken for what they seem to be until one turns out to be something else: the first of
  // them that puts other references into its map would be found.
  for (const ReturnedRecord& record : records) state.nodeMarks[record.set].returnsRecord = true;
  for (int round = 0; !records.empty(); round++) {
    size_t count = records.size();
    std::erase_if(records, [&](const ReturnedRecord& record) {
      bool isFine = round < maximumRounds && isReturned(state, flow, record);
      state.nodeMarks[record.set].returnsRecord = isFine;
      return !isFine;
    });
    if (records.size() == count) break;
  }
}

}  // namespace rung
