/*
 * Answers what the passes over texts ask about one function: how an address is used, where a value
 * is released, and whether it changes between two nodes. openFunction fills the use, definition
 * and position tables in the shared state, and the questions about locals read them. They
 * therefore hold for the function opened last. hasOperation and placeType do without those tables.
 */
#include "iropt/text_search.h"

#include <algorithm>
#include <utility>

#include "model/type_queries.h"

namespace rung {

void openFunction(TextSearch& search, Id<IrFunction> function) {
  buildDefUseLists(search.state, function);
  placeNodes(search.state, function);
}

Id<Type> placeType(TextSearch& search) {
  return internType(search.state.context.types, {.kind = TypeKind::Address, .first = stringType});
}

bool hasOperation(const IrProgram& program, Id<IrFunction> function, BuiltinOperation operation) {
  return std::ranges::any_of(program.functions[function].blocks, [&](Id<IrBlock> block) {
    return std::ranges::any_of(program.blocks[block].nodes, [&](Id<IrNode> id) {
      const IrNode& node = program.nodes[id];
      return node.kind == IrNodeKind::Builtin && node.builtin == operation;
    });
  });
}

// An address without uses passes too. The second operand is checked so that an append which also
// takes the address as its addition is refused.
bool isOnlyAppendedTo(const TextSearch& search, Id<IrLocal> address) {
  return std::ranges::all_of(search.usesOf(address), [&](Id<IrNode> use) {
    return search.isAppend(use) && search.operand(use, 0) == address &&
           search.operand(use, 1) != address;
  });
}

// The count refuses a node that takes the address twice, since its second use would be more than
// the place that changes.
bool isOnlyChangedAt(const TextSearch& search, Id<IrLocal> address) {
  return std::ranges::all_of(search.usesOf(address), [&](Id<IrNode> use) {
    const IrNode& node = search.node(use);
    return node.kind == IrNodeKind::Builtin &&
           operationFacts(node.builtin).changes == OperationChange::Place &&
           std::ranges::count(irOperands(search.state.program, use), address) == 1 &&
           search.operand(use, 0) == address;
  });
}

Id<IrNode> findOnlyRelease(const TextSearch& search, Id<IrLocal> value, Id<IrNode> user) {
  const std::vector<Id<IrNode>>& uses = search.usesOf(value);
  // Equal entries mean that one node takes the value twice, which leaves no separate release.
  if (uses.size() != 2 || uses[0] == uses[1]) return {};
  Id<IrNode> release = uses[0] == user ? uses[1] : uses[0];
  bool fits = (uses[0] == user || uses[1] == user) &&
              search.node(release).kind == IrNodeKind::Release && search.isBefore(user, release);
  return fits ? release : Id<IrNode>{};
}

bool isKnownBefore(const TextSearch& search, Id<IrLocal> value, Id<IrNode> earlier,
                   Id<IrNode> later) {
  auto position = [&](Id<IrNode> id) {
    return std::pair(search.state.nodeBlock[id], search.state.nodePosition[id]);
  };
  // The binary search needs definitions sorted by block and position. One at the earlier node is
  // skipped and one at the later node does no harm: with definitions at 3 and 7 of a block, 3 to 7
  // holds, but 3 to 8 does not.
  const std::vector<Id<IrNode>>& definitions = search.definitionsOf(value);  // in this order
  auto next = std::ranges::upper_bound(definitions, position(earlier), {}, position);
  return next == definitions.end() || !search.isBefore(*next, later);
}

}  // namespace rung
