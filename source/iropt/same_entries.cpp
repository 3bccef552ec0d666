/*
 * Tells whether two accesses to containers mean the same entry, by tracing container and key back
 * through copies and comparing where they start. findOrigins comes first and hands the caller the
 * locals it passed, for the range in which they must live. The caller then collects the changes in
 * that range, and only after that can isSameEntry or isSameContainer answer, since they ask what
 * was written there.
 */
#include "iropt/same_entries.h"

#include <algorithm>

#include "iropt/place_replacements.h"
#include "iropt/source_stability.h"

namespace rung {
namespace {

constexpr size_t mostCopies = 24;  // through which a container or key passes

/// The local, what its value was copied from, and so on.
std::vector<Id<IrLocal>> copiesBehind(const ReferenceState& state, Id<IrLocal> local) {
  // The local itself comes first and counts towards the limit, so the list is never empty. It ends
  // at a parameter or at a local without a sole definition.
  std::vector<Id<IrLocal>> copies{local};
  while (copies.size() < mostCopies) {
    Id<IrNode> definition = definitionOf(state, copies.back());
    Id<IrLocal> source = definition ? copiedLocal(state, definition) : Id<IrLocal>{};
    if (!source) break;
    copies.push_back(source);
  }
  return copies;
}

/// Goes back to the variable that both were copied from, or as far as copies lead. Adds the locals
/// that it passes.
LocalPair findOrigin(const ReferenceState& state, Id<IrLocal> a, Id<IrLocal> b,
                     std::vector<Id<IrLocal>>& passed) {
  // If `a` is a copy of `x`, and `b` of `y`, which is a copy of `x`, the lists are {a, x} and {b,
  // y, x}. The result is {x, x}, and `a`, `b` and `y` are added to the passed locals.
  std::vector<Id<IrLocal>> left = copiesBehind(state, a);
  std::vector<Id<IrLocal>> right = copiesBehind(state, b);
  auto common = std::ranges::find_first_of(left, right);
  auto same = common == left.end() ? right.end() : std::ranges::find(right, *common);
  // Without a common local both step back from the end to the last local of their list: {a, x} and
  // {b, y} give {x, y}.
  if (common == left.end()) --common, --same;
  passed.insert(passed.end(), left.begin(), common);
  passed.insert(passed.end(), right.begin(), same);
  return {*common, *same};
}

/// Whether both locals have the same value, which the range that was looked at last does not
/// change.
bool isSameValue(const ReferenceState& state, Id<IrLocal> a, Id<IrLocal> b) {
  // One local can still hold two values at two times, so it must not be written in the range, nor
  // have its address taken.
  if (a == b) {
    return !state.writtenLocals.contains(a) && !state.localMarks[size_t(a.index)].isEscaped;
  }
  Id<IrNode> one = definitionOf(state, a);
  Id<IrNode> other = definitionOf(state, b);
  if (!one || !other) return false;
  const IrNode& left = state.program.nodes[one];
  const IrNode& right = state.program.nodes[other];
  if (left.kind != right.kind || left.type != right.type || left.target != right.target) {
    return false;
  }
  auto operand = [&](Id<IrNode> node) { return irOperand(state.program, node, 0); };
  switch (left.kind) {
    case IrNodeKind::Constant:
      return left.string == right.string && left.integer == right.integer &&
             left.isZero == right.isZero;
    case IrNodeKind::Load:
      // Two loads agree when they read the same address and the value there does not change in the
      // range. The addresses are compared in the same way, field by field.
      return isValueStable(state, a) && isSameValue(state, operand(one), operand(other));
    case IrNodeKind::FieldAddress: return isSameValue(state, operand(one), operand(other));
    default: return false;
  }
}

}  // namespace

Id<IrNode> definitionOf(const ReferenceState& state, Id<IrLocal> local) {
  // A parameter already has a value from the caller, so a definition in the function would not be
  // its only one.
  return isParameter(state, local) ? Id<IrNode>{} : findSoleDefinition(state, local);
}

EntryOrigins findOrigins(const ReferenceState& state, const Entry& a, const Entry& b,
                         std::vector<Id<IrLocal>>& passed) {
  EntryOrigins origins{findOrigin(state, a.container, b.container, passed),
                       findOrigin(state, a.key, b.key, passed)};
  for (const LocalPair& pair : {origins.containers, origins.keys}) {
    // Origins that differ were left out of the passed locals, but isSameValue goes on to look at
    // their definitions, so they are added here.
    if (pair.a != pair.b) passed.insert(passed.end(), {pair.a, pair.b});
  }
  return origins;
}

bool isSameEntry(const ReferenceState& state, const EntryOrigins& origins) {
  return isSameContainer(state, origins) && isSameValue(state, origins.keys.a, origins.keys.b);
}

bool isSameContainer(const ReferenceState& state, const EntryOrigins& origins) {
  return isSameValue(state, origins.containers.a, origins.containers.b);
}

// A local counts as a copy of itself. Beyond the limit of mostCopies the answer is false.
bool isCopyOf(const ReferenceState& state, Id<IrLocal> local, Id<IrLocal> source) {
  std::vector<Id<IrLocal>> copies = copiesBehind(state, local);
  return std::ranges::find(copies, source) != copies.end();
}

}  // namespace rung
