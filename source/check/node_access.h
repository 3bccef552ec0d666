#pragma once

#include "check/checker_state.h"
#include "model/type_queries.h"

/// Short ways to what the checker reads for nearly every node.
namespace rung {

inline SyntaxNode& nodeOf(const CheckerState& state, Id<SyntaxNode> node) {
  return state.context.tree.nodes[node];
}
inline NodeInfo& factsOf(const CheckerState& state, Id<SyntaxNode> node) {
  return state.context.nodeInfo[node];
}
/// The type that has been recorded for a node; none before it was checked.
inline Id<Type> typeOf(const CheckerState& state, Id<SyntaxNode> node) {
  return factsOf(state, node).type;
}
inline const Type& rowOf(const CheckerState& state, Id<Type> type) {
  return state.context.types[type];
}
inline bool isInvalid(const CheckerState& state, Id<Type> type) {
  return isInvalidType(state.context, type);
}
inline bool hasKind(const CheckerState& state, Id<Type> type, TypeKind kind) {
  return type && rowOf(state, type).kind == kind;
}
inline bool isKind(const CheckerState& state, Id<SyntaxNode> node, NodeKind kind) {
  return node && nodeOf(state, node).kind == kind;
}

/// A type over others; invalid when one of them is, so that nobody reports about it again.
inline Id<Type> typeOver(const CheckerState& state, TypeKind kind, Id<Type> first,
                         Id<Type> second = {}) {
  if (isInvalid(state, first) || (second && isInvalid(state, second))) return invalidType;
  return internType(state.context.types, {.kind = kind, .first = first, .second = second});
}

}  // namespace rung
