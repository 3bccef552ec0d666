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
  return lirAddOffset(state.module, address, nullableElementAlignment(state, type));
}

void callRuntimeIntoNullable(CodegenState& state, const IrNode& node, RuntimeFunction function,
                             LirValues arguments) {
  LowIrModule& module = state.module;
  Id<Type> type = node.destination ? destinationType(state, node) : node.type;
  Id<LirNode> slot = node.destination ? destinationSlot(state, node) : newValueSlot(state, type);
  storeZero(state, slot, type);
  std::vector<Id<LirNode>> all(arguments.begin(), arguments.end());
  all.push_back(nullablePayloadAddress(state, type, slot));
  Id<LirNode> isPresent = callRuntimeFunction(state, function, all, node.location);
  if (!isNullAtZero(state, type)) lirStore(module, Int8, isPresent, slot);
}

}  // namespace rung
