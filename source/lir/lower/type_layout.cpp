/*
 * Works out how values lie in memory: size, alignment, machine value type, field offsets and the
 * room for lists held inside objects. The public functions look an answer up in the tables of
 * `state.layout` and call the matching `compute` function on a miss. Those call the public
 * functions again for element and field types, so answers for inner types are stored before the
 * outer one. An answer is stored only once it is complete, so a type that contains itself by value
 * would recurse without end. References break such cycles, as their size is 8 whatever they point
 * to.
 */
#include "lir/lower/type_layout.h"

#include <algorithm>

#include "lir/runtime_layout.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirValueType;

/// The largest element of which a list inside a record holds some without a buffer.
constexpr int64_t inlineElementBytes = 32;

std::span<const Id<Member>> membersOf(const CodegenState& state, Id<Type> type) {
  return state.context.declarations[state.context.types[type].declaration].members;
}

// Rounds the end of the last field up to the alignment, so that in an array the next element is
// aligned too. Fields I32 and I8 lie at 0 and 4, end at 5 and give 8. A struct without fields
// takes one byte, and returning early keeps `back()` off an empty list.
int64_t structSize(CodegenState& state, Id<Type> type) {
  std::span<const Id<Member>> members = membersOf(state, type);
  if (members.empty()) return 1;
  int64_t last = typeSizeOf(state, state.context.members[members.back()].type);
  return alignUp(fieldOffsets(state, type).back() + last, typeAlignmentOf(state, type));
}

int64_t computeSize(CodegenState& state, Id<Type> id) {
  const Type& type = state.context.types[id];
  switch (type.kind) {
    case TypeKind::Invalid:
    case TypeKind::Nothing:
    case TypeKind::Null: return 0;
    case TypeKind::Bool:
    case TypeKind::I8:
    case TypeKind::U8: return 1;
    case TypeKind::I16:
    case TypeKind::U16: return 2;
    case TypeKind::I32:
    case TypeKind::U32:
    case TypeKind::F32:
    case TypeKind::Char: return 4;
    case TypeKind::Array: {
      // An array of no elements is laid out like one of a single element, which also keeps the
      // division below from dividing by zero.
      int64_t count = std::max<int64_t>(type.count, 1);
      // Limits the element before multiplying, so that the product cannot overflow but still
      // exceeds `largestSize` when the true one does. With 2^20 elements of 2^40 bytes, the
      // element counts as 2^20 + 1 and the product is 2^40 + 2^20, which `typeSizeOf` then cuts to
      // 2^40.
      return std::min(typeSizeOf(state, type.first), largestSize / count + 1) * count;
    }
    case TypeKind::Nullable: {
      int64_t size = typeSizeOf(state, type.first);
      if (typeFacts[typeKindOf(state.context, type.first)].isNullAtZero) return size;
      int64_t alignment = typeAlignmentOf(state, type.first);
      // The leading byte takes up one whole alignment unit, so the value stays aligned: a nullable
      // I32 is 4 + 4 = 8 bytes.
      return alignUp(alignment + size, alignment);
    }
    // The text of the failure is a pointer of 8 bytes and comes last. For an I32 the value lies at
    // 4, the text at 8, and the whole has 16 bytes.
    case TypeKind::Outcome: return resultErrorOffset(state, id) + 8;
    case TypeKind::Struct: return structSize(state, id);
    case TypeKind::Interface: return 16;
    case TypeKind::I64:
    case TypeKind::U64:
    case TypeKind::Word:
    case TypeKind::UWord:
    case TypeKind::F64:
    case TypeKind::String:
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Reference:
    case TypeKind::Handle:
    case TypeKind::Registration:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Weak:
    case TypeKind::Pool: return 8;
  }
  failCheck("unknown type kind");
}

int64_t computeAlignment(CodegenState& state, Id<Type> id) {
  const Type& type = state.context.types[id];
  switch (type.kind) {
    case TypeKind::Array:
    case TypeKind::Nullable: return typeAlignmentOf(state, type.first);
    case TypeKind::Struct: {
      int64_t alignment = 1;
      for (Id<Member> member : membersOf(state, id)) {
        alignment = std::max(alignment, typeAlignmentOf(state, state.context.members[member].type));
      }
      return alignment;
    }
    case TypeKind::Outcome:
    case TypeKind::Interface: return 8;
    default: {
      // What is left here is scalar, with its size as its alignment. Types of size 0 get 1, since
      // rounding needs a positive alignment.
      int64_t size = std::max<int64_t>(typeSizeOf(state, id), 1);
      check(size <= 8, "types of several words have an alignment of their own");
      return size;
    }
  }
}

