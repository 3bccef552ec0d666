#pragma once

#include <bit>
#include <cstdint>
#include <span>

#include "frontend/node_kind.h"
#include "frontend/source_files.h"
#include "frontend/token_kind.h"
#include "support/run_pool.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

/// A node of the one tree that holds all modules of a build. What the fields mean for each kind is
/// written beside the enumerators of `NodeKind`; fields that a kind does not use keep the defaults.
struct SyntaxNode {
  NodeKind kind = NodeKind::IntegerExpr;
  TokenKind operation = TokenKind::EndOfInput;
  uint16_t flags = 0;  // NodeFlag bits, read with hasNodeFlag
  Text text{};
  SourceLocation location{};
  SourceLocation secondLocation{};
  Id<SyntaxNode> childA{};
  Id<SyntaxNode> childB{};
  Id<SyntaxNode> childC{};
  Text secondText{};
  Run<Id<SyntaxNode>> list{};
  Run<Id<SyntaxNode>> secondList{};
  int64_t intValue = 0;

  /// The value of a FloatExpr.
  double floatValue() const { return std::bit_cast<double>(intValue); }
  void setFloatValue(double value) { intValue = std::bit_cast<int64_t>(value); }

  /// Where the second variable of a ForStmt or ParallelLoopExpr stands.
  SourceLocation secondNameLocation() const { return {uint64_t(intValue)}; }
  void setSecondNameLocation(SourceLocation place) { intValue = int64_t(place.bits); }
};
static_assert(sizeof(SyntaxNode) == 64);

struct SyntaxTree {
  Table<SyntaxNode> nodes;
  RunPool<Id<SyntaxNode>> childIndexes;  // all child lists of all nodes
};

inline Id<SyntaxNode> addTreeNode(SyntaxTree& tree, NodeKind kind, SourceLocation location) {
  return tree.nodes.add({.kind = kind, .location = location});
}

inline bool hasNodeFlag(const SyntaxNode& node, NodeFlag flag) {
  return (node.flags & uint16_t(flag)) != 0;
}
inline void setNodeFlag(SyntaxNode& node, NodeFlag flag) { node.flags |= uint16_t(flag); }

/// The nodes of a child list. The view stays good while nodes and lists are added.
inline std::span<const Id<SyntaxNode>> childList(const SyntaxTree& tree, Id<SyntaxNode> node) {
  return tree.childIndexes[tree.nodes[node].list];
}
inline std::span<const Id<SyntaxNode>> secondChildList(const SyntaxTree& tree,
                                                       Id<SyntaxNode> node) {
  return tree.childIndexes[tree.nodes[node].secondList];
}

inline void setChildList(SyntaxTree& tree, Id<SyntaxNode> node,
                         std::span<const Id<SyntaxNode>> children) {
  tree.nodes[node].list = tree.childIndexes.add(children);
}
inline void setSecondChildList(SyntaxTree& tree, Id<SyntaxNode> node,
                               std::span<const Id<SyntaxNode>> children) {
  tree.nodes[node].secondList = tree.childIndexes.add(children);
}

}  // namespace rung
