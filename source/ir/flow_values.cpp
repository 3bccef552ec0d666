#include "ir/flow_summaries.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

bool isManagedType(FlowState& state, Id<Type> type) {
  if (!type) return false;
  if (const bool* known = state.managedTypes.find(type)) return *known;
  // A type that reaches itself counts as not managed there.
  state.managedTypes.add(type, false);
  const Type& row = state.context.types[type];
  bool isManaged = false;
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Registration:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Weak:
    case TypeKind::Pool: isManaged = true; break;
    case TypeKind::Handle: isManaged = type == eventMemberType(state.context); break;
    default:
      isManaged =
          anyPart(state.context, type, [&](Id<Type> part) { return isManagedType(state, part); });
  }
  return state.managedTypes[type] = isManaged;
}

/// The object that holds a variable which blocks share.
bool isBoxType(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  if (row.kind != TypeKind::Reference || !row.declaration) return false;
  const std::vector<Id<Member>>& members = context.declarations[row.declaration].members;
  return members.size() == 1 &&
         context.boxTypeByType.valueOr(context.members[members[0]].type, {}) == type;
}

bool isSharedReferenceType(FlowState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Reference:
    case TypeKind::Interface:
    case TypeKind::Registration:
    case TypeKind::Address:
    case TypeKind::Channel:
    case TypeKind::Pool: return true;
    case TypeKind::Handle: return type == eventMemberType(state.context);
    case TypeKind::Nullable:
      return isManagedKind(state.context, row.first) && isSharedReferenceType(state, row.first);
    default: return false;
  }
}

/// Where an address points to is known of parameters; the others get it from what they lead into.
Id<Type> objectTypeOf(const FlowState& state, Id<Type> type, bool isParameter) {
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Address) return isParameter ? row.first : Id<Type>{};
  return row.kind == TypeKind::Nullable ? row.first : type;
}

}  // namespace

FlowValue newFlowValue(FlowState& state, Id<Type> type, int32_t parameter) {
  if (!isManagedType(state, type)) return {};
  bool isShared = isSharedReferenceType(state, type);
  FlowValue value{.isManaged = true,
                  .isObject = isShared && typeKindOf(state.context, type) != TypeKind::Address,
                  .isSharedCell = isSharedCellType(state.context, type),
                  .isVariable = isBoxType(state.context, type),
                  .objectType = objectTypeOf(state, type, parameter >= 0)};
  if (parameter >= 0) {
    if (isShared) value.identity = identityBit(size_t(parameter));
    value.reach = value.pointee = reachBit(size_t(parameter));
  }
  return value;
}

}  // namespace rung
