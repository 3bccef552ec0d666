#include "iropt/returned_records.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/place_replacements.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr size_t mostLocals = 24;  // through which a record passes
constexpr int maximumRounds = 4;

/// An element of a list or a value in a map.
struct Entry {
  Id<IrLocal> container{};
  Id<IrLocal> key{};  // or index
};

struct ReturnedRecord {
  Id<IrNode> write{};
  Entry to{};
  Entry from{};
  std::vector<Id<IrLocal>> locals{};  // that have held it, its container or the key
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

Entry entryOf(const ReferenceState& state, Id<IrNode> access) {
  return {irOperand(state.program, access, 0), irOperand(state.program, access, 1)};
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

/// The local, what its value was copied from, and so on.
std::vector<Id<IrLocal>> copiesBehind(const ReferenceState& state, Id<IrLocal> local) {
  std::vector<Id<IrLocal>> copies{local};
  while (copies.size() < mostLocals) {
    Id<IrNode> definition = definitionOf(state, copies.back());
    Id<IrLocal> source = definition ? copiedLocal(state, definition) : Id<IrLocal>{};
    if (!source) break;
    copies.push_back(source);
  }
  return copies;
}

/// Two locals that should have the same value.
struct Pair {
  Id<IrLocal> a{};
  Id<IrLocal> b{};
};

/// Goes back to the variable that both were copied from, or as far as copies lead. Adds the locals
/// that it passes.
Pair findOrigins(const ReferenceState& state, Id<IrLocal> a, Id<IrLocal> b,
                 std::vector<Id<IrLocal>>& passed) {
  std::vector<Id<IrLocal>> left = copiesBehind(state, a);
  std::vector<Id<IrLocal>> right = copiesBehind(state, b);
  auto common = std::ranges::find_first_of(left, right);
  auto same = common == left.end() ? right.end() : std::ranges::find(right, *common);
  if (common == left.end()) --common, --same;
  passed.insert(passed.end(), left.begin(), common);
  passed.insert(passed.end(), right.begin(), same);
  return {*common, *same};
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
  Pair containers = findOrigins(state, record.from.container, record.to.container, range.locals);
  Pair keys = findOrigins(state, record.from.key, record.to.key, range.locals);
  for (const Pair& pair : {containers, keys}) {
    if (pair.a != pair.b) range.locals.insert(range.locals.end(), {pair.a, pair.b});
  }
  if (!findLiveRange(state, flow, range) || range.readsZero) return false;
  collectChanges(state, range.nodes, ChangeView::References);
  return areElementsKept(state, currentLocalType(state, record.from.container)) &&
         areFieldsKept(state, currentLocalType(state, record.locals[0])) &&
         isSameValue(state, containers.a, containers.b) && isSameValue(state, keys.a, keys.b);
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
