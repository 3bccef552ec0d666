#pragma once

#include "lir/lower/branching.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "model/type_queries.h"

namespace rung {

/// Calls `visit` with the type and address of each part of an aggregate that exists at run time:
/// the members of a struct, the payload of a nullable with a flag, the value or text of an outcome.
/// Arrays are left to the caller.
template <typename Visit>
void visitParts(CodegenState& state, Id<Type> type, Id<LirNode> address, Visit visit) {
  LowIrModule& module = state.module;
  TypeKind kind = typeKindOf(state.context, type);
  auto partAt = [&](int64_t offset) { return lirAddOffset(module, address, offset); };
  if (kind == TypeKind::Struct) {
    std::vector<Id<Type>> members = memberTypesOf(state.context, type);
    for (size_t i = 0; i < members.size(); i++) {
      visit(members[i], fieldAddress(state, type, address, i));
    }
  } else if (kind == TypeKind::Nullable) {
    branchOn(module, loadFlag(state, address), [&] {
      visit(typeElementOf(state.context, type), partAt(nullableElementAlignment(state, type)));
    });
  } else if (kind == TypeKind::Outcome) {
    branchOn(
        module, loadFlag(state, address),
        [&] { visit(resultValueType(state, type), partAt(resultValueAlignment(state, type))); },
        [&] { visit(stringType, partAt(resultErrorOffset(state, type))); });
  }
}

}  // namespace rung
