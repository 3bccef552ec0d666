#pragma once

#include "model/compilation_context.h"
#include "model/type_queries.h"

namespace rung {

/// Whether the test holds for a part that values of the type consist of: elements, keys, payloads,
/// fields. Objects behind references, interfaces and weak references are no parts.
bool anyPart(const CompilationContext& context, Id<Type> type, const auto& test) {
  if (!type) return false;
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Pool: return row.first && test(row.first);
    case TypeKind::Map: return test(row.first) || test(row.second);
    case TypeKind::Struct:
      for (Id<Member> member : context.declarations[row.declaration].members) {
        Id<Type> part = context.members[member].type;
        if (part && test(part)) return true;
      }
      return false;
    case TypeKind::Invalid:
    case TypeKind::Nothing:
    case TypeKind::Bool:
    case TypeKind::I8:
    case TypeKind::I16:
    case TypeKind::I32:
    case TypeKind::I64:
    case TypeKind::U8:
    case TypeKind::U16:
    case TypeKind::U32:
    case TypeKind::U64:
    case TypeKind::Word:
    case TypeKind::UWord:
    case TypeKind::F32:
    case TypeKind::F64:
    case TypeKind::Char:
    case TypeKind::String:
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Handle:
    case TypeKind::Registration:
    case TypeKind::Null:
    case TypeKind::Weak: return false;
  }
  failCheck("unknown kind");
}

void forEachPart(const CompilationContext& context, Id<Type> type, const auto& visit) {
  anyPart(context, type, [&](Id<Type> part) {
    visit(part);
    return false;
  });
}

/// Whether the test holds for the type itself or for a part at any depth. Foreign structs can hold
/// lists of themselves.
bool anyInside(const CompilationContext& context, Id<Type> type, const auto& test) {
  std::vector<Id<Type>> pending{type};
  Set<Id<Type>> met;
  while (!pending.empty()) {
    Id<Type> next = pending.back();
    pending.pop_back();
    if (test(next)) return true;
    forEachPart(context, next, [&](Id<Type> part) {
      if (met.add(part)) pending.push_back(part);
    });
  }
  return false;
}

/// The first type that `accepts` takes: the type itself, or one of the elements, keys, payloads and
/// tuple members that its values hold. Records are not opened.
Id<Type> findInside(const CompilationContext& context, Id<Type> type, const auto& accepts) {
  if (!type || accepts(type)) return type;
  if (typeKindOf(context, type) == TypeKind::Struct && !isTupleType(context, type)) return {};
  Id<Type> found;
  anyPart(context, type, [&](Id<Type> part) {
    found = findInside(context, part, accepts);
    return bool(found);
  });
  return found;
}

}  // namespace rung
