/*
 * Gives each distinct type one row, entering the builtin kinds first and in order, so that
 * `builtinType` can compute their ids.
 */
#include "model/types.h"

namespace rung {

TypeTable::TypeTable() {
  for (int kind = 0; kind <= int(TypeKind::Address); kind++) {
    internType(*this, {.kind = TypeKind(kind)});
  }
}

Id<Type> internType(TypeTable& types, const Type& type) {
  if (const Id<Type>* known = types.ids.find(type)) return *known;
  Id<Type> id = types.rows.add(type);
  types.ids.add(type, id);
  return id;
}

}  // namespace rung
