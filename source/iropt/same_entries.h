#pragma once

#include "iropt/reference_state.h"

// Whether two accesses to lists or maps mean the same element.
namespace rung {

/// An element of a list or a value in a map.
struct Entry {
  Id<IrLocal> container{};
  Id<IrLocal> key{};  // or index
};

/// What the node accesses whose first operands are a container and the key.
inline Entry entryOf(const ReferenceState& state, Id<IrNode> access) {
  return {irOperand(state.program, access, 0), irOperand(state.program, access, 1)};
}

/// Two locals that should have the same value.
struct LocalPair {
  Id<IrLocal> a{};
  Id<IrLocal> b{};
};

struct EntryOrigins {
  LocalPair containers{};
  LocalPair keys{};
};

/// The node that gives the local its value, default initialisations aside; none for parameters.
Id<IrNode> definitionOf(const ReferenceState& state, Id<IrLocal> local);
/// Goes back to what containers and keys were copied from. Adds the locals that it passes, and that
/// must have no other value while one of them is still read.
EntryOrigins findOrigins(const ReferenceState& state, const Entry& a, const Entry& b,
                         std::vector<Id<IrLocal>>& passed);
/// Whether both are the same, which the range that `collectChanges` has looked at last does not
/// change.
bool isSameEntry(const ReferenceState& state, const EntryOrigins& origins);
/// The same for the containers alone.
bool isSameContainer(const ReferenceState& state, const EntryOrigins& origins);
/// Whether the local always has a value that was copied from the other one.
bool isCopyOf(const ReferenceState& state, Id<IrLocal> local, Id<IrLocal> source);

}  // namespace rung
