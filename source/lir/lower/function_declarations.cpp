/*
 * Gives each mid-level function its low-level counterpart on first use and drives the lowering of
 * bodies through a work list. `callIrFunction` declares its callee, so lowering one body can queue
 * others until `lowerQueuedFunctions` finds the list empty. `returnsViaHiddenPointer` and
 * `hasEmptyStructReceiver` shape both the declared parameters and the values of a call, and the
 * two sides have to agree.
 */
#include "lir/lower/function_declarations.h"

#include "lir/lower/function_lowering.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/symbol_names.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

using enum LirValueType;

bool isDefinedElsewhere(const CodegenState& state, Id<IrFunction> function) {
  const IrFunction& row = state.program.functions[function];
  // A negative index means that the program is not divided into units. A function emitted on use
  // gets its body in whichever unit uses it, so it never counts as defined elsewhere.
  if (state.moduleIndex < 0 || row.isEmittedOnUse) return false;
  return state.moduleUnits[size_t(row.module.index)] != state.moduleIndex;
}

}  // namespace

Id<LirFunction> declareLirFunction(CodegenState& state, Id<IrFunction> function) {
  if (Id<LirFunction> known = state.lirFunctionOf[function]) {
    // A function that was declared but held back is queued at the first request after that. Taking
    // it out of `heldBack` keeps later requests from queuing it again.
    if (!state.heldBack.empty() && state.heldBack.remove(function)) {
      state.pendingFunctions.push_back(function);
    }
    return known;
  }
  const IrFunction& row = state.program.functions[function];

  std::vector<LirValueType> parameterTypes;
  LirValueType resultType = None;
  if (returnsViaHiddenPointer(state, function)) {
    // The address of the result is the first parameter, ahead of any receiver, and is also
    // returned. `callIrFunction` puts its values in the same order.
    parameterTypes.push_back(Pointer);
    resultType = Pointer;
  } else if (!isNoValue(state, row.resultType)) {
    resultType = valueClassType(state, row.resultType);
  }
  int32_t first = hasEmptyStructReceiver(state, function) ? 1 : 0;
  for (int32_t i = first; i < row.parameterCount; i++) {
    parameterTypes.push_back(valueClassType(state, row.locals[size_t(i)].type));
  }

  bool inLibrary = isCoreModule(state.context, row.module);
  std::string_view prefix = inLibrary ? runtimePrefix : programPrefix;
  // A core function whose name already has the runtime prefix keeps it as it is; other names get
  // the prefix put in front.
  Text linkName = inLibrary && row.displayName.view().starts_with(prefix)
                      ? row.displayName
                      : Text(joinTexts(prefix, row.displayName));
  Id<LirFunction> declared = lirNewFunction(state.module, linkName, parameterTypes, resultType,
                                            inLibrary ? Text{} : row.name);
  // Recorded before any body is lowered, so a recursive call finds this function and does not
  // declare it twice.
  state.lirFunctionOf[function] = declared;
  LirFunction& lowered = state.module.functions[declared];
  lowered.location = row.location;
  // Tested first, so a nested body that is also emitted on use stays internal.
  if (row.isNestedBody) {
    lirSetSymbolFlag(state.module, lowered.symbol, LirLinkage::Internal);
  } else if (row.isEmittedOnUse) {
    lirSetSymbolFlag(state.module, lowered.symbol, LirLinkage::Shared);
  }
  if (!isDefinedElsewhere(state, function)) state.pendingFunctions.push_back(function);
  return declared;
}

void lowerQueuedFunctions(CodegenState& state) {
  while (!state.pendingFunctions.empty()) {
    Id<IrFunction> function = state.pendingFunctions.back();
    // Removed before lowering, because lowering can add to the same list and change which entry is
    // last.
    state.pendingFunctions.pop_back();
    lowerFunctionToLir(state, function);
  }
}

bool returnsViaHiddenPointer(CodegenState& state, Id<IrFunction> function) {
  Id<Type> result = state.program.functions[function].resultType;
  return !isNoValue(state, result) && valueClass(state, result) == ValueClass::Address;
}

bool hasEmptyStructReceiver(const CodegenState& state, Id<IrFunction> id) {
  const CompilationContext& context = state.context;
  const IrFunction& function = state.program.functions[id];
  if (!function.hasReceiver || function.parameterCount == 0) return false;
  const Type& receiver = context.types[function.locals[0].type];
  // Only a receiver passed by address is left out; one of another kind stays a parameter even if
  // its record has no members.
  if (receiver.kind != TypeKind::Address) return false;
  const Type& record = context.types[receiver.first];
  return record.kind == TypeKind::Struct &&
         context.declarations[record.declaration].members.empty();
}

Id<LirNode> callIrFunction(CodegenState& state, Id<IrFunction> function, LirValues arguments,
                           Id<LirNode> resultSlot, SourceLocation location) {
  Id<LirFunction> callee = declareLirFunction(state, function);
  bool inMemory = returnsViaHiddenPointer(state, function);
  std::vector<Id<LirNode>> values;
  if (inMemory) {
    Id<Type> type = state.program.functions[function].resultType;
    if (!resultSlot) {
      resultSlot = newValueSlot(state, type);
    }
    values.push_back(resultSlot);
  }
  size_t first = hasEmptyStructReceiver(state, function) ? 1 : 0;
  // `arguments` has to hold an entry for the receiver even when it is not passed; with an empty
  // list, the start of the range would lie past its end.
  values.insert(values.end(), arguments.begin() + std::ptrdiff_t(first), arguments.end());
  Id<LirNode> call = lirCallFunction(state.module, callee, values, location);
  return inMemory ? resultSlot : call;
}

}  // namespace rung
