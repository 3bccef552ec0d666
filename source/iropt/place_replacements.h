#pragma once

#include <optional>

#include "iropt/reference_state.h"

// Places of the current function that get another value.
namespace rung {

/// `old = load place; store place, ...; release old`, in one block.
struct Replacement {
  Id<IrNode> load{};
  Id<IrNode> store{};
  Id<IrNode> release{};
};

/// None when the release belongs to something else.
std::optional<Replacement> findReplacement(const ReferenceState& state, Id<IrNode> release);
/// `old = variable; ...; release old`, in one block: the copy. None when the release belongs to
/// something else, or to a variable that was lent its value.
Id<IrNode> findLastCopy(const ReferenceState& state, Id<IrNode> release);
/// The only node that gives the local its value; none for parameters.
Id<IrNode> onlyDefinition(const ReferenceState& state, Id<IrLocal> local);
/// The local that the node copies, maybe by way of its address; none for other nodes.
Id<IrLocal> copiedLocal(const ReferenceState& state, Id<IrNode> node);
/// The node leaves alone what the program keeps in memory, but for the count of what it copies.
bool onlyComputes(const ReferenceState& state, Id<IrNode> node);
/// The computation may end the program: an index may be out of range, and a divisor 0. Outside code
/// that runs at the end can still call functions of the program, which see what stands in memory.
bool mayFailInView(const ReferenceState& state, Id<IrNode> computation);
/// Lets a copy have the reference of the place that its source was read from, whose release the
/// replacement needs no more.
void takeFromPlace(ReferenceState& state, Id<IrNode> copy, const Replacement& replacement);
/// Whether the node appends a text, a number or a character to the text at an address.
bool appendsToText(const IrNode& node);
/// Whether the value is the empty text, a constant.
bool isEmptyText(const ReferenceState& state, Id<IrLocal> value);

}  // namespace rung
