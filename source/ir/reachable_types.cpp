/*
 * Collects the types that a value can lead to, and those stored within it, as sets that may also
 * hold the markers anyType and furtherTypes. Each public function looks in its cache in
 * ReachableTypes and on a miss runs a recursive walk. The walk for stored types takes over the
 * reachable set when it meets an interface, so one query can fill both caches. Nothing here clears
 * them: an implementation added to the program later does not show in an earlier answer.
 */
#include "ir/reachable_types.h"

#include "ir/function_summaries.h"
#include "model/type_parts.h"

namespace rung {
namespace {

// The set doubles as the visited mark, which ends the walk on types that lead back to themselves.
// The starting type is not added up front: if A has a field of type B and B one of type A, the
// walk from A yields both, but without the field in B it yields B alone.
void addReachableTypes(ReachableTypes& state, Id<Type> from, Set<Id<Type>>& types) {
  CompilationContext& context = state.context;
  auto add = [&](Id<Type> type) {
    if (type && types.add(type)) addReachableTypes(state, type, types);
  };
  const Type row = context.types[from];
  switch (row.kind) {
    case TypeKind::Weak: return add(row.first);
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
    case TypeKind::Registration:
      // The cached sets do not record this flag, so it has to be set before the first query.
      if (state.followsRegistrations) types.add(anyType);
      return;
    default: forEachPart(context, from, add);
  }
}

bool isStoredInPlace(const CompilationContext& context, Id<Type> type) {
  switch (typeKindOf(context, type)) {
    case TypeKind::Struct:
    case TypeKind::Array:
    case TypeKind::Outcome: return true;
    // A nullable struct lies in place, a nullable reference does not.
    case TypeKind::Nullable: return isStoredInPlace(context, typeElementOf(context, type));
    default: return false;
  }
}

void addStoredTypes(ReachableTypes& state, Id<Type> type, Set<Id<Type>>& types) {
  if (!type || !types.add(type)) return;
  CompilationContext& context = state.context;
  switch (typeKindOf(context, type)) {
    // The object itself is of another type.
    case TypeKind::Interface:
      for (Id<Type> behind : reachableTypes(state, type)) types.add(behind);
      return;
    case TypeKind::Address:
    // There is no in-place test here, so a nullable reference as the starting type still opens the
    // object behind it.
    case TypeKind::Nullable: return addStoredTypes(state, typeElementOf(context, type), types);
    case TypeKind::Reference:
      if (isValueRecordReference(context, type)) {
        return addStoredTypes(state, structTypeOf(context, type), types);
      }
      if (!context.types[type].declaration) {
        types.add(anyType);
        return;
      }
      // An object with a struct, a number and a reference as fields adds just the struct and what
      // that stores in place.
      for (Id<Type> member : memberTypesOf(context, type)) {
        if (member && isStoredInPlace(context, member)) addStoredTypes(state, member, types);
      }
      return;
    default:
      forEachPart(context, type, [&](Id<Type> part) {
        if (isStoredInPlace(context, part)) addStoredTypes(state, part, types);
      });
  }
}

/// Tasks and handlers get their object as an address that says nothing of it.
Set<Id<Type>> typesBehindAddress(CompilationContext& context, Id<Type> type) {
  Set<Id<Type>> types;
  if (type == eventMemberType(context)) types.add(anyType);
  return types;
}

}  // namespace

const Set<Id<Type>>& reachableTypes(ReachableTypes& state, Id<Type> from) {
  if (!state.known.contains(from)) {
    Set<Id<Type>> types = typesBehindAddress(state.context, from);
    addReachableTypes(state, from, types);
    state.known.add(from, std::move(types));
  }
  return *state.known.find(from);
}

const Set<Id<Type>>& storedTypes(ReachableTypes& state, Id<Type> type) {
  if (!state.stored.contains(type)) {
    Set<Id<Type>> types = typesBehindAddress(state.context, type);
    addStoredTypes(state, type, types);
    state.stored.add(type, std::move(types));
  }
  return *state.stored.find(type);
}

}  // namespace rung
