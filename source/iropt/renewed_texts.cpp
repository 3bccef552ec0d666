/*
 * Turns the emptying of a text that is also appended to into one `StringRenew` on the address of
 * its place. `findGrowingFields` collects such fields over the whole program and has to run before
 * `renewTexts`, which would otherwise renew no field. `renewTexts` then goes through the releases
 * of texts in the current function and tries each as the end of a field's or a variable's old
 * value. Nodes are rewritten where they stand or marked as deleted, and none is inserted, so
 * positions in the blocks stay valid.
 */
#include "iropt/renewed_texts.h"

#include <algorithm>

#include "iropt/place_replacements.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Whether the current function appends to the variable.
bool grows(const ReferenceState& state, Id<IrLocal> variable) {
  // Finds only appends that use an address of the variable directly.
  return std::ranges::any_of(state.localUses[size_t(variable.index)], [&](Id<IrNode> use) {
    const IrNode& node = state.program.nodes[use];
    return node.kind == IrNodeKind::LocalAddress &&
           std::ranges::any_of(
               state.localUses[size_t(node.destination.index)],
               [&](Id<IrNode> reader) { return appendsToText(state.program.nodes[reader]); });
  });
}

// The node keeps its id and its place in the block. The address becomes its one operand, and the
// former destination is dropped.
void makeRenewal(ReferenceState& state, Id<IrNode> node, Id<IrLocal> address) {
  IrNode& row = state.program.nodes[node];
  row.kind = IrNodeKind::Builtin;
  row.builtin = BuiltinOperation::StringRenew;
  row.destination = {};
  row.type = {};
  row.integer = 0;
  setIrOperands(state.program, node, {&address, 1});
}

/// The field at the address.
AbstractLocation fieldAt(const ReferenceState& state, Id<IrFunction> function,
                         Id<IrNode> fieldAddress) {
  // The function is passed in because `findGrowingFields` also asks about functions other than the
  // current one.
  Id<IrLocal> record = irOperand(state.program, fieldAddress, 0);
  return fieldLocation(state, irLocalType(state.program, function, record),
                       state.program.nodes[fieldAddress].target);
}

/// `old = load place; store place, ""; release old`
void renewField(ReferenceState& state, const Replacement& replacement) {
  Id<IrLocal> address = irOperand(state.program, replacement.store, 0);
  Id<IrNode> definition = onlyDefinition(state, address);
  if (!definition || state.program.nodes[definition].kind != IrNodeKind::FieldAddress ||
      !isEmptyText(state, irOperand(state.program, replacement.store, 1)) ||
      !state.growingFields.contains(fieldAt(state, state.currentFunction, definition))) {
    return;
  }
  // The store becomes the renewal, as it stands where the field turns empty. The load and the
  // release go together, since the old text is no longer taken out.
  makeRenewal(state, replacement.store, address);
  state.nodeDeleted[replacement.load] = true;
  state.nodeDeleted[replacement.release] = true;
}

/// `old = variable; variable = ""; release old`
void renewVariable(ReferenceState& state, Id<IrNode> release) {
  IrProgram& program = state.program;
  // Of a variable that was lent a constant, releases that only that would reach may have gone.
  Id<IrNode> last = findLastCopy(state, release);
  if (!last) return;
  Id<IrLocal> variable = irOperand(program, last, 0);
  std::span<const Id<IrNode>> nodes =
      irBlockNodes(program, state.currentFunction, state.nodeBlock[release]);
  // Only the nodes strictly between the two: with the copy at 4 and the release at 9 these are 5
  // to 8.
  auto between = nodes.subspan(size_t(state.nodePosition[last]) + 1,
                               size_t(state.nodePosition[release] - state.nodePosition[last] - 1));
  auto next = std::ranges::find_if(
      between, [&](Id<IrNode> node) { return program.nodes[node].destination == variable; });
  // The first write to the variable decides; if it brings anything but an empty text, all nodes
  // stay as they are.
  if (next == between.end() || program.nodes[*next].kind != IrNodeKind::Copy ||
      !isEmptyText(state, irOperand(program, *next, 0)) || !grows(state, variable)) {
    return;
  }
  Id<Type> type = internType(state.context.types, {.kind = TypeKind::Address, .first = stringType});
  Id<IrLocal> address = addIrLocal(program, state.currentFunction, type, {});
  // These lists are indexed by local, so the new address needs a row in each.
  state.localDefinitions.push_back({last});
  state.localUses.push_back({*next});
  state.localMarks.emplace_back();
  // The copy keeps its operand, the variable, and now yields its address. `old` gets no value here
  // any more, so its release has to go too.
  IrNode& node = program.nodes[last];
  node.kind = IrNodeKind::LocalAddress;
  node.destination = address;
  makeRenewal(state, *next, address);
  state.nodeDeleted[release] = true;
}

}  // namespace

void findGrowingFields(ReferenceState& state) {
  constexpr size_t maximumDistance = 8;  // the address is made right before
  const IrProgram& program = state.program;
  for (Id<IrFunction> function : program.functions.ids()) {
    for (Id<IrBlock> block : program.functions[function].blocks) {
      const std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
      for (size_t i = 0; i < nodes.size(); i++) {
        if (!appendsToText(program.nodes[nodes[i]])) continue;
        Id<IrLocal> place = irOperand(program, nodes[i], 0);
        // Looks at up to eight nodes before the append, nearest first: for `i` = 20 at 19 to 12,
        // for `i` = 3 at 2 to 0. `std::min` keeps the bound from wrapping below zero.
        for (size_t j = i; j-- > i - std::min(i, maximumDistance);) {
          const IrNode& node = program.nodes[nodes[j]];
          if (node.destination != place) continue;
          if (node.kind == IrNodeKind::FieldAddress)
            state.growingFields.add(fieldAt(state, function, nodes[j]));
          // The nearest definition ends the search, whatever its kind.
          break;
        }
      }
    }
  }
}

void renewTexts(ReferenceState& state) {
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      if (state.program.nodes[id].kind != IrNodeKind::Release || state.nodeDeleted[id] ||
          currentLocalType(state, irOperand(state.program, id, 0)) != stringType) {
        continue;
      }
      // A replacement that `renewField` turns down is not tried as a variable.
      if (std::optional<Replacement> replacement = findReplacement(state, id)) {
        renewField(state, *replacement);
      } else {
        renewVariable(state, id);
      }
    }
  }
}

}  // namespace rung
