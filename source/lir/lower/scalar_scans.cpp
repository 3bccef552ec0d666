/*
 * Generates loops that search a row of scalars or find its extreme. The loop stands in a helper
 * function for the scalar type, and the place of use gets just a call with address and count. Both
 * searches share forEachScalar, which reads these two from the parameters of the function being
 * built, so it works only inside such a helper body.
 */
#include "lir/lower/scalar_scans.h"

#include "lir/lower/branching.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/type_helpers.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/symbol_names.h"

namespace rung {
namespace {

using enum LirValueType;

/// In a function whose first parameters are address and count: appends what `visit` does with each
/// element from the position `start` on, and goes on behind the loop.
template <typename Visit>
void forEachScalar(CodegenState& state, Id<Type> type, int64_t start, Visit visit) {
  LowIrModule& module = state.module;
  Id<LirNode> first = lirParam(module, 0, Pointer);
  // With a start that is not below the count, the body does not run.
  forEachBelow(module, start, lirParam(module, 1, Int64), [&](Id<LirNode> i) {
    visit(loadScalar(state, elementAddress(state, first, i, typeSizeOf(state, type)), type));
  });
}

}  // namespace

Id<LirNode> scalarsContain(CodegenState& state, Id<Type> type, Id<LirNode> first, Id<LirNode> count,
                           Id<LirNode> value) {
  LowIrModule& module = state.module;
  LirValueType scalar = lirTypeOf(state, type);
  Id<LirFunction> search =
      getTypeHelper(state, searchPrefix, type, {Pointer, Int64, scalar}, Int8, [&] {
        Id<LirNode> wanted = lirParam(module, 2, scalar);
        forEachScalar(state, type, 0, [&](Id<LirNode> element) {
          // The return stands inside the loop, so the search ends at the first match.
          branchOn(module, equalScalars(state, element, wanted),
                   [&] { lirReturn(module, boolConst(state, true)); });
        });
        // Reached when nothing matched, which includes a count of 0.
        lirReturn(module, boolConst(state, false));
      });
  return lirCallFunction(module, search, {first, count, value});
}

Id<LirNode> extremeScalar(CodegenState& state, Id<Type> type, Id<LirNode> first, Id<LirNode> count,
                          bool isMaximum) {
  LowIrModule& module = state.module;
  LirValueType scalar = lirTypeOf(state, type);
  Id<LirFunction> search = getTypeHelper(
      state, isMaximum ? maximumPrefix : minimumPrefix, type, {Pointer, Int64}, scalar, [&] {
        Id<LirNode> best = newValueSlot(state, type);
        // The first element is loaded without a look at the count, so the caller must rule out an
        // empty row. The loop then starts at 1.
        lirStore(module, scalar, loadScalar(state, lirParam(module, 0, Pointer), type), best);
        forEachScalar(state, type, 1, [&](Id<LirNode> element) {
          Id<LirNode> known = lirLoad(module, scalar, best);
          Id<LirNode> isBetter = isMaximum ? isGreater(state, type, element, known)
                                           : isLess(state, type, element, known);
          // An element replaces the best one only if it is strictly better. For the minimum of 3,
          // 1, 1 the second element is taken and the third is not.
          lirStore(module, scalar, lirSelect(module, isBetter, element, known, scalar), best);
        });
        lirReturn(module, lirLoad(module, scalar, best));
      });
  return lirCallFunction(module, search, {first, count});
}

}  // namespace rung