// Collects the bits of all fields, or of the element for an array. Nullables with a leading byte,
// outcomes and interfaces give 0, and a single such field makes the whole struct 0, because a
// partial set would pass for a complete one.
uint8_t computeValueTypes(CodegenState& state, Id<Type> id) {
  if (LirValueType scalar = lirTypeOf(state, id); scalar != None) return uint8_t(1 << int(scalar));
  const Type& type = state.context.types[id];
  if (type.kind == TypeKind::Array) return valueTypesOf(state, type.first);
  if (type.kind != TypeKind::Struct) return 0;
  uint8_t all = 0;
  for (Id<Member> member : membersOf(state, id)) {
    uint8_t types = valueTypesOf(state, state.context.members[member].type);
    if (types == 0) return 0;
    all |= types;
  }
  return all;
}

std::vector<int64_t> computeExtendedLayout(CodegenState& state, Id<Type> type) {
  // A boxed record has the layout of its struct, moved back by the object header. The entries are
  // copied first, since the span belongs to the stored answer for the struct.
  if (isBoxedRecordType(state, type)) {
    std::span<const int64_t> inner = extendedFieldLayout(state, structTypeOf(state.context, type));
    std::vector<int64_t> layout(inner.begin(), inner.end());
    // The last entry is the total size and not a list, so the search leaves it out. Without a list
    // it becomes -1, on which `extendedObjectSize` falls back to the plain boxed size.
    bool hasList =
        std::any_of(layout.begin(), layout.end() - 1, [](int64_t at) { return at >= 0; });
    for (int64_t& at : layout) {
      if (at >= 0) at += Object::firstField;
    }
    if (!hasList) layout.back() = -1;
    return layout;
  }
  std::span<const Id<Member>> members = membersOf(state, type);
  // Offsets of a reference already include the header, so an object without fields ends right
  // behind it. Padding at the end of an object is left to the rounding to 8 below.
  int64_t end = typeKindOf(state.context, type) == TypeKind::Struct ? structSize(state, type)
                : members.empty()
                    ? Object::firstField
                    : fieldOffsets(state, type).back() +
                          typeSizeOf(state, state.context.members[members.back()].type);
  int64_t next = alignUp(end, 8);
  // Key of a field in `inlineListFields`: the declaration index in the upper bits, the position of
  // the field in the lower 16. Field 2 of declaration 3 is 3 * 65536 + 2 = 196610.
  int64_t location = int64_t(state.context.types[type].declaration.index) << 16;
  std::vector<int64_t> layout;
  for (Id<Member> member : members) {
    // The key advances for each field, with or without an inline list, to stay in step with the
    // members.
    if (!state.program.inlineListFields.valueOr(location++, false)) {
      layout.push_back(-1);
      continue;
    }
    Id<Type> list = state.context.members[member].type;
    // `next` counts from the start of the object, the entry from behind the header. If the only
    // field is an inline list of I64, the field lies at 16 and ends at 24, so the entry is 8.
    layout.push_back(next - Object::firstField);
    // Reserves the list without an object header of its own, followed by its element slots.
    next += ListObject::size - Object::firstField +
            inlineSlotCapacity(state, list) * typeSizeOf(state, typeElementOf(state.context, list));
  }
  layout.push_back(next);
  return layout;
}

/// Looks the answer up or works it out. Working it out may add answers for other types.
template <typename Value, typename Compute>
const Value& memoised(CodegenState& state, Map<Id<Type>, Value>& memo, Id<Type> type,
                      Compute compute) {
  // The second lookup at the end is needed because `compute` may have added entries, and because
  // the value has been moved into the table.
  if (const Value* known = memo.find(type)) return *known;
  Value value = compute(state, type);
  memo.add(type, std::move(value));
  return *memo.find(type);
}

}  // namespace

// The limit is applied before the size is stored, so enclosing types add and multiply limited
// numbers only.
int64_t typeSizeOf(CodegenState& state, Id<Type> type) {
  auto compute = [](CodegenState& s, Id<Type> id) {
    return std::min(computeSize(s, id), largestSize);
  };
  return type ? memoised(state, state.layout.sizes, type, compute) : 0;
}

int64_t typeAlignmentOf(CodegenState& state, Id<Type> type) {
  return type ? memoised(state, state.layout.alignments, type, computeAlignment) : 1;
}

uint8_t valueTypesOf(CodegenState& state, Id<Type> type) {
  return type ? memoised(state, state.layout.valueTypes, type, computeValueTypes) : 0;
}

