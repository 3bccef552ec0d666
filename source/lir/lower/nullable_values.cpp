/*
 * Reads and writes nullables in their two layouts. Where `isNullAtZero` holds, the value fills the
 * whole place and zero means null; otherwise a flag byte comes first and the value follows at the
 * alignment of the element. Callers go through these functions so that they need not know which
 * layout a type has.
 */
#include "lir/lower/nullable_values.h"

#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "model/compilation_context.h"

namespace rung {

using enum LirValueType;

Id<LirNode> nullableHasValue(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  LowIrModule& module = state.module;
  if (!isNullAtZero(state, type)) return lirLoad(module, Int8, address);
  LirValueType valueType = lirTypeOf(state, typeElementOf(state.context, type));
  // Of an interface value the object is looked at.
  if (valueType == None) valueType = Pointer;
  return lirIntCompare(module, LirCompareCode::NotEqual, lirLoad(module, valueType, address),
                       lirIntConst(module, valueType, 0));
}

void markPresent(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  if (isNullAtZero(state, type)) return;
  lirStore(state.module, Int8, boolConst(state, true), address);
}

Id<LirNode> nullablePayloadAddress(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  if (isNullAtZero(state, type)) return address;
  // With an element alignment of 8 the flag is at byte 0 and the value at byte 8.
  return lirAddOffset(state.module, address, nullableElementAlignment(state, type));
}

NullableResult startNullableResult(CodegenState& state, const IrNode& node) {
  NullableResult result;
  result.type = node.destination ? destinationType(state, node) : node.type;
  result.slot = node.destination ? destinationSlot(state, node) : newValueSlot(state, result.type);
  // Zero is null in both layouts.
  storeZero(state, result.slot, result.type);
  return result;
}

void callRuntimeIntoNullable(CodegenState& state, const IrNode& node, RuntimeFunction function,
                             LirValues arguments) {
  auto [type, slot] = startNullableResult(state, node);
  std::vector<Id<LirNode>> all(arguments.begin(), arguments.end());
  all.push_back(nullablePayloadAddress(state, type, slot));
  Id<LirNode> isPresent = callRuntimeFunction(state, function, all, node.location);
  // With null at zero there is no flag to store: a place that the function leaves alone is still
  // zero, and so null.
  if (!isNullAtZero(state, type)) lirStore(state.module, Int8, isPresent, slot);
}

}  // namespace rung
