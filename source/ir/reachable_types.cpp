#include "ir/reachable_types.h"

#include "ir/function_summaries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

void addReachableTypes(ReachableTypes& state, Id<Type> from, Set<Id<Type>>& types) {
  CompilationContext& context = state.context;
  auto add = [&](Id<Type> type) {
    if (type && types.add(type)) addReachableTypes(state, type, types);
  };
  const Type row = context.types[from];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Weak:
    case TypeKind::Pool: return add(row.first);
    case TypeKind::Map:
      add(row.first);
      return add(row.second);
    case TypeKind::Struct:
    case TypeKind::Reference: {
      if (!row.declaration) {
        types.add(anyType);
        return;
      }
      // Functions of a value record get the record, also where it stands in an object.
      if (isValueRecordReference(context, from)) add(structTypeOf(context, from));
      const Declaration& declaration = context.declarations[row.declaration];
      // A handler of an event can do anything.
      if (!declaration.events.empty()) types.add(anyType);
      for (Id<Member> member : declaration.members) add(context.members[member].type);
      return;
    }
    case TypeKind::Interface: {
      if (!row.declaration ||
          context.declarations[row.declaration].kind == DeclarationKind::Callback) {
        types.add(anyType);
        return;
      }
      types.add(furtherTypes);
      Id<IrInterface> interface = state.program.interfaceByType.valueOr(from, {});
      for (const IrImplementation& implementation : state.program.implementations) {
        if (canStandBehind(context, state.program, implementation, interface)) {
          add(implementation.type);
        }
      }
      return;
    }
    case TypeKind::Registration: types.add(anyType); return;
    default: return;
  }
}

}  // namespace

const Set<Id<Type>>& reachableTypes(ReachableTypes& state, Id<Type> from) {
  if (!state.known.contains(from)) {
    Set<Id<Type>> types;
    addReachableTypes(state, from, types);
    state.known.add(from, std::move(types));
  }
  return *state.known.find(from);
}

}  // namespace rung
