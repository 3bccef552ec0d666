#include "ir/flow_summaries.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

bool isSharedReferenceType(CompilationContext& context, Id<Type> type) {
  type = withoutNull(context, type);
  TypeKind kind = typeKindOf(context, type);
  return typeFacts[kind].isShared || (kind == TypeKind::Handle && type == eventMemberType(context));
}

/// Whether a copy of the value shares anything with it.
bool leadsToShared(FlowState& state, Id<Type> type) {
  if (!type) return false;
  if (const bool* known = state.sharingTypes.find(type)) return *known;
  // A type that reaches itself counts as sharing nothing there.
  state.sharingTypes.add(type, false);
  const Type& row = state.context.types[type];
  return state.sharingTypes[type] =
             row.kind == TypeKind::Weak || isSharedReferenceType(state.context, type) ||
             anyPart(state.context, type,
                     [&](Id<Type> part) { return leadsToShared(state, part); });
}

/// The object that holds a variable which blocks share.
bool isBoxType(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  if (row.kind != TypeKind::Reference || !row.declaration) return false;
  const std::vector<Id<Member>>& members = context.declarations[row.declaration].members;
  return members.size() == 1 &&
         context.boxTypeByType.valueOr(context.members[members[0]].type, {}) == type;
}

/// Where an address points to is known of parameters; the others get it from what they lead into.
Id<Type> objectTypeOf(const FlowState& state, Id<Type> type, bool isParameter) {
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Address) return isParameter ? row.first : Id<Type>{};
  return withoutNull(state.context, type);
}

}  // namespace

FlowValue newFlowValue(FlowState& state, Id<Type> type, int32_t parameter) {
  if (!leadsToShared(state, type)) return {};
  bool isShared = isSharedReferenceType(state.context, type);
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
