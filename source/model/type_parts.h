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
      for (Id<Type> member : memberTypesOf(context, type)) {
        if (member && test(member)) return true;
      }
      return false;
    default: return false;
  }
}

/// The first type that `accepts` takes: the type itself, or one of the elements, keys, payloads and
/// tuple members that its values hold. Records are not opened.
Id<Type> findInside(const CompilationContext& context, Id<Type> type, const auto& accepts) {
  if (!type || accepts(type)) return type;
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Pool: return findInside(context, row.first, accepts);
    case TypeKind::Map: {
      Id<Type> key = findInside(context, row.first, accepts);
      return key ? key : findInside(context, row.second, accepts);
    }
    case TypeKind::Struct:
      if (!isTupleType(context, type)) return {};
      for (Id<Type> member : memberTypesOf(context, type)) {
        if (Id<Type> found = findInside(context, member, accepts)) return found;
      }
      return {};
    default: return {};
  }
}

}  // namespace rung
