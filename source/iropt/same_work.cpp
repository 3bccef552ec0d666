/*
 * Compares how two locals are worked out inside one block by walking both chains of definitions in
 * step until they meet in shared locals. The walk leaves the shared locals in `fixed` and the
 * earliest node in `first`. Both are filled on the way, so after a false result they hold
 * leftovers of the failed comparison.
 */
#include "iropt/same_work.h"

#include <algorithm>

#include "iropt/place_replacements.h"
#include "model/type_parts.h"

namespace rung {
namespace {

constexpr int maximumDepth = 8;

/// The address leads to a part of a value that may be written.
bool pointsIntoMoved(const SameWork& work, Id<IrLocal> address) {
  if (!work.moved) return false;
  Id<IrNode> definition = definitionInBlock(work, address);
  // An address that the block does not work out itself cannot be traced to its holder, so it
  // counts as written.
  if (!definition || work.state.program.nodes[definition].operands.empty()) return true;
  Id<Type> holder = currentLocalType(work.state, irOperand(work.state.program, definition, 0));
  if (analysisTypeKind(work.state, holder) == TypeKind::Address) {
    holder = componentType(work.state, holder);
  }
  return anyInside(work.state.context, work.moved, [&](Id<Type> part) { return part == holder; });
}

}  // namespace

Id<IrNode> definitionInBlock(const SameWork& work, Id<IrLocal> local) {
  Id<IrNode> sole = onlyDefinition(work.state, local);
  return sole && work.state.nodeBlock[sole] == work.block ? sole : Id<IrNode>{};
}

bool isSameWork(SameWork& work, Id<IrLocal> a, Id<IrLocal> b, int depth) {
  if (a == b) {
    work.fixed.push_back(a);
    return true;
  }
  const IrProgram& program = work.state.program;
  Id<IrNode> one = definitionInBlock(work, a);
  Id<IrNode> other = definitionInBlock(work, b);
  // Identical locals were accepted above, so this bounds only the nodes compared: depth 8 still
  // passes, depth 9 does not.
  if (depth > maximumDepth || !one || !other) return false;
  const IrNode& left = program.nodes[one];
  const IrNode& right = program.nodes[other];
  std::span<const Id<IrLocal>> operands = irOperands(program, one);
  std::span<const Id<IrLocal>> others = irOperands(program, other);
  if (left.kind != right.kind || left.operation != right.operation || left.type != right.type ||
      left.target != right.target || operands.size() != others.size()) {
    return false;
  }
  switch (left.kind) {
    case IrNodeKind::Constant:
      if (left.string || left.integer != right.integer || left.isZero != right.isZero) return false;
      break;
    case IrNodeKind::Load:
      // The outermost load is exempt; only loads at depth 1 or more are refused because of
      // `moved`.
      if (depth > 0 && pointsIntoMoved(work, operands[0])) return false;
      break;
    case IrNodeKind::Copy:
    case IrNodeKind::Binary:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::ElementAddress:
    case IrNodeKind::LocalAddress: break;
    default: return false;
  }
  const SideColumn<IrNode, int32_t>& position = work.state.nodePosition;
  // `first` is only ever lowered, so the caller must not start it too early: from 40, nodes at 31
  // and 37 give 31, but from 0 it stays 0.
  work.first = std::min({work.first, position[one], position[other]});
  for (size_t i = 0; i < operands.size(); i++) {
    if (!isSameWork(work, operands[i], others[i], depth + 1)) return false;
  }
  return true;
}

}  // namespace rung
