/*
 * Compares where the phis of a block are planned to live with where their values from one
 * preceding block live. One walk over the phis serves both callers, so the question whether work
 * is needed and the list of that work rest on the same pairs. Nothing is emitted here and the plan
 * stays unchanged.
 */
#include "codegen/phi_moves.h"

namespace rung {
namespace {

bool hasPlace(const FunctionPlan& plan, Id<LirNode> value) {
  LocationKind kind = plan.locations[value].kind;
  return kind == LocationKind::Register || kind == LocationKind::Slot;
}

PhiPlace placeOf(const FunctionPlan& plan, Id<LirNode> value) {
  ValueLocation location = plan.locations[value];
  return {location, location.kind == LocationKind::Register && isFloatNode(plan.at(value)),
          sizeOf(plan.at(value).type) > 8};
}

/// Calls `visit` with each phi that has a place, and its value.
template <typename Visit>
void forEachPhi(const FunctionPlan& plan, Id<LirBlock> from, Id<LirBlock> target, Visit visit) {
  for (Id<LirNode> phi : lirBlockPhis(plan.module, target)) {
    Id<LirNode> value = lirPhiValueFor(plan.module, plan.at(phi), from);
    if (value && plan.locations[phi].kind != LocationKind::None) visit(phi, value);
  }
}

}  // namespace

PhiMoves phiMoves(const FunctionPlan& plan, Id<LirBlock> from, Id<LirBlock> target) {
  PhiMoves result;
  forEachPhi(plan, from, target, [&](Id<LirNode> phi, Id<LirNode> value) {
    if (hasPlace(plan, value)) {
      // A phi already in its value's place is listed too; `emitInOrder` drops such a move, and
      // `needsPhiMoves` does not count it.
      result.moves.push_back({placeOf(plan, phi), placeOf(plan, value)});
    } else {
      result.constants.push_back({phi, value});
    }
  });
  return result;
}

bool needsPhiMoves(const FunctionPlan& plan, Id<LirBlock> from, Id<LirBlock> target) {
  bool needed = false;
  forEachPhi(plan, from, target, [&](Id<LirNode> phi, Id<LirNode> value) {
    needed |= !hasPlace(plan, value) || placeOf(plan, phi) != placeOf(plan, value);
  });
  return needed;
}

}  // namespace rung
