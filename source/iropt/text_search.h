#pragma once

#include "iropt/place_replacements.h"

namespace rung {

/// The second form of a function that makes texts.
struct AppendingForm {
  Id<IrFunction> function{};
  Id<IrLocal> place{};  // its parameter: the address of the text that it appends to
};

/// What the passes over functions that make texts know, and their questions about the function that
/// is open.
struct TextSearch {
  ReferenceState& state;
  Map<Id<IrFunction>, AppendingForm> forms{};  // by the function that makes a text
  std::vector<Id<IrFunction>> callers{};       // of functions that make texts

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  const std::vector<Id<IrNode>>& usesOf(Id<IrLocal> local) const {
    return state.localUses[size_t(local.index)];
  }
  const std::vector<Id<IrNode>>& definitionsOf(Id<IrLocal> local) const {
    return state.localDefinitions[size_t(local.index)];
  }
  Id<IrLocal> operand(Id<IrNode> id, int position) const {
    return irOperand(state.program, id, position);
  }
  bool isOperation(Id<IrNode> id, BuiltinOperation operation) const {
    return node(id).kind == IrNodeKind::Builtin && node(id).builtin == operation;
  }
  bool isAppend(Id<IrNode> id) const { return appendsToText(node(id)); }
  bool isSum(Id<IrNode> id) const {
    return isOperation(id, BuiltinOperation::Format) ||
           isOperation(id, BuiltinOperation::StringConcat);
  }
  Id<IrNode> definitionOf(Id<IrLocal> local) const { return onlyDefinition(state, local); }
  bool isBefore(Id<IrNode> first, Id<IrNode> second) const {
    return state.nodeBlock[first] == state.nodeBlock[second] &&
           state.nodePosition[first] < state.nodePosition[second];
  }
};

void openFunction(TextSearch& search, Id<IrFunction> function);
bool hasOperation(const IrProgram& program, Id<IrFunction> function, BuiltinOperation operation);
/// Of the address of a text.
Id<Type> placeType(TextSearch& search);
/// Whether all that happens to the address is that texts and numbers are appended there.
bool isOnlyAppendedTo(const TextSearch& search, Id<IrLocal> address);
/// Whether all that happens to the address is that the text there changes.
bool isOnlyChangedAt(const TextSearch& search, Id<IrLocal> address);

/// The node that releases the value, which nothing but this node and the user needs.
Id<IrNode> findOnlyRelease(const TextSearch& search, Id<IrLocal> value, Id<IrNode> user);
/// Whether the value is the same at the earlier node as at the later one, in the same block.
bool isKnownBefore(const TextSearch& search, Id<IrLocal> value, Id<IrNode> earlier,
                   Id<IrNode> later);

}  // namespace rung