// Signedness is dropped here: I32 and U32 are both `Int32`, so code that compares or extends must
// ask the type itself. A nullable with null at zero shares the value type of its element, and any
// other one counts as an aggregate.
LirValueType lirTypeOf(const CodegenState& state, Id<Type> id) {
  if (!id) return None;
  const Type& type = state.context.types[id];
  switch (type.kind) {
    case TypeKind::Invalid:
    case TypeKind::Nothing:
    case TypeKind::Null:
    case TypeKind::Array:
    case TypeKind::Outcome:
    case TypeKind::Struct:
    case TypeKind::Interface: return None;
    case TypeKind::Bool:
    case TypeKind::I8:
    case TypeKind::U8: return Int8;
    case TypeKind::I16:
    case TypeKind::U16: return Int16;
    case TypeKind::I32:
    case TypeKind::U32:
    case TypeKind::Char: return Int32;
    case TypeKind::I64:
    case TypeKind::U64:
    case TypeKind::Word:
    case TypeKind::UWord:
    case TypeKind::Weak: return Int64;
    case TypeKind::F32: return Float32;
    case TypeKind::F64: return Float64;
    case TypeKind::Nullable:
      return typeFacts[typeKindOf(state.context, type.first)].isNullAtZero
                 ? lirTypeOf(state, type.first)
                 : None;
    case TypeKind::Handle:
      return type.declaration && state.context.declarations[type.declaration].isNumberHandle
                 ? Int64
                 : Pointer;
    case TypeKind::String:
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Reference:
    case TypeKind::Registration:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Pool: return Pointer;
  }
  failCheck("unknown type kind");
}

// Fields keep their declared order, each at the next multiple of its alignment. A struct of U8,
// I32 and U16 gives 0, 4 and 8. The result is empty for a type without fields, so check that
// before taking the last entry.
std::span<const int64_t> fieldOffsets(CodegenState& state, Id<Type> type) {
  return memoised(state, state.layout.fieldOffsets, type, [](CodegenState& s, Id<Type> owner) {
    int64_t next = typeKindOf(s.context, owner) == TypeKind::Reference ? Object::firstField : 0;
    std::vector<int64_t> offsets;
    for (Id<Member> member : membersOf(s, owner)) {
      Id<Type> field = s.context.members[member].type;
      next = alignUp(next, typeAlignmentOf(s, field));
      offsets.push_back(next);
      next += typeSizeOf(s, field);
    }
    return offsets;
  });
}

// The index is not checked: it must be at least 0 and below the number of fields.
int64_t fieldOffset(CodegenState& state, Id<Type> type, int64_t i) {
  return fieldOffsets(state, type)[size_t(i)];
}

int64_t fieldOffsetOrHeader(CodegenState& state, Id<Type> type, int64_t i) {
  if (i >= 0) return fieldOffset(state, type, i);
  return typeKindOf(state.context, type) == TypeKind::Reference ? Object::firstField : 0;
}

// The header comes before the value and the sum is rounded to 8: a struct of 4 bytes needs 16 + 4
// = 20, so 24.
int64_t boxedStructSize(CodegenState& state, Id<Type> type) {
  return alignUp(Object::firstField + typeSizeOf(state, type), 8);
}

std::span<const int64_t> extendedFieldLayout(CodegenState& state, Id<Type> type) {
  return memoised(state, state.layout.extendedLayouts, type, computeExtendedLayout);
}

int64_t extendedObjectSize(CodegenState& state, Id<Type> type) {
  int64_t size = extendedFieldLayout(state, type).back();
  return size >= 0 ? size : boxedStructSize(state, structTypeOf(state.context, type));
}

// Rounds down: 4 slots for elements of 8 bytes, 1 for 24, none above 32. Elements of size 0 get no
// slots, which also avoids dividing by zero.
int64_t inlineSlotCapacity(CodegenState& state, Id<Type> type) {
  int64_t element = typeSizeOf(state, typeElementOf(state.context, type));
  return element == 0 ? 0 : inlineElementBytes / element;
}

bool isBoxedRecordType(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Reference &&
         state.context.declarations[row.declaration].kind == DeclarationKind::Record;
}

bool isNullAtZero(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Nullable &&
         typeFacts[typeKindOf(state.context, row.first)].isNullAtZero;
}

// Also the offset of the value in a nullable with a leading byte, as that byte fills one alignment
// unit.
int64_t nullableElementAlignment(CodegenState& state, Id<Type> type) {
  return typeAlignmentOf(state, typeElementOf(state.context, type));
}

// An outcome without a value is laid out as if it held a truth value, so the functions below need
// no special case.
Id<Type> resultValueType(const CodegenState& state, Id<Type> type) {
  Id<Type> value = typeElementOf(state.context, type);
  return value ? value : boolType;
}

int64_t resultValueAlignment(CodegenState& state, Id<Type> type) {
  return typeAlignmentOf(state, resultValueType(state, type));
}

// Adds the value's offset, which equals its alignment, to its size and rounds up to 8 for the
// pointer. I16 gives 2 + 2 = 4, so 8; I64 gives 8 + 8 = 16.
int64_t resultErrorOffset(CodegenState& state, Id<Type> type) {
  Id<Type> value = resultValueType(state, type);
  return alignUp(typeAlignmentOf(state, value) + typeSizeOf(state, value), 8);
}

}  // namespace rung
