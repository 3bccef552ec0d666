/*
 * Turns arrays of counted values into arrays that borrow their elements. For each array that
 * `isOwnArray` accepts, it first collects the stores into it and the copies that made the stored
 * references. Then it checks that the sources of these copies stay unchanged while the array or
 * anything derived from it is in use. Only when both steps succeed are copies, stores and releases
 * changed, and they must change together, or the counts would no longer balance.
 */
#include "iropt/lent_elements.h"

#include <algorithm>

#include "iropt/live_range.h"
#include "iropt/reference_queries.h"
#include "iropt/source_stability.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// What has to be rewritten for one array. It may be only partly filled when `findElements` fails,
// and is then dropped.
struct LentArray {
  Id<IrLocal> local{};
  std::vector<Id<IrNode>> stores{};
  std::vector<Id<IrNode>> copies{};  // with references that the elements need not have
  std::vector<Id<IrNode>> releases{};
};

/// Finds what is stored into the array. False when that may have to be released with it.
bool findElements(const ReferenceState& state, LentArray& array) {
  auto usesOf = [&](Id<IrLocal> local) {
    std::vector<Id<IrNode>> uses = state.localUses[size_t(local.index)];
    std::erase_if(uses, [&](Id<IrNode> use) { return state.nodeDeleted[use]; });
    return uses;
  };
  for (Id<IrNode> use : usesOf(array.local)) {
    if (state.program.nodes[use].kind == IrNodeKind::Release) {
      array.releases.push_back(use);
      continue;
    }
    // Goes from the array through the locals made from it to the accesses, of which only stores
    // matter here.
    for (Id<IrNode> element : usesOf(state.program.nodes[use].destination)) {
      for (Id<IrNode> access : usesOf(state.program.nodes[element].destination)) {
        if (state.program.nodes[access].kind != IrNodeKind::Store) continue;
        array.stores.push_back(access);
        Id<IrLocal> value = irOperand(state.program, access, 1);
        Id<IrNode> definition = findSoleDefinition(state, value);
        // With a second definition or use, the value's reference would not belong to the array
        // alone.
        if (!definition || usesOf(value).size() != 1) return false;
        const IrNode& node = state.program.nodes[definition];
        if (node.kind == IrNodeKind::CopyRetain) {
          array.copies.push_back(definition);
        } else if (node.kind == IrNodeKind::Copy && !state.nodeMarks[definition].isMove) {
          // Constants are not counted.
          Id<IrNode> source = findSoleDefinition(state, irOperand(state.program, definition, 0));
          if (!source || state.program.nodes[source].kind != IrNodeKind::Constant) return false;
        } else if (node.kind != IrNodeKind::Constant) {
          return false;
        }
      }
    }
  }
  // Without a retaining copy there is nothing to save, and without a release nothing that gives
  // the references back.
  return !array.copies.empty() && !array.releases.empty();
}

/// Somebody else keeps the elements for as long as they are needed.
bool areElementsKept(ReferenceState& state, HolderFlow& flow, const LentArray& array) {
  // The range covers derived locals too, since an element may still be read through them after the
  // last direct use of the array.
  LiveRange range{{array.local}};
  if (!addDerivedLocals(state, range.locals) || !findLiveRange(state, flow, range)) return false;
  collectChanges(state, range.nodes);
  Id<Type> type =
      withoutNull(state.context, componentType(state, currentLocalType(state, array.local)));
  // A record can be stable as a value while the objects behind its fields are replaced, so the
  // fields are asked about separately.
  if (analysisTypeKind(state, type) == TypeKind::Struct && !areFieldsKept(state, type)) {
    return false;
  }
  return std::ranges::all_of(array.copies, [&](Id<IrNode> copy) {
    return isValueStable(state, irOperand(state.program, copy, 0));
  });
}

}  // namespace

void lendElementsToArrays(ReferenceState& state, HolderFlow& flow) {
  for (size_t i = 0; i < state.localUses.size(); i++) {
    LentArray array{.local = {int32_t(i)}};
    Id<Type> type = currentLocalType(state, array.local);
    if (analysisTypeKind(state, type) != TypeKind::Array ||
        !isReferenceOrRecordType(state.context, componentType(state, type)) ||
        !isOwnArray(state, array.local) || !findElements(state, array) ||
        !areElementsKept(state, flow, array)) {
      continue;
    }
    for (Id<IrNode> copy : array.copies) {
      state.program.nodes[copy].kind = IrNodeKind::Copy;
      state.nodeMarks[copy].isLoan = true;
    }
    for (Id<IrNode> store : array.stores) state.program.nodes[store].integer = 1;
    // The elements no longer own references, so a release that is left in place would give up
    // those of somebody else.
    for (Id<IrNode> release : array.releases) state.nodeDeleted[release] = true;
  }
}

}  // namespace rung
